import { clipText } from '../core/clip-text.ts'
import { deepFreeze } from '../core/deep-freeze.ts'
import { clamp } from '../core/numbers.ts'
import { oneLine } from '../core/text.ts'
import { SERIES_SIZE } from './creation-wishes.ts'

// Three drafts of one idea that differ only in how their first slide opens.

const TITLE_LIMIT = 150

export type HookStyleId = 'question' | 'statement' | 'moment'

export interface HookStyle {
  readonly id: HookStyleId
  readonly label: string
  /** For titles of content that isn't German. */
  readonly labelEn: string
  /** Sent to AI models as it stands. */
  readonly prompt: string
}

export const HOOK_STYLES = deepFreeze<HookStyle[]>([
  {
    id: 'question',
    label: 'Frage',
    labelEn: 'Question',
    prompt: 'Open slide 1 with one short, honest question the audience already asks themselves.',
  },
  {
    id: 'statement',
    label: 'Klare Aussage',
    labelEn: 'Statement',
    prompt: 'Open slide 1 with one short, confident statement that names the core idea.',
  },
  {
    id: 'moment',
    label: 'Moment',
    labelEn: 'Moment',
    prompt: 'Open slide 1 with a concrete, recognisable everyday moment (a scene or POV) instead of a claim.',
  },
])

const hookStyle = (value: unknown) => HOOK_STYLES.find(({ id }) => id === value)

export function normalizeHookStyle(value: unknown): HookStyleId | null {
  return hookStyle(value)?.id ?? null
}

/** The line that a prompt gets for a hook style; empty for an ordinary creation. */
export function hookStylePrompt(value: unknown): string {
  const style = hookStyle(value)
  return style
    ? `Hook direction for this variant: ${style.prompt} Keep every other slide truthful and complete.`
    : ''
}

/** The title of a variant's draft, within the limit of draft titles. */
export function variantTitle(idea: unknown, hookStyleId: unknown, language = 'de'): string {
  const text = oneLine(idea)
  const style = hookStyle(hookStyleId)
  const suffix = style ? ` · ${language === 'de' ? style.label : style.labelEn}` : ''
  return clipText(text, TITLE_LIMIT - suffix.length) + suffix
}

export function seriesHookStyles(size: number = SERIES_SIZE): HookStyleId[] {
  const count = clamp(size, 1, SERIES_SIZE)
  return HOOK_STYLES.slice(0, count).map(({ id }) => id)
}

/** Splits a creation with images into the one that is followed and those that wait in the queue. */
export function splitImageSeries<Request extends object>(
  snapshot: Request,
  count?: number,
): { first: Request & { hookStyle?: HookStyleId }; rest: (Request & { hookStyle: HookStyleId })[] } {
  if (!count || !(count > 1)) return { first: snapshot, rest: [] }
  const [first, ...rest] = seriesHookStyles(count).map((id) => ({ ...snapshot, hookStyle: id }))
  return { first: first ?? snapshot, rest }
}
