import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createIdeaPlanner } from './plan-create.ts'
import { createFormatRoutes, createSlideFormats, type SlideFormats } from './slide-formats.ts'
import { createStoryboardRoutes } from './storyboard-routes.ts'
import { createStoryboards, type StoryboardPlanner, type Storyboards } from './storyboards.ts'

interface DecksOptions {
  core: ServiceCore
  workspaceFor: (id: unknown) => Workspace
  generate: GenerateSelected
  planRemix: StoryboardPlanner
}

export interface Decks {
  formats: SlideFormats
  storyboards: Storyboards
  routes: RouteHandler[]
}

/** What is made around a slideshow before and beside its creation. */
export function createDecks({ core, workspaceFor, generate, planRemix }: DecksOptions): Decks {
  const { now, store } = core
  const storyboards = createStoryboards({
    store,
    now,
    generate,
    planners: { create: createIdeaPlanner({ generate, workspaceFor }), remix: planRemix },
  })
  const formats = createSlideFormats({ store, now })
  return {
    formats,
    storyboards,
    routes: [
      createFormatRoutes({ formats, workspaceFor }),
      createStoryboardRoutes({ storyboards, generate, workspaceFor }),
    ],
  }
}
