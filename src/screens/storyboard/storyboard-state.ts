import { autosaveRetryDelay } from '../../clients/draft-autosave.ts'
import {
  begunPlan,
  begunReplacement,
  dropFailure,
  endPlan,
  joinPlan,
  type PlanWish,
  takePlan,
  tellFailure,
} from '../../clients/lasting-plans.ts'
import { noteUnsaved } from '../../clients/page-work.ts'
import { showStoryboard } from '../../clients/shown-storyboard.ts'
import {
  approveStoryboard,
  cardLeftAlone,
  discardStoryboard,
  readStoryboard,
  regenerateStoryboardCard,
  saveStoryboard,
  takeBackDiscard,
} from '../../clients/storyboard-client.ts'
import { dropUnplanned, keepUnplanned, planOrigin, unplannedBrief } from '../../clients/unplanned-versions.ts'
import {
  dropStoryboard,
  joinKept,
  keepStoryboard,
  keptStoryboard,
} from '../../clients/unsaved-storyboards.ts'
import { untilAnsweredSoon } from '../../clients/until-answered.ts'
import { activeWorkspaceId, lastingFetch } from '../../clients/workspace-scope.ts'
import { failureFields, type Recovery } from '../../models/ai/recovery.ts'
import { AppError, isRefused, messageOf } from '../../models/core/app-error.ts'
import { deepEqual } from '../../models/core/deep-values.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { UNREACHABLE } from '../../models/core/unreachable.ts'
import { areSameCards, cardEdits, joinCards } from '../../models/storyboard/join-cards.ts'
import {
  isSameBrief,
  normalizeBrief,
  type StoryboardBrief,
  type StoryboardKind,
  untypedIn,
} from '../../models/storyboard/storyboard-brief.ts'
import type { PublicCard, PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'

export interface StoryboardState {
  /** As the screen has it; the record's own is what was planned from. */
  brief: StoryboardBrief
  /** Null before the first plan. */
  record: PublicStoryboard | null
  cards: PublicCard[]
  busy: '' | 'plan' | 'build' | 'card'
  /** The id of the card that is written anew. */
  busyCard: string
  /** A failed save is tried again; a refused one isn't. */
  saving: 'saved' | 'pending' | 'saving' | 'failed' | 'refused'
  /** German. */
  error: string
  /** What helps against it. */
  recovery: Recovery | null
}

export interface StoryboardSession {
  getState(): StoryboardState
  subscribe(listener: () => void): () => void
  setBrief(change: Partial<StoryboardBrief>): void
  resetBrief(): void
  /** From the brief as it reads now, or goes on with `begun`. */
  plan(begun?: PlanWish): Promise<void>
  /** What was begun before this screen was left the last time: its first plan, or another one. */
  begunPlan(): PlanWish | undefined
  /** The cards after an edit; saved shortly after. */
  edit(change: (cards: PublicCard[]) => PublicCard[]): void
  rewriteCard(id: string): Promise<void>
  build(): Promise<void>
  /** From here on, it is on a screen. Saves what was left of it. */
  enter(): void
  /** Saves what waits; the service is back. */
  saveNow(): void
  /** Shows what another window has stored. */
  follow(): Promise<void>
  /** Saves what waits, and a plan goes on. With `pageEnd`, edits still go out while the page closes. */
  leave(pageEnd?: Event): void
}

interface SessionOptions {
  kind: StoryboardKind
  brief: StoryboardBrief
  record: PublicStoryboard | null
  options: JsonRecord
  onBuild: (storyboard: PublicStoryboard) => Promise<void>
  onLeave?: (storyboard: PublicStoryboard) => void
  /** Another one stands in the place of what may be written by hand. */
  onReplaced?: (takeBack: () => void) => void
  /** The pictures of the post can't be had from its addresses any more. */
  onOriginalsMissing?: () => void
}

const SAVE_PAUSE_MS = 700

/** The card of a storyboard that is being written anew. It goes on while its person looks elsewhere. */
const rewrites = new Map<string, { card: string; answer: Promise<PublicStoryboard | null> }>()

/** Who opened each storyboard last. They go on with what earlier visits left, and alone save it. */
const lastVisits = new Map<string, unknown>()

export const IS_BUILT = 'Dieses Storyboard wird schon gebaut. Änderungen machst du jetzt im Editor.'
/** What another window has made of it. */
const ENDINGS: Readonly<Partial<Record<PublicStoryboard['status'], string>>> = {
  building: IS_BUILT,
  built: IS_BUILT,
  discarded: 'Dieses Storyboard wurde verworfen. Plane es neu.',
}

/** Whether the plan no longer stands for the brief. */
export function isBriefChanged({ record, brief }: StoryboardState): boolean {
  return record !== null && !isSameBrief(record.brief, brief)
}

/** Why its words can't be changed any more, in German; empty while they can. */
export function endingOf({ record }: Pick<StoryboardState, 'record'>): string {
  return (record && ENDINGS[record.status]) ?? ''
}

/** What its person can write there. */
const typedIn = ({ topic, audience, hook, tone }: StoryboardBrief) => ({ topic, audience, hook, tone })

function failed(error: unknown): Pick<StoryboardState, 'error' | 'recovery'> {
  const { errorDetail, recovery } = failureFields(error)
  return { error: errorDetail || 'Das hat nicht geklappt.', recovery }
}

/** A storyboard while it is worked on: its edits are saved one after the other, and none is lost to a rewrite. */
export function createStoryboardSession({
  kind,
  brief,
  record,
  options,
  onBuild,
  onLeave,
  onReplaced,
  onOriginalsMissing,
}: SessionOptions): StoryboardSession {
  const listeners = new Set<() => void>()
  const workspaceId = activeWorkspaceId()
  const road = { workspaceId, fetchImpl: lastingFetch }
  const kept = record && keptStoryboard(workspaceId, record)
  const cards = record && kept ? joinKept(record, kept) : (record?.slides ?? [])
  const origin = planOrigin(brief)
  // What was added while an idea was planned. Of a captured post, it may be meant for another version.
  const takesAdded = record !== null && kind === 'create'
  let state: StoryboardState = {
    brief: kept
      ? { ...kept.brief, ...untypedIn(brief) }
      : takesAdded || !record
        ? normalizeBrief(unplannedBrief(brief), kind)
        : { ...brief },
    record,
    cards,
    busy: '',
    busyCard: '',
    saving: record && !areSameCards(record.slides, cards) ? 'pending' : 'saved',
    error: '',
    recovery: null,
  }
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let running: Promise<boolean> | null = null
  /** What a save that is on its way brings. */
  let sent: PublicCard[] | null = null
  let isLeft = false
  /** The plan that this screen waits for. */
  let planning: PlanWish | null = null

  function update(change: Partial<StoryboardState>): void {
    // What helped against the last error helps against no other.
    state = { ...state, ...('error' in change && { recovery: null }), ...change }
    const { saving, busy } = state
    noteUnsaved(listeners, saving === 'saving' || (saving === 'pending' && busy !== 'card' && !isLeft))
    for (const listener of [...listeners]) listener()
  }

  function scheduleSave(): void {
    clearTimeout(timer)
    // Until the service is back, it stays said that it is away.
    if (state.saving !== 'failed') update({ saving: 'pending' })
    const pause = failures > 0 ? autosaveRetryDelay(failures) : SAVE_PAUSE_MS
    // The service answers a rewrite with the cards as it knew them: edits wait until then.
    if (state.busy === 'card') keep()
    else timer = setTimeout(() => void flush(), pause)
  }

  /** The stored cards, with what was typed here since `sent`. */
  function take(stored: PublicStoryboard, sent: PublicCard[]): void {
    const known = new Map(state.cards.map((card) => [card.id, card]))
    const joined = joinCards({ base: sent, mine: state.cards, theirs: stored.slides })
    // The same object draws nothing again.
    const cards = joined.map((card) => {
      const before = known.get(card.id)
      return before && deepEqual(before, card) ? before : card
    })
    const brief = { ...state.brief, ...untypedIn(stored.brief) }
    update({ record: stored, brief, cards })
  }

  function show(): void {
    showStoryboard(state.record?.id)
    if (state.record) lastVisits.set(state.record.id, listeners)
  }

  function isOutdated(): boolean {
    const last = state.record && lastVisits.get(state.record.id)
    return isLeft && Boolean(last) && last !== listeners
  }

  function keep(): void {
    const { record, cards, brief } = state
    if (record && !isOutdated())
      keepStoryboard(workspaceId, { id: record.id, base: record.slides, cards, brief })
  }

  /** The cards are stored. A brief that nobody has planned yet is known here alone. */
  function keepOnlyBrief(): void {
    if (isOutdated()) return
    if (state.record) dropStoryboard(workspaceId, state.record.id, kept?.keptBy)
    if (isBriefChanged(state)) keep()
  }

  async function send(keepalive = false): Promise<boolean> {
    const { record: saved, cards } = state
    if (!saved) return true
    if (isOutdated()) return false
    update({ saving: 'saving' })
    try {
      const edits = cardEdits(sent ?? saved.slides, cards)
      sent = cards
      // Also for a brand that is left: what is built waits for it.
      const answer = await saveStoryboard(saved.id, edits, { ...road, keepalive }).finally(() => {
        sent = null
      })
      if (state.record?.id !== saved.id) return true
      // What was typed meanwhile stays, and goes with the next save.
      let isLatest = state.cards === cards
      if (answer) take(answer, cards)
      // Another answer may have brought the same words in new cards.
      isLatest ||= answer !== null && areSameCards(answer.slides, state.cards)
      // Whoever comes back finds the words that were stored after leaving.
      if (isLeft && state.record) onLeave?.(state.record)
      if (failures > 0) update({ error: '' })
      failures = 0
      update({ saving: isLatest ? 'saved' : 'pending' })
      if (!isLatest) return send()
      keepOnlyBrief()
      return true
    } catch (error) {
      keep()
      failures += 1
      update({ saving: isRefused(error) ? 'refused' : 'failed', error: messageOf(error) })
      if (state.saving === 'failed' && !keepalive) scheduleSave()
      return false
    }
  }

  /** True when nothing is left to save. */
  async function flush(): Promise<boolean> {
    clearTimeout(timer)
    while (running) await running
    if (state.saving === 'saved') return true
    running = send()
    const isSaved = await running
    running = null
    // Another window may have built it.
    if (state.saving === 'refused') void follow()
    return isSaved
  }

  async function whileBusy(
    busy: Exclude<StoryboardState['busy'], ''>,
    work: () => Promise<void>,
  ): Promise<void> {
    update({ busy, error: '' })
    try {
      await work()
    } catch (error) {
      update(failed(error))
    } finally {
      update({ busy: '', busyCard: '' })
      if (state.saving === 'pending' || state.saving === 'failed') scheduleSave()
      else void follow()
    }
  }

  async function follow(): Promise<void> {
    const { record } = state
    if (!record || running || state.busy) return
    const stored = await readStoryboard(record.id, { workspaceId }).catch(() => null)
    if (!stored || running || state.busy || state.record !== record) return
    if (stored.updatedAt === record.updatedAt) return
    take(stored, record.slides)
    const ending = endingOf(state)
    // Whatever else stands there isn't settled by what another window writes.
    if (ending || Object.values(ENDINGS).includes(state.error)) update({ error: ending })
  }

  /** Never more than what is on the screen. */
  async function approve(): Promise<PublicStoryboard | null> {
    const { record, cards } = state
    if (!record) return null
    try {
      return await untilAnsweredSoon(() => approveStoryboard(record, road))
    } catch (error) {
      if (!(error instanceof AppError) || error.code !== 'storyboard-changed') throw error
      const stored = await readStoryboard(record.id, road)
      if (stored) take(stored, record.slides)
      if (areSameCards(cards, state.cards)) return approve()
      throw new AppError('In einem anderen Fenster geändert. Neuester Stand geladen.')
    }
  }

  function writeAnew(id: string, card: string, index: number, takesUp = false) {
    const answer = regenerateStoryboardCard(id, index, { ...road, takesUp }).finally(() =>
      rewrites.delete(id),
    )
    rewrites.set(id, { card, answer })
    return answer
  }

  /** A card that was being written anew when this storyboard was left, or its page loaded anew. */
  function takeUpCard(): void {
    const { record, busy } = state
    if (!record || busy) return
    const left = rewrites.get(record.id)
    const index = cardLeftAlone(record.id) ?? -1
    const card = left?.card ?? record.slides[index]?.id
    if (!card) return
    void whileBusy('card', async () => {
      update({ busyCard: card })
      const answer = await (left?.answer ?? writeAnew(record.id, card, index, true))
      if (answer) take(answer, record.slides)
    })
  }

  function planWish(): PlanWish {
    const isOwnTopic = kind === 'remix' && options.mode !== 'faithful'
    const wishes = isOwnTopic ? { ...options, highlight: state.brief.topic.slice(0, 300) } : options
    const opened = { brief: state.record?.brief ?? brief, options }
    return { kind, brief: state.brief, options: wishes, opened }
  }

  /** The next one to come back is the last. */
  const aside: { record: PublicStoryboard; cards: PublicCard[]; discarded: Promise<unknown> }[] = []
  const offerEarlier = () => onReplaced?.(() => void whileBusy('plan', takeBack))

  /** Of several storyboards for one idea, the others go, and come back with all their words when they are wanted. */
  function putAside({ record, cards }: Pick<StoryboardState, 'record' | 'cards'>, isTakenBack = false): void {
    // What is built belongs to its slideshow.
    if (!record || endingOf({ record })) return
    const discarded = discardStoryboard(record.id, road).catch(() => {})
    // Whoever looks for an earlier one sees each of them before this one again.
    aside.splice(isTakenBack ? 0 : aside.length, 0, { record, cards, discarded })
    offerEarlier()
  }

  async function takeBack(): Promise<void> {
    const last = aside.pop()
    if (!last) return
    await last.discarded
    const stored = await takeBackDiscard(last.record.id, road).catch((error) => {
      aside.push(last)
      offerEarlier()
      throw error
    })
    if (!stored) return
    const replaced = state
    // Another window may have written on it while the new one was planned.
    const cards = joinCards({ base: last.record.slides, mine: last.cards, theirs: stored.slides })
    const saving = areSameCards(stored.slides, cards) ? 'saved' : 'pending'
    update({ record: stored, cards, brief: stored.brief, saving })
    show()
    putAside(replaced, true)
  }

  async function plan(begun?: PlanWish): Promise<void> {
    const wish = begun ?? planWish()
    if (!begun) dropFailure(wish, workspaceId)
    planning = wish
    clearTimeout(timer)
    const earlier = state.record
    update({ busy: 'plan', error: '' })
    try {
      const takesUp = begun !== undefined
      const planned = await joinPlan(wish, workspaceId, { replaces: earlier?.id, takesUp })
      // Whoever comes back to it finds it.
      if (planning !== wish) return
      takePlan(wish, workspaceId)
      if (!planned) return update({ busy: '' })
      const { slides: cards } = planned
      // What was added to the brief meanwhile is for the next plan.
      const added = Object.entries(typedIn(state.brief)).filter(
        ([field, value]) => value !== wish.brief[field],
      )
      const brief = { ...planned.brief, ...Object.fromEntries(added) }
      const error = endingOf({ record: planned })
      const replaced = state
      update({ record: planned, cards, brief, saving: 'saved', busy: '', error })
      show()
      dropUnplanned(origin)
      if (!earlier) return
      dropStoryboard(workspaceId, earlier.id, kept?.keptBy)
      putAside(replaced)
    } catch (error) {
      if (planning !== wish) return
      // Only an idea is planned by itself.
      if (kind === 'create') tellFailure(wish, workspaceId)
      else takePlan(wish, workspaceId)
      update({ ...failed(error), busy: '' })
      if (error instanceof AppError && error.code === 'originals-missing') onOriginalsMissing?.()
      if (state.saving === 'pending') scheduleSave()
    }
  }

  return {
    getState: () => state,
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    setBrief(change) {
      update({ brief: { ...state.brief, ...change } })
      if (!state.record) keepUnplanned(origin, { brief: typedIn(state.brief) })
    },
    resetBrief() {
      if (!state.record) return
      // The storyboard that another one was to replace stays, with all that was written there.
      endPlan(planning ?? planWish(), workspaceId)
      update({ brief: state.record.brief })
      if (state.busy !== 'plan') return
      planning = null
      update({ busy: '' })
      if (state.saving === 'pending' || state.saving === 'failed') scheduleSave()
    },
    plan,
    begunPlan: () =>
      state.record ? begunReplacement(state.record.id) : begunPlan({ kind, brief, options }, workspaceId),

    edit(change) {
      const cards = change(state.cards)
      if (cards === state.cards || endingOf(state)) return
      update({ cards })
      if (state.record) scheduleSave()
    },

    rewriteCard: (id) =>
      whileBusy('card', async () => {
        update({ busyCard: id })
        const saved = await flush()
        const { record: current, cards } = state
        if (!saved || !current) return
        const index = cards.findIndex((card) => card.id === id)
        const answer = await writeAnew(current.id, id, index)
        if (answer) take(answer, cards)
      }),

    build: () =>
      whileBusy('build', async () => {
        // Never builds anything else than what is on the screen.
        if (!(await flush()) || !state.record) return
        const approved = await approve()
        if (!approved) return
        update({ record: approved })
        await onBuild(approved)
      }),

    enter() {
      isLeft = false
      show()
      takeUpCard()
      if (state.saving !== 'saved') scheduleSave()
      else void follow()
    },

    saveNow() {
      if (state.error === UNREACHABLE) update({ error: '' })
      if (state.saving === 'failed' && state.busy === '') void flush()
    },

    follow,

    leave(pageEnd) {
      isLeft = true
      planning = null
      clearTimeout(timer)
      showStoryboard(undefined)
      if (state.record) onLeave?.(state.record)
      if (takesAdded) dropUnplanned(origin)
      if (state.saving === 'saved') return keepOnlyBrief()
      keep()
      // A save that is on its way takes along what was changed since. Beside it, words taken back would come again.
      if (!running || pageEnd) void send(true)
    },
  }
}
