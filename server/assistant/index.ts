import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { ServiceCore } from '../core/service-core.ts'
import {
  type AssistantBrands,
  type AssistantRoutesOptions,
  createAssistantRoutes,
  type SlidePhoto,
} from './assistant-routes.ts'
import { createSlidePhotos, type SlidePhotoOptions } from './slide-photo.ts'

interface AssistantOptions
  extends Pick<SlidePhotoOptions, 'media' | 'generateImage'>,
    Pick<AssistantRoutesOptions, 'isMadeElsewhere' | 'orderOf'> {
  core: ServiceCore
  brands: AssistantBrands
  generate: GenerateSelected
}

/** The assistant: it answers and proposes, and never does anything itself. */
export function createAssistant({
  core,
  brands,
  generate,
  media,
  generateImage,
  isMadeElsewhere,
  orderOf,
}: AssistantOptions) {
  const { store, data, now } = core
  const makePhoto = createSlidePhotos({ store, data, media, generateImage, now })
  const underWay = new Map<string, Promise<SlidePhoto>>()
  return {
    /** Whether a photo is being made for this slide of a slideshow, or for any. */
    isDrawingFor: (draftId: string, slide?: number) =>
      [...underWay.keys()]
        .map((wish) => JSON.parse(wish))
        .some(([, draft, place]) => draft === draftId && (slide === undefined || place === slide)),
    routes: createAssistantRoutes({ brands, generate, makePhoto, underWay, isMadeElsewhere, orderOf }),
  }
}
