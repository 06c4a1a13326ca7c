/*
 * Draws the way as a numbered list of three steps: those before `current` get a check mark, the
 * one at `current` is announced as the current step, later ones show their number. With `current`
 * 1 that reads check, 2, 3.
 */
import './BriefSteps.css'
import { Check } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'

/** The way from an idea to its pictures. `current` begins at 0. */
export function BriefSteps({
  first = 'Idee & Stil',
  current,
}: {
  /** German. */
  first?: string
  current: 0 | 1 | 2
}): JSX.Element {
  const { t } = useLocale()
  // `|| undefined` leaves `data-done` out; React would write false as the text "false", which a
  // selector for the bare attribute also matches.
  return (
    <ol className="brief-steps" aria-label={t('Ablauf')}>
      {[first, 'Storyboard', 'Bauen'].map((step, index) => (
        <li
          key={step}
          aria-current={index === current ? 'step' : undefined}
          data-done={index < current || undefined}
        >
          <span className="brief-steps-number">
            {index < current ? <Icon icon={Check} size={12} /> : index + 1}
          </span>
          {t(step)}
        </li>
      ))}
    </ol>
  )
}
