import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openDocumentStore } from '../../../server/core/document-store.ts'
import { type RunningService, startService } from '../../../tests/support/start-service.ts'
import { readChannelPosts } from '../../clients/api-channels-client.ts'
import type { ButtonProps } from '../../kit/Button.tsx'
import { setCurrentLocale } from '../../locales/translate.ts'
import { OtherChannelPosts } from './OtherChannelPosts.tsx'

/** The buttons that were drawn last. */
const drawn = new Map<string, () => void>()
vi.mock('../../kit/Button.tsx', () => ({
  Button({ children, onClick }: ButtonProps) {
    drawn.set(String(children), onClick as () => void)
    return null
  },
}))

interface State {
  /** A post on LinkedIn that … */
  state: string
  /** How an earlier run of the service has left it. */
  stored: object
  offers: readonly string[]
  /** What it offers after each answer of its owner. */
  after: Readonly<Record<string, readonly string[]>>
}

const OPEN = 'Entwurf öffnen'
const THERE = 'Dort zu finden'
const NOT_THERE = 'Dort nicht zu finden'
const DELETED = 'Dort gelöscht'

const out = { status: 'published', receipt: { url: 'https://www.linkedin.com/feed/update/urn:li:share:7/' } }
const deletionReport = { reportedAt: '2026-05-04T08:00:00.000Z', source: 'user' }
const states: State[] = [
  { state: 'is live', stored: out, offers: [DELETED], after: { [DELETED]: [OPEN, THERE] } },
  {
    state: 'was deleted there',
    stored: { ...out, deletionReport },
    offers: [OPEN, THERE],
    after: { [THERE]: [DELETED] },
  },
  {
    state: 'was on its way when the service was killed',
    stored: { status: 'sending' },
    offers: [THERE, NOT_THERE],
    after: { [THERE]: [DELETED], [NOT_THERE]: [OPEN, THERE] },
  },
  {
    state: 'never showed up',
    stored: { status: 'uncertain', deletionReport },
    offers: [OPEN, THERE],
    after: { [THERE]: [DELETED] },
  },
  { state: 'was refused', stored: { status: 'blocked' }, offers: [OPEN], after: { [OPEN]: [OPEN] } },
]
const rows = states.flatMap(({ after, ...row }) =>
  Object.entries(after).map(([button, then]) => ({ ...row, button, then, id: crypto.randomUUID() })),
)

let data: string
let service: RunningService
beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'radarez-channel-buttons-'))
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  const post = { workspaceId: 'main', channel: 'linkedin', draftId: 'tea', sourceHashes: [], files: [] }
  for (const { id, stored } of rows) {
    store.put('channel-post', { ...post, id, createdAt: new Date().toISOString(), ...stored })
  }
  store.close()
  service = await startService({ data })
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (address: URL, init?: RequestInit) =>
    fetch(service.url + address.pathname + address.search, init),
  )
  setCurrentLocale('de')
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await service.kill()
  await rm(data, { recursive: true })
})

/** Draws a post as the service has it, and tells what it offers. */
async function offered(id: string, onChanged = async () => {}, open = () => {}): Promise<string[]> {
  const { posts = [] } = await readChannelPosts()
  drawn.clear()
  const shown = { posts: posts.filter((post) => post.id === id), titleOf: () => 'Tee', toDraft: () => open }
  renderToStaticMarkup(createElement(OtherChannelPosts, { ...shown, onChanged }))
  return [...drawn.keys()]
}

test.each(rows)('a post on LinkedIn that $state: $button', async ({ id, offers, button, then }) => {
  const { promise: answered, resolve } = Promise.withResolvers<void>()
  expect(await offered(id, async () => resolve(), resolve)).toEqual(offers)
  drawn.get(button)?.()
  await answered
  expect(await offered(id)).toEqual(then)
})
