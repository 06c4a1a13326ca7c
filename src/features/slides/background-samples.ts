import { useEffect, useMemo, useState } from 'react'
import { useAnotherTry } from '../../clients/use-another-try.ts'
import { whenIdle } from '../../clients/when-idle.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { UNREACHABLE, UNREADABLE } from '../../models/core/unreachable.ts'
import {
  backgroundSignature,
  type LuminanceSample,
  regionLuminance,
} from '../../models/slide/contrast-sampling.ts'
import type { Frame, Slide } from '../../models/slide/slide-types.ts'
import { drawSlide } from '../../render/slide-renderer.ts'
import type { SlideLook } from '../../render/video/slide-assets.ts'

const WIDTH = 270
const HEIGHT = 338
const PAUSE_MS = 180
const MOST_SAMPLES = 120

/** The pixels behind the texts, by what the background is made of; null where it can't be drawn. */
const samples = new Map<string, Uint8ClampedArray | null>()

/** How light it is behind each text. Most texts of a long slideshow are as they were at the last check. */
const measured = new WeakMap<Uint8ClampedArray, Map<string, LuminanceSample | null>>()

function lightBehind(pixels: Uint8ClampedArray, box: Frame): LuminanceSample | null {
  const known = measured.get(pixels) ?? new Map<string, LuminanceSample | null>()
  measured.set(pixels, known)
  const place = [box.x, box.y, box.width, box.height].join()
  if (!known.has(place)) known.set(place, regionLuminance(pixels, WIDTH, HEIGHT, box))
  return known.get(place)!
}

/** Nothing where its photo can't be had just now. */
async function sampleBackground(
  slide: Slide,
  index: number,
  deck: SlideLook,
): Promise<Uint8ClampedArray | null | undefined> {
  const { slides, theme, brand, language } = deck
  const drawn = document.createElement('canvas')
  const small = document.createElement('canvas')
  try {
    const image = slide.image || deck.image
    const options = { hideText: true, hideLayers: true, scale: 0.5 }
    await drawSlide(drawn, slide, index, slides.length, theme, brand, image, language, options)
    small.width = WIDTH
    small.height = HEIGHT
    const context = small.getContext('2d', { willReadFrequently: true })!
    context.drawImage(drawn, 0, 0, WIDTH, HEIGHT)
    return context.getImageData(0, 0, WIDTH, HEIGHT).data
  } catch (error) {
    return [UNREACHABLE, UNREADABLE].includes(messageOf(error)) ? undefined : null
  } finally {
    // Gives the memory back at once.
    drawn.width = 0
    small.width = 0
  }
}

function keepSample(signature: string, sample: Uint8ClampedArray | null): void {
  samples.set(signature, sample)
  for (const oldest of samples.keys()) {
    if (samples.size <= MOST_SAMPLES) break
    samples.delete(oldest)
  }
}

export type BackgroundLuminance = (slideIndex: number, box: Frame) => LuminanceSample | null

/** Tells how light the background under a text is. A new function comes whenever it knows more. */
export function useBackgroundLuminance(deck: SlideLook): BackgroundLuminance {
  const { slides, theme, image, brand, language } = deck
  const [passes, setPasses] = useState(0)
  const { attempt, missed } = useAnotherTry()

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt measures what was missed
  useEffect(() => {
    let isCurrent = true
    let cancelIdle = () => {}
    const idle = () =>
      new Promise<void>((resolve) => {
        cancelIdle = whenIdle(resolve)
      })
    const sample = async () => {
      let learned = false
      for (const [index, slide] of slides.entries()) {
        const signature = slide.design && backgroundSignature(slide, { theme, studioImage: image })
        if (!signature || samples.has(signature)) continue
        await idle()
        if (!isCurrent) return
        const found = await sampleBackground(slide, index, { slides, theme, image, brand, language })
        if (found === undefined) missed()
        else keepSample(signature, found)
        learned ||= found !== undefined
      }
      if (isCurrent && learned) setPasses((count) => count + 1)
    }
    const timer = setTimeout(() => void sample(), PAUSE_MS)
    return () => {
      isCurrent = false
      clearTimeout(timer)
      cancelIdle()
    }
  }, [slides, theme, image, brand, language, attempt])

  return useMemo(
    () => (index, box) => {
      const slide = slides[index]
      if (!slide?.design || passes < 0) return null
      const pixels = samples.get(backgroundSignature(slide, { theme, studioImage: image }))
      return pixels ? lightBehind(pixels, box) : null
    },
    [slides, theme, image, passes],
  )
}
