import { deepFreeze } from '../core/deep-freeze.ts'

export interface FormatGuide {
  /** One word for each slide, from the cover to the closing slide; "…" stands for a run of numbered slides. */
  readonly roles: readonly string[]
  /** What the structure suits; only visible formats have it. */
  readonly bestFor?: string
}

/** What the slides of a format are for, by the format's value. */
export const formatGuides = deepFreeze<Record<string, FormatGuide>>({
  'Passend zum Thema': {
    roles: ['Einstieg', 'Moment', 'Wendepunkt', 'Impuls'],
    bestFor: 'Wenn du dir unsicher bist',
  },
  'Tipp-Liste': {
    roles: ['Versprechen', 'Tipp 1', 'Tipp 2', '…', 'Fazit'],
    bestFor: 'Routinen, How-tos, Ratschläge zum Speichern',
  },
  'Schritt für Schritt': {
    roles: ['Ziel', 'Schritt 1', 'Schritt 2', '…', 'Ergebnis'],
    bestFor: 'Anleitungen mit klarer Reihenfolge',
  },
  Checkliste: { roles: ['Wofür', 'Punkt', 'Punkt', '…', 'Fertig'] },
  'Fehler & Lösung': { roles: ['Fehler', 'Warum', 'Besser so', 'Nächster Schritt'] },
  'How-to': { roles: ['Aufgabe', 'Schritt', 'Schritt', 'Ergebnis'] },
  'POV-Story': {
    roles: ['Szene', 'Gefühl', 'Wendung', 'Auflösung'],
    bestFor: 'Nachfühlbare Momente, Kommentare, Apps im Alltag',
  },
  'Mini-Story': { roles: ['Anfang', 'Wendepunkt', 'Was bleibt'] },
  'Vorher/Nachher': {
    roles: ['Vorher', 'Veränderung', 'Nachher', 'Probier es'],
    bestFor: 'Sichtbare Veränderung: Räume, Routinen, Gewohnheiten',
  },
  Alltagsszene: { roles: ['Alltag', 'Entdeckung', 'Impuls'] },
  'Mythos & Wahrheit': {
    roles: ['Mythos', 'Fakt', 'Beispiel', 'Merke'],
    bestFor: 'Wissen, Aufklärung, Diskussionen',
  },
  'Zitat-Stack': {
    roles: ['Thema', 'Zitat', 'Zitat', '…', 'Gedanke'],
    bestFor: 'Zitate, Verse, Gedanken zum Speichern',
  },
  'Wissen einfach erklärt': {
    roles: ['Frage', 'Erklärung', 'Beispiel', 'Merke'],
    bestFor: 'Erklärungen, Lernen, Fakten',
  },
  'Frage & Antwort': { roles: ['Frage', 'Antwort', 'Beispiel', 'Fazit'] },
  'Überraschender Vergleich': {
    roles: ['Vergleich', 'Seite A', 'Seite B', 'Erkenntnis'],
    bestFor: 'Aha-Momente, neue Blickwinkel',
  },
  'Persönliche Reflexion': { roles: ['Gedanke', 'Vertiefung', 'Frage an dich'] },
  'Ruhiger Impuls': { roles: ['Impuls', 'Gedanke', 'Einladung'] },
  Perspektivwechsel: { roles: ['Gewohnte Sicht', 'Neue Sicht', 'Impuls'] },
  'App-Promo': { roles: ['Problem', 'Lösung', 'So geht’s', 'Aufruf'], bestFor: 'Apps, Produkte, Angebote' },
  'Produkt-Use-Case': { roles: ['Situation', 'Produkt', 'Ergebnis'] },
})

export function formatGuide(format: string): FormatGuide | null {
  return Object.hasOwn(formatGuides, format) ? (formatGuides[format] ?? null) : null
}
