import type { IncomingMessage } from 'node:http'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { whenClientLeaves } from '../core/client-gone.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { handleHookLab } from './hook-lab.ts'
import { handleTextAssist } from './text-assist.ts'

interface WritingOptions {
  brands: {
    workspaceFor(id: unknown): Workspace
    contentLanguageFor(workspace: Workspace, requested: unknown, request: IncomingMessage): ContentLanguage
  }
  generate: GenerateSelected
}

const AIDS = { '/api/studio/hooks': handleHookLab, '/api/studio/text-assist': handleTextAssist }
const MAX_BODY_BYTES = 16_000

/** Small helps while one writes on a slide. The editor applies what the user takes. */
export function createWriting({ brands, generate }: WritingOptions) {
  const routes: RouteHandler = async (request, response, { path }) => {
    const help = Object.hasOwn(AIDS, path) ? AIDS[path as keyof typeof AIDS] : undefined
    if (!help || request.method !== 'POST') return false
    const signal = whenClientLeaves(response)
    const input = await body(request, MAX_BODY_BYTES)
    const workspace = brands.workspaceFor(workspaceFromRequest(request, input))
    const language = brands.contentLanguageFor(workspace, input.language, request)
    const answer = await help(
      { brand: workspace.brand, ...input, language },
      {
        workspaceId: workspace.id,
        generate: (task, options) => generate({ ...task, workspaceId: workspace.id }, { ...options, signal }),
      },
    )
    json(response, 200, answer)
    return true
  }
  return { routes }
}
