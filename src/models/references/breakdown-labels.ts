import { textForm } from '../core/text.ts'
import {
  CTA_TYPES,
  type CtaType,
  FORMATS,
  HOOK_TYPES,
  type HookType,
  type PostFormat,
  SLIDE_ROLES,
  type SlideRole,
} from './breakdown-taxonomy.ts'

// Models answer with a word of their own where one of a list was asked for: "Einstieg" for `hook`.

type Synonyms<Label extends string> = Readonly<Record<Label, readonly string[]>>

const roleSynonyms: Synonyms<SlideRole> = {
  hook: ['opener', 'opening', 'intro', 'cover', 'aufhaenger', 'einstieg', 'titel', 'title'],
  setup: ['set up', 'context', 'kontext', 'problem', 'situation', 'einleitung', 'background'],
  value: [
    'nutzen',
    'tip',
    'tipp',
    'step',
    'schritt',
    'insight',
    'teaching',
    'item',
    'point',
    'benefit',
    'mehrwert',
    'content',
    'body',
    'info',
  ],
  proof: ['beweis', 'evidence', 'result', 'ergebnis', 'testimonial', 'social proof', 'data', 'beleg'],
  twist: ['reversal', 'wendung', 'surprise', 'ueberraschung', 'turn', 'plot twist'],
  payoff: [
    'pay off',
    'aufloesung',
    'resolution',
    'conclusion',
    'fazit',
    'summary',
    'zusammenfassung',
    'reflection',
    'ending',
    'schluss',
    'outro',
  ],
  cta: ['call to action', 'aufforderung', 'follow', 'save', 'link in bio', 'handlungsaufforderung'],
}

const hookSynonyms: Synonyms<HookType> = {
  'relatable-pov': ['pov', 'relatable', 'scenario', 'relatable scenario', 'alltagsszene', 'pov alltagsszene'],
  'story-tease': ['story', 'storytelling', 'story teaser', 'teaser'],
  'bold-claim': ['claim', 'statement', 'behauptung', 'starke behauptung'],
  contrarian: [
    'myth bust',
    'myth',
    'mythbust',
    'myth busting',
    'gegen den strom',
    'mythos',
    'unpopular opinion',
  ],
  mistake: ['warning', 'mistake warning', 'fehler', 'warnung', 'fehler warnung', 'stop doing'],
  'numbered-list': ['list', 'listicle', 'numbers', 'liste', 'listen versprechen', 'numbered list promise'],
  question: ['frage'],
  'before-after': ['before after reveal', 'transformation', 'vorher nachher', 'reveal'],
  'curiosity-gap': ['curiosity', 'neugier', 'neugier luecke', 'secret', 'geheimnis'],
  'result-proof': ['result', 'social proof', 'proof', 'ergebnis', 'ergebnis beweis', 'numbers proof'],
}

const formatSynonyms: Synonyms<PostFormat> = {
  listicle: ['list', 'tips', 'listicle tips', 'liste', 'liste tipps', 'numbered list', 'tipps'],
  storytime: ['story time', 'story', 'personal story', 'personal storytelling', 'geschichte'],
  transformation: ['before after', 'before after transformation', 'vorher nachher', 'glow up'],
  comparison: ['vergleich', 'which one', 'this vs that', 'versus', 'vs'],
  tutorial: ['how to', 'howto', 'anleitung', 'step by step', 'guide', 'explainer'],
  lessons: ['lessons learned', 'learnings', 'erkenntnisse', 'things i wish i knew'],
  'pov-meme': ['pov', 'meme', 'comedy', 'comedy bit', 'joke', 'skit'],
  'product-reveal': [
    'app reveal',
    'product app reveal mid deck',
    'product',
    'produkt reveal',
    'app promo',
    'app',
  ],
  'choice-poll': ['poll', 'help me pick', 'choose', 'abstimmung', 'visual choices'],
  moodboard: ['mood board', 'aesthetic', 'aesthetic mood board', 'aesthetic moodboard', 'aesthetik'],
}

const ctaSynonyms: Synonyms<CtaType> = {
  none: ['no cta', 'kein cta', 'keiner', 'no', 'null'],
  follow: ['folgen', 'follow for more'],
  comment: ['comment prompt', 'kommentar', 'kommentieren', 'reply', 'question'],
  save: ['save prompt', 'speichern', 'share', 'teilen', 'bookmark'],
  'soft-product': ['soft product mention', 'produkt nebenbei', 'product mention', 'soft'],
  'hard-cta': ['hard cta slide', 'link in bio', 'hard', 'download', 'klarer cta', 'cta slide'],
}

const umlauts: Readonly<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue', ß: 'ss' }

/** Plain small letters, so that "Call-to-Action" and "call to action" are the same. */
export function comparableLabel(value: unknown): string {
  return textForm(value)
    .toLowerCase()
    .replace(/[äöüß]/g, (letter) => umlauts[letter]!)
    .normalize('NFKD')
    .replace(/[_/\-–—·.:]+/g, ' ')
    .replace(/[^a-z0-9\s]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
}

/** The label that an answer means. One that could mean several means none. */
function matchLabel<Label extends string>(
  value: unknown,
  labels: readonly Label[],
  synonyms: Synonyms<Label>,
): Label | null {
  if (typeof value !== 'string') return null
  const given = comparableLabel(value)
  if (!given) return null
  const namesOf = (label: Label) => [comparableLabel(label), ...synonyms[label]]
  const exact =
    labels.find((label) => comparableLabel(label) === given) ??
    labels.find((label) => synonyms[label].includes(given))
  if (exact) return exact
  const [only, ...others] = labels.filter((label) =>
    namesOf(label).some((name) => given.startsWith(`${name} `)),
  )
  return only && others.length === 0 ? only : null
}

export const matchRole = (value: unknown): SlideRole | null => matchLabel(value, SLIDE_ROLES, roleSynonyms)
export const matchHookType = (value: unknown): HookType | null => matchLabel(value, HOOK_TYPES, hookSynonyms)
export const matchFormat = (value: unknown): PostFormat | null => matchLabel(value, FORMATS, formatSynonyms)
export const matchCtaType = (value: unknown): CtaType | null => matchLabel(value, CTA_TYPES, ctaSynonyms)

const wholeWord = (words: string) => new RegExp(`(?<![\\p{L}\\p{N}])(?:${words})(?![\\p{L}\\p{N}])`, 'iu')

/** Asked from top to bottom. */
const hookSigns: readonly (readonly [RegExp, HookType])[] = [
  [/^pov(?![\p{L}\p{N}])/iu, 'relatable-pov'],
  [/^\d+\s/, 'numbered-list'],
  [
    wholeWord(
      '\\d+\\s+(?:tips|things|ways|steps|habits|mistakes|tipps|dinge|wege|schritte|gewohnheiten|fehler)',
    ),
    'numbered-list',
  ],
  [/\?$/, 'question'],
  [wholeWord("stop|never|don['’]?t|hör auf|nie wieder|fehler|mistake"), 'mistake'],
  [wholeWord('before|after|vorher|nachher'), 'before-after'],
]

/** By the words of the first slide, for want of an answer. */
export function guessHookType(text: string): HookType {
  return hookSigns.find(([sign]) => sign.test(text.trim()))?.[1] ?? 'curiosity-gap'
}
