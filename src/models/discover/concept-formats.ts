// What a concept found by Discover becomes when the user makes an own version of it.
const conceptFormats = new Map<unknown, string>([
  ['tips', 'Tipp-Liste'],
  ['pov', 'POV-Story'],
  ['story', 'Mini-Story'],
  ['before-after', 'Vorher/Nachher'],
  ['day', 'Alltagsszene'],
  ['myth', 'Mythos & Wahrheit'],
  ['compare', 'Überraschender Vergleich'],
  ['explain', 'Wissen einfach erklärt'],
  ['quote', 'Zitat-Stack'],
  ['promo', 'App-Promo'],
  ['aesthetic', 'Ruhiger Impuls'],
])

/** The creator format of a Discover concept, or null for any other value. */
export function creatorFormatForConcept(concept: unknown): string | null {
  return conceptFormats.get(concept) ?? null
}
