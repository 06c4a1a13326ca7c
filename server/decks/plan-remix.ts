import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { templateLanguage } from '../../src/models/language/detect-language.ts'
import type { Blueprint } from '../../src/models/references/blueprint.ts'
import type { Breakdown } from '../../src/models/references/breakdown-taxonomy.ts'
import { lacksOriginals, referenceFiles } from '../../src/models/references/reference-files.ts'
import type { DeckSlot, InsertSlot, InterpretedPlan } from '../../src/models/remix/edit-plan.ts'
import type { RemixOptions } from '../../src/models/remix/remix-options.ts'
import type {
  RemixBrief,
  RemixTextRequest,
  SimilaritySummary,
  TextVariant,
} from '../../src/models/remix/remix-text.ts'
import type { StoryboardBrief } from '../../src/models/storyboard/storyboard-brief.ts'
import { cardsFromRemix, type StoryboardCard } from '../../src/models/storyboard/storyboard-cards.ts'
import { belongsToWorkspace, type Workspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { type RecordTiming, timed, timingEntry, timingLine } from '../core/phase-timings.ts'
import type { PlanContext, StoryboardPlanner } from './storyboards.ts'

type Template = Pick<Blueprint, 'slides'>

interface InstructionsRequest {
  instructions: string
  slideCount: number
  language: string
  workspace: Workspace
  generate: GenerateSelected
  signal?: AbortSignal
}

/** What the remix engine does for its storyboards, exactly as for its builds. */
export interface RemixServices {
  normalizeRemixOptions(options: JsonRecord): RemixOptions
  /** Reads the saved originals of a captured post. */
  analyze(
    postId: string,
    options: { workspaceId: string; signal?: AbortSignal; onBatch: (batch: JsonRecord) => void },
  ): Promise<{ blueprint?: unknown }>
  readBreakdown(post: JsonRecord): { breakdown: Breakdown | null; fresh: boolean }
  ensureBreakdown(
    postId: string,
    options: { language: string; workspaceId: string; signal?: AbortSignal },
  ): Promise<Breakdown | null>
  /** Turns free wishes into an edit plan. */
  interpretRemixInstructions(request: InstructionsRequest): Promise<InterpretedPlan | null>
  changesDeck(plan: InterpretedPlan): boolean
  remixDeck(plan: InterpretedPlan, slideCount: number): DeckSlot[]
  /** The slide that a build puts into an inserted place. */
  insertedRemixSlide(request: {
    entry: InsertSlot
    neighbour: null
    position: number
    workspace: Workspace
    imagePrompt: () => string
  }): { title: string; body: string }
  buildRemixTextRequest(request: {
    job: {
      workspaceId: string
      remix: RemixOptions
      remixBrief: RemixBrief
      remixInstructions: InterpretedPlan | null
      remixDeck?: DeckSlot[]
    }
    source: JsonRecord
    blueprint: Template
    breakdown: Breakdown | null
    indices: number[]
    settings: Pick<Workspace, 'brand' | 'benefit'> & { language: string }
  }): RemixTextRequest
  /** Writes the texts, and once more those that come too close to the template's. */
  generateRemixText(request: {
    request: RemixTextRequest
    generate: GenerateSelected
    signal?: AbortSignal
  }): Promise<{ variants: TextVariant[]; musicMood: string | null }>
  checkRemixText(sourceTexts: readonly string[], variants: readonly TextVariant[]): SimilaritySummary
}

type Post = JsonRecord & { id: string }

export interface RemixPlannerOptions {
  store: Pick<DocumentStore, 'get'>
  /** Fetches what the post's addresses still give. */
  savePostImages: (post: Post) => Promise<unknown>
  /** Why nobody is reading them off the platform's page, in German; empty while somebody may be. */
  whyUnread: (postId: string, workspaceId: string) => string
  remix: RemixServices
  generate: GenerateSelected
  workspaceFor: (id: unknown) => Workspace
  /** How the ChatGPT plan does a step for a brand, for timing records. */
  aiRoute: (
    workspaceId: string,
    step: 'read' | 'write',
    options: { kind: 'vision' | 'text'; mode: string },
  ) => object | null
  log?: (line: string) => void
}

const maxTimings = 120

/** One plan in the making. */
interface PlanRun {
  sourceId: string
  workspace: Workspace
  brief: StoryboardBrief
  /** The checked options of the version. */
  settings: RemixOptions
  signal: AbortSignal | undefined
  record: RecordTiming
  timings: JsonRecord[]
}

/** Plans an own version of a captured post with the text requests that its build would make. */
export function createRemixPlanner(options: RemixPlannerOptions): StoryboardPlanner {
  const {
    store,
    savePostImages,
    whyUnread,
    remix,
    generate,
    workspaceFor,
    aiRoute,
    log = console.log,
  } = options

  function findPost(sourceId: string, workspaceId: string): Post {
    const post = store.get<Post>('post', sourceId)
    if (post && belongsToWorkspace(post, workspaceId)) return post
    throw new AppError('Vorlage nicht gefunden.', { status: 404 })
  }

  function startRun(brief: StoryboardBrief, { workspaceId, options: given, signal }: PlanContext): PlanRun {
    const sourceId = textForm(brief.sourceId)
    const timings: JsonRecord[] = []
    // The topic may have been typed after the options were chosen.
    const settings = remix.normalizeRemixOptions({ ...given, highlight: brief.topic })
    const uiLanguage = given?.uiLanguage === 'en' ? 'en' : 'de'
    return {
      sourceId,
      workspace: workspaceFor(workspaceId),
      brief,
      settings: { ...settings, uiLanguage },
      signal,
      timings,
      record(entry) {
        timings.push(timingEntry(entry))
        log(timingLine('storyboard', sourceId, entry))
      },
    }
  }

  /** How the ChatGPT plan does a step, when it does. */
  const labelsFor = (
    { workspace, settings }: PlanRun,
    step: 'read' | 'write',
    kind: 'vision' | 'text',
  ): JsonRecord => ({ ...aiRoute(workspace.id, step, { kind, mode: textForm(settings.mode) }) })

  const interpret = (run: PlanRun, slideCount: number, language: string) =>
    timed(run.record, 'instructions', () =>
      remix.interpretRemixInstructions({
        instructions: textForm(run.settings.instructions),
        slideCount,
        language,
        workspace: run.workspace,
        generate,
        signal: run.signal,
      }),
    )

  async function readTemplate(
    run: PlanRun,
    post: JsonRecord,
  ): Promise<{ source: JsonRecord; blueprint: Template }> {
    const { sourceId, workspace, signal, record } = run
    const labels = labelsFor(run, 'read', 'vision')
    const onBatch = (batch: JsonRecord) => record({ ...labels, ...batch, phase: 'analysis-batch' })
    const work = () => remix.analyze(sourceId, { workspaceId: workspace.id, signal, onBatch })
    const analysis = await timed(record, 'analysis', work, labels)
    const source = store.get('post', sourceId) ?? post
    const blueprint = [analysis.blueprint, source.blueprint].find(isRecord)
    const slides = Array.isArray(blueprint?.slides) ? blueprint.slides : []
    if (slides.length > 0) return { source, blueprint: { ...blueprint, slides } }
    throw new AppError('Die Vorlage ist noch nicht analysiert. Versuche es gleich noch einmal.')
  }

  async function findBreakdown(run: PlanRun, source: JsonRecord): Promise<Breakdown | null> {
    const { sourceId, workspace, settings, signal, record } = run
    const request = { language: textForm(settings.uiLanguage), workspaceId: workspace.id }
    if (settings.mode === 'faithful' && !remix.readBreakdown(source).fresh) {
      // A faithful version does without it; later ones will be glad of it.
      remix.ensureBreakdown(sourceId, request).catch(() => {})
      record({ phase: 'breakdown', exit: 'skipped' })
      return null
    }
    const work = () => remix.ensureBreakdown(sourceId, { ...request, signal })
    return timed(record, 'breakdown', work).catch((error) => {
      if (signal?.aborted) throw error
      return null
    })
  }

  /** The cards as they will be built, down to the words of inserted slides. */
  function cardsOf(
    run: PlanRun,
    texts: { variants: TextVariant[] },
    plan: Parameters<typeof cardsFromRemix>[1],
  ): StoryboardCard[] {
    return cardsFromRemix(texts.variants, plan).map((card, position) => {
      if (!card.insert || (card.title && card.body)) return card
      const { workspace } = run
      // The card keeps the place that it was made from.
      const entry = card.insert as InsertSlot
      const request = { entry, neighbour: null, position, workspace, imagePrompt: () => '' }
      const { title, body } = remix.insertedRemixSlide(request)
      return { ...card, title: card.title || title, body: card.body || body }
    })
  }

  return async (brief, context) => {
    const find = () => findPost(textForm(brief.sourceId), context.workspaceId)
    const isIncomplete = (post: Post) => referenceFiles(post).length < 2 || lacksOriginals(post)
    const known = find()
    if (isIncomplete(known)) await savePostImages(known)
    const post = find()
    const files = referenceFiles(post)
    // Reading the template needs all of them; until then, nobody is paid to read the wishes.
    if (isIncomplete(post)) {
      const reason = whyUnread(post.id, context.workspaceId)
      // Whoever shows it has them read anew, unless TikTok's search has named a single one.
      const code = recordOf(post.raw).slideCount === 1 ? undefined : 'originals-missing'
      throw new AppError(reason || 'Die Originale werden noch geladen. Versuche es gleich noch einmal.', {
        code,
        status: 409,
      })
    }
    const run = startRun(brief, context)
    const { settings, workspace, record, signal, timings } = run
    const followsTemplate =
      settings.sourceLanguage === true && !normalizeContentLanguage(context.options?.language)
    // The wishes can be read while the template is, unless its language has yet to be found out.
    const hasWishes = Boolean(settings.instructions)
    const early = hasWishes && !followsTemplate ? interpret(run, files.length, brief.language) : null
    // Whoever awaits it hears of its failure.
    early?.catch(() => {})

    const { source, blueprint } = await readTemplate(run, post)
    const slideCount = Math.min(files.length, blueprint.slides.length)
    const ofTemplate = followsTemplate
      ? templateLanguage({ slides: blueprint.slides, caption: source.caption })
      : null
    const language = ofTemplate ?? brief.language
    const breakdown = await findBreakdown(run, source)

    const isStillRight = slideCount === files.length
    const wishes = early && isStillRight ? early : hasWishes ? interpret(run, slideCount, language) : null
    const plan = await wishes
    const deck = plan && remix.changesDeck(plan) ? remix.remixDeck(plan, slideCount) : null
    const places = deck?.filter((slot) => slot.kind === 'source').map(({ sourceIndex }) => sourceIndex)
    const request = remix.buildRemixTextRequest({
      job: {
        workspaceId: workspace.id,
        remix: settings,
        remixBrief: { audience: brief.audience, hook: brief.hook, tone: brief.tone },
        remixInstructions: plan,
        ...(deck ? { remixDeck: deck } : {}),
      },
      source,
      blueprint,
      breakdown,
      indices: places ?? Array.from({ length: slideCount }, (_, index) => index),
      settings: { ...workspace, language },
    })
    const write = () => remix.generateRemixText({ request, generate, signal })
    const texts = await timed(record, 'text', write, labelsFor(run, 'write', 'text'))
    return {
      slides: cardsOf(run, texts, {
        deck,
        roles: byPosition(request.structure ?? [], ({ sourceIndex, role }) => [Number(sourceIndex), role]),
        stills: byPosition(files, ({ index = 1, url }) => [index - 1, url]),
      }),
      plannerState: {
        remixInstructions: plan,
        musicMood: texts.musicMood ?? null,
        language,
        sourceTexts: request.sourceTexts,
      },
      engine: null,
      timings: timings.slice(-maxTimings),
    }
  }
}

function byPosition<Entry>(
  entries: readonly Entry[],
  read: (entry: Entry) => [position: number, value: unknown],
): string[] {
  const values: string[] = []
  for (const [position, value] of entries.map(read)) values[position] = textForm(value)
  return values
}
