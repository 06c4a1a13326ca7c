import { CircleCheck, CircleQuestionMark, Clock, Hand, type IconNode, Zap } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { PLAN_STATE_LABELS, PLAN_STATE_TONES, type PlanState } from './plan-states.ts'

const icons: Readonly<Record<PlanState, IconNode>> = {
  planned: Clock,
  'needs-you': Hand,
  live: CircleCheck,
  check: CircleQuestionMark,
}

/** How a planned post stands. */
export function PlanStateChip({
  state,
  label,
  automatic = false,
  sending = false,
}: {
  state: PlanState
  /** German, in place of the state's own. */
  label?: string | false
  /** It went into the calendar by itself. */
  automatic?: boolean
  sending?: boolean
}): JSX.Element {
  const { t } = useLocale()
  return (
    <Chip
      size="sm"
      tone={sending ? 'running' : PLAN_STATE_TONES[state]}
      icon={automatic ? Zap : icons[state]}
      spinning={sending}
    >
      {t(label || PLAN_STATE_LABELS[state])}
    </Chip>
  )
}
