import type { LintResult } from '../../models/design-check/design-check.ts'
import type { LintIssue } from '../../models/design-check/issues.ts'
import type { LintFix } from '../../models/design-check/repairs.ts'
import type { LintTip } from '../../models/design-check/tips.ts'
import type { SlideKeys } from '../../models/editor/slide-keys.ts'
import type { Slide } from '../../models/slide/slide-types.ts'

export type CheckedFix = readonly [issue: LintIssue | LintTip, fix: LintFix]

interface DeckNow {
  /** As they were checked. */
  checked: readonly Slide[]
  slides: readonly Slide[]
  slideKeys: SlideKeys
  check: () => LintResult
}

/**
 * A finding is shown until the next check, and its repair may hold a whole text: on a slide that was moved or written on
 * since, the same repair is worked out anew. What has nothing left to mend is left out.
 */
export function fixesNow(
  fixes: readonly CheckedFix[],
  { checked, slides, slideKeys, check }: DeckNow,
): CheckedFix[] {
  if (checked === slides) return [...fixes]
  let fresh: LintResult | undefined
  return fixes.flatMap(([issue, fix]): CheckedFix[] => {
    const slide = checked[issue.slideIndex]
    const slideIndex = slide ? slideKeys.find(slide, slides) : -1
    if (slideIndex < 0) return []
    if (slides[slideIndex] === slide) return [[{ ...issue, slideIndex }, fix]]
    fresh ??= check()
    const { issues, tips } = fresh.slides[slideIndex]!
    const found = [...issues, ...tips].find(
      ({ rule, target }) => rule === issue.rule && target === issue.target,
    )
    const again = [found?.fix, ...(found?.alternatives ?? [])].find((other) => other?.label === fix.label)
    return found && again ? [[found, again]] : []
  })
}
