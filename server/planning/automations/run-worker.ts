import { AppError } from '../../../src/models/core/app-error.ts'
import { type Automation, type AutomationRun, MAX_PER_DAY } from '../../../src/models/planning/automation.ts'
import { dayKey } from '../../../src/models/planning/time-zones.ts'
import type { Workspace } from '../../../src/models/workspace/workspaces.ts'
import { untilStored } from '../../core/until-stored.ts'
import type { AutomationGenerator, FinishedDraft } from './automation-generator.ts'
import type { AutomationRecords } from './automation-records.ts'
import { failureOf, isWaiting, type RunFailure, type Runs } from './automation-runs.ts'
import { byLastUse, pickTopic, RECENT_TOPICS, untold, wordingOf } from './topics.ts'

/** More than a year of daily drafts. */
const KEPT_TOPICS = 500
const KEPT_HOOKS = 120
const AVOIDED = 40

/** Where its topics come from. */
export const sourceOf = ({ mode, theme }: Automation['topics']) =>
  mode === 'list' ? mode : `${mode}: ${theme}`

/** Its owner may have struck it off since, or let the automation tell of something else. */
export function isWanted({ topic, topicSource }: AutomationRun, topics: Automation['topics']): boolean {
  const isListed = (wording: string) => topics.list.some((listed) => wordingOf(listed) === wording)
  if (topics.mode === 'list') return !topic || isListed(wordingOf(topic))
  return topicSource === undefined || topicSource === sourceOf(topics)
}

/** No finished draft is about it. */
function isFree(topic: string, { topics, history }: Automation): boolean {
  const told = history.topics.slice(-RECENT_TOPICS)
  return topics.mode === 'list'
    ? untold(topics.list, told).includes(topic)
    : pickTopic([topic], told) !== null
}

interface RunWorkerOptions {
  runs: Runs
  records: AutomationRecords
  generator: AutomationGenerator
  workspaceFor: (id: string) => Workspace
  now: () => number
}

/** Makes the promised drafts, one at a time for all brands. */
export function createRunWorker({ runs, records, generator, workspaceFor, now }: RunWorkerOptions) {
  let isWorking = false
  /** Somebody asked for a draft while another one was made. */
  let isAwaited = false

  /**
   * Topics of drafts that are still to be made count, too. Titles say less than a listed topic: "Pruning roses" would
   * stand for those of spring and of autumn.
   */
  function usedBy({ id, history, topics }: Automation, most = KEPT_TOPICS): string[] {
    const waiting = runs.ofAutomation(id).filter(({ state }) => state === 'queued' || state === 'generating')
    const titles = topics.mode === 'list' ? [] : history.hooks
    return [...history.topics.slice(-most), ...titles, ...waiting.flatMap(({ topic }) => topic || [])]
  }

  /**
   * Whoever stopped a draft would see the next one begin with the same, and so have two where the first was nearly
   * written, or is gone on with.
   */
  const stoppedTopics = ({ id }: Automation): string[] =>
    runs
      .ofAutomation(id)
      .filter(({ state, reason }) => state === 'failed' || (state === 'cancelled' && reason === 'user'))
      .flatMap(({ topic }) => topic || [])

  /**
   * The same brand brings an AI to the same subjects: two automations would post them on one day, and one that was deleted
   * and begun anew would repeat itself.
   */
  const toldElsewhere = ({ id, workspaceId }: Automation): string[] =>
    runs
      .all()
      .filter((run) => run.workspaceId === workspaceId && run.automationId !== id)
      .sort((a, b) => (a.slotAt < b.slotAt ? -1 : 1))
      .flatMap(({ topic }) => topic || [])
      .slice(-AVOIDED)

  function listedTopic(automation: Automation): string | null {
    const { topics, history } = automation
    const used = usedBy(automation, RECENT_TOPICS)
    const next = (told: readonly string[]) => byLastUse(untold(topics.list, told), history.topics)[0]
    return next([...used, ...stoppedTopics(automation)]) ?? next(used) ?? null
  }

  async function chooseTopic(
    { id }: AutomationRun,
    automation: Automation,
    workspace: Workspace,
  ): Promise<string | null> {
    const { mode } = automation.topics
    if (mode === 'list') return listedTopic(automation)
    const stopped = stoppedTopics(automation)
    const elsewhere = toldElsewhere(automation)
    const used = [...elsewhere, ...stopped, ...usedBy(automation)]
    const told = usedBy(automation, RECENT_TOPICS)
    const recent = [...elsewhere, ...stopped.slice(-AVOIDED), ...told]
    const avoid = [...recent]
    const seeds = mode === 'research' ? generator.seeds(automation, workspace) : []
    for (const given of [seeds, [], []]) {
      const ideas = await generator.ideas({ automation, workspace, avoid, seeds: given })
      const topic = pickTopic(ideas, used) ?? (given.length > 0 ? null : pickTopic(ideas, recent))
      if (topic || runs.get(id)?.state !== 'generating') return topic
      // An AI has its favourites: what it isn't told of comes again, and would be refused each time.
      avoid.push(...ideas)
    }
    // Rather one that was stopped, or told elsewhere, than none.
    return pickTopic(avoid.slice(recent.length), told)
  }

  function finish(id: string, { draftId, hook, photos = [], notice }: FinishedDraft): AutomationRun | null {
    const run = runs.get(id)
    if (run?.state !== 'generating') return run
    const automation = records.find(run.automationId)
    if (automation) {
      const { history } = automation
      const seq = history.seq + 1
      const added = (list: readonly string[], text: string | null | undefined, most: number) =>
        [...list, ...(text ? [text] : [])].slice(-most)
      // So that few photos take turns on the cover, it counts as shown last, and a repeated photo only the first time.
      const shown = photos.map((photo, place) => [photo, seq * 1000 + (place || photos.length)]).reverse()
      records.save({
        ...automation,
        lastDraftAt: runs.time(),
        history: {
          topics: added(history.topics, run.topic, KEPT_TOPICS),
          hooks: added(history.hooks, hook, KEPT_HOOKS),
          photos: { ...history.photos, ...Object.fromEntries(shown) },
          seq,
          looks: history.looks + 1,
        },
      })
    }
    const done = { draftId, hook: hook || null, error: null, pendingJobId: null, notice: notice ?? null }
    return runs.move(run, 'ready', done)
  }

  function fail(id: string, error: RunFailure): AutomationRun | null {
    const run = runs.failOrRetry(id, error)
    if (run?.state === 'failed') records.noteFailure(run)
    return runs.get(id)
  }

  /** A creation that makes a draft for a run goes on by itself. */
  function follow(run: AutomationRun): Promise<AutomationRun | null> {
    return generator.check(run).then(
      (outcome) => {
        if (!outcome) return null
        return 'error' in outcome ? fail(run.id, outcome.error) : finish(run.id, outcome)
      },
      (error) => fail(run.id, failureOf(error)),
    )
  }

  async function make(run: AutomationRun, automation: Automation): Promise<AutomationRun | null> {
    try {
      const workspace = workspaceFor(automation.workspaceId)
      await generator.assertPossible(automation)
      // While it lay there as failed, another draft may have taken its topic.
      const isKept = run.topic && isFree(run.topic, automation) && isWanted(run, automation.topics)
      // What is chosen in its place may be much like it, and would count as told by this very draft.
      if (run.topic && !isKept) runs.note(run, { topic: undefined })
      const topic = isKept ? run.topic : await chooseTopic(run, automation, workspace)
      if (!topic) {
        throw new AppError('Alle Themen wurden schon verwendet.', { code: 'topics-exhausted' })
      }
      const current = runs.get(run.id)
      if (current?.state !== 'generating') return current
      // Its owner has thought better of it while the subject was chosen: it begins anew, with what they want now.
      if (records.find(automation.id)?.updatedAt !== automation.updatedAt) {
        return runs.move(current, 'queued', { attempts: current.attempts - 1 })
      }
      const begun = runs.note(current, { topic, topicSource: sourceOf(automation.topics) })
      const made = await generator.draft({
        automation,
        workspace,
        run: begun,
        topic,
        avoidHooks: automation.history.hooks.slice(-AVOIDED),
      })
      if (!('pendingJobId' in made)) return finish(run.id, made)
      const waiting = runs.get(run.id)
      return waiting && runs.note(waiting, { pendingJobId: made.pendingJobId })
    } catch (error) {
      // Nobody looks at it again while it counts as being made.
      await untilStored(() => void fail(run.id, failureOf(error)))
      return runs.get(run.id)
    }
  }

  async function work(): Promise<AutomationRun | null> {
    const handedOver = runs.all().find(({ state, pendingJobId }) => state === 'generating' && pendingJobId)
    if (handedOver) return follow(handedOver)
    const [due] = runs
      .all()
      .filter(({ state, retryAt }) => state === 'queued' && !isWaiting(retryAt, now()))
      .sort((a, b) => (a.slotAt < b.slotAt ? -1 : a.slotAt > b.slotAt ? 1 : 0))
    if (!due) return null
    const automation = records.find(due.automationId)
    if (!automation) return runs.move(due, 'cancelled', { reason: 'deleted' })
    const isAsked = due.trigger === 'manual' ? due.isWanted !== false || due.attempts === 0 : due.isWanted
    if (automation.status !== 'active' && !isAsked) {
      return runs.move(due, 'skipped', { reason: 'paused' })
    }
    // Thrown away while its pictures waited for the keychain: nobody wants them any more.
    if (!isAsked && runs.isForOwner(due)) return runs.cancel(due.id, due.workspaceId)
    const begun = { attempts: due.attempts + 1, startedAt: runs.time() }
    return make(runs.move(due, 'generating', begun), automation)
  }

  return {
    isWorking: () => isWorking,
    listedTopic,

    /**
     * The run that it changed. Null beside another pass: making drafts is costly. Somebody who waits for one gets it
     * right after.
     */
    async processPass({ isAsked = false } = {}): Promise<AutomationRun | null> {
      if (isWorking) {
        isAwaited ||= isAsked
        return null
      }
      isWorking = true
      try {
        let run = await work()
        while (isAwaited) {
          isAwaited = false
          run = await work()
        }
        return run
      } finally {
        isWorking = false
      }
    },

    /** A test run, also of a paused automation. */
    runNow(id: string, workspaceId: string): AutomationRun {
      const automation = records.owned(id, workspaceId)
      const isOpen = ({ trigger, state }: AutomationRun) =>
        trigger === 'manual' && (state === 'queued' || state === 'generating')
      if (runs.ofAutomation(id).some(isOpen)) {
        throw new AppError('Ein Probelauf läuft schon.', { code: 'already-running' })
      }
      const today = dayKey(now(), records.scheduleOf(automation).timezone)
      if (records.countOnDay(automation, today) >= MAX_PER_DAY) {
        throw new AppError('Heute wurden schon 6 Entwürfe erstellt.', { code: 'daily-cap' })
      }
      return runs.create(automation, { slotAt: now(), trigger: 'manual' })
    },
  }
}

export type RunWorker = ReturnType<typeof createRunWorker>
