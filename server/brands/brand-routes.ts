import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { brandContentLanguageSetting } from '../../src/models/language/content-language.ts'
import {
  belongsToWorkspace,
  LEGACY_WORKSPACE_ID,
  normalizeWorkspaceId,
  publicWorkspace,
  type Workspace,
  workspaceFromRequest,
  workspaceMetadata,
} from '../../src/models/workspace/workspaces.ts'
import { cameFromPhone } from '../core/callers.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { StateProjection } from '../core/state-projection.ts'
import { importLibrary } from './library-import.ts'
import type { BrandSettings } from './settings.ts'

/** What the service offers to write texts with. */
export interface AiChoices {
  choiceFor(workspaceId: string): { provider: string; model: string }
  /** The text models of a provider, or undefined for one that isn't offered. */
  modelsOf(provider: string): readonly string[] | undefined
}

interface MediaFiles {
  has(name: string): Promise<boolean>
}

export interface BrandRoutesOptions {
  store: DocumentStore
  settings: BrandSettings
  ai: AiChoices
  projection: StateProjection
  media: MediaFiles
  now: () => string
  onChanged: (before: Workspace, saved: Workspace) => void
}

/** Taken from a request as they are; the brand's own rules judge them. */
const profileFields = ['contentLanguage', 'language', 'website', 'logo', 'colors', 'topics', 'cta']

/** The settings as the pages of a brand read them. */
export type SettingsFor = (workspace: Workspace, request: IncomingMessage) => JsonRecord

export function createSettingsFor({
  settings,
  ai,
}: Pick<BrandRoutesOptions, 'settings' | 'ai'>): SettingsFor {
  return (workspace, request) => {
    const { website, logo, colors, topics, cta } = publicWorkspace(workspace)
    const { provider, model } = ai.choiceFor(workspace.id)
    return {
      ...settings.globalSettings(),
      id: 'main',
      brand: workspace.brand ?? '',
      benefit: workspace.benefit ?? '',
      language: settings.contentLanguageFor(workspace, null, request),
      contentLanguage: brandContentLanguageSetting(workspace, settings.requestUiLocale(request)),
      website,
      logo,
      colors,
      topics,
      cta,
      aiProvider: provider,
      aiModel: model,
    }
  }
}

/** Lists, makes and changes brands, and hands out everything a brand holds. */
export function createBrandRoutes(options: BrandRoutesOptions): RouteHandler {
  const { store, settings, now } = options
  const { workspaceFor, workspaceList } = settings
  const settingsFor = createSettingsFor(options)

  const brandList = () => ({ workspaces: workspaceList(), defaultWorkspaceId: LEGACY_WORKSPACE_ID })

  const keep = (workspace: Workspace, before: Workspace | null) =>
    store.transaction(() => {
      const saved = store.put('workspace', workspace)
      if (before) options.onChanged(before, saved)
      return saved
    })

  function saveBrand(input: JsonRecord) {
    const existing = input.id ? store.get<Workspace>('workspace', normalizeWorkspaceId(input.id)) : null
    // Renaming in the switcher renames the profile too, and the other way round: a brand has one name.
    const newName = textForm(input.name ?? input.brand).trim()
    const renamed = existing && newName ? { name: newName, brand: newName, ...input } : input
    const next = workspaceMetadata(renamed, existing, { create: !existing, newId: randomUUID, now: now() })
    const workspace = keep(next, existing)
    return { isNew: !existing, reply: { workspace: publicWorkspace(workspace), ...brandList() } }
  }

  async function saveSettings(request: IncomingMessage, input: JsonRecord): Promise<JsonRecord> {
    const { id, logo } = workspaceFor(workspaceFromRequest(request, input))
    const aiFields = chosenAi(input, options.ai, id)
    // One that the brand has already keeps nobody from changing the rest.
    if (input.logo && input.logo !== logo) {
      const name = textForm(input.logo).split('/').at(-1) ?? ''
      const exists = await options.media.has(name).catch(() => false)
      if (!exists) throw new AppError('Das Logo ist nicht mehr vorhanden. Analysiere die Website erneut.')
    }
    const workspace = store.transaction(() => {
      // Read after the wait, so that nothing saved meanwhile is lost.
      const existing = workspaceFor(id)
      const saved = keep(changedProfile(input, existing, now()), existing)
      if (id === LEGACY_WORKSPACE_ID) {
        const { brand, benefit, language } = saved
        const accent = /^#[0-9a-f]{6}$/i.test(textForm(input.accent)) ? { accent: input.accent } : {}
        store.put('settings', {
          ...settings.globalSettings(),
          brand,
          benefit,
          language,
          ...accent,
          ...aiFields,
        })
      } else {
        store.put('workspace-ai', { ...store.get('workspace-ai', id), id, ...aiFields })
      }
      return saved
    })
    return { ...settingsFor(workspace, request), workspaceId: id, workspace: publicWorkspace(workspace) }
  }

  function exportBrand(request: IncomingMessage): JsonRecord {
    const workspace = workspaceFor(workspaceFromRequest(request))
    const { accounts, posts, drafts } = options.projection.refresh(['post', 'account', 'draft'])
    const own = (records: readonly JsonRecord[]) =>
      records.filter((record) => belongsToWorkspace(record, workspace.id))
    const { brand, benefit, language } = workspace
    return {
      schemaVersion: 1,
      exportedAt: now(),
      workspaceId: workspace.id,
      accounts: own(accounts),
      posts: own(posts),
      drafts: own(drafts),
      settings: { ...settings.globalSettings(), brand, benefit, language },
    }
  }

  return async (request, response, { path }) => {
    const posts = request.method === 'POST'
    if (path === '/api/workspaces' && request.method === 'GET') {
      json(response, 200, brandList())
    } else if (path === '/api/workspaces' && posts) {
      const { isNew, reply } = saveBrand(await body(request))
      json(response, isNew ? 201 : 200, reply)
    } else if (path === '/api/settings' && posts) {
      const input = await body(request)
      if (cameFromPhone(request) && ('aiProvider' in input || 'aiModel' in input)) {
        throw new AppError('Diese Funktion ist nur auf dem Mac verfügbar.', { status: 403 })
      }
      json(response, 200, await saveSettings(request, input))
    } else if (path === '/api/import' && posts) {
      const input = await body(request)
      const { id } = workspaceFor(workspaceFromRequest(request, input))
      json(response, 200, importLibrary(store, input, { workspaceId: id, now }))
    } else if (path === '/api/export') {
      json(response, 200, exportBrand(request))
    } else {
      return false
    }
    return true
  }
}

/** The AI fields to store: only what was sent, and a new provider brings its first model. */
function chosenAi(input: JsonRecord, ai: AiChoices, workspaceId: string): JsonRecord {
  const current = ai.choiceFor(workspaceId)
  const sendsProvider = 'aiProvider' in input
  const provider = sendsProvider ? textForm(input.aiProvider).toLowerCase() : current.provider
  const models = ai.modelsOf(provider)
  if (!models) throw new AppError('Unbekannter AI-Provider.')
  const keptModel = sendsProvider ? models[0] : current.model
  const model = 'aiModel' in input ? input.aiModel : keptModel
  if (!models.some((known) => known === model)) {
    throw new AppError('Dieses Modell ist für den gewählten Anbieter nicht verfügbar.')
  }
  return {
    ...(sendsProvider ? { aiProvider: provider } : {}),
    ...(sendsProvider || 'aiModel' in input ? { aiModel: model } : {}),
  }
}

function changedProfile(input: JsonRecord, existing: Workspace, now: string): Workspace {
  const sent = (text: unknown) => textForm(text).trim()
  return workspaceMetadata(
    {
      name: sent(input.name) || sent(input.brand) || existing.name,
      brand: input.brand ?? existing.brand,
      benefit: input.benefit ?? existing.benefit,
      ...Object.fromEntries(
        profileFields.filter((field) => field in input).map((field) => [field, input[field]]),
      ),
    },
    existing,
    { now },
  )
}
