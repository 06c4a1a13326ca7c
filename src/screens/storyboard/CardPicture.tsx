/*
 * Shows a card either as its still image or as a preview of the slide made from its words. Title
 * and body settle first, so fast typing doesn't rebuild the slide at each keystroke.
 */
import { type JSX, memo, useMemo } from 'react'
import { useSettledValue } from '../../clients/use-settled-value.ts'
import { LazySlidePreview } from '../../features/slides/LazySlidePreview.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import type { PublicCard } from '../../models/storyboard/storyboard-cards.ts'
import { type CardLook, cardSlide } from './storyboard-slide.ts'

interface CardPictureProps extends CardLook {
  card: PublicCard
  index: number
  /** Of the original that it is modelled on. */
  alt: string
}

/** A card's original, else the slide that it becomes, a moment after the typing. */
export const CardPicture = memo(function CardPicture({
  card,
  index,
  alt,
  creatorOptions,
  topic,
  format,
  language,
  total,
}: CardPictureProps): JSX.Element {
  const title = useSettledValue(card.title, 150)
  const body = useSettledValue(card.body, 150)
  const { textPosition, icon, still } = card
  // Depends on single fields and not on `card`, so a new card object with the same words keeps the
  // same slide.
  const slide = useMemo(
    () =>
      cardSlide({ title, body, textPosition, icon }, index, {
        creatorOptions,
        topic,
        format,
        language,
        total,
      }),
    [title, body, textPosition, icon, index, creatorOptions, topic, format, language, total],
  )
  // Comes after the hooks, which have to run in the same order with or without a still.
  if (still) return <ThumbnailImage src={still} alt={alt} sizes="400px" />
  return <LazySlidePreview slide={slide} index={index} total={total} language={language} />
})
