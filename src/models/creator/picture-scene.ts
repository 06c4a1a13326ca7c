import { oneLine } from '../core/text.ts'
import { plainText } from '../slide/text-spans.ts'

/** How ideas begin that come from what a slide says, and not from the photo of a template. */
export const OWN_SUBJECT = 'Original portrait 9:16 background'
export const BACKGROUND_ONLY = `${OWN_SUBJECT} only. NO lettering, captions, logos or interface.`
/** The last part of a creation's image idea. All before it is the look of its slideshow. */
export const SCENE = 'Scene: '

export interface SlideWords {
  title: string
  body: string
}

const shownWords = ({ title, body }: SlideWords) =>
  [title, body]
    .map((text) => oneLine(plainText(text)))
    .filter(Boolean)
    .join(' – ')

interface PlannedPicture extends SlideWords {
  imagePrompt?: string
  sceneWords?: SlideWords
}

/** The image idea of a slide that says something else now. One that its person wrote stays as it is. */
export function withSceneOf(now: SlideWords, idea: string): string {
  const words = shownWords(now)
  const at = idea.indexOf(SCENE)
  return words && at >= 0 && idea.startsWith(BACKGROUND_ONLY) ? idea.slice(0, at) + SCENE + words : idea
}

/**
 * What a picture is ordered with. Words that its person has changed since may be about something else than the scene,
 * or only shorter: the image AI can tell.
 */
export function pictureOrder(planned: PlannedPicture, now: SlideWords): string {
  const { imagePrompt: idea = '', sceneWords = planned } = planned
  const words = shownWords(now)
  if (!words || !idea.startsWith(OWN_SUBJECT) || words === shownWords(sceneWords)) return idea
  return `${idea.replace(/[.\s]*$/, '.')} The slide was reworded since, and now says: “${words}”. Keep the scene if it fits these words. If they are about something else, show their subject instead, in the same look, and nothing of the earlier one. Never draw the words.`
}
