import { creatorStyleHasNoImages, normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { creatorSlideLook, designInDeck } from '../../models/creator/creator-slide-design.ts'
import { moodGround } from '../../models/creator/preview-deck.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import type { PublicCard } from '../../models/storyboard/storyboard-cards.ts'

export interface CardLook {
  creatorOptions: unknown
  topic: string
  format: string
  language: string
  total: number
}

/** A card as the slide that it becomes, its photo still to come. */
export function cardSlide(
  { title, body, textPosition, icon }: Pick<PublicCard, 'title' | 'body' | 'textPosition' | 'icon'>,
  index: number,
  { creatorOptions, topic, format, language, total }: CardLook,
): Slide {
  const options = normalizeCreatorOptions(creatorOptions)
  const visual = textPosition && { textPosition }
  const look = creatorSlideLook({ title, body, visual, icon }, index, {
    creatorOptions: options,
    topic: topic.toLowerCase(),
    format,
    language,
    total,
  })
  const inDeck = designInDeck(look.design, index, { creatorOptions: options, total })
  const design = creatorStyleHasNoImages(options.style)
    ? inDeck
    : { ...inDeck, background: moodGround(options.mood) }
  return { title, body, image: '', imagePrompt: '', design, layers: look.layers }
}
