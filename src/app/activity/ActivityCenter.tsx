import './ActivityCenter.css'
import { Activity } from 'lucide'
import { Suspense, useEffect, useEffectEvent, useRef } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useActivityCenter } from '../../features/activity/activity-context.ts'
import type { Anchor } from '../../kit/floating/anchor.ts'
import { usePhoneLayout } from '../../kit/floating/media-queries.ts'
import { Popover } from '../../kit/floating/Popover.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Tooltip } from '../../kit/Tooltip.tsx'
import { showToast, type ToastTone } from '../../kit/toast-stack.ts'
import type { StatusState } from '../../models/status/status-types.ts'
import { lazyScreen } from '../navigation/lazy-screen.ts'
import { FINISH_TOAST, isPlaceholder } from './activity-texts.ts'

const { Screen: ActivityPanel } = lazyScreen(() => import('./ActivityPanel.tsx'))

/** One state serves the button of the top bar and that of the phone's; each opens its own panel. */
export function ActivityCenter({ placement }: { placement: 'desktop' | 'mobile' }) {
  const { t } = useLocale()
  const trigger = useRef<HTMLButtonElement>(null)
  const isShown = usePhoneLayout() === (placement === 'mobile')
  const activity = useActivityCenter()
  useFinishToast(isShown && placement === 'desktop')
  if (!activity) return null

  const { running, attention, panelOpen, setPanelOpen } = activity
  const open = panelOpen && isShown
  return (
    <>
      <Tooltip label={t('Aktivität')} side="bottom" disabled={open}>
        <button
          ref={trigger}
          type="button"
          className="icon-button activity-trigger"
          aria-label={triggerLabel(t, attention.length, running.length)}
          aria-haspopup="dialog"
          aria-expanded={open}
          onClick={() => setPanelOpen(!panelOpen)}
        >
          <Icon icon={Activity} size={18} />
          {attention.length > 0 && (
            <span className="activity-badge">{attention.length > 9 ? '9+' : attention.length}</span>
          )}
        </button>
      </Tooltip>
      <ActivityPopover anchor={trigger} open={open} side="bottom" />
    </>
  )
}

/** All that runs, waits and has ended, beside the button that opens it. */
export function ActivityPopover({
  anchor,
  open,
  side,
}: {
  anchor: Anchor
  open: boolean
  side: 'bottom' | 'right'
}) {
  const { t } = useLocale()
  const activity = useActivityCenter()
  if (!activity) return null
  const close = () => activity.setPanelOpen(false)
  return (
    <Popover
      open={open}
      anchor={anchor}
      onClose={close}
      side={side}
      align="end"
      width={400}
      // A long list scrolls below its button instead of covering it.
      style={{ maxHeight: 'calc(100dvh - 64px)' }}
      label={t('Aktivität')}
      sheetOnPhone
      sheetTitle={t('Aktivität')}
    >
      <Suspense fallback={<p className="activity-panel">{t('Wird geladen …')}</p>}>
        <ActivityPanel activity={activity} onClose={close} />
      </Suspense>
    </Popover>
  )
}

function triggerLabel(
  t: (text: string, values?: Record<string, number>) => string,
  attention: number,
  running: number,
): string {
  if (attention > 0) return t('Aktivität · braucht dich: {count}', { count: attention })
  return running > 0 ? t('Aktivität · {count} aktiv', { count: running }) : t('Aktivität')
}

const FINISHED_TONES: Partial<Record<StatusState, ToastTone>> = {
  succeeded: 'ok',
  failed: 'error',
  running: 'running',
  cancelled: 'info',
}

/** Tells when work has ended, where the top bar is in sight. */
function useFinishToast(isShown: boolean): void {
  const activity = useActivityCenter()
  const finished = activity?.finished
  const tell = useEffectEvent(() => {
    if (!activity || !finished || !isShown) return
    const { status, title } = finished
    showToast({
      id: FINISH_TOAST,
      message: status.label || 'Fertig',
      values: status.values,
      // Its translation may still be on its way.
      ...(isPlaceholder(finished) ? { title } : { name: title }),
      tone: FINISHED_TONES[status.state] ?? 'warn',
      duration: 7000,
      action: { label: 'Ansehen', onClick: () => activity.open(finished) },
      onDismiss: activity.dismissFinished,
    })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: each piece of news is told once
  useEffect(() => tell(), [finished])
}
