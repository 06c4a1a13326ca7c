import { CircleCheck, CircleQuestionMark, Clock, Hand, type IconNode, Zap } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Chip, type ChipTone } from '../../kit/Chip.tsx'
import type { PlanState } from './plan-states.ts'

/** German. */
const PLAN_STATE_LABELS: Readonly<Record<PlanState, string>> = {
  planned: 'Geplant',
  'needs-you': 'Braucht dich',
  live: 'Live',
  check: 'Prüfen',
}
const PLAN_STATE_TONES: Readonly<Record<PlanState, ChipTone>> = {
  planned: 'waiting',
  'needs-you': 'attention',
  live: 'success',
  check: 'uncertain',
}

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
