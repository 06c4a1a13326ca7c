import { deepFreeze } from '../core/deep-freeze.ts'

export interface StarterFormat {
  readonly de: string
  readonly en: string
  /** The creator format that a draft made from such a template carries. */
  readonly creator: string
}

const format = (de: string, en: string, creator: string): StarterFormat => ({ de, en, creator })

/** The formats of the starter gallery. Their labels are shown as they stand. */
export const STARTER_FORMATS = deepFreeze({
  list: format('Liste', 'List', 'Tipp-Liste'),
  pov: format('POV-Story', 'POV story', 'POV-Story'),
  'before-after': format('Vorher/Nachher', 'Before/after', 'Vorher/Nachher'),
  mistakes: format('Fehler', 'Mistakes', 'Fehler & Lösung'),
  notes: format('Notizen-Look', 'Notes look', 'Checkliste'),
  'big-words': format('Große Worte', 'Big words', 'Ruhiger Impuls'),
  quote: format('Zitat', 'Quote', 'Zitat-Stack'),
  promo: format('App-Promo', 'App promo', 'App-Promo'),
  compare: format('A oder B', 'This or that', 'Überraschender Vergleich'),
  lessons: format('Lektionen', 'Lessons learned', 'Persönliche Reflexion'),
  routine: format('Routine', 'Routine', 'Schritt für Schritt'),
  myths: format('Mythen', 'Myths', 'Mythos & Wahrheit'),
})

export type StarterFormatId = keyof typeof STARTER_FORMATS
