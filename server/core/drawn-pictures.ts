import { textForm } from '../../src/models/core/text.ts'

/** What an AI drew for a slide lies among the photos of its brand, and is known by its name. */
export const SLIDE_PICTURE = 'Assistent · Slide-Bild'
export const creationPicture = (index: number): string => `Eigene Version · Bild ${index + 1}`

export const isDrawn = ({ name }: { name?: unknown }): boolean =>
  name === SLIDE_PICTURE || /^Eigene Version · Bild \d+$/.test(textForm(name))
