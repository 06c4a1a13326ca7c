import type { JsonRecord } from '../../src/models/core/json.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { createFallbackPhotos, type FallbackPhotosOptions } from './fallback-photos.ts'

/** Times, planned posts and automations. Answers as for a feature that isn't set up. */
export function createPlanning(options: FallbackPhotosOptions) {
  return {
    cancelRun: (): JsonRecord | null => null,
    schedulePass: (): void => {},
    processPass: async (): Promise<void> => {},
    photos: {
      fallbackPhotos: createFallbackPhotos(options),
    },
    routes: [] as RouteHandler[],
  }
}
