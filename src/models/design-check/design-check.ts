import { isRecord, listOf } from '../core/json.ts'
import { normalizeSafeZonePlatform, type SafeZonePlatform } from '../slide/safe-zones.ts'
import { emptySlideIssues, placeholderIssues, wordIssues } from './content-rules.ts'
import { contrastIssues } from './contrast-rule.ts'
import { measuredIssues, safeZoneIssues } from './frame-rules.ts'
import { LINT_RULES, type LintIssue, type LintOptions, type SlideUnderCheck } from './issues.ts'
import { type CheckedSlide, estimateMeasureContext, slideTextItems } from './text-items.ts'
import { type LintTip, slideshowTips } from './tips.ts'

export interface LintResult {
  ok: boolean
  platform: SafeZonePlatform
  counts: { errors: number; warnings: number; total: number; slidesWithIssues: number }
  slides: { index: number; issues: LintIssue[]; errors: number; warnings: number; tips: LintTip[] }[]
  issues: LintIssue[]
}

/** The findings of one slide, errors first. */
export function lintSlide(value: unknown, slideIndex = 0, options: LintOptions = {}): LintIssue[] {
  if (!isRecord(value)) return []
  const slide: CheckedSlide = value
  const ownImage = typeof slide.image === 'string' ? slide.image : ''
  const check: SlideUnderCheck = {
    slide,
    slideIndex,
    items: slideTextItems(slide),
    image: ownImage || (isRecord(slide.design) ? '' : (options.studioImage ?? '')),
    platform: normalizeSafeZonePlatform(options.platform),
    ctx: options.ctx ?? estimateMeasureContext(),
    options,
  }
  const issues = [
    ...placeholderIssues(check),
    ...wordIssues(check),
    ...emptySlideIssues(check),
    ...measuredIssues(check),
    ...safeZoneIssues(check),
    ...contrastIssues(check),
  ]
  const rank = ({ severity, rule }: LintIssue) =>
    (severity === 'error' ? 0 : LINT_RULES.length) + LINT_RULES.indexOf(rule)
  return issues.sort((a, b) => rank(a) - rank(b))
}

/** Reviews a slideshow for what a viewer would notice on a phone. Changes nothing. */
export function lintSlideshow(slides: unknown, options: LintOptions = {}): LintResult {
  const deck = listOf(slides)
  const tips = slideshowTips(deck, { language: options.language })
  const results = deck.map((slide, index) => {
    const issues = lintSlide(slide, index, options)
    const errors = issues.filter((issue) => issue.severity === 'error').length
    return { index, issues, errors, warnings: issues.length - errors, tips: tips[index] ?? [] }
  })
  const issues = results.flatMap((slide) => slide.issues)
  const errors = results.reduce((sum, slide) => sum + slide.errors, 0)
  return {
    ok: issues.length === 0,
    platform: normalizeSafeZonePlatform(options.platform),
    counts: {
      errors,
      warnings: issues.length - errors,
      total: issues.length,
      slidesWithIssues: results.filter((slide) => slide.issues.length > 0).length,
    },
    slides: results,
    issues,
  }
}

/*
 * What other screens show of a result
 */

export interface DesignCheckItem
  extends Pick<LintIssue, 'id' | 'rule' | 'severity' | 'slideIndex' | 'values'> {
  /** One-based. */
  slide: number
  label: string
  tone: 'warning'
  fix: { action: 'open-slide'; slideIndex: number; target: string | null }
}

export interface DesignCheckBadge {
  index: number
  count: number
  severity: 'error' | 'warning' | null
}

/** The rows of the publishing checklist. Findings never block publishing. */
export function designCheckItems(result: LintResult | null | undefined): DesignCheckItem[] {
  return (result?.issues ?? []).map(({ id, rule, severity, slideIndex, message, values, target }) => ({
    id: `design:${id}`,
    rule,
    severity,
    slideIndex,
    slide: slideIndex + 1,
    label: message,
    values,
    tone: 'warning',
    fix: { action: 'open-slide', slideIndex, target },
  }))
}

export function designCheckBadges(result: LintResult | null | undefined): DesignCheckBadge[] {
  return (result?.slides ?? []).map(({ index, issues, errors }) => ({
    index,
    count: issues.length,
    severity: errors > 0 ? 'error' : issues.length > 0 ? 'warning' : null,
  }))
}
