import type { TextValues } from '../../locales/translate.ts'
import type { CtaType, HookType, PostFormat, SlideRole } from '../references/breakdown-taxonomy.ts'
import { REMIX_STAGES, type RemixStage } from './remix-details.ts'
import type { RemixMode } from './remix-request.ts'

// German names of what an explanation and an own version are made of. The radar of the Discover page sorts posts
// by other kinds of hooks and formats, with names of their own.

export type Translate = (german: string, values?: TextValues) => string

export const ROLE_LABELS: Readonly<Record<SlideRole, string>> = Object.freeze({
  hook: 'Hook',
  setup: 'Kontext',
  value: 'Nutzen',
  proof: 'Beweis',
  twist: 'Wendung',
  payoff: 'Auflösung',
  cta: 'CTA',
})

export const HOOK_LABELS: Readonly<Record<HookType, string>> = Object.freeze({
  'relatable-pov': 'POV-Alltag',
  'story-tease': 'Story-Teaser',
  'bold-claim': 'Starke Behauptung',
  contrarian: 'Gegen den Strom',
  mistake: 'Fehler-Warnung',
  'numbered-list': 'Listen-Versprechen',
  question: 'Frage',
  'before-after': 'Vorher/Nachher',
  'curiosity-gap': 'Neugier-Lücke',
  'result-proof': 'Ergebnis zuerst',
})

export const FORMAT_LABELS: Readonly<Record<PostFormat, string>> = Object.freeze({
  listicle: 'Liste',
  storytime: 'Story',
  transformation: 'Verwandlung',
  comparison: 'Vergleich',
  tutorial: 'Anleitung',
  lessons: 'Lektionen',
  'pov-meme': 'POV/Meme',
  'product-reveal': 'Produktvorstellung',
  'choice-poll': 'Abstimmung',
  moodboard: 'Moodboard',
})

export const CTA_LABELS: Readonly<Record<CtaType, string>> = Object.freeze({
  none: 'Kein CTA',
  follow: 'Folgen',
  comment: 'Kommentieren',
  save: 'Speichern',
  'soft-product': 'Produkt nebenbei',
  'hard-cta': 'Klarer CTA',
})

export const REMIX_MODE_COPY: Readonly<Record<RemixMode, { label: string; hint: string }>> = Object.freeze({
  faithful: { label: 'Nah am Original', hint: 'Gleicher Inhalt, ähnliche Textlänge, gleiche Optik' },
  format: { label: 'Format', hint: 'Gleiche Struktur, dein Thema' },
  topic: { label: 'Thema', hint: 'Gleiches Thema, dein Winkel' },
  style: { label: 'Stil', hint: 'Gleicher Ton, dein Inhalt' },
})

/** In the order in which an own version goes through them. */
export const REMIX_STAGE_LABELS: readonly (readonly [(typeof REMIX_STAGES)[number], string])[] =
  Object.freeze([
    ['read', 'Lesen'],
    ['write', 'Schreiben'],
    ['build', 'Bauen'],
    ['check', 'Prüfen'],
  ])

/** How many stages are behind an own version. */
export function stageIndex(stage: RemixStage | string | null | undefined): number {
  if (stage === 'done') return REMIX_STAGES.length
  const index = REMIX_STAGE_LABELS.findIndex(([known]) => known === stage)
  return Math.max(0, index)
}

/** What an own version keeps of the template, and what is the user's own. */
export function remixChips(mode: RemixMode | string, keepHook = true): { kept: string[]; yours: string[] } {
  const hook = 'Hook-Struktur behalten'
  switch (mode) {
    case 'faithful':
      return { kept: [hook, 'Thema behalten', 'Rollen behalten'], yours: ['Deine Bilder'] }
    case 'style':
      return { kept: ['Ton behalten'], yours: ['Dein Thema', 'Deine Bilder'] }
    case 'topic':
      return {
        kept: [...(keepHook ? [hook] : []), 'Thema behalten'],
        yours: ['Dein Winkel', 'Deine Bilder'],
      }
    default:
      return {
        kept: [...(keepHook ? [hook] : []), 'Rollen behalten'],
        yours: ['Dein Thema', 'Deine Bilder'],
      }
  }
}

export interface FormulaPart {
  text: string
  /** Stands for something of the user's own. */
  slot: boolean
}

/** Splits "[Zahl] Dinge, die [Ergebnis] bringen" at its placeholders. */
export function formulaParts(formula: string | null | undefined): FormulaPart[] {
  return (formula ?? '')
    .split(/(\[[^\]\n]{1,40}\])/)
    .map((text, index) => (index % 2 === 1 ? { text: text.slice(1, -1), slot: true } : { text, slot: false }))
    .filter(({ text }) => text !== '')
}

/** Which slides still say what the original says. */
export function closeTexts(positions: readonly number[], t: Translate, hasRetried = false): string {
  const isOne = positions.length === 1
  const text = hasRetried
    ? isOne
      ? '{list} bleibt auch nach einem zweiten Versuch nah am Original.'
      : '{list} bleiben auch nach einem zweiten Versuch nah am Original.'
    : isOne
      ? '{list} ist nah am Original.'
      : '{list} sind nah am Original.'
  return t(text, { list: slideList(positions, t) })
}

/** "Slides 2, 3 und 5" for positions that begin at 0. */
export function slideList(positions: readonly number[], t: Translate): string {
  const numbers = [...new Set(positions)].sort((a, b) => a - b).map((position) => position + 1)
  const last = numbers.pop()
  if (last === undefined) return ''
  if (numbers.length === 0) return t('Slide {n}', { n: last })
  return t('Slides {list} und {last}', { list: numbers.join(', '), last })
}
