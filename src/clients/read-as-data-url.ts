import { AppError } from '../models/core/app-error.ts'

/** A picture as text, to be sent or stored. */
export function readAsDataUrl(picture: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(new AppError('Dein Bild konnte nicht gelesen werden.'))
    reader.readAsDataURL(picture)
  })
}
