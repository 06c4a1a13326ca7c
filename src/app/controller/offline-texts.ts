import type { JsonRecord } from '../../models/core/json.ts'
import { prepareCreatorSlides } from '../../models/creator/art-direction.ts'
import { outlineOf } from '../../models/creator/offline-outline.ts'

/** What the service answers for an idea without AI, for when it is away. */
export function writeOffline(request: JsonRecord & { topic: string; slideCount: number }): {
  slides: unknown[]
} {
  const slides = outlineOf(request).map((card) => ({ ...card }))
  return { slides: prepareCreatorSlides({ slides }, request) }
}
