// How a slideshow is built, not what it is about.

interface ConceptEntry {
  label: string
  hint: string
  /** The creator format that an own version gets. */
  format: string | null
}

/**
 * The one source for keys, labels and formats. `as const` keeps the literal keys that Concept is
 * made from, while `satisfies` checks each entry. The order of the keys is also the order in which
 * the choices are offered, and "other" has to stay because conceptLabel falls back to it.
 */
const concepts = {
  tips: {
    label: 'Liste & Tipps',
    hint: 'Nummerierte Tipps oder Schritte zum Speichern',
    format: 'Tipp-Liste',
  },
  pov: { label: 'POV & Meme', hint: 'Ein nachfühlbarer Moment, oft mit Humor', format: 'POV-Story' },
  story: {
    label: 'Erfahrung & Story',
    hint: 'Eine persönliche Geschichte oder Reise',
    format: 'Mini-Story',
  },
  'before-after': { label: 'Vorher/Nachher', hint: 'Ausgangslage und Ergebnis', format: 'Vorher/Nachher' },
  day: {
    label: 'Alltag & Routine',
    hint: 'Ein Tag oder eine Routine im Ablauf',
    format: 'Alltagsszene',
  },
  myth: { label: 'Mythos & Fakt', hint: 'Irrtum gegen Wahrheit', format: 'Mythos & Wahrheit' },
  compare: { label: 'Vergleich', hint: 'Zwei Dinge nebeneinander', format: 'Überraschender Vergleich' },
  explain: {
    label: 'Wissen & Fragen',
    hint: 'Eine Frage, einfach erklärt',
    format: 'Wissen einfach erklärt',
  },
  quote: { label: 'Zitat & Impuls', hint: 'Starke Sätze zum Innehalten', format: 'Zitat-Stack' },
  promo: { label: 'App & Produkt', hint: 'Eine App oder ein Produkt im Alltag', format: 'App-Promo' },
  aesthetic: {
    label: 'Stimmung ohne Text',
    hint: 'Stimmungsbilder mit wenig Text',
    format: 'Ruhiger Impuls',
  },
  other: { label: 'Weitere Ideen', hint: 'Passt in keine feste Richtung', format: null },
} as const satisfies Record<string, ConceptEntry>

export type Concept = keyof typeof concepts
export type ConceptType = Exclude<Concept, 'other'>

const all = Object.keys(concepts) as Concept[]
/** Without "other", which is what fits none of them. */
export const CONCEPT_TYPES: readonly ConceptType[] = all.filter((concept) => concept !== 'other')

export function isConcept(value: unknown): value is Concept {
  // Own keys only: with `in`, a string such as "constructor" would pass as a concept.
  return typeof value === 'string' && Object.hasOwn(concepts, value)
}

export function conceptLabel(value: unknown): string {
  // Accepts whatever was stored; null or an unknown word gets the label of "other".
  return concepts[isConcept(value) ? value : 'other'].label
}

export function conceptHint(value: Concept): string {
  // Has no fallback, unlike the label. An unchecked string has to pass isConcept first, or reading
  // the hint of a missing entry throws.
  return concepts[value].hint
}

/** The creator format of a Discover concept, or null for any other value. */
export function creatorFormatForConcept(concept: unknown): string | null {
  // Two ways lead to null: an unknown value fails the check, and "other" has null in the table.
  return isConcept(concept) ? concepts[concept].format : null
}
