import type { JsonRecord } from '../../models/core/json.ts'
import { wishedSlideCount } from '../../models/creator/creation-wishes.ts'
import { normalizeCreatorFormat } from '../../models/creator/creator-formats.ts'
import type { AppState } from './app-types.ts'
import { draftBrand } from './brand-facts.ts'

/** What the service makes a slideshow from. */
export function creationBody(state: AppState, idea: string): JsonRecord {
  const { format, creatorOptions, ideaSlideCount, generateImages, ai, hookStyle } = state.draft
  const { brand, benefit = '', language } = draftBrand(state)
  return {
    idea,
    format: normalizeCreatorFormat(format),
    creatorOptions,
    language,
    brand,
    benefit,
    slideCount: wishedSlideCount(ideaSlideCount),
    generateImages,
    ai,
    ...(hookStyle && { hookStyle }),
  }
}

/** The same from an approved storyboard, whose own choices win. */
export function buildBody(state: AppState, input: JsonRecord, idea: string): JsonRecord {
  const { hookStyle: _, ...body } = creationBody(state, idea)
  return {
    ...body,
    ...(input.format ? { format: normalizeCreatorFormat(input.format) } : {}),
    ...(input.creatorOptions ? { creatorOptions: input.creatorOptions } : {}),
    ...(input.language ? { language: input.language } : {}),
    ...(input.hookStyle ? { hookStyle: input.hookStyle } : {}),
    slideCount: wishedSlideCount(input.slideCount),
    // Only slideshows with pictures are planned, whatever the brief says by now.
    generateImages: true,
    ai: true,
    storyboardId: input.storyboardId,
  }
}
