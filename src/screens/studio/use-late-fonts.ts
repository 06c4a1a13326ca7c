import { useEffect, useRef } from 'react'
import { elementBox, isBaseId, textOf } from '../../models/editor/slide-elements.ts'
import { readabilityFonts } from '../../models/slide/readability.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { areFontsReady, loadTypographyFonts, measureContext } from '../../render/page-fonts.ts'
import { withTextStyle } from './deck-operations.ts'
import { fitElementFrame } from './element-texts.ts'
import { followRefit } from './look-memory.ts'
import type { EditorHost, OpenDeck } from './open-deck.ts'

interface FittedText {
  id: string
  height: number
  /** Typed or resized, and not restyled: such frames are measured another way. */
  isTyped: boolean
}

/** A heading or text without a height of its own gets none: its frame follows by itself. */
const ownHeight = (slide: Slide, id: string): unknown =>
  isBaseId(id) ? slide.design?.[`${id}Height`] : elementBox(slide, id)?.height

/** The texts whose frames have followed a change. */
function fittedTexts(before: Slide, after: Slide): FittedText[] {
  const layers = after.layers.flatMap((layer) => (layer.type === 'text' ? [layer.id] : []))
  return ['title', 'body', ...layers].flatMap((id) => {
    const [earlier, now] = [elementBox(before, id), elementBox(after, id)]
    if (!earlier || !now || ownHeight(before, id) === ownHeight(after, id)) return []
    const isTyped = textOf(before, id) !== textOf(after, id)
    return isTyped || isBaseId(id) ? [{ id, height: now.height, isTyped }] : []
  })
}

function refit(slide: Slide, { id, height, isTyped }: FittedText): Slide {
  // Whoever has drawn the frame larger meanwhile keeps it so.
  if (elementBox(slide, id)?.height !== height) return slide
  if (isTyped) return fitElementFrame(slide, id)
  const font = `${id}FontStyle` as 'titleFontStyle'
  return withTextStyle(slide, { [font]: slide.design?.[font] }, measureContext())
}

/**
 * Frames follow their texts, which have other widths until their font has loaded. Once it is there, the frames are
 * fitted again, as part of the change that they came from. What others have changed, they have fitted themselves.
 */
export function useLateFonts(
  slides: readonly Slide[],
  keys: readonly number[],
  host: EditorHost,
  deck: OpenDeck,
): void {
  const newest = useRef({ slides, keys })
  useEffect(() => {
    const before = newest.current
    newest.current = { slides, keys }
    for (const [index, slide] of slides.entries()) {
      const key = keys[index]!
      const earlier = before.slides[before.keys.indexOf(key)]
      if (!earlier || earlier === slide || host.props().editor.received.has(slide)) continue
      const fonts = readabilityFonts(slide)
      if (areFontsReady(fonts)) continue
      const texts = fittedTexts(earlier, slide)
      if (texts.length === 0) continue
      void loadTypographyFonts(...fonts).then(() => {
        const place = newest.current.keys.indexOf(key)
        const current = newest.current.slides[place]
        if (!current || texts.reduce(refit, current) === current) return
        const shown = deck.slides()
        host.history().joinNext()
        deck.changeSlide((changed) => texts.reduce(refit, changed), place)
        followRefit(shown[place]!, deck.slides()[place]!)
        const { applyAllOffer } = host.state()
        if (applyAllOffer?.deck === shown)
          host.update({ applyAllOffer: { ...applyAllOffer, deck: deck.slides() } })
      })
    }
  }, [slides, keys, host, deck])
}
