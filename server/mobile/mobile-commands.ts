import { randomBytes, randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import { PUBLICATION_MAX_BODY_BYTES } from '../../src/models/publishing/publication-limits.ts'
import { secretMatches } from '../core/callers.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body } from '../core/reply.ts'
import { createCommandQueue, EXPIRED, type MobileCommand, NO_RESULT } from './command-queue.ts'
import { checkRelease, goesToYoutubeAlone, publicationNames, readCommand } from './command-requests.ts'
import { digest, type PhoneSession } from './phone-sessions.ts'

// A phone has no desktop program of its own. What it would ask of one waits here until the computer takes it,
// each command once. A command without a reported result has failed and is never run again by itself.

const COMMAND_TTL_MS = 120_000
const HEARTBEAT_TTL_MS = 35_000
/** Its page says so every three seconds while somebody looks at it. */
const CALL_AFTER_MS = 10_000
const ANSWER_MS = 2000
const preparationMs = 600_000
const leaseMs = 600_000
const openPerSession = 10
const COMPUTER_CLOSED = 'Öffne Radarez auf deinem Mac, um den Auftrag zu starten.'

/** What became of a publication that a phone started. */
export type PreparedCommand =
  | { method: 'publishPublication'; payload: JsonRecord; prepared: JsonRecord }
  | { immediateResult: JsonRecord }

export type PrepareAndQueue = (
  payload: JsonRecord,
  options: {
    desktopConnected: boolean
    /** Throws once somebody has ended the command: nothing may go out for it. */
    assertOpen: () => void
  },
) => Promise<PreparedCommand>

export interface MobileCommandsOptions {
  store: DocumentStore
  workspaceFor: (id: unknown) => { id: string }
  /** False while the service is about to be replaced. */
  canPublish: () => boolean
  /** Missing as long as nothing can be published. */
  prepareAndQueue?: PrepareAndQueue
  /** Whether a post is being sent, or is out. */
  hasBegun?: (publicationId: string) => boolean
  /** Asks the desktop program to say that it is there. */
  callDesktop?: () => void
}

export interface Reply {
  status: number
  value: JsonRecord
}

export interface MobileCommands {
  /** Answers a paired phone, or nothing for a path that isn't here. */
  answerPhone(request: IncomingMessage, path: string, session: PhoneSession): Promise<Reply | null>
  /** Answers the desktop program. */
  answerDesktop(request: IncomingMessage, path: string, isEnabled: boolean): Promise<Reply | null>
  /** True while the desktop program looks for commands. */
  isDesktopConnected(): boolean
  /** A phone is in use, and will want to know whether the desktop program is there. */
  notePhone(): void
  /** Ends every open command, since no phone is left to ask for it. */
  disconnect(): void
}

export function createMobileCommands({
  store,
  clock,
  workspaceFor,
  canPublish,
  prepareAndQueue,
  hasBegun = () => false,
  callDesktop = () => {},
}: MobileCommandsOptions & { clock: () => number }): MobileCommands {
  const queue = createCommandQueue(store, clock)
  let heartbeat: { at: number; instanceId: string } | null = null
  /** When each page of the computer's program was last heard. */
  const heard = new Map<string, number>()
  let calledAt = 0

  const isDesktopConnected = () => heartbeat !== null && Math.abs(clock() - heartbeat.at) <= HEARTBEAT_TTL_MS

  /** A phone that has just woken up asks before the program, which it called, could say that it is there. */
  async function awaitDesktop(): Promise<void> {
    for (let waited = 0; waited < ANSWER_MS && !isDesktopConnected(); waited += 100) await wait(100)
  }

  async function create(request: IncomingMessage, session: PhoneSession, publishes: boolean): Promise<Reply> {
    const limit = publishes ? PUBLICATION_MAX_BODY_BYTES : 65_536
    const input = readCommand(await body(request, limit, 'Die Anfrage ist zu groß.'), publishes)
    await awaitDesktop()
    if (publishes && !prepareAndQueue) {
      throw new AppError('Bitte aktualisiere Radarez auf dem Mac.', { status: 503 })
    }
    const { requestId, method, ageMs } = input
    const workspaceId = existingWorkspace(input.payload.workspaceId ?? session.workspaceId)
    const payload = { ...input.payload, workspaceId }
    if (method === 'publishPublication') checkRelease(payload)

    const key = `${session.hash}:${requestId}`
    const payloadHash = digest(JSON.stringify({ method, payload, workspaceId }))
    const earlier = store.get<{ commandId: string; requestHash: string }>('mobile-command-request', key)
    if (earlier) return answerRepeat(earlier, payloadHash)

    const isPublication = publishes || method === 'publishPublication'
    if (isPublication && ageMs > preparationMs) throw new AppError(EXPIRED, { status: 410 })
    if (isPublication && !canPublish()) {
      throw new AppError('Radarez wird gerade aktualisiert. Bitte gleich erneut versuchen.', { status: 503 })
    }
    if (!(publishes && goesToYoutubeAlone(payload)) && !isDesktopConnected()) {
      throw new AppError(COMPUTER_CLOSED, { status: 503 })
    }
    if (queue.open().filter(({ sessionHash }) => sessionHash === session.hash).length >= openPerSession) {
      throw new AppError('Bitte warte, bis die laufenden Aufträge übernommen wurden.', { status: 429 })
    }

    const command: MobileCommand = {
      id: randomUUID(),
      requestId,
      sessionHash: session.hash,
      workspaceId,
      method,
      payload: publishes ? publicationNames(payload) : payload,
      payloadHash,
      status: publishes ? 'preparing' : 'queued',
      createdAt: clock(),
      expiresAt: clock() + (publishes ? preparationMs : COMMAND_TTL_MS),
    }
    // Reserved before the long preparation: a phone that loses its connection finds the command again.
    store.transaction(
      () => {
        queue.save(command)
        store.put('mobile-command-request', { id: key, commandId: command.id, requestHash: payloadHash })
      },
      { durable: true },
    )
    return publishes
      ? prepare(command, payload)
      : { status: 202, value: { id: command.id, status: 'queued' } }
  }

  function existingWorkspace(id: unknown): string {
    try {
      return workspaceFor(id).id
    } catch {
      throw new AppError('Marke nicht gefunden.', { status: 404 })
    }
  }

  function answerRepeat(earlier: { commandId: string; requestHash: string }, payloadHash: string): Reply {
    if (earlier.requestHash !== payloadHash) {
      throw new AppError('Diese requestId gehört bereits zu einem anderen Auftrag.', { status: 409 })
    }
    const command = queue.find(earlier.commandId)
    const { id = earlier.commandId, status = 'failed', acceptedResult } = command ?? {}
    return { status: 200, value: { id, status, ...accepted(status, acceptedResult) } }
  }

  async function prepare(command: MobileCommand, payload: JsonRecord): Promise<Reply> {
    const stillPreparing = () => {
      // The computer may have slept meanwhile.
      queue.expire()
      const reserved = queue.active(command.id)
      if (reserved?.status === 'preparing') return reserved
      throw new AppError(
        'Die Handy-Verbindung wurde während der Vorbereitung getrennt. Prüfe den gespeicherten Auftrag auf dem Mac.',
      )
    }
    let outcome: PreparedCommand | undefined
    try {
      outcome = await prepareAndQueue?.(payload, {
        desktopConnected: isDesktopConnected(),
        assertOpen: stillPreparing,
      })
    } catch (cause) {
      const error = storageProblem(cause) ?? cause
      endPreparation(command.id, messageOf(error))
      throw error
    }
    if (!outcome) {
      endPreparation(command.id, 'Der Veröffentlichungsauftrag konnte nicht vorbereitet werden.')
      throw new AppError('Der Veröffentlichungsauftrag konnte nicht dauerhaft vorbereitet werden.', {
        status: 500,
      })
    }
    const reserved = stillPreparing()
    const expiresAt = clock() + COMMAND_TTL_MS
    const stored = queue.save(
      'immediateResult' in outcome
        ? {
            ...reserved,
            status: 'completed',
            result: outcome.immediateResult,
            acceptedResult: outcome.immediateResult,
            completedAt: clock(),
            expiresAt,
          }
        : { ...reserved, ...outcome, acceptedResult: outcome.prepared, status: 'queued', expiresAt },
    )
    return { status: 202, value: { id: stored.id, status: stored.status, accepted: stored.acceptedResult } }
  }

  /** Somebody may have ended the command meanwhile; their reason stands. */
  function endPreparation(id: string, error: string): void {
    const command = queue.active(id)
    if (command?.status !== 'preparing') return
    queue.save({ ...command, status: 'failed', error: clipText(error, 500), completedAt: clock() })
  }

  /** A program that has just been closed still seemed to be there when it was asked. What it was sending may be out. */
  function isUnheard({ status, method, createdAt }: MobileCommand): boolean {
    const isWaiting = status === 'queued' || (status === 'running' && method !== 'publishPublication')
    return isWaiting && !isDesktopConnected() && clock() - createdAt > HEARTBEAT_TTL_MS
  }

  function report(id: string, session: PhoneSession): Reply {
    let command = queue.find(id)
    if (command?.sessionHash !== session.hash) throw new AppError('Auftrag nicht gefunden.', { status: 404 })
    if (isUnheard(command)) {
      const ended = {
        status: 'failed',
        error: COMPUTER_CLOSED,
        isUnheard: true,
        completedAt: clock(),
      } as const
      command = queue.save({ ...command, ...ended })
    }
    const { status, acceptedResult, result, error } = command
    return {
      status: 200,
      value: {
        id,
        status,
        ...accepted(status, acceptedResult),
        ...(status === 'completed' ? { result } : {}),
        ...(status === 'failed' || status === 'cancelled'
          ? { error, isUnheard: command.isUnheard, publicationId: command.payload.publicationId }
          : {}),
      },
    }
  }

  /** Its page has ended since, with the program or by a reload: nobody will ever report a result. */
  function isAbandoned({ status, claimedBy, claimedAt = 0 }: MobileCommand): boolean {
    if (status !== 'running' || claimedBy === undefined) return false
    return clock() - Math.max(claimedAt, heard.get(claimedBy) ?? 0) > HEARTBEAT_TTL_MS
  }

  function claim(instanceId: string, isEnabled: boolean): JsonRecord | null {
    queue.expire()
    if (!isEnabled || !isDesktopConnected() || heartbeat?.instanceId !== instanceId) return null
    if (queue.open().some(isAbandoned)) queue.failOpen((command) => (isAbandoned(command) ? NO_RESULT : null))
    const next = queue
      .open()
      .filter(({ status }) => status === 'queued')
      .sort((a, b) => a.createdAt - b.createdAt)[0]
    if (!next) return null
    const leaseToken = randomBytes(24).toString('base64url')
    const now = clock()
    const lease = { claimedAt: now, claimedBy: instanceId, expiresAt: now + leaseMs, leaseToken }
    queue.save({ ...next, status: 'running', ...lease })
    return { id: next.id, method: next.method, payload: next.payload, leaseToken }
  }

  function takeResult(id: string, input: JsonRecord): void {
    const command = queue.find(id)
    if (!command?.leaseToken || !secretMatches(input.leaseToken, command.leaseToken)) {
      throw new AppError('Die Auftragszuordnung stimmt nicht.', { status: 409 })
    }
    if (command.status !== 'running') return
    const completedAt = clock()
    const publicationId =
      command.method === 'publishPublication' ? textForm(command.payload.publicationId) : ''
    const isRefused = input.error !== undefined && input.error !== null
    // A post that the computer's own window had just sent is refused, and yet it is on its way.
    const isBegun = isRefused && publicationId !== '' && hasBegun(publicationId)
    if (isRefused && !isBegun) {
      queue.save({ ...command, status: 'failed', error: clipText(textForm(input.error), 500), completedAt })
      return
    }
    const answer = isBegun ? { status: 'publishing', publicationId } : input.result
    const result = command.prepared ? { ...command.prepared, ...recordOf(answer) } : answer
    queue.save({ ...command, status: 'completed', result, completedAt })
  }

  return {
    isDesktopConnected,

    // In a window that is minimized or covered, its clock strikes once a minute: it seemed to be closed half of the time.
    notePhone() {
      const lastSign = Math.max(heartbeat?.at ?? 0, calledAt)
      if (Math.abs(clock() - lastSign) < CALL_AFTER_MS) return
      calledAt = clock()
      callDesktop()
    },

    disconnect() {
      heartbeat = null
      queue.failOpen(
        () =>
          'Die Handy-Verbindung wurde getrennt. Bereits gestartete Vorgänge bleiben auf dem Mac sichtbar.',
      )
    },

    async answerPhone(request, path, session) {
      queue.expire()
      const publishes = path === '/api/mobile-publications'
      if ((publishes || path === '/api/mobile-commands') && request.method === 'POST') {
        const reply = await create(request, session, publishes)
        // Of what is asked for one brand, a window that shows another one hears nothing.
        callDesktop()
        return reply
      }
      const [, id] = /^\/api\/mobile-commands\/([\w-]+)$/.exec(path) ?? []
      return id && request.method === 'GET' ? report(id, session) : null
    },

    async answerDesktop(request, path, isEnabled) {
      if (request.method !== 'POST') return null
      if (path === '/api/mobile-commands/heartbeat' || path === '/api/mobile-commands/claim') {
        const input = await body(request, 4096)
        const instanceId = textForm(input.instanceId).slice(0, 120)
        if (path.endsWith('/claim')) return { status: 200, value: { command: claim(instanceId, isEnabled) } }
        if (isEnabled) {
          heartbeat = { at: clock(), instanceId }
          heard.set(instanceId, heartbeat.at)
        }
        return { status: 200, value: { ok: true, enabled: isEnabled } }
      }
      const [, id] = /^\/api\/mobile-commands\/([\w-]+)\/result$/.exec(path) ?? []
      if (!id) return null
      takeResult(id, await body(request, 1_000_000))
      return { status: 200, value: { ok: true } }
    },
  }
}

function accepted(status: string, acceptedResult: JsonRecord | undefined): JsonRecord {
  const isEnded = status === 'failed' || status === 'cancelled'
  return acceptedResult && !isEnded ? { accepted: acceptedResult } : {}
}
