/*
 * Runs the phone command service end to end: a real HTTP server in front of the service, a fresh
 * SQLite store in a temporary folder, and a clock that moves only when a test changes it. Requests
 * travel through `send`, whose phone header decides whether they are answered as a phone or as the
 * desktop program. A typical test sends a heartbeat, lets a phone queue a command, claims it as
 * the desktop, reports a result with the lease token and looks the command up again. Tests steer
 * the service through shared variables reset before each test, and read the store directly to see
 * what was saved.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'
import { archiveOldMobileCommands, failInterruptedPreparations } from './command-queue.ts'
import { createMobileCommands, type MobileCommands, type PrepareAndQueue } from './mobile-commands.ts'
import { createPhonePublications } from './mobile-publications.ts'
import type { PhoneSession } from './phone-sessions.ts'

let folder: string
let store: CoreStore
let commands: MobileCommands
let server: Server
/**
 * Milliseconds, read by the service at each clock call. The service's short wait for a heartbeat
 * runs on real timers instead, so a phone request without a connected desktop takes about two real
 * seconds while this value stands still.
 */
let now: number
let canPublish: boolean
let prepareAndQueue: PrepareAndQueue

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'radarez-commands-'))
  store = openDocumentStore({ file: join(folder, 'library.sqlite') })
  now = 1_000_000
  canPublish = true
  prepareAndQueue = async () => ({
    method: 'publishPublication',
    payload: { publicationId: 'p1' },
    prepared: { id: 'p1', mobileAccepted: true },
  })
  commands = createMobileCommands({
    store,
    clock: () => now,
    canPublish: () => canPublish,
    // Looks the variable up at call time, so a test may replace `prepareAndQueue` after the
    // service has been created.
    prepareAndQueue: (...request) => prepareAndQueue(...request),
    workspaceFor(id) {
      if (id === 'main') return { id }
      throw new AppError('Marke nicht gefunden.')
    },
  })
  server = createServer(async (request, response) => {
    const path = request.url ?? ''
    // The header text itself serves as the session hash, so two different texts are two different
    // phones. Pairing is skipped.
    const session = { hash: request.headers.phone, workspaceId: 'main' } as unknown as PhoneSession
    const answer = session.hash
      ? commands.answerPhone(request, path, session)
      : commands.answerDesktop(request, path, true)
    // A null reply stands for an unknown path and becomes 404. Thrown errors become a JSON answer
    // with their own status, or 400 when they carry none, so tests can check refusals like any
    // other answer.
    const { status, value } = await answer.then(
      (reply) => reply ?? { status: 404, value: {} },
      (error) => ({ status: error.status ?? 400, value: { error: error.message } }),
    )
    response.writeHead(status).end(JSON.stringify(value))
  })
  // Port 0 lets the system pick a free one; `send` reads it back from the server.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
})
afterEach(() => {
  // Cuts requests that are still waiting, such as a publication whose preparation never finishes,
  // so that nothing keeps the server open. The store is closed before its folder is removed.
  server.closeAllConnections()
  server.close()
  store.close()
  rmSync(folder, { recursive: true, force: true })
})

interface Answer {
  status: number
  body: JsonRecord
}

/**
 * The body chooses the method: with one it is a POST, without one a GET. An empty phone sends no
 * header, and the request is then answered as the desktop program's.
 */
async function send(path: string, body: object | undefined, phone = ''): Promise<Answer> {
  const { port } = server.address() as AddressInfo
  const response = await fetch(`http://127.0.0.1:${port}/api/${path}`, {
    method: body ? 'POST' : 'GET',
    headers: phone ? { phone } : {},
    body: body && JSON.stringify(body),
  })
  return { status: response.status, body: (await response.json()) as JsonRecord }
}

const ask = (requestId: string, more: object = {}, phone = 'mine') =>
  send('mobile-commands', { requestId, method: 'getAccounts', ...more }, phone)
/**
 * The image text is a marker that a later test searches for in the stored commands.
 */
const publish = (requestId: string, payload: object = { input: { draftId: 'd', images: ['…'] } }) =>
  send('mobile-publications', { requestId, method: 'prepareAndPublishPublication', payload }, 'mine')
const look = ({ body }: Answer, phone = 'mine') => send(`mobile-commands/${body.id}`, undefined, phone)
/**
 * The body is spread last, so a test can pass another `instanceId` and act as a second window.
 */
const desktop = (path: string, body: object = {}) =>
  send(`mobile-commands/${path}`, { instanceId: 'window', ...body })
const claim = async () => (await desktop('claim')).body.command as JsonRecord | null

test('a command is handed out once, oldest first, and its result reaches its own phone', async () => {
  // No heartbeat has arrived yet, so the request is refused once the wait for the desktop has run
  // out, and nothing is queued.
  expect(await ask('r1')).toMatchObject({
    status: 503,
    body: { error: expect.stringContaining('Öffne Radarez') },
  })
  await desktop('heartbeat')
  const first = await ask('r1', { payload: { platform: 'tiktok' } })
  // Gives the two commands different creation times, 1,000,000 and 1,000,001, because claiming
  // sorts by that time.
  now++
  await ask('r2', {}, 'another')
  expect(first).toMatchObject({ status: 202, body: { status: 'queued' } })

  // Only the instance that sent the latest heartbeat may claim, and that is 'window'.
  expect((await desktop('claim', { instanceId: 'older window' })).body.command).toBeNull()
  const taken = await claim()
  expect(taken).toMatchObject({ id: first.body.id, payload: { platform: 'tiktok', workspaceId: 'main' } })
  expect((await claim())?.id).not.toBe(first.body.id)
  expect(await claim()).toBeNull()

  const { leaseToken } = taken ?? {}
  expect((await desktop(`${first.body.id}/result`, { leaseToken: 'x', result: 1 })).status).toBe(409)
  await desktop(`${first.body.id}/result`, { leaseToken, result: { ok: 1 } })
  // The token is right, but the command is no longer running, so this second report is dropped and
  // the first result stays.
  await desktop(`${first.body.id}/result`, { leaseToken, error: 'too late' })
  expect((await look(first)).body).toEqual({ id: first.body.id, status: 'completed', result: { ok: 1 } })
  expect((await look(first, 'another')).status).toBe(404)
})

test('the same request is the same command, whatever has happened since', async () => {
  await desktop('heartbeat')
  const first = await ask('r1')
  // The heartbeat is now older than its 35 seconds. The repeat still succeeds because an earlier
  // request is looked up before the desktop connection is checked. It answers 200, where a new
  // command gets 202.
  now += 40_000
  expect(await ask('r1')).toMatchObject({ status: 200, body: { id: first.body.id, status: 'queued' } })
  // The stored hash covers method, payload and workspace, so reusing the name with another method
  // is a conflict.
  expect((await ask('r1', { method: 'listAccountProfiles' })).status).toBe(409)
  // 140 seconds after its creation, the command is past the 120 seconds it may wait in the queue.
  now += 100_000
  expect((await look(first)).body).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('abgelaufen'),
  })

  now += 8 * 24 * 60 * 60 * 1000
  expect(archiveOldMobileCommands(store, now)).toBe(1)
  expect(store.list('mobile-command')).toEqual([])
  // The request entry outlives the archived command. The answer takes the id from it and falls
  // back to 'failed' if the command can't be found, so a late repeat never starts a second one.
  expect(await ask('r1')).toMatchObject({ status: 200, body: { id: first.body.id, status: 'failed' } })
})

test('a command that a clock set back has kept waiting is no longer handed out', async () => {
  await desktop('heartbeat')
  await ask('request-1')
  // The heartbeat now lies an hour in the future. Its distance from the clock is measured as an
  // absolute value, so it counts as stale and nothing is claimed.
  now -= 3_600_000
  expect(await claim()).toBeNull()
})

test('whoever asks a program that has just been closed hears that soon', async () => {
  await desktop('heartbeat')
  // Both ages must exceed 35 seconds. At 20 s the command is queued; at 40 s the heartbeat is
  // stale but the command only 20 s old; at 60 s the command is 40 s old and fails.
  now += 20_000
  const asked = await ask('r1')
  now += 20_000
  expect((await look(asked)).body.status).toBe('queued')
  now += 20_000
  const unheard = { status: 'failed', error: expect.stringContaining('Öffne Radarez'), isUnheard: true }
  expect((await look(asked)).body).toMatchObject(unheard)

  await desktop('heartbeat')
  const begun = await ask('r2')
  // A running command is given up in the same way, unless it is a `publishPublication`, which may
  // already be on its way.
  await claim()
  now += 40_000
  expect((await look(begun)).body).toMatchObject(unheard)
})

test('a post that was being prepared when the service ended is neither waited for nor prepared again', async () => {
  await desktop('heartbeat')
  const begun = Promise.withResolvers<void>()
  const prepare = vi.fn(() => {
    begun.resolve()
    return new Promise<never>(() => {})
  })
  prepareAndQueue = prepare
  // Not awaited, since the preparation never ends. The catch takes the rejection that follows when
  // the connection is cut during cleanup.
  publish('r1').catch(() => {})
  // Once the preparation has begun, its command has already been saved as 'preparing', which the
  // next step relies on.
  await begun.promise
  failInterruptedPreparations(store, now)
  const again = await publish('r1')
  expect((await look(again)).body).toMatchObject({
    status: 'failed',
    error: expect.stringContaining('neu gestartet'),
  })
  expect(prepare).toHaveBeenCalledOnce()
})

test('a command whose result never comes is failed, not repeated', async () => {
  await desktop('heartbeat')
  const asked = await ask('r1')
  const taken = await claim()
  now += 600_000
  // Keeps the claiming window heard, so the command ends because its ten-minute lease is over and
  // not because its window seems gone.
  await desktop('heartbeat')
  expect(await claim()).toBeNull()
  expect((await look(asked)).body.error).toContain('nicht automatisch wiederholt')
  await desktop(`${asked.body.id}/result`, { leaseToken: taken?.leaseToken, result: {} })
  expect((await look(asked)).body.status).toBe('failed')
})

test('a command whose program was killed ends soon after the next start, one that still works goes on', async () => {
  await desktop('heartbeat')
  const asked = await ask('r1')
  const taken = await claim()
  now += 40_000
  // The old window is heard one last time at 40 s, just before the new one takes over the
  // heartbeat. Its command therefore survives the next claim.
  await desktop('heartbeat')
  const next = { instanceId: 'next start' }
  await desktop('heartbeat', next)
  await desktop('claim', next)
  expect((await look(asked)).body.status).toBe('running')
  // At 80 s the old window has been silent for 40 s, more than the 35 allowed, so the new window's
  // claim fails its command instead of taking it over.
  now += 40_000
  await desktop('heartbeat', next)
  await desktop('claim', next)
  expect((await look(asked)).body.error).toContain('nicht automatisch wiederholt')
  await desktop(`${asked.body.id}/result`, { leaseToken: taken?.leaseToken, result: {} })
  expect((await look(asked)).body.status).toBe('failed')
})

describe('what a phone can not ask for', () => {
  // Complete as it stands: one case below spoils only `confirm`, and a later test uses it whole to
  // get past the release check.
  const release = { publicationId: 'p', reviewToken: 't', confirm: 'XAEGTKV_HHSDAHNN_BAIU' }
  const refused = [
    { why: 'an unknown method', more: { method: 'quit' }, status: 400 },
    { why: 'a request without a name', more: { requestId: 'a b' }, status: 400 },
    { why: 'a preparation on the wrong road', more: { method: 'prepareAndPublishPublication' }, status: 400 },
    { why: 'another brand', more: { payload: { workspaceId: 'nobody' } }, status: 404 },
    {
      why: 'publishing without a release',
      more: { method: 'publishPublication', payload: { ...release, confirm: 'yes' } },
      status: 400,
    },
  ]
  for (const { why, more, status } of refused) {
    test(why, async () => {
      // With the desktop connected, a refusal can't be the 503 for a closed computer.
      await desktop('heartbeat')
      expect((await ask('r1', more)).status).toBe(status)
      expect(store.list('mobile-command')).toEqual([])
    })
  }

  test('publishing while the service is being replaced, and an eleventh open command', async () => {
    await desktop('heartbeat')
    canPublish = false
    expect((await ask('r0', { method: 'publishPublication', payload: release })).status).toBe(503)
    // `canPublish` is still false, which holds back publications only. The refused r0 was not
    // saved, so all ten places are free.
    for (let n = 1; n <= 10; n++) expect((await ask(`r${n}`)).status).toBe(202)
    expect((await ask('r11')).status).toBe(429)
    // Open commands are counted per phone, so the first one's full queue doesn't block another.
    expect((await ask('r11', {}, 'another')).status).toBe(202)
  })
})

describe('a publication from the phone', () => {
  test('is prepared first and then waits for the computer, without its images', async () => {
    await desktop('heartbeat')
    const asked = await publish('r1')
    expect(asked).toMatchObject({ status: 202, body: { status: 'queued', accepted: { id: 'p1' } } })
    expect(JSON.stringify(store.list('mobile-command'))).not.toContain('…')
    const taken = await claim()
    expect(taken).toMatchObject({ method: 'publishPublication', payload: { publicationId: 'p1' } })
    const { leaseToken } = taken ?? {}
    await desktop(`${asked.body.id}/result`, { leaseToken, result: { status: 'publishing' } })
    // The desktop's result is laid over what the preparation returned, so the phone sees fields
    // from both.
    expect((await look(asked)).body.result).toEqual({ id: 'p1', mobileAccepted: true, status: 'publishing' })
  })

  test('for YouTube alone ends at once, also with the computer away', async () => {
    // Hands the option back as the result, which shows that the preparation was told the desktop
    // is away.
    prepareAndQueue = async (_payload, { desktopConnected }) => ({ immediateResult: { desktopConnected } })
    const asked = await publish('r1', { input: { youtubeEnabled: true } })
    expect(asked.body).toMatchObject({ status: 'completed', accepted: { desktopConnected: false } })
  })

  test('for YouTube alone is not sent once it was called off while it was prepared', async () => {
    const startShort = vi.fn(async () => ({}))
    const prepared = { id: 'p1', youtubeOnlyPreparation: true, status: 'youtube-only' }
    // Cancels the command in the store in the middle of its preparation. From then on `assertOpen`
    // throws, because the command is no longer 'preparing'.
    const stop = async () => {
      const [command] = store.list<{ id: string; status: string }>('mobile-command')
      store.put('mobile-command', { ...command!, status: 'cancelled' })
      return prepared
    }
    prepareAndQueue = createPhonePublications({
      store,
      publisher: { prepare: stop, republish: stop, desktopResume: stop, begun: () => null, startShort },
      youtube: {
        enqueueSafely: async () => null,
        resolveChannel: () => ({ connectionState: 'connected', credentialConfigured: true }),
      },
      warmPublicationMusic: async () => null,
    })
    await publish('r1', { input: { youtubeEnabled: true, youtubeChannelId: 'UC1' } })
    // The failed preparation doesn't overwrite the status: only a command still 'preparing' is
    // marked as failed.
    expect(store.list('mobile-command')).toMatchObject([{ status: 'cancelled' }])
    expect(startShort).not.toHaveBeenCalled()
  })

  test('that can not be prepared says why, to the phone and afterwards', async () => {
    await desktop('heartbeat')
    prepareAndQueue = async () => {
      throw new AppError('Der Entwurf fehlt.')
    }
    const asked = await publish('r1', { resume: { publicationId: 'p1' } })
    expect(asked).toMatchObject({ status: 400, body: { error: 'Der Entwurf fehlt.' } })
    // The activity list names the post, and is done with this once it is out.
    const told = { status: 'failed', error: 'Der Entwurf fehlt.', payload: { publicationId: 'p1' } }
    expect(store.list('mobile-command')).toMatchObject([told])

    prepareAndQueue = async () => {
      throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
    }
    // The system's own message is replaced by a readable one, which goes both into the answer and
    // into the stored command.
    const error = expect.stringContaining('kein Speicherplatz mehr frei')
    expect(await publish('r2')).toMatchObject({ status: 507, body: { error } })
    expect(store.list('mobile-command')).toContainEqual(expect.objectContaining({ requestId: 'r2', error }))
  })

  test('is not sent hours later when its computer slept while it was prepared', async () => {
    await desktop('heartbeat')
    // Keeps the first function, since the wrapper would otherwise call itself without end.
    const prepare = prepareAndQueue
    prepareAndQueue = (...asked) => {
      // An hour passes during the preparation, far beyond its ten minutes. The check afterwards
      // expires the command before it could be queued.
      now += 3_600_000
      return prepare(...asked)
    }
    await publish('r1')
    // Renews the heartbeat, so the empty claim shows that nothing is queued and not merely that
    // the desktop is away.
    await desktop('heartbeat')
    expect(await claim()).toBeNull()
    expect((await look(await publish('r1'))).body.error).toContain('abgelaufen')
  })

  test('is not queued when the phone was disconnected meanwhile', async () => {
    await desktop('heartbeat')
    prepareAndQueue = async () => {
      commands.disconnect()
      return { immediateResult: {} }
    }
    // The phone hears that the preparation was interrupted, while the stored command keeps the
    // reason that `disconnect` gave it. The finished outcome is discarded.
    expect((await publish('r1')).body.error).toContain('während der Vorbereitung getrennt')
    expect(store.list('mobile-command')).toMatchObject([
      { status: 'failed', error: expect.stringContaining('wurde getrennt') },
    ])
  })
})
