import type { JsonRecord } from '../../src/models/core/json.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { createFallbackPhotos, type FallbackPhotosOptions } from './fallback-photos.ts'
import { createScheduleClaims } from './schedule-claims.ts'
import { createScheduleRoutes } from './schedule-routes.ts'
import { createScheduler, type SchedulerOptions } from './scheduler.ts'

interface PlanningOptions extends FallbackPhotosOptions, Pick<SchedulerOptions, 'publisher' | 'shortOf'> {
  store: DocumentStore
  workspaceFor: (id: unknown) => Workspace
}

/** Times, planned posts and automations. */
export function createPlanning({ workspaceFor, publisher, shortOf, ...photos }: PlanningOptions) {
  const scheduler = createScheduler({ store: photos.store, publisher, shortOf })
  const claims = createScheduleClaims(scheduler)
  return {
    cancelRun: (): JsonRecord | null => null,
    schedulePass: (): void => {},
    processPass: async (): Promise<void> => {},
    photos: {
      fallbackPhotos: createFallbackPhotos(photos),
    },
    routes: [createScheduleRoutes({ scheduler, claims, workspaceFor })],
  }
}
