import { randomUUID } from 'node:crypto'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { deepEqual } from '../../src/models/core/deep-values.ts'
import { type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { DRAWING_CUT_OFF } from '../../src/models/creation/creation-job.ts'
import { isSameIdea, wholeIdea } from '../../src/models/creator/same-idea.ts'
import { hookStylePrompt } from '../../src/models/creator/series.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import type { SimilaritySummary, TextVariant } from '../../src/models/remix/remix-text.ts'
import { budgetSlideText } from '../../src/models/slide/text-budget.ts'
import { type EditedCard, joinCards } from '../../src/models/storyboard/join-cards.ts'
import { areSameChoices } from '../../src/models/storyboard/same-choices.ts'
import {
  normalizeBrief,
  type StoryboardBrief,
  type StoryboardKind,
} from '../../src/models/storyboard/storyboard-brief.ts'
import {
  applyCardEdits,
  hasOwnImageIdea,
  MIN_CARDS,
  type Storyboard,
  type StoryboardCard,
  shownVariant,
  showVariant,
} from '../../src/models/storyboard/storyboard-cards.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { createPaidWork } from '../core/until-stored.ts'
import { rewrittenCardBudget, validateStoryboardCard } from './storyboard-card-task.ts'

export interface PlanContext {
  workspaceId: string
  options: JsonRecord | null
  signal?: AbortSignal
}

export interface StoryboardPlan {
  slides: StoryboardCard[]
  plannerState: JsonRecord | null
  engine: string | null
  timings?: JsonRecord[]
}

export type StoryboardPlanner = (brief: StoryboardBrief, context: PlanContext) => Promise<StoryboardPlan>

export interface PlanRequest extends PlanContext {
  kind?: unknown
  brief: unknown
}

export interface Storyboards {
  plan(request: PlanRequest): Promise<Storyboard>
  read(id: string, workspaceId: string): Storyboard
  /**
   * The open one that somebody worked on last, unless that is a week ago. Whoever makes the same choices again finds
   * theirs however old it is, and takes it up: from then on, it is offered again, and can be discarded there. With
   * `waits`, none that is being built. With the id of one, what was worked on before it.
   */
  latest(
    workspaceId: string,
    filter?: {
      kind?: StoryboardKind
      sourceId?: string
      choices?: JsonRecord
      waits?: boolean
      before?: string
    },
  ): Storyboard | null
  forDraft(draftId: string, workspaceId: string): Storyboard | null
  /** With the cards that the edit began from, it is joined with what was stored since. */
  update(
    id: string,
    workspaceId: string,
    edit: { slides?: unknown; base?: unknown; brief?: JsonRecord | null },
  ): Storyboard
  /** Has one card rewritten. */
  regenerate(
    id: string,
    workspaceId: string,
    index: unknown,
    options?: { signal?: AbortSignal },
  ): Promise<Storyboard>
  /** With the time of what a person looks at, nothing else can be approved. */
  approve(id: string, workspaceId: string, basedOn?: unknown): Storyboard
  discard(id: string, workspaceId: string): Storyboard
  /** Takes a discard back. */
  restore(id: string, workspaceId: string): Storyboard
  /** The gate of every build: refuses what nobody has approved. */
  approvedFor(id: string, workspaceId: string, kind: StoryboardKind): Storyboard
  markBuilding(storyboard: Storyboard, jobId: string): Storyboard
  /** What is written anew for a brand that was renamed names it as it is called now. */
  followBrand(before: Pick<Workspace, 'id' | 'brand'>, saved: Pick<Workspace, 'brand'>): void
}

interface StoryboardsOptions {
  store: Pick<DocumentStore, 'get' | 'put' | 'cachedList'>
  now: () => string
  planners: Readonly<Record<StoryboardKind, StoryboardPlanner>>
  generate: GenerateSelected
  /** Names texts that say what an original says. */
  checkTexts?: (sourceTexts: readonly string[], variants: readonly TextVariant[]) => SimilaritySummary
}

const openDays = 7
const dayMs = 24 * 60 * 60 * 1000
const openStatuses = ['draft', 'approved', 'building']
const endedJobs = ['completed', 'needsReview', 'cancelled', 'blocked', 'failed']

export function createStoryboards({
  store,
  now,
  planners,
  generate,
  checkTexts,
}: StoryboardsOptions): Storyboards {
  const planned = createPaidWork<StoryboardPlan>()
  const save = (storyboard: Storyboard, changes: Partial<Storyboard>) =>
    store.put('storyboard', { ...storyboard, workedAt: undefined, ...changes, updatedAt: now() })

  /** What became of it is no work on it: those that somebody worked on since stay before it. */
  const note = (storyboard: Storyboard, changes: Partial<Storyboard>) =>
    save(storyboard, { ...changes, workedAt: workTime(storyboard) })

  function find(id: string, workspaceId: string): Storyboard {
    const storyboard = /^[\w-]{1,80}$/.test(id) ? store.get<Storyboard>('storyboard', id) : null
    if (storyboard?.workspaceId === workspaceId) return storyboard
    throw new AppError('Storyboard nicht gefunden.', { status: 404 })
  }

  /** Notices that the creation which builds a storyboard has ended, with a draft or without one. */
  function settle(storyboard: Storyboard): Storyboard {
    const { status, jobId } = storyboard
    const job = status === 'building' && jobId ? store.get('adaptation-job', jobId) : null
    if (!job || !endedJobs.includes(String(job.status))) return storyboard
    // A creation may end badly after it has saved its draft; the plan then lives on in that draft.
    if (typeof job.draftId === 'string' && job.draftId) {
      return note(storyboard, { status: 'built', draftId: job.draftId })
    }
    const hasFailed = job.status !== 'completed' && job.status !== 'needsReview'
    if (!hasFailed) return storyboard
    const hasDropped = job.droppedPictures === true || job.error === DRAWING_CUT_OFF
    return note(storyboard, { status: 'approved', jobId: null, droppedPictures: hasDropped || undefined })
  }

  function findEditable(id: string, workspaceId: string): Storyboard {
    const storyboard = settle(find(id, workspaceId))
    if (storyboard.status === 'draft' || storyboard.status === 'approved') return storyboard
    if (storyboard.status === 'discarded') {
      throw new AppError('Dieses Storyboard wurde verworfen. Plane es neu.', { status: 409 })
    }
    throw new AppError('Dieses Storyboard wird schon gebaut. Änderungen machst du jetzt im Editor.', {
      status: 409,
    })
  }

  /**
   * Every change takes the approval back: what is built is exactly what was approved. A slow save may bring words again
   * that were approved meanwhile.
   */
  function saveEdit(storyboard: Storyboard, changes: Pick<Storyboard, 'slides'> & Partial<Storyboard>) {
    const edited = { ...storyboard, ...changes, slides: marked(changes.slides, storyboard) }
    const isChanged = !deepEqual([edited.slides, edited.brief], [storyboard.slides, storyboard.brief])
    if (storyboard.status === 'approved' && !isChanged) return storyboard
    return save(edited, { status: 'draft', approvedAt: null })
  }

  const isOffered = ({ updatedAt }: Storyboard) =>
    Date.parse(updatedAt) > Date.parse(now()) - openDays * dayMs

  /** Whoever goes a step back finds what they made of their idea. Weeks later, only what it is about by now counts. */
  function isAskedFor(storyboard: Storyboard, choices: JsonRecord): boolean {
    const { options, brief } = storyboard
    if (isOffered(storyboard)) return areSameChoices(options, choices)
    const [idea] = listOf(choices.asked)
    return areSameChoices(aboutTopic(options, brief.topic), aboutTopic(choices, idea))
  }

  /** The cards as they read now, those named that say what their original says. */
  function marked(
    slides: StoryboardCard[],
    { plannerState }: Pick<Storyboard, 'plannerState'>,
  ): StoryboardCard[] {
    const sourceTexts = listOf(plannerState?.sourceTexts).map(textForm)
    if (!checkTexts || sourceTexts.length === 0) return slides
    const texts = slides.map(({ title, body, imageIdea }) => ({ title, body, imageSubject: imageIdea }))
    const close = new Set(checkTexts(sourceTexts, [{ slides: texts }]).flagged.map(({ index }) => index))
    return slides.map(({ tooClose: _, ...card }, index) =>
      close.has(index) ? { ...card, tooClose: true } : card,
    )
  }

  function newestOf(
    workspaceId: string,
    fits: (storyboard: Storyboard) => boolean,
    waits = false,
  ): Storyboard | null {
    const found = store
      .cachedList<Storyboard>('storyboard')
      .filter((storyboard) => storyboard.workspaceId === workspaceId && fits(storyboard))
      .sort((a, b) => (workTime(a) < workTime(b) ? 1 : -1))
    for (const storyboard of found) {
      const settled = settle(storyboard)
      if (fits(settled) && !(waits && settled.status === 'building')) return settled
    }
    return null
  }

  return {
    async plan({ kind = 'create', brief: given, ...context }) {
      if (kind !== 'create' && kind !== 'remix') throw new AppError('Unbekannte Art von Storyboard.')
      const brief = normalizeBrief(given, kind)
      if (kind === 'create' && brief.topic.length < 3) {
        throw new AppError('Schreib zuerst, worum es gehen soll.')
      }
      if (kind === 'remix' && !brief.sourceId) {
        throw new AppError('Ein Remix braucht eine gespeicherte Vorlage.')
      }
      const { workspaceId, options } = context
      const make = () => planners[kind](brief, context)
      return planned(
        [workspaceId, kind, brief, options],
        make,
        ({ slides, plannerState, engine, timings }) => {
          if (slides.length < MIN_CARDS) {
            throw new AppError('Der KI-Anbieter lieferte kein vollständiges Storyboard.')
          }
          const createdAt = now()
          const language = normalizeContentLanguage(plannerState?.language) ?? brief.language
          return store.put('storyboard', {
            id: randomUUID(),
            workspaceId,
            kind,
            status: 'draft',
            brief: { ...brief, language, slideCount: slides.length },
            options,
            slides: marked(slides, { plannerState }),
            plannerState,
            engine,
            ...(timings ? { timings } : {}),
            createdAt,
            updatedAt: createdAt,
          } satisfies Storyboard)
        },
      )
    },

    read: (id, workspaceId) => settle(find(id, workspaceId)),

    latest(workspaceId, { kind, sourceId, choices, waits, before } = {}) {
      const end = before ? workTime(find(before, workspaceId)) : null
      const found = newestOf(
        workspaceId,
        (storyboard) =>
          openStatuses.includes(storyboard.status) &&
          (!kind || storyboard.kind === kind) &&
          (!sourceId || storyboard.brief.sourceId === sourceId) &&
          (end === null || workTime(storyboard) < end) &&
          (choices ? isAskedFor(storyboard, choices) : isOffered(storyboard)),
        waits,
      )
      if (!found || isOffered(found)) return found
      // It may have been asked for with another idea. A step back, this one finds it again.
      return save(found, { options: { ...found.options, idea: choices?.idea, asked: choices?.asked } })
    },

    followBrand({ id, ...before }, saved) {
      // As a brief keeps them.
      const { brand: former } = normalizeBrief(before, 'create')
      const { brand } = normalizeBrief(saved, 'create')
      if (former === brand) return
      const named = store.cachedList<Storyboard>('storyboard').filter(({ workspaceId, status, brief }) => {
        return workspaceId === id && openStatuses.includes(status) && brief.brand === former
      })
      for (const storyboard of named) {
        const renamed = { ...storyboard, brief: { ...storyboard.brief, brand } }
        // One that is no longer offered isn't brought back by this.
        if (isOffered(storyboard)) note(renamed, {})
        else store.put('storyboard', renamed)
      }
    },

    forDraft(draftId, workspaceId) {
      const isBuildingIt = ({ status, jobId }: Storyboard) =>
        status === 'building' && !!jobId && store.get('adaptation-job', jobId)?.draftId === draftId
      return newestOf(workspaceId, (storyboard) => storyboard.draftId === draftId || isBuildingIt(storyboard))
    },

    update(id, workspaceId, { slides: edited, base, brief: patch }) {
      const storyboard = findEditable(id, workspaceId)
      const { slides: stored, removed = [] } = storyboard
      const known = [...stored, ...removed]
      const isGiven = edited !== undefined && edited !== null
      const edits =
        Array.isArray(base) && Array.isArray(edited) ? joinEdits(storyboard, edited, base) : edited
      const slides = isGiven ? applyCardEdits(base ? known : stored, edits) : stored
      const ids = new Set(slides.map((card) => card.id))
      const brief = normalizeBrief({ ...storyboard.brief, ...patch }, storyboard.kind)
      return saveEdit(storyboard, {
        slides,
        removed: known.filter((card) => !ids.has(card.id)),
        brief: { ...brief, slideCount: slides.length },
      })
    },

    async regenerate(id, workspaceId, index, { signal } = {}) {
      const storyboard = findEditable(id, workspaceId)
      const { brief, slides, options: choices } = storyboard
      const position = Math.round(Number(index ?? Number.NaN))
      const card = slides[position]
      if (!card) throw new AppError('Diese Slide gibt es im Storyboard nicht.')
      const answer = await generate(
        {
          task: 'storyboard-card',
          workspaceId,
          index: position,
          count: slides.length,
          role: card.role,
          language: brief.language,
          topic: wholeIdea(brief, choices),
          brand: brief.brand,
          audience: brief.audience,
          tone: brief.tone,
          hook: position === 0 ? brief.hook : '',
          wishes: textWishes(storyboard, position),
          current: { title: card.title, body: card.body, imageIdea: card.imageIdea },
          before: neighbour(slides[position - 1]),
          after: neighbour(slides[position + 1]),
        },
        { signal },
      )
      const written = validateStoryboardCard(answer)
      const { title, body } = budgetSlideText(written, {
        hook: position === 0,
        language: brief.language,
        base: rewrittenCardBudget(card),
      })
      const rewritten = { ...written, title, body }

      // People go on working while the AI writes, so the plan is read again and only this card is replaced.
      const current = findEditable(id, workspaceId)
      const place = current.slides.findIndex((other) => other.id === card.id)
      const stored = current.slides[place]
      // Its person may look at the other text variant meanwhile.
      const now = stored && showVariant([stored], shownVariant([card]))[0]
      if (!now || now.title !== card.title || now.body !== card.body || now.imageIdea !== card.imageIdea) {
        throw new AppError('Das Storyboard hat sich geändert. Bitte neu laden.', { status: 409 })
      }
      const { raw } = now
      const proposed = raw?.imageIdeas
      // A proposal is no wish of the person's, unless it rewrites one.
      const isProposal = Array.isArray(proposed) && !hasOwnImageIdea(now)
      const known = isProposal && { raw: { ...raw, imageIdeas: [...proposed, rewritten.imageIdea] } }
      const [shown] = showVariant([{ ...now, ...rewritten, ...known }], shownVariant([stored]))
      return saveEdit(current, { slides: current.slides.with(place, shown!) })
    },

    approve(id, workspaceId, basedOn) {
      const storyboard = findEditable(id, workspaceId)
      if (typeof basedOn === 'string' && basedOn !== storyboard.updatedAt) {
        throw new AppError('Das Storyboard hat sich geändert. Bitte neu laden.', {
          status: 409,
          code: 'storyboard-changed',
        })
      }
      if (!storyboard.slides.every(({ title }) => title)) {
        throw new AppError('Jede Slide braucht einen Text, bevor du freigibst.')
      }
      return save(storyboard, { status: 'approved', approvedAt: now() })
    },

    discard: (id, workspaceId) => note(find(id, workspaceId), { status: 'discarded' }),

    restore(id, workspaceId) {
      const storyboard = find(id, workspaceId)
      if (storyboard.status !== 'discarded') return storyboard
      // Another window may have had it built: its slideshow would be made, and paid for, once more.
      if (storyboard.jobId) return settle(note(storyboard, { status: 'building' }))
      return note(storyboard, { status: storyboard.approvedAt ? 'approved' : 'draft' })
    },

    approvedFor(id, workspaceId, kind) {
      const storyboard = settle(find(id, workspaceId))
      if (storyboard.kind !== kind) {
        throw new AppError('Dieses Storyboard gehört zu einer anderen Erstellung.', { status: 409 })
      }
      const isBuilding = storyboard.status === 'building' && storyboard.jobId
      if (isBuilding || storyboard.status === 'approved') return storyboard
      throw new AppError('Gib zuerst das Storyboard frei. Erst dann entstehen Bilder.', {
        status: 409,
        code: 'storyboard-not-approved',
      })
    },

    markBuilding: (storyboard, jobId) =>
      save(store.get<Storyboard>('storyboard', storyboard.id) ?? storyboard, {
        status: 'building',
        jobId,
        droppedPictures: undefined,
      }),
  }
}

/** What another window has stored since the edit began stays, unless too little would be left. */
function joinEdits({ slides }: Storyboard, edited: unknown[], base: unknown[]): unknown[] {
  // Whatever else came, applying the edits refuses it.
  const [mine, before] = [edited, base].map((cards) => recordsOf(cards) as unknown as EditedCard[])
  const joined = joinCards<EditedCard>({ base: before!, mine: mine!, theirs: slides })
  return joined.length < MIN_CARDS ? edited : joined
}

/** The choices for an idea, as if it had been asked for with this topic. */
function aboutTopic(options: JsonRecord | null, topic: unknown): JsonRecord {
  const { asked } = options ?? {}
  if (!Array.isArray(asked)) return { ...options }
  const { topic: about } = normalizeBrief({ topic }, 'create')
  const idea = isSameIdea(options?.idea, about) ? options?.idea : undefined
  return { ...options, idea, asked: [about, ...asked.slice(1)] }
}

const workTime = ({ workedAt, updatedAt }: Storyboard) => workedAt ?? updatedAt

/** What was asked of this card's words before: for all texts of an own version, for its slide, or for the opening. */
function textWishes({ slides, options, plannerState }: Storyboard, position: number): string[] {
  const { textDirection, slides: wishes } = recordOf(plannerState?.remixInstructions)
  const own = recordsOf(wishes).filter(({ slide }) => Number(slide) - 1 === slides[position]?.sourceIndex)
  const opening = position === 0 ? hookStylePrompt(options?.hookStyle) : ''
  return [textDirection, ...own.map(({ textInstruction }) => textInstruction), opening]
    .map(textForm)
    .filter(Boolean)
}

function neighbour(card: StoryboardCard | undefined): JsonRecord | null {
  return card ? { title: card.title, body: card.body } : null
}
