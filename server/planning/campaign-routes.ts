import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import {
  belongsToWorkspace,
  LEGACY_WORKSPACE_ID,
  type Workspace,
  workspaceFromRequest,
  workspaceMetadata,
} from '../../src/models/workspace/workspaces.ts'
import { whenClientLeaves } from '../core/client-gone.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { PublicFetch } from '../core/public-fetch.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { CreationBusy } from '../core/work-priority.ts'
import { type CampaignAutopilot, type PostingSlot, validatePlanningFields } from './campaign-autopilot.ts'
import { isWebsite, readCampaignBrief, readProductPage } from './campaign-product.ts'

const ROOT = '/api/autopilot'
const RUN = /^\/api\/autopilot\/([\w-]+)(\/source)?$/
const UNFINISHED: readonly unknown[] = ['pending', 'running', 'paused']

export interface CampaignServices {
  creationBusy: () => CreationBusy | null
  contentLanguageFor: (workspace: Partial<Workspace>, requested?: unknown) => ContentLanguage
  /** Posts that a new search for the campaign leaves out. */
  excludedPostIds: (keyword: string) => string[]
  generate: GenerateSelected
  fetchPublic: PublicFetch
}

interface CampaignRoutesOptions extends CampaignServices {
  store: DocumentStore
  campaign: CampaignAutopilot
  workspaceFor: (id: unknown) => Workspace
}

/** The older daily campaign of the first brand, and the plans that other brands have stored beside it. */
export function createCampaignRoutes(options: CampaignRoutesOptions): RouteHandler {
  const { store, campaign, workspaceFor, creationBusy, contentLanguageFor } = options
  const isFirst = ({ id }: Workspace) => id === LEGACY_WORKSPACE_ID

  /** Stored only, never carried out. */
  function planOf(workspace: Workspace): JsonRecord & { hours: unknown[] } {
    const stored = store.get('workspace-plan', workspace.id)
    const plan = stored ?? {
      id: workspace.id,
      brand: workspace.brand || workspace.name,
      benefit: workspace.benefit ?? '',
      language: contentLanguageFor(workspace),
      timezone: 'Europe/Berlin',
      enabled: false,
    }
    return { ...plan, hours: listOf(plan.hours), executionAvailable: false, pending: true }
  }

  function stateOf(workspace: Workspace): JsonRecord {
    const slots = store
      .list<PostingSlot>('posting-slot')
      .filter((slot) => belongsToWorkspace(slot, workspace.id))
      .sort((a, b) => (a.date === b.date ? a.hour - b.hour : a.date < b.date ? -1 : 1))
    const state = { ...campaign.state(), workspaceId: workspace.id, slots }
    if (isFirst(workspace)) return state
    return { ...state, runs: [], executionAvailable: false, config: planOf(workspace) }
  }

  function assignDraft(workspace: Workspace, input: JsonRecord): JsonRecord {
    if (input.draftId != null) {
      const draft = store.get('draft', textForm(input.draftId))
      if (!draft || !belongsToWorkspace(draft, workspace.id)) {
        throw new AppError('Entwurf nicht gefunden.', { status: 404 })
      }
      const { hours } = isFirst(workspace) ? campaign.config() : planOf(workspace)
      if (!hours.some((hour) => Number(hour) === Number(input.hour))) {
        throw new AppError('Diese Stunde gehört nicht zum aktuellen Plan der Marke.')
      }
    }
    const slot = campaign.assignDraft(workspace.id, input)
    const message =
      slot.status === 'planned'
        ? 'Entwurf für diesen Zeitpunkt vorgemerkt.'
        : 'Vormerkung für diesen Zeitpunkt aufgehoben.'
    return { slot, message }
  }

  const storePlan = (workspace: Workspace, plan: JsonRecord) =>
    store.put('workspace-plan', {
      ...plan,
      id: workspace.id,
      executionAvailable: false,
      pending: true,
      updatedAt: new Date().toISOString(),
    })

  function savePlan(workspace: Workspace, input: JsonRecord): JsonRecord {
    const fields = validatePlanningFields(input)
    if (isFirst(workspace)) {
      const { scheduleReviewRequired, executionAvailable } = campaign.savePlan(fields)
      const message = scheduleReviewRequired
        ? 'Plan gespeichert. Zeitplan muss erneut verknüpft werden.'
        : 'Plan gespeichert.'
      return { ...stateOf(workspace), executionAvailable: executionAvailable === true, message }
    }
    const plan = storePlan(workspace, {
      ...store.get('workspace-plan', workspace.id),
      ...fields,
      enabled: false,
    })
    const { id: workspaceId, name, brand, benefit } = store.put('workspace', workspaceMetadata({}, workspace))
    return {
      workspaceId,
      config: { ...plan, brand: brand || name, benefit },
      message: 'Plan gespeichert. Automatischer Versand wurde nicht gestartet.',
    }
  }

  /** A brand beside the first one keeps what was sent as its plan. */
  function saveBrandPlan(workspace: Workspace, input: JsonRecord): JsonRecord {
    const { brand: named, benefit: told } = input
    const fields = { ...(named == null ? {} : { brand: named }), ...(told == null ? {} : { benefit: told }) }
    const { name, brand, benefit } = store.put('workspace', workspaceMetadata(fields, workspace))
    const config = storePlan(workspace, {
      brand: brand || name,
      benefit,
      language: contentLanguageFor(workspace, input.language),
      hours: listOf(input.hours).slice(0, 24),
      timezone: (textForm(input.timezone) || 'Europe/Berlin').slice(0, 80),
      enabled: input.enabled === true,
    })
    return { ...campaign.state(), runs: [], workspaceId: workspace.id, executionAvailable: false, config }
  }

  function change(workspace: Workspace, input: JsonRecord): JsonRecord {
    if (input.action === 'assign-draft') return assignDraft(workspace, input)
    if (input.action === 'save-plan') return savePlan(workspace, input)
    return isFirst(workspace) ? campaign.save(input) : saveBrandPlan(workspace, input)
  }

  /** One search for the campaign's subject is enough. */
  function researchFor(keyword: string): ResearchJob {
    const plain = (text: unknown) => textForm(text).trim().toLocaleLowerCase()
    const known = store
      .list<ResearchJob>('job')
      .filter((job) => belongsToWorkspace(job, LEGACY_WORKSPACE_ID))
      .find((job) => UNFINISHED.includes(job.status) && job.keyword && plain(job.keyword) === plain(keyword))
    if (known) return known
    const at = new Date().toISOString()
    const text = 'Autopilot-Recherche vorgemerkt. Wartet auf die verbundene Erweiterung.'
    return store.put<ResearchJob>('job', {
      id: randomUUID(),
      keyword,
      minShare: 0,
      minViews: 0,
      windowDays: 0,
      target: 20,
      excludePostIds: options.excludedPostIds(keyword),
      status: 'pending',
      createdAt: at,
      measured: 0,
      events: [{ at, text }],
    })
  }

  async function configure(
    workspace: Workspace,
    input: JsonRecord,
    signal: AbortSignal,
  ): Promise<JsonRecord> {
    if (!isFirst(workspace)) {
      throw new AppError('Autopilot ist derzeit nur für die Hauptmarke verfügbar.')
    }
    const product = textForm(input.product).trim()
    if (!product || product.length > 500 || input.autoPublishConsent !== true) {
      throw new AppError('App oder Website und die Freigabe für beide Konten angeben.')
    }
    const asked = campaign.config()
    const { automationId, existingScheduleDecision, brand, benefit, keyword } = asked
    if (!automationId || !existingScheduleDecision) {
      throw new AppError('Zuerst den ausführenden Codex-Zeitplan einrichten.')
    }
    const website = isWebsite(product) ? await readProductPage(product, options.fetchPublic) : null
    const isKnown = brand !== '' && product.toLocaleLowerCase() === brand.toLocaleLowerCase()
    const answer = await options.generate(
      {
        task: 'campaign',
        workspaceId: workspace.id,
        brand: product,
        product,
        language: 'de',
        websiteEvidence: website,
        ...(isKnown ? { verifiedBrief: { brand, benefit, keyword } } : {}),
      },
      { signal },
    )
    signal.throwIfAborted()
    const config = campaign.configureCampaign(readCampaignBrief(answer.campaign), { product, website, asked })
    const job = researchFor(config.keyword)
    return {
      config,
      researchJobId: job.id,
      researchQueuedForThisProduct: job.keyword === config.keyword,
      engine: answer.engine,
      model: answer.model,
    }
  }

  async function answerConfigure(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const busy = creationBusy()
    if (busy) return json(response, 409, busy)
    const input = await body(request)
    const signal = whenClientLeaves(response)
    try {
      json(response, 200, await configure(workspaceFor(workspaceFromRequest(request, input)), input, signal))
    } catch (error) {
      // Nobody waits for an answer any more.
      if (!signal.aborted) throw error
    }
  }

  return async (request, response, { path }) => {
    if (path !== ROOT && !path.startsWith(`${ROOT}/`)) return false
    if (request.method === 'GET') {
      if (path !== ROOT) return false
      json(response, 200, stateOf(workspaceFor(workspaceFromRequest(request, {}))))
      return true
    }
    if (request.method !== 'POST') return false
    if (path === `${ROOT}/configure`) {
      await answerConfigure(request, response)
      return true
    }
    if (path === `${ROOT}/claim`) {
      const busy = creationBusy()
      const deferred = busy && {
        deferred: true,
        reason: 'slideshow-adaptation',
        adaptationId: busy.adaptationId,
        run: null,
      }
      json(response, 200, deferred || campaign.claim())
      return true
    }
    const input = await body(request)
    const workspace = workspaceFor(workspaceFromRequest(request, input))
    if (path === ROOT) {
      json(response, 200, change(workspace, input))
      return true
    }
    const [, id, isSource] = RUN.exec(path) ?? []
    if (!id) return false
    const run = campaign.run(id)
    if (run && !belongsToWorkspace(run, workspace.id)) {
      throw new AppError('Autopilot-Lauf nicht gefunden.', { status: 404 })
    }
    json(response, 200, isSource ? campaign.chooseSource(id, input) : campaign.update(id, input))
    return true
  }
}
