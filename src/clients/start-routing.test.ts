import { expect, test } from 'vitest'
import { openLinkFlow } from './start-routing.ts'

const link = 'https://www.tiktok.com/@loma/photo/7300000000000000001'

/** Opens a link against a service that gives these answers in turn, and notes what happens. */
async function openLink(input: string, ...answers: (Response | Error)[]) {
  const events: string[] = []
  const result = await openLinkFlow(input, {
    fetchImpl: async (path, { method = 'GET', body } = {}) => {
      events.push(`${method} ${path}${body ? ` ${body}` : ''}`)
      const answer = answers.shift()
      if (answer instanceof Error) throw answer
      return answer!
    },
    onInspect: ({ id }) => events.push(`show ${id}`),
    onNavigate: (page) => events.push(`go to ${page}`),
    runPendingResearch: () => Promise.reject(new Error('no browser')),
  })
  return { result, events }
}
const missing = () => Response.json({ error: 'Beitrag nicht gefunden.' }, { status: 404 })

test('a captured post opens at once', async () => {
  const { result, events } = await openLink(link, Response.json({ id: 'p1' }))
  expect(result.kind).toBe('existing')
  expect(events).toEqual(['GET /api/posts/7300000000000000001', 'show p1'])
})

test('a new post is captured, alone, and Discover shows how far that is', async () => {
  const { result, events } = await openLink(link, missing(), Response.json({ id: 'j1' }, { status: 201 }))
  expect(result).toMatchObject({ kind: 'capture', job: { id: 'j1' } })
  expect(events.slice(1)).toEqual([
    `POST /api/jobs {"keyword":"loma","target":1,"postUrls":["${link}"]}`,
    'go to discover',
  ])
})

test('a search in the way that waits for its person is shown where it can go on or be stopped', async () => {
  const waiting = Response.json(
    { error: 'Warte bitte.', job: { id: 'j1', status: 'paused' } },
    { status: 409 },
  )
  const { events } = await openLink(link, missing(), waiting)
  expect(events.at(-1)).toBe('go to discover')
})

test('whatever goes wrong is told, and nothing opens', async () => {
  const busy = Response.json({ error: 'Es läuft bereits eine andere Recherche.' }, { status: 409 })
  const failures = [
    await openLink(link, missing(), busy),
    await openLink(link, new TypeError('Failed to fetch')),
    await openLink(link, new Response('<html>', { status: 500 })),
    await openLink('https://www.instagram.com/p/abc/'),
  ]
  expect(failures.map(({ result }) => ('message' in result ? result.message : result.kind))).toEqual([
    'Es läuft bereits eine andere Recherche.',
    'Failed to fetch',
    'Die Vorlage konnte nicht geladen werden.',
    'unsupported',
  ])
  expect(failures.flatMap(({ events }) => events).filter((event) => !/^(GET|POST)/.test(event))).toEqual([])
})
