import type { DesignCheckItem } from '../design-check/design-check.ts'

// What the design check says about a deck, as one line of the publishing checklist.

/** Findings kept on the line. */
export const DESIGN_CHECK_LIMIT = 5
/** Rules whose findings usually carry a ready repair. */
export const AUTO_FIX_RULES: readonly string[] = Object.freeze([
  'safe-zone',
  'overflow',
  'tiny-text',
  'overlap',
  'contrast',
])
/**
 * Asks the open editor to repair findings. The editor applies what it can, cancels the event and sets `handled`.
 */
export const DESIGN_AUTOFIX_EVENT = 'radarez:design-autofix'

export interface DesignAutofixDetail {
  issueIds: readonly string[]
  slideIndexes: readonly number[]
  handled: boolean
}

export interface OpenSlideFix {
  kind: 'open-slide'
  slideIndex: number
  target: string | null
}

export interface DesignAutofix extends Omit<OpenSlideFix, 'kind'> {
  kind: 'design-autofix'
  issueIds: string[]
  slideIndexes: number[]
}

export interface DesignBlocker {
  id: 'design'
  label: string
  values: { count: number }
  tone: 'warning'
  /** One-based, ascending. */
  slides: number[]
  issues: Pick<DesignCheckItem, 'id' | 'label' | 'values' | 'slide'>[]
  fix: OpenSlideFix | DesignAutofix
  secondary: OpenSlideFix | null
}

const distinct = (indexes: readonly number[]) => [...new Set(indexes)].sort((a, b) => a - b)

/** One line at most, the gravest finding first. */
export function designCheckBlockers(items: readonly DesignCheckItem[] | null | undefined): DesignBlocker[] {
  const rank = ({ severity }: DesignCheckItem) => (severity === 'error' ? 0 : 1)
  const findings = (items ?? [])
    .filter((item) => Number.isInteger(item?.slideIndex))
    .sort((a, b) => rank(a) - rank(b) || a.slideIndex - b.slideIndex)
  const [first] = findings
  if (!first) return []
  const slideIndexes = distinct(findings.map(({ slideIndex }) => slideIndex))
  const count = slideIndexes.length
  const open: OpenSlideFix = {
    kind: 'open-slide',
    slideIndex: first.slideIndex,
    target: first.fix?.target ?? null,
  }
  const fixable = findings.filter(({ rule }) => AUTO_FIX_RULES.includes(rule))
  const [firstFixable] = fixable
  const autofix: DesignAutofix | null = firstFixable
    ? {
        kind: 'design-autofix',
        issueIds: fixable.map(({ id }) => id.replace(/^design:/, '')),
        slideIndexes: distinct(fixable.map(({ slideIndex }) => slideIndex)),
        slideIndex: firstFixable.slideIndex,
        target: firstFixable.fix?.target ?? null,
      }
    : null
  return [
    {
      id: 'design',
      label: count === 1 ? '1 Slide anpassen' : '{count} Slides anpassen',
      values: { count },
      tone: 'warning',
      slides: slideIndexes.map((index) => index + 1),
      issues: findings
        .slice(0, DESIGN_CHECK_LIMIT)
        .map(({ id, label, values, slide }) => ({ id, label, values: values ?? {}, slide })),
      fix: autofix ?? open,
      secondary: autofix && open,
    },
  ]
}
