import { AppError } from './app-error.ts'

export const UNREACHABLE = 'Radarez auf deinem Mac ist gerade nicht erreichbar'

/** The service is away: nothing was refused, and nothing has arrived. */
export const isUnreachable = (error: unknown): boolean =>
  error instanceof AppError && error.message === UNREACHABLE

/** Of a picture that is there, and that a cloud or the disk doesn't hand out just now. */
export const UNREADABLE =
  'Das lokale Originalbild ist derzeit nicht lesbar oder nur als iCloud-Platzhalter verfügbar. Bitte die Datei vollständig laden und erneut versuchen.'
