/** What an image on a slide may show: a picture of the local media store, or one held in the address itself. */
export function isImageSource(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    (/^\/media\/[\w.-]+$/.test(value) ||
      /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z0-9+/=\r\n]+$/.test(value))
  )
}
