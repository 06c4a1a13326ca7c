import type { PageBridge } from '../../clients/desktop-bridge.ts'
import { changesConnected, subscribeChanges } from '../../clients/live-events.ts'
import { type PublishNative, startPublication } from '../../clients/start-publication.ts'
import { requestId } from '../../clients/workspace-scope.ts'
import { isForwardedMethod } from '../../models/bridge/forwarded-methods.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { type JsonRecord, listOf } from '../../models/core/json.ts'
import { mobileRequest } from './mobile-request.ts'

const TICK_MS = 3000
/** While no phone is let in, nobody asks for anything, and the service tells when that changes. */
const IDLE_TICK_MS = 30_000
const NOT_AVAILABLE = 'Diese Funktion ist in der Mac-App noch nicht verfügbar.'

interface ClaimedCommand {
  id: string
  method: string
  payload: JsonRecord
  leaseToken: string
}

let started = false

/** Carries out what paired phones ask of the desktop program, one command after the other, for the life of the page. */
export function startDispatcher(native: PageBridge): void {
  if (started) return
  started = true
  const instanceId = requestId()
  /** Results that the service has not confirmed yet, by command. A command never runs twice for a lost answer. */
  const receipts = new Map<string, JsonRecord>()
  let working = false
  /** Whether phones are let in. */
  let isEnabled = true
  let askedAt = 0

  async function report(): Promise<void> {
    for (const [id, receipt] of [...receipts]) {
      const reported = await mobileRequest(`mobile-commands/${encodeURIComponent(id)}/result`, receipt).then(
        () => true,
        () => false,
      )
      if (reported) receipts.delete(id)
    }
  }

  async function work(): Promise<void> {
    if (working) return
    working = true
    const claim = () =>
      mobileRequest<{ command: ClaimedCommand | null }>('mobile-commands/claim', { instanceId })
    try {
      for (let { command } = await claim(); command; { command } = await claim()) {
        receipts.set(command.id, { leaseToken: command.leaseToken, ...(await carryOut(native, command)) })
        await report()
      }
    } finally {
      working = false
    }
  }

  async function tick(): Promise<void> {
    askedAt = Date.now()
    try {
      const { enabled } = await mobileRequest('mobile-commands/heartbeat', { instanceId })
      isEnabled = enabled !== false
      await report()
      if (enabled) await work()
    } catch {
      // The service is away for a moment; the next tick asks again.
    }
  }

  void tick()
  setInterval(() => {
    const isIdle = !isEnabled && receipts.size === 0 && changesConnected()
    if (!isIdle || Math.abs(Date.now() - askedAt) >= IDLE_TICK_MS) void tick()
  }, TICK_MS)
  // Somebody looks at a phone and waits.
  subscribeChanges((frame, { kinds }) => {
    const isMeant = listOf(kinds).some((kind) => kind === 'mobile-command' || kind === 'mobile-access')
    // Nobody told of the changes before a greeting.
    if (isMeant || (frame === 'hello' && !isEnabled)) void tick()
  })
}

async function carryOut(native: PageBridge, { method, payload }: ClaimedCommand): Promise<JsonRecord> {
  try {
    const run = isForwardedMethod(method) ? (native as Record<string, unknown>)[method] : undefined
    if (typeof run !== 'function') return { error: NOT_AVAILABLE }
    const result: unknown =
      method === 'publishPublication'
        ? // Its person stands elsewhere, and can't be asked.
          await startPublication(run as PublishNative, { ...payload, isAtDesk: false })
        : await run(method === 'inspectAccount' ? payload.platform : payload)
    return { result: result ?? null }
  } catch (error) {
    return { error: messageOf(error) }
  }
}
