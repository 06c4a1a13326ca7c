import { randomUUID } from 'node:crypto'
import { comesBack, type Recovery, recoveryOf } from '../../../src/models/ai/recovery.ts'
import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import { clamp } from '../../../src/models/core/numbers.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { type CreationJob, DRAWING_CUT_OFF } from '../../../src/models/creation/creation-job.ts'
import {
  type Automation,
  type AutomationRun,
  isTriedAgain,
  type RunState,
} from '../../../src/models/planning/automation.ts'
import type { DocumentStore } from '../../core/document-store.ts'

const TRANSITIONS: Readonly<Record<RunState, readonly RunState[]>> = {
  queued: ['generating', 'skipped', 'cancelled'],
  generating: ['ready', 'failed', 'queued', 'cancelled'],
  failed: ['queued', 'cancelled'],
  ready: [],
  // Only while their time is still to come.
  skipped: ['queued', 'cancelled'],
  cancelled: ['queued'],
}
/** These pass by themselves. */
const TRANSIENT_CODES: readonly string[] = [
  'network',
  'timeout',
  'rate-limited',
  'provider-busy',
  'creation-busy',
  'interrupted',
  'service-unavailable',
]
const MAX_ATTEMPTS = 3
const RETRY_BACKOFF_MS = [2, 5, 10].map((minutes) => minutes * 60_000)
/** So often is an AI asked again that was away for longer. */
const NEXT_LOOK_MS = 30 * 60_000
/** One more try of a draft whose owner has heard already that it failed: they are told nothing of another failure. */
export const ONCE_MORE: Partial<AutomationRun> = {
  attempts: MAX_ATTEMPTS - 1,
  isWanted: false,
  retryAt: null,
}
/** After a restart, the keychain waits for its owner's password, and they may be at lunch: an hour and a half. */
const MAX_LOCKED_ATTEMPTS = 12
const KEPT_EVENTS = 20

/** What others call the same. */
const OWN_CODES: Readonly<Record<string, string>> = {
  AI_REQUEST_FAILED: 'network',
  AI_TIMEOUT: 'timeout',
  AI_NO_JSON: 'provider-busy',
  TimeoutError: 'timeout',
  ETIMEDOUT: 'timeout',
  UND_ERR_CONNECT_TIMEOUT: 'timeout',
  ECONNREFUSED: 'network',
  ECONNRESET: 'network',
  ENETUNREACH: 'network',
  ENOTFOUND: 'network',
  EAI_AGAIN: 'network',
  UND_ERR_SOCKET: 'network',
  'slideshow-adaptation-busy': 'creation-busy',
}
/** By the status with which an AI's provider refused. */
const PROVIDER_CODES: Readonly<Record<number, string>> = {
  429: 'rate-limited',
  500: 'provider-busy',
  502: 'provider-busy',
  503: 'provider-busy',
  504: 'provider-busy',
  529: 'provider-busy',
}

export interface RunFailure {
  code: string
  message: string
  recovery?: Recovery | null
  /** What stood in the way passes without anybody, such as an AI that is away or has reached its limit. */
  comesBack?: boolean
}

export function failureOf(error: unknown): RunFailure {
  const message = (messageOf(error) || textForm(error)).slice(0, 300)
  const { name, code, cause, providerStatus, providerCode } = (error ?? {}) as Record<string, unknown>
  // An account that has run out is refused in the same way as one that asks too often.
  const refusal = providerCode ? undefined : PROVIDER_CODES[Number(providerStatus)]
  // A request that found no way says why in its cause.
  const given = textForm(code) || textForm((cause as { code?: unknown } | undefined)?.code) || textForm(name)
  const recovery = recoveryOf(error)
  const own = recovery === 'key' ? 'ai-key' : (refusal ?? OWN_CODES[given])
  return {
    code: own ?? (textForm(code) || 'error'),
    message,
    recovery,
    comesBack: comesBack(recovery, code),
  }
}

interface NewRun {
  slotAt: number
  trigger: AutomationRun['trigger']
  state?: 'queued' | 'skipped'
  reason?: string | null
}

export const isAwaited = (run: AutomationRun, now: number): boolean =>
  run.state === 'queued' || run.state === 'generating' || isTriedAgain(run, now)

/** A promised draft that failed, and not because its owner stopped it, while there is still time to make it. */
export const isMissed = ({ state, trigger, slotAt, error }: AutomationRun, now: number): boolean =>
  state === 'failed' && trigger !== 'manual' && error?.code !== 'cancelled' && Date.parse(slotAt) > now

/** One that is refused for good holds up nothing that can do without it. */
export const mayBeUnlocked = ({ attempts }: AutomationRun, recovery: unknown): boolean =>
  recovery === 'unlock' && attempts < MAX_LOCKED_ATTEMPTS

/** Nothing waits longer for its next try: a time beyond it was set by a clock that was ahead. */
const LONGEST_WAIT_MS = 60 * 60_000

export function isWaiting(retryAt: string | null | undefined, now: number): boolean {
  const waitMs = Date.parse(retryAt ?? '') - now
  return waitMs > 0 && waitMs <= LONGEST_WAIT_MS
}

/**
 * Given up, but made after all once its time is wanted again: the times were changed and changed back, or the clock was
 * ahead for a while.
 */
export const isOnlyGivenUp = ({ state, reason, slotAt }: AutomationRun, now: number): boolean =>
  (state === 'cancelled' && reason === 'times-changed') ||
  (state === 'skipped' && reason === 'app-closed' && Date.parse(slotAt) > now)

interface RunsOptions {
  store: DocumentStore
  now: () => number
}

/** The promised drafts of all automations, and the one way in which they change. */
export function createRuns({ store, now }: RunsOptions) {
  const time = () => new Date(now()).toISOString()
  const get = (id: string) => store.get<AutomationRun>('automation-run', id)
  const all = () => store.cachedList<AutomationRun>('automation-run')
  const ofAutomation = (id: string) => all().filter(({ automationId }) => automationId === id)

  function move(run: AutomationRun, to: RunState, patch: Partial<AutomationRun> = {}): AutomationRun {
    const from = run.state
    if (!TRANSITIONS[from].includes(to)) {
      throw new AppError(`Ungültiger Wechsel: ${from} → ${to}`, { code: 'invalid-transition' })
    }
    const at = time()
    const code = patch.error?.code
    const events = [...run.events, { at, from, to, ...(code ? { code } : {}) }].slice(-KEPT_EVENTS)
    return store.put('automation-run', { ...run, ...patch, state: to, events, updatedAt: at })
  }

  /** One per slot: asked for again, the run is there already. */
  function create(automation: Automation, { slotAt, trigger, state = 'queued', reason = null }: NewRun) {
    let id =
      trigger === 'manual'
        ? `${automation.id}:m${slotAt}-${randomUUID().slice(0, 8)}`
        : `${automation.id}:${slotAt}`
    let known = get(id)
    // Its draft was given another time since.
    while (known && Date.parse(known.slotAt) !== slotAt) {
      id += '-2'
      known = get(id)
    }
    if (known) {
      const isWantedAgain = state === 'queued' && isOnlyGivenUp(known, now())
      return isWantedAgain ? move(known, 'queued', { reason: null }) : known
    }
    const at = time()
    return store.put<AutomationRun>('automation-run', {
      id,
      automationId: automation.id,
      workspaceId: automation.workspaceId,
      slotAt: new Date(slotAt).toISOString(),
      trigger,
      state,
      reason,
      attempts: 0,
      events: [{ at, from: null, to: state, ...(reason ? { code: reason } : {}) }],
      createdAt: at,
      updatedAt: at,
    })
  }

  function owned(id: string, workspaceId: string): AutomationRun {
    const run = get(id)
    if (run?.workspaceId !== workspaceId) throw new AppError('Lauf nicht gefunden.')
    return run
  }

  const anew = { retryAt: null, error: null, isWanted: true }

  function isGone(draftId: string): boolean {
    const draft = store.get('draft', draftId)
    return !draft || Boolean(draft.trashedAt)
  }

  /** Its owner stopped it or threw it away, or has to say whether pictures that may be paid for are asked for again. */
  function isForOwner({ id }: AutomationRun): boolean {
    return store
      .cachedList<CreationJob>('adaptation-job')
      .filter(({ automation }) => automation?.runId === id)
      .some(
        ({ status, error, draftId }) =>
          status === 'cancelled' || error === DRAWING_CUT_OFF || (draftId && isGone(draftId)),
      )
  }

  return {
    get,
    all,
    ofAutomation,
    owned,
    isForOwner,
    /** Its owner threw the finished draft away. */
    isDiscarded: ({ draftId }: AutomationRun): boolean => draftId !== undefined && isGone(draftId),
    create,
    move,
    time,

    /** Like a change of state, for what the run learns meanwhile. */
    note: (run: AutomationRun, patch: Partial<AutomationRun>): AutomationRun =>
      store.put('automation-run', { ...run, ...patch, updatedAt: time() }),

    failOrRetry(id: string, { comesBack, ...failure }: RunFailure): AutomationRun | null {
      const run = get(id)
      if (run?.state !== 'generating') return run
      const error = { ...failure, at: time() }
      const { code, recovery } = failure
      // Whoever asked for the draft is there, and hears at once what helps.
      const isAsked = run.trigger === 'manual' || run.isWanted
      // AIs have codes of their own for what passes. A creation that was cut off goes on with all that it has.
      const mayPass =
        ['creation-blocked', 'AI_PROVIDER_RESPONSE'].includes(code) || code.startsWith('CHATGPT_')
      const goesOn = mayPass && recovery === 'retry' && !isAsked && !isForOwner(run)
      const mayRetry = (goesOn || TRANSIENT_CODES.includes(code)) && run.attempts < MAX_ATTEMPTS
      const after = (ms: number) => new Date(now() + ms).toISOString()
      if (!mayRetry && (isAsked || !mayBeUnlocked(run, recovery))) {
        const retryAt = comesBack ? after(NEXT_LOOK_MS) : null
        return move(run, 'failed', { error, retryAt, pendingJobId: null })
      }
      const retryAt = after(RETRY_BACKOFF_MS[clamp(run.attempts, 1, MAX_ATTEMPTS) - 1]!)
      return move(run, 'queued', { error, retryAt, pendingJobId: null })
    },

    /** The user asks again: it is due at once, and has all its tries. */
    retry(id: string, workspaceId: string): AutomationRun {
      const run = owned(id, workspaceId)
      if (run.state !== 'failed') {
        throw new AppError('Nur fehlgeschlagene Läufe können wiederholt werden.')
      }
      return move(run, 'queued', { ...anew, attempts: 0 })
    },

    /**
     * Its owner goes on with the creation itself. The run only follows it: one that waited for its turn would start it
     * again after another stop. Since its subject was struck off or taken, it may be for another slideshow.
     */
    followAgain(id: string, pendingJobId: string): void {
      const run = get(id)
      if (run?.state !== 'failed' && run?.state !== 'queued') return
      if (store.get<CreationJob>('adaptation-job', pendingJobId)?.idea !== run.topic) return
      const waiting = run.state === 'failed' ? move(run, 'queued') : run
      move(waiting, 'generating', { ...anew, attempts: 1, startedAt: time(), pendingJobId })
    },

    /** Its owner pauses it after they had asked for a draft again: one that still waits for its next try waits with it. */
    forgetWishes(automationId: string): void {
      for (const run of ofAutomation(automationId)) {
        const isAsked = run.isWanted || run.trigger === 'manual'
        if (isAsked && (run.state === 'queued' || run.state === 'generating')) {
          this.note(run, { isWanted: false })
        }
      }
    },

    /** A draft that comes later stays an ordinary draft. */
    cancel(id: string, workspaceId: string): AutomationRun {
      const run = owned(id, workspaceId)
      if (run.state !== 'queued' && run.state !== 'generating') return run
      return move(run, 'cancelled', { reason: 'user', retryAt: null })
    },

    /** In a copy of the library, what their owner asked for may be made and paid for elsewhere. A creation waits itself. */
    holdBack(): void {
      for (const run of [...all()]) {
        if ((run.state !== 'queued' && run.state !== 'generating') || run.pendingJobId) continue
        if (run.trigger === 'manual') this.cancel(run.id, run.workspaceId)
        else if (run.isWanted) this.note(run, { isWanted: false })
      }
    },

    /** Their work ended with the service. Those in a creation of their own go on there. */
    recover(): void {
      for (const { id, state, pendingJobId } of [...all()]) {
        if (state !== 'generating' || pendingJobId) continue
        this.failOrRetry(id, {
          code: 'interrupted',
          message: 'Radarez wurde während der Erstellung beendet.',
          comesBack: true,
        })
      }
    },
  }
}

export type Runs = ReturnType<typeof createRuns>
