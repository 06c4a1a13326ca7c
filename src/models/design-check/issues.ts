import type { LuminanceSample } from '../slide/contrast-sampling.ts'
import type { SafeZonePlatform } from '../slide/safe-zones.ts'
import type { Frame } from '../slide/slide-types.ts'
import type { MeasureContext } from '../slide/text-measure.ts'
import type { LintFix } from './repairs.ts'
import { type CheckedSlide, type CheckText, type TextItem, targetLabel } from './text-items.ts'

/** In the order in which findings are listed. */
export const LINT_RULES = Object.freeze([
  'overflow',
  'placeholder',
  'safe-zone',
  'contrast',
  'tiny-text',
  'overlap',
  'too-many-words',
  'empty-slide',
] as const)
export type LintRule = (typeof LINT_RULES)[number]

export interface LintIssue {
  /** Stable from one run to the next, so that repairs can be asked for by id. */
  id: string
  rule: LintRule
  severity: 'error' | 'warning'
  slideIndex: number
  /** Id of the text; `null` for findings about the whole slide. */
  target: string | null
  label: CheckText | null
  /** German; placeholders are filled from `values` where it is shown. */
  message: string
  values: Record<string, string | number>
  fix: LintFix | null
  alternatives: LintFix[]
  /** Ids of the platform zones that the text reaches into. */
  zones?: string[]
  hint?: string
}

export interface LintOptions {
  platform?: unknown
  /** Without one, widths are estimated, so the check also runs in the service. */
  ctx?: MeasureContext | null
  studioImage?: string
  /** Words baked into pictures, by image address. */
  imageWords?: Readonly<Record<string, unknown>> | null
  /** The drawn background under a box; `null` while it isn't measured. */
  luminance?(slideIndex: number, box: Frame, target: string): LuminanceSample | null | undefined
  language?: string
}

const MESSAGES: Record<LintRule, string> = {
  overflow: 'Text passt nicht in den Rahmen',
  placeholder: 'Platzhalter übrig: „{text}“',
  'safe-zone': 'Unter der {platform}-Oberfläche',
  contrast: 'Kontrast zu niedrig ({ratio}:1)',
  'tiny-text': 'Text sehr klein ({size} px)',
  overlap: 'Textrahmen überlappen',
  'too-many-words': '{count} Wörter · gut lesbar sind bis 20',
  'empty-slide': 'Leere Slide',
}

/** What every rule reads of the slide under check. */
export interface SlideUnderCheck {
  slide: CheckedSlide
  slideIndex: number
  items: TextItem[]
  /** The picture that the slide shows. */
  image: string
  platform: SafeZonePlatform
  ctx: MeasureContext
  options: LintOptions
}

export function makeIssue(
  check: SlideUnderCheck,
  rule: LintRule,
  item: TextItem | null,
  details: Pick<LintIssue, 'fix'> & Partial<LintIssue>,
): LintIssue {
  return {
    id: [rule, check.slideIndex, item?.id ?? 'slide'].join(':'),
    rule,
    severity: rule === 'overflow' || rule === 'placeholder' ? 'error' : 'warning',
    slideIndex: check.slideIndex,
    target: item?.id ?? null,
    label: item && targetLabel(item, check.slide),
    message: MESSAGES[rule],
    values: {},
    alternatives: [],
    ...details,
  }
}

export function editText(id: string): LintFix {
  return { label: 'Text bearbeiten', select: id }
}
