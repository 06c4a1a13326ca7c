import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { ReferencePost } from '../../src/models/references/reference-post.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createBreakdownRoutes } from './breakdown-routes.ts'
import { type AnalyzePost, createSourceAnalysis } from './source-analysis.ts'
import {
  createTemplateBreakdown,
  type FoundBreakdown,
  readBreakdown,
  type TemplateBreakdown,
} from './template-breakdown.ts'

interface ReferencesOptions {
  core: ServiceCore
  /** The bytes of a saved original, fetched once more when it got lost. */
  readMedia: (path: string) => Promise<Buffer>
  savePostImages: (post: ReferencePost) => Promise<unknown>
  generateSelected: GenerateSelected
  /** The same, except that this computer reads the slides first where it can. */
  generateReadingFirst: GenerateSelected
}

export interface References {
  /** Reads the saved originals of a captured post and makes a template of it. */
  analyzePost: AnalyzePost
  /** What is known about why a post works. */
  readBreakdown(post: Parameters<typeof readBreakdown>[0]): FoundBreakdown
  ensureBreakdown: TemplateBreakdown['ensure']
  routes: RouteHandler
}

/** Captured posts, understood: what is on every slide, and why the whole works. */
export function createReferences(options: ReferencesOptions): References {
  const { core, readMedia, savePostImages, generateSelected, generateReadingFirst } = options
  const { data, now, store } = core
  const shared = { store, data, readMedia, now }
  const breakdowns = createTemplateBreakdown({
    ...shared,
    savePostImages,
    generate: generateReadingFirst,
  })
  return {
    analyzePost: createSourceAnalysis({ ...shared, generate: generateSelected }),
    readBreakdown,
    ensureBreakdown: breakdowns.ensure,
    routes: createBreakdownRoutes({ store, ...breakdowns }),
  }
}
