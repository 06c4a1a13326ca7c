import { AppError } from '../models/core/app-error.ts'

/** What the first bytes say. Many a picture from the web is saved under the name of another kind. */
async function typeOf(picture: Blob): Promise<string> {
  const head = String.fromCharCode(...new Uint8Array(await picture.slice(0, 12).arrayBuffer()))
  if (head.startsWith('\x89PNG')) return 'image/png'
  if (head.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  return /^RIFF.{4}WEBP/s.test(head) ? 'image/webp' : picture.type
}

/** A picture as text, to be sent or stored. */
export async function readAsDataUrl(picture: Blob): Promise<string> {
  const type = await typeOf(picture).catch(() => picture.type)
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(new AppError('Dein Bild konnte nicht gelesen werden.'))
    reader.readAsDataURL(picture.slice(0, picture.size, type))
  })
}
