import { isRecord, type JsonRecord } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { slideMapping } from '../drafts/slide-mapping.ts'
import { validateVideoDuration, validateVideoTransition } from '../video/stored-timing.ts'
import { repairDesign, repairNativeTypography } from './design-contract.ts'
import { normalizeClientLayers } from './layers.ts'
import { migrateSlide } from './slide-schema.ts'
import type { Slide, TextRole } from './slide-types.ts'
import { clipTextSpans } from './text-spans.ts'

/** Visible characters; colour markup comes on top. */
export const SLIDE_TEXT_LENGTH: Readonly<Record<TextRole, number>> = Object.freeze({ title: 150, body: 600 })

/** A title or body as it is stored. Cutting never leaves half a colour mark that would show as text. */
export function storedSlideText(value: unknown, role: TextRole): string {
  return clipTextSpans(value, SLIDE_TEXT_LENGTH[role])
}

function validOrNothing<Value>(read: () => Value): Value | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

/**
 * Reads a stored slide of any age or origin into one that the editor can show and the service takes back.
 * Fields that this file doesn't know stay as they are.
 */
export function openStoredSlide(stored: unknown): Slide | null {
  if (typeof stored === 'string' && stored.trim()) return openStoredSlide({ title: stored })
  if (!isRecord(stored)) return null
  const {
    nativeTypography,
    videoDurationSeconds,
    videoTransition,
    sourceIndex,
    sourceSlide,
    ...slide
  }: JsonRecord = migrateSlide<JsonRecord>(stored)
  const typography = repairNativeTypography(nativeTypography)
  const duration = validOrNothing(() => validateVideoDuration(videoDurationSeconds))
  const transition = validOrNothing(() => validateVideoTransition(videoTransition))
  return {
    ...slide,
    title: storedSlideText(slide.title, 'title'),
    body: storedSlideText(slide.body, 'body'),
    image: textForm(slide.image),
    imagePrompt: textForm(slide.imagePrompt),
    design: repairDesign(slide.design),
    layers: normalizeClientLayers(slide.layers),
    ...(typography && { nativeTypography: typography }),
    ...(duration && { videoDurationSeconds: duration }),
    ...(transition && { videoTransition: transition }),
    ...validOrNothing(() => slideMapping({ sourceIndex, sourceSlide })),
  }
}

export function openStoredSlides(stored: unknown): Slide[] {
  if (!Array.isArray(stored)) return []
  return stored.map(openStoredSlide).filter((slide) => slide !== null)
}
