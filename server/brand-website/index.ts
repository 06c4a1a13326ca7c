import { randomUUID } from 'node:crypto'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { whenClientLeaves } from '../core/client-gone.ts'
import { createPublicFetch } from '../core/public-fetch.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { PROFILE_TASK } from './brand-profile-task.ts'

interface BrandWebsiteOptions {
  workspaceFor: (id: unknown) => Workspace
  media: { write(name: string, bytes: Buffer): Promise<unknown> }
  generate: GenerateSelected
  now: () => string
}

/** Reads a brand's website and proposes its profile; a person reviews it before anything is saved. */
export function createBrandWebsite({ workspaceFor, media, generate, now }: BrandWebsiteOptions): {
  routes: RouteHandler
} {
  const fetchPublic = createPublicFetch()
  return {
    async routes(request, response, { path }) {
      if (path !== '/api/brand/analyze' || request.method !== 'POST') return false
      const signal = whenClientLeaves(response)
      const input = await body(request, 4000)
      const workspaceId = workspaceFor(workspaceFromRequest(request, input)).id
      // Loaded when first asked for, so that the service starts without a parser for web pages.
      const { analyzeWebsite } = await import('./analyze-website.ts')
      const analysis = await analyzeWebsite(input.url, {
        fetchPublic,
        async saveImage(png) {
          const name = `${randomUUID()}.png`
          await media.write(name, png)
          return `/media/${name}`
        },
        askForProfile(profile) {
          signal.throwIfAborted()
          return generate({ task: PROFILE_TASK, workspaceId, ...profile }, { signal })
        },
        now,
      })
      json(response, 200, { ...analysis, workspaceId })
      return true
    },
  }
}
