import { AppError } from '../core/app-error.ts'

// What no slideshow can be made of a template without.

export const lookMissing = () =>
  new AppError('Diese Vorlage ist nicht mehr verfügbar.', { code: 'look-missing' })

export const photosMissing = () =>
  new AppError('Keine eigenen Fotos gefunden. Lade Fotos hoch oder nimm die Startfotos.', {
    code: 'no-photos',
  })
