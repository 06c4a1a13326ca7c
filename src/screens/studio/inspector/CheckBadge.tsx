/*
 * Counts the design findings of one slide and shows nothing when there are none.
 */
import './CheckBadge.css'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import type { LintResult } from '../../../models/design-check/design-check.ts'

/** How many findings of the design check a slide has. */
export function CheckBadge({
  lint,
  slideIndex,
}: {
  lint: LintResult | null
  slideIndex: number
}): JSX.Element | null {
  const { t } = useLocale()
  // Without a lint result the list is empty, so no badge appears.
  const findings = lint?.issues.filter((issue) => issue.slideIndex === slideIndex) ?? []
  if (findings.length === 0) return null
  // One error among three findings is enough to mark the whole badge as an error.
  const hasError = findings.some((issue) => issue.severity === 'error')
  return (
    <span className="check-badge on-picture" data-severity={hasError ? 'error' : 'warning'}>
      {findings.length}
      <span className="visually-hidden"> {t('Design-Check')}</span>
    </span>
  )
}
