import { deepFreeze } from '../core/deep-freeze.ts'
import { creatorFormatForConcept } from '../discover/concept-types.ts'
import type { TextPosition } from '../slide/text-placement.ts'
import { STARTER_FORMATS } from '../starter/starter-formats.ts'
import { DEFAULT_CREATOR_FORMAT } from './creation-wishes.ts'

/** The kind of sample copy that stands for a format in the live preview. */
export type FormatPreview =
  | 'auto'
  | 'scene'
  | 'story'
  | 'qa'
  | 'reflect'
  | 'compare'
  | 'calm'
  | 'explain'
  | 'steps'
  | 'fix'
  | 'list'
  | 'pov'
  | 'before-after'
  | 'quote'
  | 'promo'

/** The narrative structure that a generated slideshow follows. */
export interface CreatorFormat {
  /** Stored in drafts, requests and results. It never changes, whatever the label says. */
  readonly value: string
  readonly label: string
  readonly group: string
  /** Not offered as a structure of its own; pickers mark `parent` instead. */
  readonly hidden?: true
  readonly parent?: string
  readonly slideCount: number
  /** Where the text of the middle slides sits. */
  readonly textAnchor: TextPosition
  readonly preview: FormatPreview
  /** Former labels that still lead to this format. */
  readonly aliases?: readonly string[]
  readonly description: string
  readonly example: string
}

const formats: CreatorFormat[] = [
  {
    value: 'Passend zum Thema',
    label: 'Passend zum Thema',
    group: 'Automatisch',
    slideCount: 6,
    textAnchor: 'center',
    preview: 'auto',
    description: 'Eine passende Richtung aus Thema, Ton und Anlass wählen; Richtungen dürfen sich verbinden.',
    example: 'Eine kurze, hilfreiche Idee, die zum Thema passt',
  },
  {
    value: 'Alltagsszene',
    label: 'Alltagsszene',
    group: 'Szenen & Perspektiven',
    hidden: true,
    parent: 'POV-Story',
    slideCount: 5,
    textAnchor: 'lower',
    preview: 'scene',
    description: 'Ein vertrauter Moment aus dem Alltag als Einstieg und roter Faden.',
    example: 'Zwischen zwei Terminen entsteht ein kleiner Moment zum Durchatmen',
  },
  {
    value: 'Mini-Story',
    label: 'Mini-Story',
    group: 'Szenen & Perspektiven',
    hidden: true,
    parent: 'POV-Story',
    slideCount: 6,
    textAnchor: 'lower',
    preview: 'story',
    description: 'Eine kurze Situation mit einer kleinen Wendung und einem klaren Gedanken.',
    example: 'Ein kurzer Umweg zeigt, was heute wirklich wichtig ist',
  },
  {
    value: 'Frage & Antwort',
    label: 'Frage & Antwort',
    group: 'Szenen & Perspektiven',
    hidden: true,
    parent: 'Wissen einfach erklärt',
    slideCount: 5,
    textAnchor: 'upper',
    preview: 'qa',
    description: 'Eine naheliegende Frage aufnehmen und verständlich beantworten.',
    example: 'Was hilft, wenn eine Pause gerade nicht leichtfällt?',
  },
  {
    value: 'Persönliche Reflexion',
    label: 'Persönliche Reflexion',
    group: 'Szenen & Perspektiven',
    hidden: true,
    parent: 'Zitat-Stack',
    slideCount: 5,
    textAnchor: 'center',
    preview: 'reflect',
    description: 'Einen persönlichen Gedanken anbieten, ohne eine eigene Erfahrung zu erfinden.',
    example: 'Ein Gedanke darüber, wie kleine Entscheidungen den Tag verändern',
  },
  {
    value: 'Überraschender Vergleich',
    label: 'Vergleich',
    group: 'Szenen & Perspektiven',
    slideCount: 5,
    textAnchor: 'center',
    preview: 'compare',
    description: 'Zwei unerwartete Dinge vergleichen und daraus eine neue Sicht ableiten.',
    example: 'Eine Bildschirmpause ist eher wie ein Fenster als wie ein Stopp-Schild',
  },
  {
    value: 'Perspektivwechsel',
    label: 'Perspektivwechsel',
    group: 'Szenen & Perspektiven',
    hidden: true,
    parent: 'Überraschender Vergleich',
    slideCount: 5,
    textAnchor: 'center',
    preview: 'compare',
    description: 'Dasselbe Thema aus einer anderen Rolle, Sichtweise oder Entfernung betrachten.',
    example: 'Dasselbe Ritual aus Sicht des Körpers, der Umgebung und des nächsten Schritts',
  },
  {
    value: 'Ruhiger Impuls',
    label: 'Ruhiger Impuls',
    group: 'Szenen & Perspektiven',
    hidden: true,
    parent: 'Zitat-Stack',
    slideCount: 4,
    textAnchor: 'center',
    preview: 'calm',
    description: 'Ein stiller, offener Gedanke mit Raum zum eigenen Einordnen.',
    example: 'Ein ruhiger Moment zwischen Reiz und Reaktion',
  },
  {
    value: 'Wissen einfach erklärt',
    label: 'Erklärt',
    group: 'Praktische Struktur',
    slideCount: 6,
    textAnchor: 'upper',
    preview: 'explain',
    description: 'Einen Begriff oder Zusammenhang in wenigen klaren Schritten erklären.',
    example: 'Warum ein bewusster Wechsel leichter wird, wenn der nächste Schritt klein ist',
  },
  {
    value: 'How-to',
    label: 'How-to',
    group: 'Praktische Struktur',
    hidden: true,
    parent: 'Schritt für Schritt',
    slideCount: 5,
    textAnchor: 'upper',
    preview: 'steps',
    description: 'Eine konkrete Anleitung, die direkt zu einem kleinen Ergebnis führt.',
    example: 'Drei einfache Schritte für eine kurze Pause',
  },
  {
    value: 'Fehler & Lösung',
    label: 'Fehler & Lösung',
    group: 'Praktische Struktur',
    hidden: true,
    parent: 'Mythos & Wahrheit',
    slideCount: 5,
    textAnchor: 'upper',
    preview: 'fix',
    description: 'Ein häufiges Hindernis einordnen und eine machbare Lösung zeigen.',
    example: 'Wenn aus einer kurzen Pause endloses Scrollen wird',
  },
  {
    value: 'Checkliste',
    label: 'Checkliste',
    group: 'Praktische Struktur',
    hidden: true,
    parent: 'Tipp-Liste',
    slideCount: 6,
    textAnchor: 'upper',
    preview: 'list',
    description: 'Mehrere kleine Punkte übersichtlich zum Prüfen oder Ausprobieren sammeln.',
    example: 'Vier Zeichen für einen guten nächsten Schritt',
  },
  {
    value: 'Mythos & Wahrheit',
    label: 'Mythos & Fakt',
    group: 'Praktische Struktur',
    slideCount: 5,
    textAnchor: 'upper',
    preview: 'fix',
    description: 'Eine verbreitete Annahme einer hilfreichen, belegbaren Einordnung gegenüberstellen.',
    example: 'Eine Pause muss nicht lang sein, um einen Unterschied zu machen',
  },
  {
    value: 'Schritt für Schritt',
    label: 'Schritte',
    group: 'Praktische Struktur',
    slideCount: 6,
    textAnchor: 'upper',
    preview: 'steps',
    description: 'Einen Ablauf in einer verständlichen Reihenfolge begleiten.',
    example: 'Vom ersten Signal bis zur bewussten nächsten Handlung',
  },
  {
    value: 'Tipp-Liste',
    label: 'Liste',
    group: 'Social-Formate',
    slideCount: 7,
    textAnchor: 'upper',
    preview: 'list',
    aliases: ['5 Tipps'],
    description: 'Fünf konkrete, nummerierte Tipps zu einem klaren Ziel – ein Tipp pro Slide.',
    example: '5 Handgriffe, mit denen dein Schreibtisch in zwei Minuten frei ist',
  },
  {
    value: 'POV-Story',
    label: 'Story',
    group: 'Social-Formate',
    slideCount: 6,
    textAnchor: 'lower',
    preview: 'pov',
    description: 'Ein wiedererkennbarer Moment aus der Du-Perspektive, Slide für Slide erzählt.',
    example: 'POV: Du wolltest nur kurz aufs Handy schauen …',
  },
  {
    value: 'Vorher/Nachher',
    label: 'Vorher/Nachher',
    group: 'Social-Formate',
    slideCount: 5,
    textAnchor: 'upper',
    preview: 'before-after',
    description: 'Einen Ausgangszustand und eine realistische Veränderung nebeneinanderstellen.',
    example: 'Vorher: volle Spüle am Abend. Nachher: ein Fünf-Minuten-Ritual',
  },
  {
    value: 'Zitat-Stack',
    label: 'Zitate & Gedanken',
    group: 'Social-Formate',
    slideCount: 6,
    textAnchor: 'center',
    preview: 'quote',
    description: 'Kurze, starke Sätze zu einem Thema – ein Satz pro Slide, ohne erfundene Zitate.',
    example: 'Sätze, die an vollen Tagen Ruhe geben',
  },
  {
    value: 'App-Promo',
    label: 'Produkt',
    group: 'Social-Formate',
    slideCount: 6,
    textAnchor: 'upper',
    preview: 'promo',
    aliases: ['App- & Produkt-Promo'],
    description:
      'Ein echtes Problem zeigen, dein Produkt ehrlich einordnen und mit einem klaren nächsten Schritt enden.',
    example: 'Du vergisst ständig, was du dir vorgenommen hast? So hilft dir die App',
  },
  {
    value: 'Produkt-Use-Case',
    label: 'Produkt im Alltag (optional)',
    group: 'Optional',
    hidden: true,
    parent: 'App-Promo',
    slideCount: 5,
    textAnchor: 'upper',
    preview: 'promo',
    description: 'Ein vorhandenes Produkt nur dort einordnen, wo es im Alltag tatsächlich hilft.',
    example: 'Ein konkreter Moment, in dem eine belegte Funktion unterstützen kann',
  },
]

/** The order also gives each format its first photo in the live preview. */
export const CREATOR_FORMATS: readonly CreatorFormat[] = deepFreeze(formats)
export const creatorFormatValues: readonly string[] = Object.freeze(CREATOR_FORMATS.map(({ value }) => value))
export const visibleCreatorFormats: readonly CreatorFormat[] = Object.freeze(
  CREATOR_FORMATS.filter(({ hidden }) => !hidden),
)
export const visibleCreatorFormatValues: readonly string[] = Object.freeze(
  visibleCreatorFormats.map(({ value }) => value),
)

const formatsByValue = new Map<unknown, CreatorFormat>(
  CREATOR_FORMATS.map((format) => [format.value, format]),
)

/** The visible structure that a format belongs to. */
export function creatorFormatParent(value: unknown): string {
  const format = formatsByValue.get(value)
  return format ? (format.parent ?? format.value) : DEFAULT_CREATOR_FORMAT
}

export function creatorFormatTextAnchor(value: unknown): TextPosition {
  return formatsByValue.get(value)?.textAnchor ?? 'center'
}

export function creatorFormatSlideCount(value: unknown): number {
  return formatsByValue.get(value)?.slideCount ?? 6
}

const lowerCased = (entries: [string, string][]) =>
  new Map(entries.map(([name, value]) => [name.toLowerCase(), value]))

const valuesAndFormerLabels = lowerCased(
  CREATOR_FORMATS.flatMap(({ value, label, hidden, aliases = [] }) =>
    [value, ...aliases, ...(hidden ? [label] : [])].map((name): [string, string] => [name, value]),
  ),
)
const starterNames = lowerCased(
  Object.entries(STARTER_FORMATS).flatMap(([id, { de, en, creator }]) =>
    [id, de, en].map((name): [string, string] => [name, creator]),
  ),
)
const visibleLabels = lowerCased(visibleCreatorFormats.map(({ value, label }) => [label, value]))

/** Turns a stored value, a label, a starter format or a Discover concept into a format of the catalogue. */
export function normalizeCreatorFormat(value: unknown, fallback: string = DEFAULT_CREATOR_FORMAT): string {
  const text = String(value ?? '').trim()
  if (formatsByValue.has(text)) return text
  const key = text.toLowerCase()
  // Older meanings come first, so "Story" keeps leading to the short story and not to the visible label.
  return (
    valuesAndFormerLabels.get(key) ??
    starterNames.get(key) ??
    creatorFormatForConcept(text) ??
    creatorFormatForConcept(key) ??
    visibleLabels.get(key) ??
    fallback
  )
}
