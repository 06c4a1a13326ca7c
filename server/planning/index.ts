import { messageOf } from '../../src/models/core/app-error.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { createPublicFetch } from '../core/public-fetch.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { type Automations, type AutomationsOptions, createAutomations } from './automations/index.ts'
import { createCampaignAutopilot } from './campaign-autopilot.ts'
import { type CampaignServices, createCampaignRoutes } from './campaign-routes.ts'
import type { UsageRow } from './daily-usage.ts'
import { createFallbackPhotos, type FallbackPhotos, type FallbackPhotosOptions } from './fallback-photos.ts'
import { createScheduleClaims } from './schedule-claims.ts'
import { createScheduleRoutes } from './schedule-routes.ts'
import { createScheduler, type Scheduler, type SchedulerOptions } from './scheduler.ts'
import { migrateSharedSlots } from './slot-migration.ts'

interface PlanningOptions
  extends Omit<AutomationsOptions, 'rhythmsOf' | 'fallbackPhotos' | 'prepared'>,
    Pick<FallbackPhotosOptions, 'starterDraft'>,
    Pick<SchedulerOptions, 'shortOf' | 'isBeingReworded'>,
    Omit<CampaignServices, 'fetchPublic'> {
  publisher: SchedulerOptions['publisher'] &
    AutomationsOptions['prepared'] & {
      /** In a copy of the library: nothing more goes out by itself, and what was being sent is unclear. */
      holdBack(): number
    }
  store: DocumentStore
  workspaceFor: (id: unknown) => Workspace
}

export interface Planning extends Omit<Automations, 'routes' | 'holdBack'> {
  photos: { fallbackPhotos: FallbackPhotos }
  /** How many posts each account of a brand gets today, in a time zone. */
  usageToday: (workspaceId: string, timeZone: string) => UsageRow[]
  plannedTimes: Scheduler['plannedTimes']
  /** In an older copy of the library, nothing goes out until its owner was asked. Returns a line for the log. */
  holdBack: () => string | undefined
  routes: RouteHandler[]
}

/** Times, planned posts and automations. */
export function createPlanning({
  publisher,
  shortOf,
  isBeingReworded,
  starterDraft,
  ...options
}: PlanningOptions): Planning {
  const { store, workspaceFor } = options
  try {
    migrateSharedSlots({ store })
  } catch (error) {
    // The next start tries again.
    console.error('Posting-time migration failed:', messageOf(error))
  }
  const scheduler = createScheduler({
    store,
    publisher,
    shortOf,
    isBeingReworded,
    assertWished: (...wish) => automations.assertWished(...wish),
    automaticPosts: (workspaceId) => automations.automaticPosts(workspaceId),
    isPromised: (time) => automations.isPromised(time),
  })
  const claims = createScheduleClaims(scheduler)
  const fallbackPhotos = createFallbackPhotos({ store, starterDraft })
  const { routes, ...automations } = createAutomations({
    ...options,
    rhythmsOf: scheduler.rhythmsOf,
    fallbackPhotos,
    prepared: publisher,
  })
  return {
    ...automations,
    schedulePass() {
      // Also while nobody asks: a post that waits behind another one isn't late.
      scheduler.sweep()
      automations.schedulePass()
    },
    holdBack() {
      const held = store.transaction(
        () => scheduler.holdBack() + automations.holdBack() + publisher.holdBack(),
      )
      // Its slideshows, too, may have gone out since. A new library in the place of another has none.
      if (held === 0 && store.list('draft').length === 0) return undefined
      store.put('library-return', { id: new Date().toISOString() })
      return `This is an older copy of the library. Plans that wait for their owner: ${held}`
    },
    photos: { fallbackPhotos },
    usageToday: scheduler.usageToday,
    plannedTimes: scheduler.plannedTimes,
    routes: [
      createScheduleRoutes({ scheduler, claims, workspaceFor }),
      routes,
      createCampaignRoutes({
        ...options,
        campaign: createCampaignAutopilot({ store }),
        fetchPublic: createPublicFetch(),
      }),
    ],
  }
}
