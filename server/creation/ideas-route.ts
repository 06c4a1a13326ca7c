import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { CreationRoutesOptions } from './creation-routes.ts'
import type { IdeaJobs, IdeasInput } from './idea-jobs.ts'

/** Suggests what a brand could tell next. */
export function createIdeasRoute(ideas: IdeaJobs, brands: CreationRoutesOptions['brands']): RouteHandler {
  return async (request, response, { path, url }) => {
    const starts = request.method === 'POST'
    if (path !== '/api/studio/ideas' || !(starts || request.method === 'GET')) return false
    const given: JsonRecord = starts ? await body(request, 12_000) : Object.fromEntries(url.searchParams)
    const workspace = brands.workspaceFor(workspaceFromRequest(request, given))
    const language = brands.contentLanguageFor(workspace, given.language, request)
    const brand = (textForm(given.brand) || workspace.brand).trim().slice(0, 100)
    if (!brand) throw new AppError('Trage zuerst deine Marke ein.')
    const topicsLabel = language === 'de' ? 'Content-Themen' : 'Content topics'
    const topics = workspace.topics?.length ? ` ${topicsLabel}: ${workspace.topics.join(', ')}.` : ''
    const benefit = 'benefit' in given ? textForm(given.benefit).trim() : workspace.benefit.trim() + topics
    const input: IdeasInput = {
      workspaceId: workspace.id,
      brand,
      benefit: benefit.trim().slice(0, 1000),
      language,
    }
    if (starts) ideas.start(input, { regenerate: given.regenerate === true, goOn: given.goOn === true })
    // Whoever names no benefit asks for the brand's ideas, not for those of one description.
    const find = () => ideas.read(input) ?? ('benefit' in given ? null : ideas.latest(workspace.id, language))
    const record = starts && given.async !== true ? await ideas.wait(input) : find()
    json(response, record?.status === 'running' ? 202 : 200, record ?? { ideas: [], status: 'idle' })
    return true
  }
}
