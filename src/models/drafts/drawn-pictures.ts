// What an AI drew for one slideshow lies among the photos that its owner uploaded. Its name tells it apart.

export const creationPictureName = (index: number): string => `Eigene Version · Bild ${index + 1}`
export const ASSISTANT_PICTURE_NAME = 'Assistent · Slide-Bild'

export const isDrawnPicture = (name: unknown): boolean =>
  typeof name === 'string' && (name === ASSISTANT_PICTURE_NAME || /^Eigene Version · Bild \d+$/.test(name))
