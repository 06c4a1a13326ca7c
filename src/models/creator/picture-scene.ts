import { clipText } from '../core/clip-text.ts'
import { oneLine } from '../core/text.ts'
import { PLANNED_FOR } from '../drafts/kept-idea.ts'
import { withSubject } from '../drafts/source-snapshot.ts'
import { mainWords } from '../slide/slide-words.ts'

/** How ideas begin that come from what a slide says, and not from the photo of a template. */
export const OWN_SUBJECT = 'Original portrait 9:16 background'

export interface SlideWords {
  title: string
  body: string
}

/** With the idea that is written on it, where that counts. */
export type ShownSlide = SlideWords & { imagePrompt?: string }

const shownWords = (slide: SlideWords) =>
  Object.values(mainWords(slide)).map(oneLine).filter(Boolean).join(' – ')

interface PlannedPicture extends SlideWords {
  imagePrompt?: string
  sceneWords?: SlideWords
}

/** An idea as its person reads it. Once they write on it, it is theirs, whatever their slide says. */
export const readableIdea = (idea: string): string => idea.replace(PLANNED_FOR, '')

/** Where no creation remembers them, the idea itself keeps the words that its scene was planned for. */
export function withPlannedWords<Slide extends PlannedPicture>(slide: Slide): Slide {
  const { imagePrompt: idea = '' } = slide
  if (!idea.startsWith(OWN_SUBJECT)) return slide
  const note = ` Planned for: “${shownWords(slide)}”`
  return { ...slide, imagePrompt: clipText(idea, 3000 - note.length) + note }
}

/** Whether its person has written another idea on the slide since, which no longer belongs to a picture sent along. */
export const hasOwnIdea = ({ imagePrompt = '' }: PlannedPicture, now: ShownSlide): boolean =>
  Boolean(now.imagePrompt) && now.imagePrompt !== clipText(imagePrompt, 3000)

/**
 * What a picture is ordered with. Words that were changed since may be about something else than the scene, or say the
 * same anew: the image AI can tell. Without the scene, it would have nothing but a slogan to go by. Whoever has written
 * another idea on the slide wants that one: the first may have been refused.
 */
export function pictureOrder(planned: PlannedPicture, now: ShownSlide): string {
  const { imagePrompt = '', sceneWords = planned } = planned
  if (hasOwnIdea(planned, now)) return withSubject(readableIdea(now.imagePrompt ?? ''), mainWords(now))
  const [, plannedFor = shownWords(sceneWords)] = PLANNED_FOR.exec(imagePrompt) ?? []
  const idea = readableIdea(imagePrompt)
  const words = shownWords(now)
  if (!words || !idea.startsWith(OWN_SUBJECT) || words === plannedFor) return idea
  return `${idea.replace(/[.\s]*$/, '.')} The slide was reworded since, and now says: “${words}”. Keep the scene if it fits these words. If they are about something else, show their subject instead, in the same look, and nothing of the earlier one. Never draw the words.`
}
