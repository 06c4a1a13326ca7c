import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { type AssistantBrands, createAssistantRoutes, type SlidePhoto } from './assistant-routes.ts'
import { createSlidePhotos, type SlidePhotoOptions } from './slide-photo.ts'

interface AssistantOptions extends Pick<SlidePhotoOptions, 'media' | 'generateImage'> {
  core: ServiceCore
  brands: AssistantBrands
  generate: GenerateSelected
}

/** The assistant: it answers and proposes, and never does anything itself. */
export function createAssistant({ core, brands, generate, media, generateImage }: AssistantOptions) {
  const { store, now } = core
  const makePhoto = createSlidePhotos({ store, media, generateImage, now })
  const underWay = new Map<string, Promise<SlidePhoto>>()
  return {
    /** Whether a photo is being made for a slide of this slideshow. */
    isDrawingFor: (draftId: string) => [...underWay.keys()].some((wish) => JSON.parse(wish)[1] === draftId),
    routes: createAssistantRoutes({ brands, generate, makePhoto, underWay }),
  }
}
