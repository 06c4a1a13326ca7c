import { expect, test } from 'vitest'
import { postSteps } from '../../models/publishing/post-steps.ts'
import { publicationHistoryState } from '../../models/publishing/publication-history.ts'
import { makeStatus, researchStatus } from '../../models/status/status.ts'
import type { StatusState } from '../../models/status/status-types.ts'
import {
  type ActivityFeedItem,
  buildActivitySections,
  draftActivityRow,
  trashObstacle,
} from './activity-rows.ts'

const now = Date.parse('2026-10-28T12:00:00Z')
const minutes = 60_000
const hours = 60 * minutes

function aSearch(id: string, state: StatusState, ageMs: number, extra: Partial<ActivityFeedItem> = {}) {
  const updatedAt = now - ageMs
  return {
    id: `job:${id}`,
    kind: 'job',
    unified: makeStatus(state),
    updatedAt,
    signature: `${id}|${state}`,
    ...extra,
  }
}

function aPublication(id: string, status: string, ageMs: number) {
  const updatedAt = new Date(now - ageMs).toISOString()
  return {
    id,
    draftId: `draft-of-${id}`,
    updatedAt,
    channels: { tiktok: { status, updatedAt, confirmation: 'explicit-success' } },
  }
}

function sections(parts: Partial<Parameters<typeof buildActivitySections>[0]>) {
  const built = buildActivitySections({ items: [], publications: [], dismissed: [], now, ...parts })
  const keys = (rows: typeof built.all) => rows.map(({ key }) => key)
  return { built, running: keys(built.running), attention: keys(built.attention), hidden: keys(built.hidden) }
}

test('a running search stalls after four minutes without progress, one that waits for a creation never', () => {
  const waiting = researchStatus({ status: 'priority-wait' })
  const items = [
    aSearch('a', 'running', 240_000),
    aSearch('b', 'running', 240_001),
    aSearch('c', 'waiting', 1 * hours, { unified: waiting }),
    aSearch('d', 'waiting', 2 * hours, { turnSince: new Date(now - 60_000).toISOString() }),
  ]
  const { built, running, attention } = sections({ items })
  expect(running).toEqual(['job:a', 'job:c', 'job:d'])
  expect(attention).toEqual(['job:b'])
  expect(built.attention[0]).toMatchObject({
    signature: 'b|running|stalled',
    status: { values: { count: 4 } },
  })
  expect(built.tickets.map(({ key }) => key)).toEqual(['job:a', 'job:c', 'job:d', 'job:b'])
  // It has lost its worker, and says the same as the page of searches.
  expect(built.all.find(({ key }) => key === 'job:a')?.status).toMatchObject({
    state: 'waiting',
    label: 'Suche unterbrochen',
  })
})

test('what a phone has sent is listed once, and what it could not send until it has gone out otherwise, or has a time', () => {
  const listed = (state: StatusState, post: string, status?: string) => {
    const items = [aSearch('phone', state, 0, { kind: 'mobile-command', postId: 'letter' })]
    const publications = [{ ...aPublication('letter', post, 1 * minutes), status }]
    return sections({ items, publications }).built.all.map(({ key }) => key)
  }
  expect(listed('succeeded', 'submitting')).toEqual(['publication:letter'])
  expect(listed('failed', 'blocked')).toEqual(['job:phone', 'publication:letter'])
  expect(listed('failed', 'published')).toEqual(['publication:letter'])
  expect(listed('uncertain', 'ready', 'scheduled')).toEqual(['publication:letter'])
})

test('a failed search gives way to a newer one, a hidden notice comes back when its state changes', () => {
  const items = [aSearch('old', 'failed', 2 * hours), aSearch('new', 'running', 1 * minutes)]
  expect(sections({ items }).hidden).toEqual(['job:old'])

  const failed = [aSearch('a', 'failed', 1 * minutes)]
  expect(sections({ items: failed, dismissed: ['a|failed'] }).hidden).toEqual(['job:a'])
  expect(sections({ items: failed, dismissed: ['a|running'] }).attention).toEqual(['job:a'])
})

test('a notice of a slideshow in the making stays hidden, or fetched back, whichever one is followed', () => {
  const updatedAt = now - 1 * minutes
  const creationJob = { id: 'a', status: 'needsReview', phase: 'images', updatedAt }
  const items = [
    aSearch('a', 'needs-you', 1 * minutes, {
      id: 'adaptation-job:a',
      kind: 'adaptation-job',
      creationId: 'a',
    }),
  ]
  const dismissed = sections({ items, creationJob }).built.attention.flatMap(({ signatures }) => signatures)
  const other = { id: 'b', status: 'running', updatedAt: now }
  const { built, running, hidden } = sections({ items, creationJob: other, dismissed })
  expect([running, hidden]).toEqual([['adaptation-job:b'], ['adaptation-job:a']])

  const fetchedBack = built.hidden.flatMap(({ signatures }) => signatures)
  const left = dismissed.filter((signature) => !fetchedBack.includes(signature))
  expect(sections({ items, creationJob, dismissed: left }).attention).toEqual(['adaptation-job:a'])
})

test('what was stopped goes to the hidden notices after a day, for as long as the service tells of it', () => {
  const items = [aSearch('new', 'cancelled', 23 * hours), aSearch('old', 'cancelled', 8 * 24 * hours)]
  const { built, hidden } = sections({ items })
  expect(built.recent.map(({ key }) => key)).toEqual(['job:new'])
  expect(hidden).toEqual(['job:old'])
})

test('finished publications go after a day, unclear ones stay, hidden after three', () => {
  const publications = [
    aPublication('done', 'published', 25 * hours),
    aPublication('unclear', 'uncertain', 7 * 24 * hours),
    { ...aPublication('trashed', 'uncertain', 1 * hours), trashedAt: '2026-10-28T11:00:00Z' },
  ]
  const { built, hidden } = sections({ publications })
  expect(built.all.map(({ key }) => key)).toEqual(['publication:unclear'])
  expect(hidden).toEqual(['publication:unclear'])
})

test('a planned post whose time went by asks for its user, also on its slideshow', () => {
  const planned = (id: string, state: 'missed' | 'scheduled', lateMs = 31 * minutes) => {
    const slotAt = new Date(now - lateMs).toISOString()
    return {
      ...aPublication(id, 'ready', lateMs + 200 * hours),
      status: 'ready',
      scheduleMode: 'auto-at-slot',
      scheduledAt: slotAt,
      planned: { id: 'job', state, slotAt },
    }
  }
  const publications = [
    planned('missed', 'missed'),
    // Its turn comes after another post.
    planned('due', 'scheduled'),
    // Its owner comes back from their holidays.
    planned('last-week', 'missed', 150 * hours),
    planned('last-year', 'missed', 9000 * hours),
  ]
  const { built, attention } = sections({ publications })
  expect(attention).toEqual(['publication:missed', 'publication:last-week'])
  expect(built.attention[0]).toMatchObject({ status: { next: 'Neu planen' } })
  const missed = draftActivityRow('draft-of-missed', { ...built, rows: built.all, publications })
  expect(missed?.status.state).toBe('needs-you')
})

test('a hidden notice of a post is back when it stops once more, or misses its new time', () => {
  const plannedFor = (lateMs: number, state: 'scheduled' | 'missed') => {
    const slotAt = new Date(now - lateMs).toISOString()
    return { signedOut: ['tiktok'], planned: { id: 'job', state, slotAt } }
  }
  const states = [
    { status: 'blocked', startedAt: '2026-10-28T10:00:00Z' },
    { status: 'blocked', startedAt: '2026-10-28T11:00:00Z' },
    { status: 'ready', ...plannedFor(0, 'scheduled') },
    { status: 'ready', ...plannedFor(0, 'missed') },
    { status: 'ready', ...plannedFor(-2 * hours, 'scheduled') },
  ]
  const dismissed: string[] = []
  for (const state of states) {
    const publications = [{ ...aPublication('a', state.status, 1 * hours), ...state }]
    const { built, attention } = sections({ publications, dismissed })
    expect(attention, JSON.stringify(state)).toEqual(['publication:a'])
    dismissed.push(...built.attention.flatMap(({ signatures }) => signatures))
    expect(sections({ publications, dismissed }).hidden).toEqual(['publication:a'])
  }
})

test.each([
  ['published', 'Live · {count} Kanäle', { count: 2 }],
  ['blocked', 'Braucht dich', {}],
])(
  'sent once more on one channel, where it is %s, a slideshow is still live on the other: %s',
  (state, label, values) => {
    const again = { ...aPublication('b', state, 1 * hours), draftId: 'draft-of-a', status: state }
    const { tiktok } = again.channels
    const repeat = { ...again, channels: { instagram: tiktok } }
    const publications = [aPublication('a', 'published', 5 * hours), repeat]
    const { built } = sections({ publications })
    const row = draftActivityRow('draft-of-a', { ...built, rows: built.all, publications })
    expect(row).toMatchObject({ publicationId: 'b', status: { label, values, summary: { total: 2 } } })
  },
)

/** Two posts of one slideshow: what the older one left, and what went out an hour later. */
const stopped = { ...aPublication('old', 'failed', 2 * hours), draftId: 'mugs', status: 'failed' }
const missed = {
  ...aPublication('old', 'ready', 9 * hours),
  draftId: 'mugs',
  status: 'ready',
  scheduleMode: 'auto-at-slot' as const,
  planned: { id: 'job', state: 'missed' as const, slotAt: new Date(now - 2 * hours).toISOString() },
}
const short = { status: 'published', videoUrl: 'https://www.youtube.com/shorts/abcdefghijk' }
const aShort = { channels: {}, youtubeEnabled: true, youtube: short }
const toInstagram = { channels: { instagram: { status: 'published', confirmation: 'explicit-success' } } }

test.each([
  ['all its channels failed, and its Short alone went out since', stopped, aShort, 'failed', 'YouTube'],
  ['it missed its time, and another one was sent', missed, toInstagram, 'needs-you', 'Instagram'],
])(
  'a slideshow asks for its owner until they have seen to it, although it is live elsewhere: %s',
  (_, old, sent, state, platform) => {
    const before = {
      ...old,
      createdAt: new Date(now - 10 * hours).toISOString(),
      // What is live since is no trouble any more.
      ...('youtube' in sent && { youtubeEnabled: true, youtube: { status: 'upload-ambiguous' } }),
    }
    const since = {
      ...aPublication('new', 'published', 1 * hours),
      draftId: 'mugs',
      createdAt: new Date(now - 9 * hours).toISOString(),
      status: 'published',
      ...sent,
    }
    const card = (
      publications: Parameters<typeof sections>[0]['publications'] = [],
      dismissed: string[] = [],
    ) => {
      const { built } = sections({ publications, dismissed })
      return draftActivityRow('mugs', { ...built, rows: built.all, publications })
    }
    const posts = [since, before]
    expect(card(posts)).toMatchObject({
      publicationId: 'old',
      status: { state, summary: { live: 1, total: 2 } },
    })
    const slotAt = new Date(now + 24 * hours).toISOString()
    const planned = {
      ...missed,
      id: 'planned',
      status: 'scheduled',
      channels: { instagram: { status: 'ready' } },
      planned: { id: 'next', state: 'scheduled' as const, slotAt },
    }
    expect(card([planned, before])).toMatchObject({ publicationId: 'old', status: { state } })
    const live = { publicationId: 'new', status: { label: 'Live · {platform}', values: { platform } } }
    const notices = sections({ publications: posts }).built.attention.flatMap(({ signatures }) => signatures)
    const corrected = {
      ...aPublication('corrected', 'published', 0),
      draftId: 'mugs',
      createdAt: new Date(now).toISOString(),
    }
    expect(card(posts, notices)).toMatchObject(live)
    expect(card([since, { ...before, trashedAt: new Date(now).toISOString() }])).toMatchObject(live)
    expect(card([corrected, ...posts])?.status).toMatchObject({ state: 'succeeded', values: { count: 2 } })
  },
)

test.each([
  ['stopped the next try', { status: 'blocked', cancelled: true }, 'old', 'Von dir gestoppt'],
  [
    'deleted what went out since',
    { status: 'published', deletedAt: '2026-10-28' },
    'old',
    'Als gelöscht gemeldet',
  ],
  ['prepares it anew for the channel that refused it', { status: 'ready' }, 'half', 'Noch nicht gesendet'],
])('a slideshow asks nothing of an owner who %s', (_, state, left, label) => {
  const refused = { status: 'blocked' }
  const live = { status: 'published', confirmation: 'explicit-success' }
  const before = {
    ...stopped,
    status: 'blocked',
    createdAt: new Date(now - 3 * hours).toISOString(),
    channels: { instagram: refused, ...(left === 'half' && { tiktok: live }) },
  }
  const since = {
    ...aPublication('new', '', 1 * hours),
    draftId: 'mugs',
    createdAt: new Date(now - 1 * hours).toISOString(),
    status: state.status,
    channels: { instagram: { confirmation: 'explicit-success', ...state } },
  }
  const publications = [since, before]
  const { built } = sections({ publications })
  const card = draftActivityRow('mugs', { ...built, rows: built.all, publications })
  expect(card).toMatchObject({ publicationId: 'new', status: { label } })
})

test('a slideshow says which channel refused it while the program looks for its post on another one', () => {
  const createdAt = new Date(now - 3 * hours).toISOString()
  const sought = { status: 'uncertain', autoConfirm: { status: 'checking' as const } }
  const refused = {
    ...stopped,
    id: 'refused',
    status: 'blocked',
    channels: { instagram: { status: 'blocked' } },
  }
  const publications = [
    { ...stopped, createdAt, id: 'sought', status: 'uncertain', channels: { tiktok: sought } },
    { ...refused, createdAt: new Date(now - 2 * hours).toISOString() },
  ]
  const card = (dismissed: string[]) => {
    const { built } = sections({ publications, dismissed })
    return draftActivityRow('mugs', { ...built, rows: built.all, publications })
  }
  expect(card([])).toMatchObject({ publicationId: 'refused', status: { state: 'needs-you' } })
  const notices = sections({ publications }).built.attention.flatMap(({ signatures }) => signatures)
  expect(card(notices)).toMatchObject({ publicationId: 'sought', status: { state: 'running' } })
})

test('a slideshow that was refused says that its post is ordered anew from the phone', () => {
  const publications = [{ ...stopped, status: 'blocked', channels: { tiktok: { status: 'blocked' } } }]
  const card = (items: ActivityFeedItem[]) => {
    const { built } = sections({ items, publications })
    return draftActivityRow('mugs', { ...built, rows: built.all, publications })
  }
  expect(card([])?.status.state).toBe('needs-you')
  const order = aSearch('order', 'waiting', 0, { kind: 'mobile-command', draftId: 'mugs' })
  expect(card([order])).toMatchObject({ kind: 'mobile-command', status: { state: 'waiting' } })
})

test.each(['queued', 'rendering', 'rendered-waiting-social', 'uploading'])(
  'a slideshow tells of its Short from the start to the upload, although another channel had refused its post: %s',
  (status) => {
    const refused = { ...stopped, status: 'blocked', channels: { tiktok: { status: 'blocked' } } }
    const sent = {
      ...aPublication('short', '', 0),
      draftId: 'mugs',
      createdAt: new Date(now).toISOString(),
      transport: 'desktop',
      status: 'youtube-only',
      youtubeOnlyPreparation: true,
      youtubeEnabled: true,
      channels: {},
      youtube: { status },
    }
    const publications = [sent, refused]
    const { built } = sections({ publications })
    const card = draftActivityRow('mugs', { ...built, rows: built.all, publications })
    expect(card?.publicationId).toBe('short')
  },
)

test('a slideshow that is live says that its pin may be out, too, until its notice is hidden', () => {
  const publications = [aPublication('a', 'published', 5 * minutes)]
  const items = [
    aSearch('pin', 'uncertain', 10 * minutes, {
      kind: 'channel-post',
      draftId: 'draft-of-a',
      objectId: 'pin',
    }),
  ]
  const card = (dismissed: string[]) => {
    const { built } = sections({ items, publications, dismissed })
    return draftActivityRow('draft-of-a', { ...built, rows: built.all, publications })
  }
  expect(card([])).toMatchObject({ kind: 'channel-post', objectId: 'pin', status: { state: 'uncertain' } })
  expect(card(['pin|uncertain'])).toMatchObject({ publicationId: 'a', status: { state: 'succeeded' } })
})

test('an unsent post waits for nothing while its slideshow lies in the trash, and is back with it', () => {
  const waiting = { ...aPublication('a', 'ready', 1 * hours), status: 'ready' }
  const gone = { ...waiting, slideshow: 'away' as const }
  expect([waiting, gone].map((post) => sections({ publications: [post] }).running)).toEqual([
    ['publication:a'],
    [],
  ])
  expect([waiting, gone].map((post) => publicationHistoryState(post).group)).toEqual(['progress', 'history'])
})

test('a planned post needs its user in every list while one of its accounts is signed out', () => {
  const slotAt = new Date(now + 24 * hours).toISOString()
  const post = {
    ...aPublication('a', 'ready', 200 * hours),
    status: 'scheduled',
    channels: { tiktok: { status: 'ready' }, instagram: { status: 'ready' } },
    planned: { id: 'job', state: 'scheduled' as const, slotAt },
  }
  const publications = [{ ...post, signedOut: ['instagram'] }]
  const { built, attention } = sections({ publications })
  const slideshow = draftActivityRow('draft-of-a', { ...built, rows: built.all, publications })
  const history = publicationHistoryState(publications[0])
  expect([attention, slideshow?.status.label, history.label, history.group]).toEqual([
    ['publication:a'],
    'Braucht dich',
    'Braucht dich',
    'review',
  ])
  expect(sections({ publications: [post] }).attention).toEqual([])
})

test('a slideshow whose planned post waits for its new version says so, although it is live or planned elsewhere', () => {
  const live = { ...aPublication('c', 'published', 1 * hours), draftId: 'draft-of-a' }
  const slotAt = new Date(now + 24 * hours).toISOString()
  const planned = {
    ...aPublication('a', 'ready', 5 * hours),
    status: 'scheduled',
    scheduledAt: slotAt,
    scheduleMode: 'auto-at-slot' as const,
    channels: { tiktok: { status: 'ready' } },
    planned: { id: 'job', state: 'scheduled' as const, slotAt },
  }
  const other = { ...planned, id: 'b', channels: { instagram: { status: 'ready' } } }
  const labels = [{}, { slideshow: 'edited' as const }].map((hold) => {
    const publications = [live, other, { ...planned, ...hold }]
    const { built } = sections({ publications })
    return draftActivityRow('draft-of-a', { ...built, rows: built.all, publications })?.status.label
  })
  expect(labels).toEqual(['Geplant', 'Entwurf geändert'])
})

test('nothing asks any more to check a channel that got its post with a newer one', () => {
  const live = { status: 'published', confirmation: 'explicit-success' }
  const before = {
    ...aPublication('before', 'published', 2 * hours),
    draftId: 'mugs',
    createdAt: new Date(now - 2 * hours).toISOString(),
    status: 'uncertain',
    channels: { tiktok: live, instagram: { status: 'uncertain' } },
    youtube: { status: 'upload-ambiguous' },
  }
  const again = {
    ...before,
    id: 'again',
    createdAt: new Date(now - 1 * hours).toISOString(),
    status: 'published',
    channels: { instagram: live },
    youtube: null,
  }
  expect(sections({ publications: [before] }).built.attention).toMatchObject([
    { status: { values: { count: 2 } }, troubled: 'Instagram, YouTube' },
  ])
  expect(sections({ publications: [again, before] }).built.attention).toMatchObject([
    {
      status: { label: 'Auf {platform} prüfen', values: { platform: 'YouTube' } },
      troubled: 'YouTube',
      channels: [{ channel: 'tiktok' }, { channel: 'youtube' }],
    },
  ])
  // Its search went on after that.
  const publications = [again, { ...before, youtube: null, updatedAt: new Date(now).toISOString() }]
  const { all: rows, attention } = sections({ publications }).built
  expect(draftActivityRow('mugs', { rows, attention, publications })?.status.state).toBe('succeeded')
})

test('the newer of the two reports of one creation counts', () => {
  const item = {
    id: 'adaptation-job:c',
    kind: 'adaptation-job',
    unified: makeStatus('succeeded'),
    updatedAt: now,
  }
  const creationJob = { id: 'c', status: 'running', phase: 'images', idea: 'Slow Sunday' }
  const older = sections({ items: [item], creationJob: { ...creationJob, updatedAt: now - 1 } })
  expect(older.built.all).toMatchObject([{ status: { state: 'succeeded' } }])
  const newer = sections({ items: [item], creationJob: { ...creationJob, updatedAt: now } })
  expect(newer.built.all).toMatchObject([{ status: { state: 'running' }, title: 'Slow Sunday' }])
})

test.each([
  { status: 'pending', rows: ['adaptation-job:c'] },
  { status: 'blocked', rows: ['adaptation-job:c'] },
  // Its slideshow was deleted for good.
  { status: 'completed', rows: [] },
  { status: 'cancelled', rows: [] },
])('a creation that only this window knows is told of while it matters: $status', ({ status, rows }) => {
  const creationJob = { id: 'c', status, idea: 'Slow Sunday', updatedAt: now }
  expect(sections({ creationJob }).built.all.map(({ key }) => key)).toEqual(rows)
})

test("a draft's running work speaks before its publication", () => {
  const publications = [aPublication('p', 'published', 1 * hours)]
  const draftId = 'draft-of-p'
  const status = (items: ActivityFeedItem[]) => {
    const { built } = sections({ items, publications })
    return draftActivityRow(draftId, { ...built, rows: built.all, publications })?.status
  }
  expect(status([])?.state).toBe('succeeded')
  expect(status([aSearch('x', 'running', 1, { kind: 'adaptation-job', draftId })])?.state).toBe('running')
})

test.each([
  { status: 'scheduled', says: 'Hebe zuerst den Termin auf.' },
  { status: 'publishing', says: 'Eine laufende Veröffentlichung kann nicht gelöscht werden.' },
  { status: 'published', says: '' },
])('a draft whose post is $status says before the question: "$says"', ({ status, says }) => {
  const publications = [{ ...aPublication('p', status, 1 * hours), status }]
  expect(trashObstacle('draft-of-p', { rows: [], publications })).toBe(says)
})

/** The Short of a planned post, whose other channels a newer one has taken. */
const left = {
  ...aPublication('left', '', 5 * minutes),
  draftId: 'coffee',
  status: 'youtube-only',
  youtubeOnlyPreparation: true,
  youtubeEnabled: true,
  transport: 'desktop',
  scheduleMode: 'auto-at-slot',
  channels: {},
}

test.each([
  { isPlanned: true, says: 'Geplant' },
  // Its owner has taken its time back.
  { isPlanned: false, says: 'Noch nicht gesendet' },
])(
  'a slideshow planned anew for another YouTube channel offers no more to send its Short to the first one: $says',
  ({ isPlanned, says }) => {
    const slotAt = new Date(now + 24 * hours).toISOString()
    const anew = {
      ...aPublication('anew', 'ready', 1 * minutes),
      draftId: 'coffee',
      createdAt: new Date(now - 1 * minutes).toISOString(),
      ...(isPlanned && {
        status: 'scheduled',
        scheduledAt: slotAt,
        planned: { id: 'job', state: 'scheduled' as const, slotAt },
      }),
      youtubeEnabled: true,
      youtube: { status: 'waiting-social' },
    }
    const before = { ...left, createdAt: new Date(now - 5 * minutes).toISOString(), youtube: anew.youtube }
    const publications = [anew, before]
    const { all: rows, attention } = sections({ publications }).built
    const card = draftActivityRow('coffee', { rows, attention, publications })
    expect([card?.publicationId, card?.status.label]).toEqual(['anew', says])
  },
)

test('a Short whose post went out without it before its time waits for its owner, until they have sent it', () => {
  const sent = { ...aPublication('sent', 'published', 1 * minutes), draftId: 'coffee' }
  const seen = (status: string) => {
    const publications = [sent, { ...left, youtube: { status } }]
    const { built, running, attention } = sections({ publications })
    const card = draftActivityRow('coffee', { ...built, rows: built.all, publications })
    return {
      running,
      attention,
      card: card?.publicationId,
      steps: built.attention[0]?.post && postSteps(built.attention[0].post)[0],
    }
  }
  expect(seen('waiting-social')).toEqual({
    running: [],
    attention: ['publication:left'],
    card: 'left',
    steps: 'send',
  })
  expect(seen('queued')).toMatchObject({ running: ['publication:left'], attention: [] })
})
