import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Outcome, sendAsDesktop } from '../../../tests/support/desktop-in-page.ts'
import { makePost, newTitle, planPost } from '../../../tests/support/make-post.ts'
import { type RunningService, startService } from '../../../tests/support/start-service.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { type PostState, type PostStep, postState, postSteps } from '../../models/publishing/post-steps.ts'
import { actOnPost, type PostAction } from './post-actions.ts'

interface State {
  state: string
  /** What TikTok and Instagram made of it; without that, it is only prepared. */
  sent?: readonly [Outcome, Outcome]
  /** What its owner has done since. */
  since?: (post: Made) => Promise<unknown>
  offers: readonly PostStep[]
  /** How it stands on both channels after each button that needs no further choice. */
  after: Partial<Record<PostAction, readonly [PostState, PostState]>>
}
type Made = Awaited<ReturnType<typeof makePost>>

let service: RunningService
const ask = async (path: string, body?: object) => {
  const reply = await service.request(`/api/${path}`, { body })
  expect(reply.status, JSON.stringify(reply.body)).toBeLessThan(300)
  return reply.body
}
const plan = ({ post }: Made) => planPost(service, post)
async function edit({ draftId }: Made): Promise<void> {
  const draft = await ask(`drafts/${draftId}`)
  const [first, ...others] = draft.slides
  await ask('drafts', { ...draft, slides: [{ ...first, title: 'Neu' }, ...others] })
}

const rewrite = ({ draftId }: Made) =>
  ask(`drafts/${draftId}/publish-copy`, { edit: { tiktok: 'Frisch um sieben.' } })

const states: State[] = [
  {
    state: 'prepared',
    offers: ['send', 'plan', 'again', 'trash'],
    after: {
      send: ['confirmed', 'confirmed'],
      plan: ['planned', 'planned'],
      trash: ['trashed', 'trashed'],
    },
  },
  {
    state: 'prepared, and edited since',
    since: edit,
    offers: ['renew', 'again', 'trash'],
    after: { trash: ['trashed', 'trashed'] },
  },
  {
    state: 'planned',
    since: plan,
    offers: ['plan', 'cancel', 'again'],
    after: { cancel: ['waiting', 'waiting'] },
  },
  {
    state: 'planned, and edited since',
    since: (made) => plan(made).then(() => edit(made)),
    offers: ['renew', 'cancel', 'again'],
    after: { cancel: ['changed', 'changed'] },
  },
  {
    state: 'planned, and its texts rewritten since',
    since: (made) => plan(made).then(() => rewrite(made)),
    offers: ['plan', 'cancel', 'renew', 'again'],
    after: { cancel: ['waiting', 'waiting'] },
  },
  {
    state: 'refused',
    sent: ['refused', 'refused'],
    offers: ['continue', 'plan', 'look', 'again', 'trash'],
    after: { plan: ['planned', 'planned'] },
  },
  {
    state: 'half live',
    sent: ['published', 'refused'],
    offers: ['continue', 'plan', 'look', 'again', 'trash'],
    after: { plan: ['confirmed', 'planned'] },
  },
  {
    state: 'live',
    sent: ['published', 'published'],
    offers: ['look', 'again', 'trash'],
    after: { trash: ['trashed', 'trashed'] },
  },
  // What may be out is never sent again with the rest.
  {
    state: 'unclear',
    sent: ['unclear', 'refused'],
    offers: ['continue', 'plan', 'look', 'link', 'again', 'trash'],
    after: { plan: ['unknown', 'planned'] },
  },
  {
    state: 'looked for',
    sent: ['sought', 'refused'],
    offers: ['continue', 'plan', 'look', 'link', 'cancel', 'again', 'trash'],
    after: { plan: ['checking', 'planned'], cancel: ['unknown', 'blocked'] },
  },
  {
    state: 'thrown away',
    since: ({ post }) => ask('publications/trash', { ids: [post.id], trashed: true }),
    offers: ['restore'],
    after: { restore: ['waiting', 'waiting'] },
  },
]

beforeAll(async () => {
  service = await startService()
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (address: string | URL, init?: RequestInit) => {
    const { pathname, search } = new URL(address, service.url)
    return fetch(service.url + pathname + search, init)
  })
  const publishPublication = (request: { publicationId: string }) =>
    sendAsDesktop(service, request, { tiktok: 'published', instagram: 'published' })
  vi.stubGlobal('window', Object.assign(new EventTarget(), { vazuvedDesktop: { publishPublication } }))
  vi.stubGlobal('history', { state: null })
  vi.stubGlobal('location', new URL(`${service.url}/#published-library`))
  const times = { timezone: 'UTC', weekdays: [0, 1, 2, 3, 4, 5, 6], times: ['09:00', '12:00', '18:00'] }
  for (const channel of ['tiktok', 'instagram']) await ask('schedule/rhythm', { channel, ...times })
})
afterAll(async () => {
  vi.unstubAllGlobals()
  await service.stop()
})

const read = async (id: string) =>
  (await ask('publications')).publications.find((post: ListedPublication) => post.id === id)

async function reach({ sent, since }: State): Promise<ListedPublication> {
  const [tiktok, instagram] = sent ?? []
  const made = await makePost(service, newTitle(), {
    sent: tiktok && instagram && { tiktok, instagram },
  })
  await since?.(made)
  return read(made.post.id)
}

const rows = states.flatMap((row) =>
  Object.entries(row.after).map(([button, stands]) => ({ ...row, button: button as PostAction, stands })),
)

test.each(rows)('a post that is $state: $button', async ({ button, stands, ...state }) => {
  const post = await reach(state)
  expect(postSteps(post)).toEqual(state.offers)

  await actOnPost(post, button)

  const now = await read(post.id)
  expect(['tiktok', 'instagram'].map((channel) => postState(now, channel))).toEqual(stands)
  expect(postSteps(now), 'offered next').not.toEqual(state.offers)
})

test('a post that was refused goes on with its own texts, and says when others were written since', async () => {
  const refused = { state: 'refused', sent: ['refused', 'refused'], offers: [], after: {} } as const
  expect(await reach(refused)).not.toHaveProperty('hasEarlierTexts')
  expect(await reach({ ...refused, since: rewrite })).toHaveProperty('hasEarlierTexts', true)
})

test('a planned post lacks nothing that was written for another channel', async () => {
  const made = await makePost(service, newTitle(), { channels: ['tiktok'] })
  const write = (edit: object) => ask(`drafts/${made.draftId}/publish-copy`, { edit })
  await write({ instagram: 'Auf Instagram zeigen wir, wie er geröstet wird.' })
  expect(await read(made.post.id)).not.toHaveProperty('hasEarlierTexts')
  await write({ hashtags: '#kaffee #morgens' })
  expect(await read(made.post.id)).toHaveProperty('hasEarlierTexts', true)
})
