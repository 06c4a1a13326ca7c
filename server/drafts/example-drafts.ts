import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { DraftBrands } from './draft-routes.ts'

/** The example slideshows of earlier builds, with their number of slides. */
const exampleSlides = new Map([
  ['fitness-story', 2],
  ['faith-reflection', 10],
  ['everyday-finds', 11],
])

/**
 * True for an example from an earlier build that nobody has touched: those are no longer shown. Every save
 * makes an example the person's own, and it stays.
 */
export function isUntouchedBundledExample(draft: JsonRecord): boolean {
  const { example, exampleKey, id, slides, source, sourceImageRightsConfirmed } = draft
  const key = String(exampleKey)
  const count = exampleSlides.get(key)
  if (!example || count === undefined) return false
  return (
    new RegExp(`^example-${key}-[\\w-]+$`).test(String(id)) &&
    Date.parse(String(draft.updatedAt)) <= Date.parse(String(draft.createdAt)) &&
    Array.isArray(slides) &&
    slides.length === count &&
    slides.every(isUntouchedSlide) &&
    isRecord(source) &&
    source.id === null &&
    sourceImageRightsConfirmed !== true
  )
}

function isUntouchedSlide(slide: unknown): boolean {
  return (
    isRecord(slide) &&
    slide.title === '' &&
    slide.body === '' &&
    slide.imagePrompt === '' &&
    Array.isArray(slide.layers) &&
    slide.layers.length === 0 &&
    typeof slide.image === 'string' &&
    /^(?:\/media\/example-[\w-]+\.jpg)?$/.test(slide.image)
  )
}

/** Older interfaces still ask for examples at their first start. */
export function createExamplesRoute({ workspaceFor }: Pick<DraftBrands, 'workspaceFor'>): RouteHandler {
  return async (request, response, { path }) => {
    if (path !== '/api/onboarding/examples' || request.method !== 'POST') return false
    workspaceFor(workspaceFromRequest(request, await body(request, 4096)))
    json(response, 200, { created: 0, reason: 'retired' })
    return true
  }
}
