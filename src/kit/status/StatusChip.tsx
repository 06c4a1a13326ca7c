import { CircleCheck, CircleQuestionMark, CircleSlash, CircleX, Clock, Hand, type IconNode } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { TextValues } from '../../locales/translate.ts'
import { STATUS_META } from '../../models/status/status-states.ts'
import type { StatusRecord, StatusState } from '../../models/status/status-types.ts'
import { Chip } from '../Chip.tsx'

/** The icon of each state. A running one shows a turning arc instead. */
export const statusIcons: Readonly<Record<StatusState, IconNode>> = {
  waiting: Clock,
  running: Clock,
  'needs-you': Hand,
  cancelled: CircleSlash,
  failed: CircleX,
  uncertain: CircleQuestionMark,
  succeeded: CircleCheck,
}

/** How a piece of work stands: icon and word in one of seven looks. */
export function StatusChip({
  status,
  size = 'md',
  className,
  title,
  hidePlatform = false,
  onPicture,
}: {
  status: StatusRecord | null | undefined
  size?: 'sm' | 'md'
  className?: string
  /** In place of the status's detail. */
  title?: string
  /** "Live · TikTok" shows as "Live". */
  hidePlatform?: boolean
  onPicture?: boolean
}): JSX.Element | null {
  const { t } = useLocale()
  if (!status?.state) return null
  const { state, values, detail, outline } = status
  const meta = STATUS_META[state]
  const label = status.label || meta.label
  const shown = hidePlatform && label === 'Live · {platform}' ? 'Live' : label
  return (
    <Chip
      tone={meta.tone}
      size={size}
      icon={statusIcons[state]}
      spinning={state === 'running'}
      outline={outline || state === 'cancelled'}
      onPicture={onPicture}
      className={className}
      data-state={state}
      title={title ?? (detail ? t(detail, values as TextValues) : undefined)}
    >
      {t(shown, values as TextValues)}
    </Chip>
  )
}
