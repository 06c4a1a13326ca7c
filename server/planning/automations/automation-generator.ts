import { randomUUID } from 'node:crypto'
import { comesBack, recoveryIn } from '../../../src/models/ai/recovery.ts'
import type { GenerateSelected } from '../../../src/models/ai/structured-task.ts'
import type { ImageCollection } from '../../../src/models/collections/image-collection.ts'
import { clipText } from '../../../src/models/core/clip-text.ts'
import { recordOf, recordsOf } from '../../../src/models/core/json.ts'
import { oneLine, textForm } from '../../../src/models/core/text.ts'
import type { CreationJob } from '../../../src/models/creation/creation-job.ts'
import {
  creatorStyleHasNoImages,
  normalizeCreatorOptions,
} from '../../../src/models/creator/creator-looks.ts'
import { lookMissing, photosMissing } from '../../../src/models/decks/deck-errors.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { fillMissingImages, missingImageIndexes } from '../../../src/models/drafts/pending-images.ts'
import type { TemplateReference } from '../../../src/models/drafts/template-reference.ts'
import type { Automation, AutomationRun, RunNotice } from '../../../src/models/planning/automation.ts'
import type { Slide } from '../../../src/models/slide/slide-types.ts'
import { belongsToWorkspace, type Workspace } from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import type { FallbackPhotos } from '../fallback-photos.ts'
import type { KnownIds } from './automation-input.ts'
import { choosePhotos } from './automation-photos.ts'
import { mayBeUnlocked, type RunFailure } from './automation-runs.ts'
import { isOffline, offlineIdeas } from './offline-texts.ts'
import { isOwnTopic, researchSeeds } from './research-seeds.ts'

export interface FinishedDraft {
  draftId: string
  hook: string
  /** Those that count as shown from now on. */
  photos?: string[]
  notice?: RunNotice | null
}

interface DeckRequest {
  template: TemplateReference | null
  workspace: Workspace
  language: Automation['language']
  topic: string
  slideCount: number
  creatorOptions: Automation['creatorOptions']
  avoidHooks?: readonly string[]
  closing?: string
  photos: (family: () => Promise<string[]>) => Promise<string[]>
}

type AutomationCreation = Pick<CreationJob, 'id' | 'status' | 'draftId' | 'automation'>

export interface GeneratorServices {
  generate: GenerateSelected
  compose(request: DeckRequest): Promise<{
    slides: Slide[]
    hook: string
    fields: Pick<Draft, 'format' | 'starterTemplate' | 'template'>
    engine: string | null
    formatName: string | null
  }>
  /** Makes texts readable on the photos that slides have got since `before`. */
  legible: (slides: readonly Slide[], before: readonly Slide[]) => Promise<Slide[]>
  startIdeaCreation(request: {
    workspace: Workspace
    idea: string
    language: string
    slideCount: number
    creatorOptions?: Automation['creatorOptions']
    automation: NonNullable<CreationJob['automation']>
  }): AutomationCreation
  /** Refuses a collection that isn't there. */
  collection: (id: string, workspaceId: string) => Pick<ImageCollection, 'items'>
}

interface GeneratorOptions extends GeneratorServices {
  store: DocumentStore
  fallbackPhotos: FallbackPhotos
  /** The templates that a brand has now. */
  knownIds: (workspaceId: string) => KnownIds
  now: () => string
}

interface DraftRequest {
  automation: Automation
  workspace: Workspace
  run: AutomationRun
  topic: string
  avoidHooks: readonly string[]
}

const PROMPTED_HOOKS = 20
const ENDED = ['blocked', 'cancelled', 'failed']
const STOPPED = [...ENDED, 'needsReview']

const themeOf = ({ topics }: Automation, { benefit, brand }: Workspace) =>
  topics.theme || benefit || brand || ''

/** Turns one topic into one finished, editable slideshow. */
export function createAutomationGenerator(options: GeneratorOptions) {
  const { store, generate, compose, legible, fallbackPhotos, knownIds, now } = options

  /** Looks take turns, run by run. Those that were deleted since are left out. */
  function templateOf({ look, history, workspaceId }: Automation): TemplateReference | null {
    const choices: TemplateReference[] = [
      ...look.templateIds.map((id) => ({ kind: 'starter' as const, id })),
      ...look.formatIds.map((id) => ({ kind: 'format' as const, id })),
    ]
    const { templates, formats } = knownIds(workspaceId)
    const known = choices.filter(({ kind, id }) => (kind === 'format' ? formats : templates)?.has(id))
    return known[history.looks % Math.max(1, known.length)] ?? null
  }

  const isHandedOver = ({ images }: Automation) => images === 'ai' && !isOffline()

  const ownPhotosOf = ({ workspaceId, language }: Automation) =>
    fallbackPhotos({ source: 'own', workspaceId, language, templateId: null, count: 0 })

  function collectionOf(id: string, workspaceId: string) {
    try {
      return options.collection(id, workspaceId)
    } catch {
      return null
    }
  }

  /** AI pictures take their time: the creation makes them as it does for an idea. */
  function handOver({
    automation,
    workspace,
    run,
    topic,
  }: DraftRequest): FinishedDraft | { pendingJobId: string } {
    const wished = normalizeCreatorOptions(automation.creatorOptions)
    const creatorOptions = creatorStyleHasNoImages(wished.style)
      ? { ...wished, style: 'ugc' as const }
      : wished
    const job = options.startIdeaCreation({
      workspace,
      idea: topic,
      language: automation.language,
      slideCount: automation.slideCount,
      creatorOptions,
      automation: { id: automation.id, runId: run.id, name: automation.name, creatorOptions },
    })
    // Its owner gave the last photos by hand, so there was nothing to go on with.
    if (job.draftId && STOPPED.includes(job.status)) return finished(run, job, job.draftId)
    return { pendingJobId: job.id }
  }

  async function draft(request: DraftRequest): Promise<FinishedDraft | { pendingJobId: string }> {
    const { automation, workspace, run, topic, avoidHooks } = request
    if (isHandedOver(automation)) return handOver(request)
    const { cta, slideCount, language, workspaceId } = automation
    const template = templateOf(automation)
    let notice: RunNotice | null = null
    const { slides, hook, fields, engine, formatName } = await compose({
      template,
      workspace,
      language,
      topic,
      slideCount,
      creatorOptions: automation.creatorOptions,
      avoidHooks: avoidHooks.slice(-PROMPTED_HOOKS),
      closing: cta.enabled ? cta.text : undefined,
      async photos(family) {
        const choice = await choosePhotos({
          automation,
          count: slideCount + (cta.enabled ? 1 : 0),
          family,
          ownPhotos: () => ownPhotosOf(automation),
          collection: (id) => collectionOf(id, workspaceId),
        })
        notice = choice.notice
        return choice.photos
      },
    })
    const at = now()
    const { id } = store.put<Draft & { createdAt: string }>('draft', {
      id: randomUUID(),
      workspaceId,
      title: hook,
      caption: hook,
      language,
      slides,
      ...fields,
      creatorOptions: { ...normalizeCreatorOptions(automation.creatorOptions) },
      theme: 'photo',
      brand: clipText(oneLine(workspace.brand), 100),
      image: '',
      source: null,
      sourceImageRightsConfirmed: false,
      automation: {
        id: automation.id,
        runId: run.id,
        name: automation.name,
        topic,
        engine,
        ...(formatName && template ? { format: { id: template.id, name: formatName } } : {}),
      },
      createdAt: at,
      updatedAt: at,
    })
    // Slides of text show none.
    return { draftId: id, hook, photos: slides.flatMap(({ image }) => image || []), notice }
  }

  const blocked = (message: string, job?: CreationJob): { error: RunFailure } => ({
    error: {
      code: 'creation-blocked',
      message: message.slice(0, 300),
      recovery: recoveryIn(job),
      comesBack: comesBack(recoveryIn(job), job?.failureCode),
    },
  })

  const tagFor = (run: AutomationRun, job: Pick<CreationJob, 'automation'>) => ({
    id: run.automationId,
    runId: run.id,
    name: job.automation?.name ?? '',
    topic: run.topic,
    engine: 'creation',
  })

  function finished(run: AutomationRun, job: AutomationCreation, draftId: string): FinishedDraft {
    const draft = store.get<Draft>('draft', draftId)
    if (draft && !draft.automation) store.put('draft', { ...draft, automation: tagFor(run, job) })
    return { draftId, hook: draft?.slides[0]?.title || run.topic || '' }
  }

  /** Nobody is there to decide about pictures that the AI could not make: photos of the template take their place. */
  async function fillGaps(
    run: AutomationRun,
    job: CreationJob,
    draft: Draft,
  ): Promise<FinishedDraft | { error: RunFailure } | null> {
    const missing = missingImageIndexes(draft.slides)
    let { slides } = draft
    if (missing.length > 0) {
      const automation = store.get<Automation>('automation', run.automationId)
      const photos = await fallbackPhotos({
        source: 'template',
        workspaceId: draft.workspaceId ?? run.workspaceId,
        language: draft.language ?? automation?.language ?? 'de',
        templateId:
          automation?.look.templateIds[0] ??
          (textForm(recordOf(draft.starterTemplate).id || recordOf(draft.template).id) || null),
        count: missing.length,
      })
      const filled = fillMissingImages(slides, photos)
      if (filled.filled.length < missing.length) {
        const message = 'Bild-Limit erreicht und keine Vorlagenfotos gefunden.'
        return { error: { code: 'no-photos', message } }
      }
      slides = await legible(filled.slides, slides)
    }
    // Edited or gone on with meanwhile: the next look fills what is still missing then.
    const current = store.get<Draft>('draft', draft.id)
    const isChanged =
      current?.updatedAt !== draft.updatedAt ||
      store.get<CreationJob>('adaptation-job', job.id)?.updatedAt !== job.updatedAt
    if (!current || isChanged) return null
    store.transaction(() => {
      const at = now()
      // Whoever put it in the trash meanwhile didn't change its time.
      store.put('draft', {
        ...current,
        slides,
        automation: draft.automation ?? tagFor(run, job),
        updatedAt: at,
      })
      const imageLimit = { ...job.imageLimit, resolved: 'template' }
      store.put('adaptation-job', { ...job, status: 'completed', imageLimit, updatedAt: at })
    })
    return {
      draftId: draft.id,
      hook: slides[0]?.title || run.topic || '',
      photos: missing.flatMap((index) => slides[index]?.image || []),
      notice:
        job.imageLimit?.reason === 'failed'
          ? { code: 'images-failed' }
          : { code: 'image-limit', kind: job.imageLimit?.kind === 'rate' ? 'rate' : 'plan' },
    }
  }

  return {
    draft,

    /** An AI is asked for a topic, which costs something, only where a draft can come of it. */
    async assertPossible(automation: Automation): Promise<void> {
      if (isHandedOver(automation)) return
      if (!templateOf(automation)) throw lookMissing()
      if (automation.images === 'own' && (await ownPhotosOf(automation)).length === 0) throw photosMissing()
    },

    async ideas({
      automation,
      workspace,
      avoid,
      seeds = [],
    }: {
      automation: Automation
      workspace: Workspace
      avoid: readonly string[]
      /** What posts of others were about. */
      seeds?: readonly string[]
    }): Promise<string[]> {
      const { language, name, history } = automation
      const theme = themeOf(automation, workspace)
      if (isOffline()) return offlineIdeas(theme, language, history.seq)
      const answer = await generate({
        task: 'content-ideas',
        workspaceId: automation.workspaceId,
        brand: clipText(workspace.brand || name, 100),
        benefit: clipText(theme, 1000),
        ...(seeds.length > 0 && { successes: seeds }),
        avoid,
        language,
        ideaCount: 6,
      })
      return recordsOf(answer.ideas)
        .map(({ title }) => clipText(oneLine(title), 160))
        .filter((title) => title && (seeds.length === 0 || isOwnTopic(title, seeds, theme)))
    },

    seeds(automation: Automation, workspace: Workspace): string[] {
      const posts = store
        .cachedList('post')
        .filter((post) => belongsToWorkspace(post, automation.workspaceId))
      const theme = themeOf(automation, workspace)
      // Of a brand's name, as in "Emil Gitarre", others know one word at most.
      return researchSeeds(posts, theme, theme === workspace.brand ? 1 : 2)
    },

    /** What became of a draft that the creation makes. Null while it works. */
    async check(run: AutomationRun): Promise<FinishedDraft | { error: RunFailure } | null> {
      const job = run.pendingJobId ? store.get<CreationJob>('adaptation-job', run.pendingJobId) : null
      if (!job) {
        const message = 'Der Erstellungsauftrag ist nicht mehr vorhanden.'
        return { error: { code: 'interrupted', message } }
      }
      const status: string = job.status
      const told = job.errorDetail || job.error || job.events?.at(-1)?.text || 'Erstellung angehalten.'
      if (ENDED.includes(status)) {
        const { error } = blocked(told, job)
        return { error: status === 'cancelled' ? { ...error, code: 'cancelled', recovery: null } : error }
      }
      if (status !== 'completed' && status !== 'needsReview') return null
      // Nothing will ever come of it, and no other run starts before this one has ended.
      if (!job.draftId) return blocked(told, job)
      if (status === 'needsReview') {
        if (!job.imageLimit || mayBeUnlocked(run, recoveryIn(job))) return blocked(told, job)
        const draft = store.get<Draft>('draft', job.draftId)
        return draft ? fillGaps(run, job, draft) : blocked('Der Entwurf zur Erstellung fehlt.')
      }
      return finished(run, job, job.draftId)
    },
  }
}

export type AutomationGenerator = ReturnType<typeof createAutomationGenerator>
