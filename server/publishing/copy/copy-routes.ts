import type { ServerResponse } from 'node:http'
import { recoveryOf } from '../../../src/models/ai/recovery.ts'
import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf } from '../../../src/models/core/json.ts'
import { StorageProblem } from '../../../src/models/core/storage-problem.ts'
import { textForm } from '../../../src/models/core/text.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { MAX_SLIDES } from '../../../src/models/drafts/slide-mapping.ts'
import { isUntranslated } from '../../../src/models/language/detect-language.ts'
import { copySourceHash } from '../../../src/models/publishing/publication-copy.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { body, json } from '../../core/reply.ts'
import type { RouteHandler } from '../../core/request-road.ts'
import type { PublishCopyService } from './publish-copy.ts'
import { readPublishPreferences, rememberRights } from './publish-preferences.ts'
import type { SocialCopyJobs } from './social-copy-jobs.ts'

interface CopyRoutesOptions {
  store: DocumentStore
  copy: PublishCopyService
  jobs: SocialCopyJobs
  workspaceFor: (id: unknown) => Workspace
  maintenanceActive: () => boolean
  now: () => string
}

/** Two descriptions of 4,000 letters, each of which takes three bytes in Japanese, and thirty hashtags. */
const MOST_BYTES = 40_000
const COPY_PATH = /^\/api\/drafts\/([\w-]{1,80})\/publish-copy$/
const MAINTENANCE =
  'Radarez wird gerade aktualisiert. Dein Entwurf bleibt gespeichert. Bitte gleich erneut versuchen.'

export function createCopyRoutes(options: CopyRoutesOptions): RouteHandler {
  const { store, copy, jobs, workspaceFor, maintenanceActive, now } = options

  async function answerPreferences(request: Parameters<RouteHandler>[0], response: ServerResponse) {
    const workspaceId = textForm(workspaceFromRequest(request, {}))
    if (!store.get('workspace', workspaceId)) {
      json(response, 404, { error: 'Marke nicht gefunden.' })
      return true
    }
    if (request.method === 'GET') {
      json(response, 200, readPublishPreferences(store, workspaceId))
      return true
    }
    if (request.method !== 'POST') return false
    const { rightsRemembered } = await body(request, 1024)
    if (typeof rightsRemembered !== 'boolean') throw new AppError('Bitte ausdrücklich wählen.')
    json(response, 200, rememberRights(store, { workspaceId, remembered: rightsRemembered, now: now() }))
    return true
  }

  /** Changes what the panel asks for. Answers itself where that can't be done. */
  async function change(draft: Draft, input: JsonRecord, response: ServerResponse): Promise<boolean> {
    const { id } = draft
    const refuse = (status: number, reply: JsonRecord) => {
      json(response, status, reply)
      return false
    }
    if (input.release === true) {
      copy.release(id)
      return true
    }
    if (draft.trashedAt) {
      return refuse(409, { error: 'Dieser Entwurf liegt im Papierkorb.', code: 'draft-trashed' })
    }
    copy.touch(id)
    if (isRecord(input.edit)) copy.edit(draft, input.edit, input)
    else if (input.force !== true) copy.ensure(draft)
    else if (maintenanceActive()) return refuse(503, { error: MAINTENANCE })
    else if (isUntranslated(draft)) {
      const error = 'Diese Vorlage ist noch nicht übersetzt. Übersetze sie zuerst im Editor.'
      return refuse(400, { error })
    } else if (!copy.isEligible(draft)) {
      return refuse(400, { error: 'Zuerst einen vollständigen Entwurf mit 2–35 Slides speichern.' })
    } else {
      try {
        await copy.regenerate(id, listOf(input.fields))
      } catch (error) {
        if (error instanceof StorageProblem) throw error
        return refuse(502, {
          error: messageOf(error),
          code: 'generation-failed',
          recovery: recoveryOf(error),
        })
      }
    }
    return true
  }

  async function answerSocialCopy(
    request: Parameters<RouteHandler>[0],
    response: ServerResponse,
    url: URL,
  ): Promise<boolean> {
    if (request.method === 'GET') {
      const workspace = workspaceFor(workspaceFromRequest(request, {}))
      const id = url.searchParams.get('draftId') ?? ''
      const draft = store.get<Draft>('draft', id)
      if (draft && !belongsToWorkspace(draft, workspace.id)) {
        json(response, 404, { error: 'Entwurf nicht gefunden.' })
        return true
      }
      const stored = store.get<JsonRecord & { id: string }>('social-copy', id)
      const isCurrent = Boolean(draft && stored && stored.sourceHash === copySourceHash(draft))
      json(response, 200, { copy: isCurrent ? stored : null, stale: Boolean(draft && stored) && !isCurrent })
      return true
    }
    if (request.method !== 'POST') return false
    if (maintenanceActive()) {
      json(response, 503, { error: MAINTENANCE })
      return true
    }
    const input = await body(request)
    const workspace = workspaceFor(workspaceFromRequest(request, input))
    const draft = store.get<Draft>('draft', textForm(input.draftId))
    const slides = draft?.slides?.length ?? 0
    if (!draft || !belongsToWorkspace(draft, workspace.id) || slides < 2 || slides > MAX_SLIDES) {
      throw new AppError('Zuerst einen vollständigen Entwurf mit allen Quell-Slides speichern.')
    }
    if (draft.trashedAt) {
      const error = 'Dieser Entwurf liegt im Papierkorb und kann nicht optimiert werden.'
      json(response, 409, { error, code: 'draft-trashed' })
      return true
    }
    json(response, 200, await jobs.ensureSocialCopy(draft, { regenerate: input.regenerate === true }))
    return true
  }

  return async (request, response, { path, url }) => {
    if (path === '/api/publish-preferences') return answerPreferences(request, response)
    if (path === '/api/studio/social-copy') return answerSocialCopy(request, response, url)
    const [, id] = COPY_PATH.exec(path) ?? []
    if (!id || (request.method !== 'GET' && request.method !== 'POST')) return false
    const workspace = workspaceFor(workspaceFromRequest(request, {}))
    const draft = store.get<Draft>('draft', id)
    if (!draft || !belongsToWorkspace(draft, workspace.id)) {
      json(response, 404, { error: 'Entwurf nicht gefunden.' })
      return true
    }
    if (request.method === 'GET') {
      if (url.searchParams.get('panel') === '1') copy.touch(id)
      copy.ensure(draft)
    } else {
      const input = await body(request, MOST_BYTES)
      // Over slow Wi-Fi, what was typed before may have come into the draft meanwhile.
      if (!(await change(store.get<Draft>('draft', id) ?? draft, input, response))) return true
    }
    json(response, 200, copy.view(store.get<Draft>('draft', id) ?? draft))
    return true
  }
}
