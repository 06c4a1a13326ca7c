import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { accounts, aDraft, aReviewedRequest } from '../../tests/support/publishing.ts'
import { wholeService } from '../../tests/support/whole-service.ts'
import { type CoreStore, openDocumentStore } from '../core/document-store.ts'

const minute = 60_000
let data: string
let store: CoreStore
let road: RequestListener
const door = createServer((request, response) => road(request, response))

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout'], now: Date.parse('2026-12-23T08:00:00Z') })
  data = await mkdtemp(join(tmpdir(), 'radarez-texts-'))
  store = openDocumentStore({ file: join(data, 'library.sqlite') })
  await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve))
  road = wholeService({ data, store, port: () => (door.address() as AddressInfo).port }).road
})
afterEach(async () => {
  vi.useRealTimers()
  door.closeAllConnections()
  await new Promise((resolve) => door.close(resolve))
  store.close()
  await rm(data, { recursive: true, force: true })
})

async function ask(path: string, body: object): Promise<JsonRecord> {
  const { port } = door.address() as AddressInfo
  const headers = { 'Content-Type': 'application/json', 'X-Dividaro-Workspace': 'main' }
  const init = { method: 'POST', headers, body: JSON.stringify(body) }
  const reply = await fetch(`http://127.0.0.1:${port}/api/${path}`, init)
  const answer = (await reply.json()) as JsonRecord
  if (!reply.ok) throw new Error(String(answer.error))
  return answer
}

/** A window's publishing panel names itself. */
const writer = 'panel'
const edit = { tiktok: 'Ripe quinces smell across the whole room, and they are yellow all over.' }
const back = { edit: { tiktok: recordOf((await aReviewedRequest()).captions).tiktok }, writer }
test.each([
  { due: 'its time', panel: 'types another text', does: [{ edit, writer }], reason: 'draft-changed' },
  { due: 'a sign-in', panel: 'types another text', does: [{ edit, writer }], reason: 'draft-changed' },
  { due: 'a sign-in', panel: 'has typed its text back', does: [{ edit, writer }, back], reason: undefined },
  {
    due: 'its time',
    panel: 'looks at what they typed before',
    does: [{ edit, writer, agesMs: { tiktok: 10.5 * minute } }],
    reason: undefined,
  },
  {
    due: 'its time',
    panel: 'looks again at what they typed a moment ago',
    does: [{ edit, writer }, { release: true }, {}],
    reason: undefined,
  },
  // It has said that a planned post keeps its text.
  { due: 'its time', panel: 'has the assistant write another', does: [{ edit }], reason: undefined },
  // They have read that it goes out with the earlier ones.
  {
    due: 'a sign-in',
    panel: 'has typed and left',
    does: [{ edit, writer }, { release: true }],
    reason: undefined,
  },
])('a planned post that $due sets going while its owner $panel: $reason', async ({ due, does, reason }) => {
  const { id: draftId } = store.put('draft', aDraft())
  const { tiktok } = accounts
  const request = await aReviewedRequest({ draftId, channels: ['tiktok'], accountTargets: { tiktok } })
  const { id: publicationId, reviewToken } = await ask('publications', request)
  const slotAt = new Date(Date.now() + 10 * minute).toISOString()
  await ask('schedule/jobs', { publicationId, reviewToken, slotAt, idempotencyKey: 'ripe-quinces' })
  vi.setSystemTime(Date.parse(slotAt) + minute)
  const claim = (more = {}) => ask('schedule/claim', { runnerId: 'mac', ...more })
  if (due === 'a sign-in') {
    const { job, send } = (await claim()) as Record<string, JsonRecord>
    const { claimToken } = send!
    const failure = { outcome: 'failed', code: 'reauth', message: 'tiktok', preUpload: true }
    await ask(`schedule/jobs/${job!.id}/report`, { claimToken, ...failure })
    vi.setSystemTime(Date.now() + minute)
  }
  for (const input of does) await ask(`drafts/${draftId}/publish-copy`, input)
  const answer = await claim({ signedInAt: new Date().toISOString() })
  expect(answer.reason).toBe(reason)
  expect(Boolean(answer.send)).toBe(!reason)
})
