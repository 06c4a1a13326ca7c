/*
 * Turns an automation's settings into sample slides and keeps them in React state. The hook hands
 * its wish to an async builder, which picks one template, loads its deck, deals the given photos
 * over the slides and, for AI images, restyles the first one. The effect stores the result only
 * while its wish is still the current one.
 */
import { useEffect, useState } from 'react'
import type { AutomationInput } from '../../../clients/automations-client.ts'
import { templatePreviewDeck } from '../../../features/starter/template-preview-deck.ts'
import { normalizeCreatorOptions } from '../../../models/creator/creator-looks.ts'
import { lookSampleSlide } from '../../../models/creator/preview-deck.ts'
import type { SlideFormat } from '../../../models/decks/slide-format.ts'
import { dealPhotos } from '../../../models/slide/photo-crop.ts'
import type { Slide } from '../../../models/slide/slide-types.ts'

interface PreviewWish {
  value: AutomationInput
  formats: readonly SlideFormat[]
  /** In place of the first slide's title. */
  hook: string
  /** The photos that will be used. */
  images: readonly string[]
}

/** How the next draft will look; empty without a template. */
async function automationPreviewSlides({ value, formats, hook, images }: PreviewWish): Promise<Slide[]> {
  const { look, language } = value
  // The look's own order decides: the first format id that `formats` also contains wins, and
  // unknown ids are skipped. A starter template counts only when no format is left.
  const [formatId] = look.formatIds.filter((id) => formats.some((format) => format.id === id))
  const [starterId] = look.templateIds
  const template = formatId
    ? ({ kind: 'format', id: formatId } as const)
    : starterId
      ? ({ kind: 'starter', id: starterId } as const)
      : null
  const deck = await templatePreviewDeck(template, { formats, language, hook })
  const found = deck?.slides ?? []
  const slides = images.length > 0 ? found.map(dealPhotos(images)) : found
  const [first, ...rest] = slides
  // Just the AI image source gets the creator's look on its first slide; an empty deck also leaves
  // here, so `first` exists below.
  if (!first || value.images !== 'ai') return slides
  const creatorOptions = normalizeCreatorOptions(value.creatorOptions)
  const { design, layers } = lookSampleSlide(creatorOptions.style, {
    language,
    creatorOptions,
    withImages: false,
  })
  return [{ ...first, design, layers }, ...rest]
}

export function useAutomationPreview({ value, formats, hook, images }: PreviewWish): Slide[] {
  const [slides, setSlides] = useState<Slide[]>([])
  const { look, language, images: source, creatorOptions } = value
  // Compared as text, so a new `value` object with equal contents doesn't load the deck again.
  // `formats` is compared by identity instead: a caller that builds a new array on every render
  // would restart the effect each time.
  const wish = JSON.stringify([look, language, source, creatorOptions, hook, images])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the wish holds all of the value that is drawn
  useEffect(() => {
    // Each run of the effect has its own flag. Without it, a slow answer to an earlier wish could
    // replace the slides of a later one.
    let isWanted = true
    automationPreviewSlides({ value, formats, hook, images }).then(
      (found) => isWanted && setSlides(found),
      () => isWanted && setSlides([]),
    )
    return () => {
      isWanted = false
    }
  }, [wish, formats])
  return slides
}
