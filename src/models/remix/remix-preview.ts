/*
 * Turns the choices of the remix dialog into previews before any text is written: labels for what
 * changes on a slide, sample texts for the whole slideshow and a one-sentence summary. Partial
 * dialog options are completed with `withDefaults`, and `remixModeOf` settles their mode, while
 * the sample texts take mode and language straight from their request. The role of a slide picks
 * its sample copy, so the list from `remixSampleRoles` can be handed on to `remixSampleTexts`.
 * Nothing is remembered between calls.
 */
import { topicTitle } from '../creator/topic-title.ts'
import type { SlideRole } from '../references/breakdown-taxonomy.ts'
import type { SlideCopy } from './remix-details.ts'
import { moodLabelOf, type RemixDialogOptions, remixModeOf, withDefaults } from './remix-dialog.ts'
import { formulaParts, type Translate } from './remix-labels.ts'
import type { RemixMode } from './remix-request.ts'

// What the dialog can show of an own version before anything is written: what changes on every slide, and where
// which kind of text will stand.

interface SampleCopy {
  topic: string
  hook: string
  roles: Readonly<Record<Exclude<SlideRole, 'hook'>, SlideCopy>>
}

/**
 * Both languages need the same roles and placeholders. `{topic}` and `{n}` are filled by `replace`
 * with a plain string, which swaps only the first match, so a text can hold each of them once.
 */
export const REMIX_SAMPLE_COPY: Readonly<Record<'de' | 'en', SampleCopy>> = Object.freeze({
  de: {
    topic: 'dein Thema',
    hook: 'Dein Hook zu {topic}',
    roles: {
      setup: { title: 'Worum es geht', body: 'Die Ausgangslage zu {topic}.' },
      value: { title: 'Punkt {n}', body: 'Ein konkreter Gedanke zu {topic}.' },
      proof: { title: 'Der Beweis', body: 'Was zeigt, dass es wirkt.' },
      twist: { title: 'Die Wendung', body: 'Was plötzlich anders ist.' },
      payoff: { title: 'Was bleibt', body: 'Das Ergebnis, ehrlich erzählt.' },
      cta: { title: 'Dein nächster Schritt', body: 'Speichern und ausprobieren.' },
    },
  },
  en: {
    topic: 'your topic',
    hook: 'Your hook about {topic}',
    roles: {
      setup: { title: 'What it’s about', body: 'The situation around {topic}.' },
      value: { title: 'Point {n}', body: 'One concrete thought on {topic}.' },
      proof: { title: 'The proof', body: 'What shows it works.' },
      twist: { title: 'The twist', body: 'What suddenly changes.' },
      payoff: { title: 'What stays', body: 'The result, told honestly.' },
      cta: { title: 'Your next step', body: 'Save it and try it.' },
    },
  },
})

export interface SlideChange {
  id: 'text' | 'image' | 'stickers'
  label: string
}

/** What becomes new on a slide of the original; `index` begins at 0. */
export function slideChangeLabels(
  index: number,
  options: Partial<RemixDialogOptions>,
  { hasFormula = false, hasStickers = false }: { hasFormula?: boolean; hasStickers?: boolean } = {},
): SlideChange[] {
  const { keepHook, photos, stickers } = withDefaults(options)
  // The order of the checks counts: `faithful` and `style` return before the hook is looked at, so
  // the formula is named only in the other two modes. In `topic` mode with a kept formula, index 0
  // gives "Hook-Formel" and index 1 gives "Thema gleich".
  const textLabel = () => {
    const mode = remixModeOf(options)
    if (mode === 'faithful') return 'Text neu formuliert · gleicher Inhalt'
    if (mode === 'style') return 'Text neu · eigener Aufbau'
    if (index === 0 && keepHook && hasFormula) return 'Text neu · Hook-Formel'
    return mode === 'topic' ? 'Text neu · Thema gleich' : 'Text neu · Aufbau gleich'
  }
  // The sticker entry needs both the user's choice and a template that has stickers; otherwise the
  // list ends after text and image.
  return [
    { id: 'text', label: textLabel() },
    { id: 'image', label: photos === 'mood' ? 'Bild neu' : 'Foto fast 1:1 neu' },
    ...(stickers && hasStickers ? [{ id: 'stickers', label: 'Sticker übernommen' } as const] : []),
  ]
}

/** The roles of the slides, guessed where no explanation knows them. */
export function remixSampleRoles(count: number, roles: readonly SlideRole[] = []): SlideRole[] {
  // A known role wins over the guess at its position, and a negative count gives an empty list.
  // With a count of 4 and the roles `hook` and `setup`, the result is hook, setup, value, payoff.
  // A single slide becomes the hook, because index 0 is tested before the last index.
  return Array.from({ length: Math.max(0, count) }, (_, index) => {
    const likely = index === 0 ? 'hook' : index === count - 1 ? 'payoff' : 'value'
    return roles[index] ?? likely
  })
}

interface SampleRequest {
  roles: readonly (SlideRole | string)[]
  topic?: string
  /** The hook of the template as a pattern. */
  formula?: string | null
  keepHook?: boolean
  mode: RemixMode
  /** The language to write in. */
  language?: string
  /** What the template is about. */
  sourceTopic?: string
  /** What each slide of the template says. */
  meanings?: readonly (string | null | undefined)[]
}

export function remixSampleTexts(request: SampleRequest): SlideCopy[] {
  const { roles, topic = '', mode, language, sourceTopic = '', meanings = [] } = request
  const copy = REMIX_SAMPLE_COPY[language === 'de' ? 'de' : 'en']
  // One meaning that is not blank is enough to show the template's own content; slides without one
  // then get an empty title. If all are blank, the sample copy below is used for a faithful
  // version too.
  if (mode === 'faithful' && meanings.some((meaning) => meaning?.trim())) {
    return roles.map((_, index) => ({ title: (meanings[index] ?? '').trim().slice(0, 160), body: '' }))
  }
  // The template's topic stands in for a missing one only in `topic` mode. Elsewhere an empty
  // field leads to the neutral words of the sample copy.
  const about = topic.trim() || (mode === 'topic' ? sourceTopic : '')
  const word = topicTitle(about, 40) || copy.topic
  let points = 0
  return roles.map((role, index) => {
    // The first slide shows the hook whatever role it was given.
    if (index === 0) return { title: sampleHook(request, copy.hook.replace('{topic}', word)), body: '' }
    // Roles may be any string, so `Object.hasOwn` keeps inherited names such as `toString` from
    // being taken for copy. Unknown roles, and a `hook` after the first slide, borrow the copy of
    // `value`.
    const isKnown = role !== 'hook' && Object.hasOwn(copy.roles, role)
    const { title, body } = copy.roles[isKnown ? (role as keyof SampleCopy['roles']) : 'value']
    // Counts only slides that show the `value` copy: hook, setup, value, proof, value are numbered
    // "Point 1" and "Point 2", with no gap for the proof.
    if (!isKnown || role === 'value') points++
    return { title: title.replace('{n}', String(points)), body: body.replace('{topic}', word) }
  })
}

function sampleHook({ formula, keepHook = true, mode, topic = '' }: SampleRequest, spare: string): string {
  const typed = topic.trim()
  if (!keepHook || mode === 'style' || !formula) return topicTitle(typed, 60) || spare
  const parts = formulaParts(formula)
  // Only the first slot takes the typed topic; later slots keep their own text in brackets.
  // Without a slot this is -1, which matches no index.
  const first = parts.findIndex(({ slot }) => slot)
  return parts
    .map(({ text, slot }, index) => {
      if (!slot) return text
      return `[${index === first && typed ? topicTitle(typed, 28) : text}]`
    })
    .join('')
}

/** The choices in a sentence. */
export function remixSummary(
  options: Partial<RemixDialogOptions>,
  { count, t }: { count?: number | null; t: Translate },
): string {
  const { photos, mood, topic, stickers, variants } = withDefaults(options)
  const mode = remixModeOf(options)
  const subject = topicTitle(topic.trim(), 48)
  // The entries are functions, so only the texts of the chosen mode are translated, and each call
  // builds a new array that the lines below may extend.
  const parts = {
    faithful: () => [
      t('gleicher Inhalt und Aufbau wie das Original'),
      t('ähnliche Textlänge in derselben Schrift-Optik'),
    ],
    format: () => [t('gleicher Aufbau wie das Original'), ownTexts(subject, t)],
    topic: () => [
      t('gleiches Thema wie das Original'),
      subject ? t('dein Blickwinkel „{topic}“', { topic: subject }) : t('dein eigener Blickwinkel'),
    ],
    style: () => [t('gleicher Ton wie das Original, eigener Aufbau'), ownTexts(subject, t)],
  }[mode]()
  parts.push(
    photos === 'mood'
      ? t('neue Fotos im Look „{look}“', { look: t(moodLabelOf(mood)) })
      : t('fast gleiche, neu erstellte Fotos'),
  )
  if (stickers) parts.push(t('Sticker & Grafiken übernommen'))
  // A count of 0 is treated like a missing one and gives the general opening.
  const head = count ? t('Du bekommst {count} Slides', { count }) : t('Du bekommst eine eigene Version')
  const note = variants === 2 ? ` ${t('Zwei Textvarianten zur Wahl.')}` : ''
  return `${head}: ${parts.join(', ')}.${note}`
}

function ownTexts(subject: string, t: Translate): string {
  return subject ? t('Texte zu „{topic}“', { topic: subject }) : t('Texte passend zu deiner Marke')
}
