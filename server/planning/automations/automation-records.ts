import { createHash, randomUUID } from 'node:crypto'
import { AppError } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, listOf } from '../../../src/models/core/json.ts'
import { oneLine, textForm } from '../../../src/models/core/text.ts'
import {
  type Automation,
  type AutomationRun,
  type AutomationSchedule,
  brandTheme,
  MAX_PER_DAY,
} from '../../../src/models/planning/automation.ts'
import type { PostingRhythm } from '../../../src/models/planning/posting-rhythm.ts'
import { ACTIVE_STATES, type ScheduleJob } from '../../../src/models/planning/schedule-job.ts'
import { dayKey } from '../../../src/models/planning/time-zones.ts'
import type { Workspace } from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import {
  autopilotConsent,
  type KnownIds,
  readAutomation,
  themeText,
  withOthersChanges,
} from './automation-input.ts'
import { isAwaited, isMissed, isOnlyGivenUp, isWaiting, ONCE_MORE, type Runs } from './automation-runs.ts'
import {
  DAY_MS,
  type EffectiveSchedule,
  effectiveSchedule,
  planSlots,
  scheduleKey,
  slotsBetween,
} from './automation-slots.ts'
import { sourceOf } from './run-worker.ts'
import { withNewWording } from './topics.ts'

const KEPT_SCHEDULES = 12
/** So far ahead a draft is given another time, where there are fewer than before. */
const MOVED_AHEAD_MS = 7 * DAY_MS
/** So far may the note of the last look lag behind, which spares the disk a write at every one. */
const CHECKED_LAG_MS = 10 * 60_000

/** Whoever moves the posting times of one channel mostly goes on with those of the next. */
const SETTLING_MS = 2 * 60_000
/** After half an hour, new times count a day ahead. */
const AHEAD_PER_AGE = 50

/** What its owner changes to put such a failure right. */
const LACKS: Readonly<Record<string, 'topics' | 'look' | 'images'>> = {
  'topics-exhausted': 'topics',
  'look-missing': 'look',
  'no-photos': 'images',
}

interface AutomationRecordsOptions {
  store: DocumentStore
  runs: Runs
  now: () => number
  rhythmsOf: (workspaceId: string) => PostingRhythm[]
  /** How far ahead of its time a draft is made. */
  leadMs: number
  /** A draft that is published or planned keeps its time. */
  isTaken: (run: AutomationRun) => boolean
}

/** The same for each try of a request that names itself. */
function idFor(workspaceId: string, key: unknown): string {
  if (typeof key !== 'string' || !/^[\w-]{8,100}$/.test(key)) return `au-${randomUUID()}`
  return `au-${createHash('sha256').update(`${workspaceId}:${key}`).digest('hex').slice(0, 24)}`
}

/** Of these slots, the one that a draft of the same day is for. */
function nearestOfDay(slots: readonly number[], at: number, timezone: string): number | undefined {
  const day = dayKey(at, timezone)
  const ofDay = slots.filter((slot) => dayKey(slot, timezone) === day)
  return ofDay.sort((a, b) => Math.abs(a - at) - Math.abs(b - at))[0]
}

/** The brands' automations, and the drafts that they promise. */
export function createAutomationRecords({
  store,
  runs,
  now,
  rhythmsOf,
  leadMs,
  isTaken,
}: AutomationRecordsOptions) {
  const save = (automation: Automation): Automation => store.put('automation', automation)

  const all = () => store.cachedList<Automation>('automation').filter(({ deletedAt }) => !deletedAt)

  function find(id: string): Automation | null {
    const automation = store.get<Automation>('automation', id)
    return automation && !automation.deletedAt ? automation : null
  }

  function owned(id: string, workspaceId: string): Automation {
    const automation = find(id)
    if (automation?.workspaceId !== workspaceId)
      throw new AppError('Automation nicht gefunden.', { code: 'automation-missing' })
    return automation
  }

  const scheduleOf = (automation: Automation): EffectiveSchedule =>
    effectiveSchedule(
      automation,
      automation.schedule.source === 'rhythm' ? rhythmsOf(automation.workspaceId) : [],
    )

  /** Drafts that a local day has, or will have. */
  function countOnDay(automation: Automation, day: string): number {
    const { timezone } = scheduleOf(automation)
    return runs
      .ofAutomation(automation.id)
      .filter(({ state }) => state === 'queued' || state === 'generating' || state === 'ready')
      .filter(({ slotAt }) => dayKey(Date.parse(slotAt), timezone) === day).length
  }

  const hasSlot = (automation: Automation, at: number) =>
    slotsBetween(scheduleOf(automation), at - 1, at).length > 0

  /** What stood in the way of these drafts is gone. Nobody waits for those whose time was given up meanwhile. */
  function makeAfterAll(
    automation: Automation,
    wasHeldUp: (run: AutomationRun) => boolean,
    tries: Partial<AutomationRun> = { reason: null, retryAt: null, error: null, attempts: 0 },
  ): void {
    for (const run of runs.ofAutomation(automation.id)) {
      const slot = Date.parse(run.slotAt)
      if (slot <= now() || !hasSlot(automation, slot) || !wasHeldUp(run)) continue
      runs.move(run, 'queued', tries)
    }
  }

  /** What made one of its drafts fail is probably gone for the others, too. */
  function makeOthers({ automationId }: AutomationRun): void {
    const automation = find(automationId)
    if (automation) makeAfterAll(automation, (run) => isMissed(run, now()) && !runs.isForOwner(run))
  }

  function withHistory(
    { scheduleHistory = [] }: Automation,
    { times, timezone }: Pick<AutomationSchedule, 'times' | 'timezone'>,
  ): Automation['scheduleHistory'] {
    return [...scheduleHistory, { at: runs.time(), times, timezone }].slice(-KEPT_SCHEDULES)
  }

  /** Made, or nearly so, and in nobody's hands yet. One that was thrown away would leave its new time empty. */
  const isMovable = (run: AutomationRun) =>
    run.state === 'generating' || (run.state === 'ready' && !isTaken(run) && !runs.isDiscarded(run))

  /**
   * Nobody waits any more for drafts at times that were given up. Those that are made already are for the new times.
   */
  function leaveOldTimes(automation: Automation): void {
    const schedule = scheduleOf(automation)
    const slots = slotsBetween(schedule, now() - DAY_MS, now() + MOVED_AHEAD_MS)
    const own = runs.ofAutomation(automation.id).filter(({ trigger }) => trigger !== 'manual')
    const slotOf = ({ slotAt }: AutomationRun) => Date.parse(slotAt)
    const isKept = (run: AutomationRun) => slots.includes(slotOf(run))
    const taken = new Set(own.filter(({ state }) => state !== 'cancelled').map(slotOf))
    const free = new Set(slots.filter((slot) => slot > now() && !taken.has(slot)))
    for (const run of own.filter((each) => !isKept(each)).sort((a, b) => slotOf(a) - slotOf(b))) {
      // Only so is it made after all when its time is wanted again.
      const isPaused = run.state === 'skipped' && run.reason === 'paused' && slotOf(run) > now()
      if (run.state === 'queued' || isPaused) {
        runs.move(run, 'cancelled', { reason: 'times-changed', retryAt: null })
      } else if (slotOf(run) > now() && isMovable(run)) {
        // An evening post stays one, though that of the morning keeps its old time.
        const slot = nearestOfDay([...free], slotOf(run), schedule.timezone) ?? [...free][0]
        // What stood in the way of its old time may not stand in that of the new one.
        if (slot !== undefined) {
          free.delete(slot)
          runs.note(run, { slotAt: new Date(slot).toISOString(), autopilot: undefined })
        }
      }
    }
  }

  /**
   * Where its owner has put posts of it for all of its channels: another one would go out beside them. A draft asks about
   * all others.
   */
  function plannedTimes({ id, channels: own }: Automation, draft?: string): number[] {
    const drafts = new Set(runs.ofAutomation(id).map(({ draftId }) => draftId))
    return store
      .cachedList<ScheduleJob>('schedule-job')
      .filter(({ draftId, state }) => ACTIVE_STATES.includes(state) && drafts.has(draftId))
      .filter(({ channels }) => own.every((channel) => channels.includes(channel)))
      .filter(({ draftId }) => draftId !== draft)
      .map(({ slotAt }) => Date.parse(slotAt))
  }

  /** A post that keeps its old time stands for the nearest new one of its day, and one that was moved for that time. */
  function replacedSlots(automation: Automation): ReadonlySet<number> {
    const schedule = scheduleOf(automation)
    const own = runs.ofAutomation(automation.id).filter(({ trigger }) => trigger !== 'manual')
    const filled = new Set(
      own.filter(({ reason }) => reason !== 'daily-cap').map(({ slotAt }) => Date.parse(slotAt)),
    )
    const replaced = new Set(plannedTimes(automation).filter((at) => !filled.has(at)))
    for (const { state, slotAt } of own) {
      const at = Date.parse(slotAt)
      if (state !== 'ready' || at < now() - DAY_MS || hasSlot(automation, at)) continue
      const free = slotsBetween(schedule, at - DAY_MS, at + DAY_MS).filter(
        (slot) => !filled.has(slot) && !replaced.has(slot),
      )
      const nearest = nearestOfDay(free, at, schedule.timezone)
      if (nearest !== undefined) replaced.add(nearest)
    }
    return replaced
  }

  /** Their draft is made already, or won't be made. */
  const settledSlots = (automation: Automation): ReadonlySet<number> =>
    new Set([
      ...runs
        .ofAutomation(automation.id)
        .filter((run) => !isAwaited(run, now()) && !isOnlyGivenUp(run, now()))
        .map(({ slotAt }) => Date.parse(slotAt)),
      ...replacedSlots(automation),
    ])

  const followedTimes = (schedule: EffectiveSchedule) =>
    schedule.source === 'rhythm' ? scheduleKey(schedule) : undefined

  /** A draft for a time between two changes would go out beside the one that is planned already. */
  function settledAheadMs({ scheduleKey, workspaceId }: Automation): number {
    if (scheduleKey === undefined) return leadMs
    const ages = rhythmsOf(workspaceId).map(({ updatedAt }) => now() - Date.parse(updatedAt))
    const youngest = Math.min(...ages.filter((age) => age >= 0))
    return youngest < SETTLING_MS ? 0 : Math.min(leadMs, youngest * AHEAD_PER_AGE)
  }

  function passOne(automation: Automation): void {
    const schedule = scheduleOf(automation)
    // Times of its own change with the automation only. One that followed the brand's may still have their key.
    const key = followedTimes(schedule)
    const isChanged =
      key !== undefined && automation.scheduleKey !== undefined && key !== automation.scheduleKey
    const checked = Date.parse(automation.checkedAt ?? automation.createdAt)
    // Times that were given up are never made up for. A look that lies ahead was taken before the clock was set back.
    const isKnown = checked <= now() + leadMs
    const from = isChanged || !isKnown ? now() : checked
    if (isChanged) leaveOldTimes(automation)
    const aheadMs = key === undefined ? leadMs : settledAheadMs(automation)

    const taken = new Set([
      ...runs
        .ofAutomation(automation.id)
        .filter((run) => run.trigger !== 'manual' && !isOnlyGivenUp(run, now()))
        .map(({ slotAt }) => Date.parse(slotAt)),
      // Its owner may yet move them on.
      ...plannedTimes(automation),
    ])
    const replaced = replacedSlots(automation)
    const decisions = planSlots(schedule, {
      from,
      now: now(),
      leadMs: aheadMs,
      catchUp: automation.catchUp,
      isTaken: (slot) => taken.has(slot),
      isReplaced: (slot) => replaced.has(slot),
      countOnDay: (day) => countOnDay(automation, day),
      mostPerDay: MAX_PER_DAY,
    })
    for (const { slotAt, action, reason } of decisions) {
      const trigger = reason === 'catch-up' ? 'catch-up' : 'schedule'
      if (action === 'run') runs.create(automation, { slotAt, trigger })
      else runs.create(automation, { slotAt, trigger, state: 'skipped', reason })
    }
    const checkedAt = now() + aheadMs
    const isNoted = key === automation.scheduleKey && isKnown && checkedAt - checked < CHECKED_LAG_MS
    if (isNoted) return
    save({
      ...automation,
      scheduleKey: key,
      ...(isChanged ? { scheduleHistory: withHistory(automation, schedule) } : {}),
      checkedAt: new Date(checkedAt).toISOString(),
    })
  }

  /** Nobody need look after it: an AI that was away may answer by now, and the draft can still be in time. */
  const isDueAgain = (run: AutomationRun) =>
    Boolean(run.retryAt) && isMissed(run, now()) && !isWaiting(run.retryAt, now()) && !runs.isForOwner(run)

  /** Whatever the last one failed at, be it its limit, says what else would help. */
  const isForOtherAi = (run: AutomationRun) =>
    Boolean(run.error?.recovery) && isMissed(run, now()) && !runs.isForOwner(run)
  /** Drafts that were being made when another AI was connected: the earlier one may yet refuse them. */
  let overtaken = new Set<string>()

  return {
    all,
    ofBrand: (workspaceId: string) => all().filter((automation) => automation.workspaceId === workspaceId),
    find,
    owned,
    save,
    scheduleOf,
    hasSlot,
    plannedTimes,
    settledSlots,
    countOnDay,

    create(workspaceId: string, input: JsonRecord, known: KnownIds): Automation {
      const at = runs.time()
      const id = idFor(workspaceId, input.idempotencyKey)
      const madeFrom = createHash('sha256').update(JSON.stringify(input)).digest('hex')
      const made = find(id)
      // Whoever lost the answer asks again, perhaps days later. What was changed by hand since stays.
      if (made?.madeFrom === madeFrom) return made
      // Perhaps with other wishes. Two of them would make and post all twice.
      if (made) return save({ ...this.update(id, workspaceId, input, known), madeFrom })
      // Started again after it was deleted elsewhere, it repeats none of its topics.
      const deleted = store.get<Automation>('automation', textForm(input.startsAgain))
      return save({
        id,
        workspaceId,
        ...readAutomation(input, { known, at }),
        // Whoever only tries it has not started it yet.
        status: input.paused === true ? 'paused' : 'active',
        pausedReason: null,
        history:
          deleted?.workspaceId === workspaceId
            ? deleted.history
            : { topics: [], hooks: [], photos: {}, seq: 0, looks: 0 },
        checkedAt: at,
        createdAt: at,
        madeFrom,
        updatedAt: at,
      })
    },

    update(id: string, workspaceId: string, input: JsonRecord, known: KnownIds): Automation {
      const previous = owned(id, workspaceId)
      const at = runs.time()
      const fields = readAutomation(withOthersChanges(input, previous), { known, previous, at })
      const isMoved = JSON.stringify(previous.schedule) !== JSON.stringify(fields.schedule)
      const lists = { before: previous.topics.list, after: fields.topics.list }
      const history = { ...previous.history, topics: withNewWording(previous.history.topics, lists) }
      const next = { ...previous, ...fields, history, updatedAt: at }
      const schedule = scheduleOf(next)
      return store.transaction(() => {
        const isChanged = (field: 'topics' | 'look' | 'images') =>
          JSON.stringify(previous[field]) !== JSON.stringify(fields[field])
        makeAfterAll(next, (run) => {
          const lacked = LACKS[run.error?.code ?? '']
          return lacked !== undefined && isChanged(lacked) && isMissed(run, now())
        })
        const changed = save({
          ...next,
          ...(isMoved && {
            checkedAt: at,
            scheduleKey: followedTimes(schedule),
            scheduleHistory: withHistory(previous, schedule),
          }),
        })
        if (isMoved) leaveOldTimes(changed)
        return changed
      })
    },

    /** What a new automation takes from its brand follows it: posts would go on with the earlier name and description. */
    followBrand(before: Workspace, saved: Workspace): void {
      const [earlier, later] = [before, saved].map(({ brand, benefit }) => ({
        name: oneLine(brand),
        theme: themeText(brandTheme(benefit, brand)),
        // What followed a long description in earlier versions holds a little more of it.
        longer: themeText(benefit || brand),
      }))
      const follow = (text: string, from: string, to: string) => (from && to && text === from ? to : text)
      for (const automation of this.ofBrand(saved.id)) {
        const { cta, topics } = automation
        const [more = ''] = /^(?:Mehr|More) in /.exec(cta.text) ?? []
        const text = more + follow(cta.text.slice(more.length), earlier.name, later.name)
        const offer = follow(follow(topics.theme, earlier.theme, later.theme), earlier.longer, later.longer)
        const theme = follow(offer, earlier.name, later.name)
        if (text === cta.text && theme === topics.theme) continue
        // A draft whose subject is being chosen begins anew, with the new ones.
        save({ ...automation, cta: { ...cta, text }, topics: { ...topics, theme }, updatedAt: runs.time() })
        // What it has made about the brand is still wanted.
        const [topicSource, made] = [sourceOf({ ...topics, theme }), sourceOf(topics)]
        for (const run of runs.ofAutomation(automation.id)) {
          if (run.topicSource === made) store.put('automation-run', { ...run, topicSource })
        }
      }
    },

    setStatus(id: string, workspaceId: string, status: Automation['status']): Automation {
      const automation = owned(id, workspaceId)
      const at = runs.time()
      const resumes = status === 'active' && automation.status !== 'active'
      return store.transaction(() => {
        if (resumes) {
          const isPaused = ({ state, reason }: AutomationRun) => state === 'skipped' && reason === 'paused'
          // Many pause it until they have seen to the AI that refused its drafts.
          makeAfterAll(automation, (run) => isPaused(run) || isForOtherAi(run))
        }
        if (status === 'paused') runs.forgetWishes(id)
        return save({
          ...automation,
          status,
          pausedReason: null,
          ...(resumes ? { checkedAt: at } : {}),
          updatedAt: at,
        })
      })
    },

    /** Its owner asks again for a draft that failed. */
    retry(runId: string, workspaceId: string): AutomationRun {
      return store.transaction(() => {
        const run = runs.retry(runId, workspaceId)
        makeOthers(run)
        return run
      })
    },

    /** Its owner goes on with the creation of a draft. */
    followAgain(runId: string, jobId: string): void {
      const run = runs.get(runId)
      runs.followAgain(runId, jobId)
      if (run?.state === 'failed') makeOthers(run)
    },

    /** Posts that were planned by themselves stay planned when it is switched off. */
    setAutopilot(id: string, workspaceId: string, input: JsonRecord): Automation {
      const automation = owned(id, workspaceId)
      const updatedAt = runs.time()
      if (input.enabled !== true) {
        return save({ ...automation, delivery: 'approval', autopilot: null, updatedAt })
      }
      if (input.autopilotConsent !== true) {
        throw new AppError('Bestätige den Autopilot ausdrücklich.', { code: 'consent-required' })
      }
      // Another window may have added a channel since.
      const seen = input.channels ? listOf(input.channels) : automation.channels
      if (!automation.channels.every((channel) => seen.includes(channel))) {
        const message = 'Kanäle geändert – bestätige den Autopilot bitte neu.'
        throw new AppError(message, { code: 'consent-required' })
      }
      const autopilot = autopilotConsent(automation.channels, input.accounts, updatedAt)
      return save({ ...automation, delivery: 'autopilot', autopilot, updatedAt })
    },

    /** They make and post nothing more until their owner switches them on, and then go on as before. Returns how many did. */
    holdBack(): number {
      runs.holdBack()
      const active = all().filter(({ status }) => status === 'active')
      for (const { id, workspaceId } of active) this.setStatus(id, workspaceId, 'paused')
      return active.length
    },

    remove(id: string, workspaceId: string): Automation {
      const automation = owned(id, workspaceId)
      const at = runs.time()
      return store.transaction(() => {
        for (const run of runs.ofAutomation(id)) {
          if (run.state === 'queued') runs.move(run, 'cancelled', { reason: 'deleted' })
        }
        return save({ ...automation, status: 'paused', deletedAt: at, updatedAt: at })
      })
    },

    /** Whoever has connected another AI is not asked to try each draft again. */
    askAnotherAi(): void {
      const underWay = runs.all().filter(({ state }) => state === 'generating')
      overtaken = new Set(underWay.map(({ id }) => id))
      for (const automation of all().filter(({ status }) => status === 'active')) {
        makeAfterAll(automation, isForOtherAi)
      }
    },

    noteFailure({ id, automationId }: AutomationRun): void {
      const automation = overtaken.delete(id) && find(automationId)
      if (automation && automation.status === 'active') {
        makeAfterAll(automation, (run) => run.id === id && isForOtherAi(run))
      }
    },

    /** Turns the slots that are due, or will be soon, into runs. Looking twice changes nothing. */
    schedulePass(): void {
      for (const automation of all()) {
        if (automation.status !== 'active') continue
        store.transaction(() => {
          passOne(automation)
          makeAfterAll(automation, isDueAgain, ONCE_MORE)
        })
      }
    },
  }
}

export type AutomationRecords = ReturnType<typeof createAutomationRecords>
