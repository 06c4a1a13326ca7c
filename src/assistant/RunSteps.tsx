import { Check, CircleAlert, CircleSlash, Dot } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { RecoveryButton } from '../features/ai/RecoveryButton.tsx'
import { Icon } from '../kit/Icon.tsx'
import { Spinner } from '../kit/Spinner.tsx'
import type { MessageOf, RunStep } from './chat-messages.ts'

const STATES: Record<RunStep['state'], string> = {
  done: 'erledigt',
  declined: 'abgelehnt',
  failed: 'fehlgeschlagen',
  running: 'läuft',
  pending: 'wartet',
}
const ICONS = { done: Check, declined: CircleSlash, failed: CircleAlert, pending: Dot }

/** Their buttons try the same once more; all others lead elsewhere first. */
const RETRIES: readonly unknown[] = ['retry', 'topic', 'wait', 'unlock']

/** What one answer of the assistant does, step by step. */
export function RunSteps({
  message,
  isBusy,
  onRepeat,
  onLeave,
}: {
  message: MessageOf<'run'>
  /** Only one step is tried at a time. */
  isBusy: boolean
  onRepeat: (message: MessageOf<'run'>, index: number) => void
  onLeave: () => void
}): JSX.Element {
  const { t } = useLocale()
  return (
    <ol className="chat-steps">
      {message.steps.map(({ state, label, detail, recovery, again }, index) => (
        <li
          key={index}
          className={`chat-step is-${state}`}
          data-own-spinner={state === 'running' || undefined}
        >
          {state === 'running' ? <Spinner size={14} /> : <Icon icon={ICONS[state]} size={14} />}
          <span>
            <b>{label}</b>
            {detail && <span className="chat-step-detail">{detail}</span>}
            <span className="visually-hidden">{t(STATES[state])}</span>
            <RecoveryButton
              recovery={recovery}
              size="compact"
              disabled={isBusy && RETRIES.includes(recovery)}
              onRetry={again && (() => onRepeat(message, index))}
              onLeave={onLeave}
            />
            {again && !RETRIES.includes(recovery) && (
              <RecoveryButton
                recovery="retry"
                size="compact"
                disabled={isBusy}
                onRetry={() => onRepeat(message, index)}
              />
            )}
          </span>
        </li>
      ))}
    </ol>
  )
}
