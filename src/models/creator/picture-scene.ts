import { oneLine } from '../core/text.ts'
import { mainWords } from '../slide/slide-words.ts'

/** How ideas begin that come from what a slide says, and not from the photo of a template. */
export const OWN_SUBJECT = 'Original portrait 9:16 background'

export interface SlideWords {
  title: string
  body: string
}

const shownWords = (slide: SlideWords) =>
  Object.values(mainWords(slide)).map(oneLine).filter(Boolean).join(' – ')

interface PlannedPicture extends SlideWords {
  imagePrompt?: string
  sceneWords?: SlideWords
}

/**
 * What a picture is ordered with. Words that were changed since may be about something else than the scene, or say the
 * same anew: the image AI can tell. Without the scene, it would have nothing but a slogan to go by.
 */
export function pictureOrder(planned: PlannedPicture, now: SlideWords): string {
  const { imagePrompt: idea = '', sceneWords = planned } = planned
  const words = shownWords(now)
  if (!words || !idea.startsWith(OWN_SUBJECT) || words === shownWords(sceneWords)) return idea
  return `${idea.replace(/[.\s]*$/, '.')} The slide was reworded since, and now says: “${words}”. Keep the scene if it fits these words. If they are about something else, show their subject instead, in the same look, and nothing of the earlier one. Never draw the words.`
}
