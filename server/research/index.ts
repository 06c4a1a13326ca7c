import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import type { StateProjection } from '../core/state-projection.ts'
import type { WorkPriority } from '../core/work-priority.ts'
import { createBridgeRoutes, type SavePostImages } from './bridge-routes.ts'
import { createConceptLabelRoute } from './concept-label-route.ts'
import { createConceptLabeler } from './concept-labels.ts'
import { createCreatorRoute } from './creator-context.ts'
import { demoLibrary } from './demo-library.ts'
import { createDiscoverPreviews, type PreviewMedia } from './discover-previews.ts'
import { createDiscoverRoute } from './discover-route.ts'
import { createLinkRoute } from './link-research.ts'
import { pauseStrandedCaptures, requeueInterruptedResearch, whyPostIsUnread } from './research-jobs.ts'
import { createFoundPosts, createResearchPostQuery } from './research-posts.ts'
import { excludedPostIds } from './research-records.ts'
import { createResearchRoutes } from './research-routes.ts'
import { createResearchWorkers } from './research-workers.ts'
import { createSlideFiles } from './slide-files.ts'
import { createWakeBrowser } from './wake-browser.ts'

interface PlanVision {
  planSees(workspaceId: string): Promise<boolean>
  askPlan(request: { prompt: string; responseSchema: JsonRecord; images: string[] }): Promise<unknown>
}

interface ResearchOptions {
  core: ServiceCore
  priority: WorkPriority
  projection: StateProjection
  media: () => PreviewMedia & { savePostImages: SavePostImages; read: (path: string) => Promise<Buffer> }
  /** The user's own AI plan: it looks at pictures without a price of their own. */
  plan: () => PlanVision
  workspaceFor: (id: string) => Workspace
}

/** Searches on the platforms, and what they have found. */
export function createResearch({ core, priority, projection, media, plan, workspaceFor }: ResearchOptions) {
  const { store, now } = core
  const workers = createResearchWorkers()
  const wakeBrowser = createWakeBrowser({
    port: core.port,
    hasDesktopWorker: () => workers.status().transport === 'desktop',
  })
  const slides = createSlideFiles({ data: core.data, media })
  const previews = createDiscoverPreviews({ store, slides, media })
  const postsOf = createFoundPosts(createResearchPostQuery(store.database), previews)

  const conceptLabels = createConceptLabeler({
    store,
    data: core.data,
    read: (path) => media().read(path),
    generate: (request) => plan().askPlan(request),
    available: (workspaceId) => plan().planSees(workspaceId),
    now,
  })

  /** Stores what a repair has changed, and says how much. */
  function repaired(
    repair: (jobs: ResearchJob[], at: string) => ResearchJob[],
    said: (count: number) => string,
  ) {
    return () => {
      const jobs = repair(store.list('job'), now())
      store.transaction(() => {
        for (const job of jobs) store.put('job', job)
      })
      return jobs.length > 0 ? said(jobs.length) : undefined
    }
  }

  return {
    bridgeStatus: workers.status,
    demo: demoLibrary,
    discoverSlideFile: slides.file,
    /** Asks for somebody who can read pages; a desktop program that is there needs no call. */
    wakeResearch(): void {
      wakeBrowser()
    },
    excludedPostIds: (keyword: string) => excludedPostIds(store, keyword),
    whyUnread(postId: string, workspaceId: string) {
      // As read on its page, and as TikTok's search tells.
      const { capturedSlides, slideCount } = recordOf(store.get('post', postId)?.raw)
      const pictures = Math.max(Number(capturedSlides) || 0, Number(slideCount) || 0)
      return whyPostIsUnread(store.cachedList<ResearchJob>('job'), { postId, workspaceId, pictures })
    },
    pauseStranded: repaired(
      pauseStrandedCaptures,
      (count) => `Paused ${count} stranded legacy capture job(s).`,
    ),
    requeueInterrupted: repaired(
      requeueInterruptedResearch,
      (count) => `Requeued ${count} research job(s) left running by the previous session.`,
    ),
    routes: [
      createBridgeRoutes({
        core,
        workers,
        priority,
        previews,
        savePostImages: (post, limit) => media().savePostImages(post, limit),
      }),
      createResearchRoutes({ core, workspaceFor, workers, wakeBrowser, postsOf }),
      createConceptLabelRoute({ store, workspaceFor, creationBusy: priority.creationBusy, conceptLabels }),
      createLinkRoute({ core, workspaceFor, workers, wakeBrowser }),
      createCreatorRoute(store),
      createDiscoverRoute({ store, projection, workspaceFor, postsOf }),
    ] satisfies RouteHandler[],
  }
}
