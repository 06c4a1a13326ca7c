import { describe, expect, test } from 'vitest'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import {
  admitResearchJob,
  bridgePendingState,
  pauseStrandedCaptures,
  pickResearchClaim,
  requeueInterruptedResearch,
  whyPostIsUnread,
} from './research-jobs.ts'

const now = Date.parse('2026-02-01T12:00:00.000Z')
const ago = (seconds: number) => new Date(now - seconds * 1000).toISOString()
const photo = 'https://www.tiktok.com/@maker/photo/7300000000000000001'

function aSearch(id: string, fields: Partial<ResearchJob> = {}): ResearchJob {
  return { id, keyword: id, status: 'pending', userInitiated: true, createdAt: ago(600), ...fields }
}

describe('a request for a search', () => {
  const admit = (job: Partial<ResearchJob>, keyword: string, postUrls: string[] = []) =>
    admitResearchJob({ jobs: [aSearch('a', job)], workspaceId: 'main', keyword, postUrls, at: now }).kind

  test.each([
    [{ keyword: 'yoga tips', status: 'paused' }, 'Yoga Tips ', [], 'requeue'],
    [{ keyword: 'yoga tips', status: 'running' }, 'yoga tips', [], 'reuse-active'],
    [{ keyword: 'yoga tips', status: 'done' }, 'yoga tips', [], 'create'],
    [{ keyword: 'maker', postUrls: [photo] }, 'maker', [photo.toUpperCase()], 'reuse-active'],
    [{ keyword: 'maker', postUrls: [photo] }, 'maker', [`${photo}2`], 'conflict'],
    // No worker ever starts it, so it is in nobody's way.
    [{ keyword: 'maker', userInitiated: false }, 'maker', [photo], 'create'],
    [{ keyword: 'yoga tips', workspaceId: 'acme' }, 'yoga tips', [], 'create'],
    // Only its creation goes on with it.
    [{ keyword: 'yoga', status: 'paused', postUrls: [photo], adaptationId: 'own' }, 'yoga', [], 'create'],
    [{ keyword: 'morning yoga routines', createdAt: ago(540) }, 'easy morning yoga routines', [], 'merge'],
    [{ keyword: 'morning yoga routines', createdAt: ago(660) }, 'easy morning yoga routines', [], 'create'],
    [{ keyword: 'sober', createdAt: ago(1) }, 'sober app', [], 'create'],
    [{ keyword: 'sober tracker', createdAt: ago(1) }, 'sober tracker app ios', [], 'create'],
  ] as const)('with %o, "%s" %j: %s', (job, keyword, postUrls, kind) =>
    expect(admit(job as Partial<ResearchJob>, keyword, [...postUrls])).toBe(kind),
  )
})

describe('whoever needs the pictures of a post hears what became of reading them', () => {
  const said = (text: string) => ({ events: [{ at: '', text }] })
  const failed = { status: 'error', ...said('Das Konto ist privat.') } as const
  test.each([
    ['nothing while they are read', { status: 'running' }, ''],
    [
      'who has to help',
      { status: 'paused', ...said('Captcha') },
      'Bitte im Recherche-Browser fortsetzen: Captcha',
    ],
    ['why it failed', failed, 'Das Konto ist privat.'],
    [
      'that the post may be gone',
      { status: 'done' },
      'Der Beitrag zeigt keine Bilder. Vielleicht wurde er gelöscht oder ist privat.',
    ],
    [
      'that there is only one, before anybody has read it',
      { workspaceId: 'acme' },
      'Dieser Beitrag hat nur ein Bild. Eine eigene Version braucht mindestens 2.',
      1,
    ],
    ['nothing of an old failure', { ...failed, updatedAt: ago(3600) }, ''],
    ['nothing of another brand', { ...failed, workspaceId: 'acme' }, ''],
  ] as const)('%s', (_name, job, reason, pictures?: number) => {
    const jobs = [
      aSearch('old', { postUrls: [photo], status: 'done', createdAt: ago(601) }),
      aSearch('a', { postUrls: [photo], updatedAt: ago(5), ...(job as Partial<ResearchJob>) }),
    ]
    const post = { postId: '7300000000000000001', workspaceId: 'main', pictures }
    expect(whyPostIsUnread(jobs, { ...post, at: now })).toBe(reason)
  })
})

describe('the next search for a worker', () => {
  const running = { status: 'running', workerId: 'a' } as const
  const cases: {
    name: string
    jobs: ResearchJob[]
    adaptationId?: string
    gets: string | null
    pending: boolean
  }[] = [
    {
      name: 'none while another worker is busy',
      jobs: [aSearch('1', { ...running, updatedAt: ago(30) }), aSearch('2')],
      gets: null,
      pending: false,
    },
    {
      name: 'one whose worker has gone',
      jobs: [aSearch('1', { ...running, updatedAt: ago(91) }), aSearch('2')],
      gets: '1',
      pending: true,
    },
    {
      name: 'first one that has stepped aside',
      jobs: [aSearch('1'), aSearch('2', { status: 'priority-wait', createdAt: ago(5) })],
      gets: '2',
      pending: true,
    },
    {
      name: "a person's, although an older one waits that nobody starts",
      jobs: [aSearch('1', { userInitiated: false }), aSearch('2', { createdAt: ago(5) })],
      gets: '2',
      pending: true,
    },
    {
      name: 'never one that waits for a person',
      jobs: [aSearch('1', { status: 'paused' })],
      gets: null,
      pending: false,
    },
    {
      name: 'none while a creation needs the browser and another search still has it',
      jobs: [aSearch('1', { ...running, updatedAt: ago(5) }), aSearch('2', { adaptationId: 'own' })],
      adaptationId: 'own',
      gets: null,
      pending: false,
    },
    {
      name: "the creation's capture beside a search that has lost its worker",
      jobs: [aSearch('1', { ...running, updatedAt: ago(95) }), aSearch('2', { adaptationId: 'own' })],
      adaptationId: 'own',
      gets: '2',
      pending: true,
    },
    {
      name: "only the creation's own capture, once the browser is free",
      jobs: [aSearch('1', { status: 'priority-wait' }), aSearch('2', { adaptationId: 'own' })],
      adaptationId: 'own',
      gets: '2',
      pending: true,
    },
  ]
  for (const { name, jobs, adaptationId, gets, pending } of cases) {
    test(name, () => {
      const lane = { jobs, adaptationId, at: now }
      expect(pickResearchClaim({ ...lane, workerId: 'b' })?.id ?? null).toBe(gets)
      expect(bridgePendingState(lane).pending).toBe(pending)
    })
  }
})

test('what ran when the service ended goes on; a capture stays with its creation', () => {
  const jobs = [
    aSearch('1', { status: 'running', workerId: 'a', measured: 7 }),
    aSearch('2', { status: 'running', adaptationId: 'own' }),
    aSearch('3', { status: 'paused' }),
  ]
  expect(requeueInterruptedResearch(jobs, ago(0))).toMatchObject([
    { id: '1', status: 'pending', workerId: null, measured: 7 },
  ])
})

test('a capture that an older version left beside its finished search waits for a person', () => {
  const search = aSearch('1', { keyword: 'yoga', status: 'done', updatedAt: ago(60) })
  const leftOver = { keyword: 'yoga', userInitiated: false, postUrls: [photo] }
  const jobs = [
    search,
    aSearch('during', { ...leftOver, createdAt: ago(400) }),
    aSearch('later', { ...leftOver, createdAt: ago(200) }),
    aSearch('wanted', { ...leftOver, createdAt: ago(400), userInitiated: true }),
  ]
  expect(pauseStrandedCaptures(jobs, ago(0))).toMatchObject([
    { id: 'during', status: 'paused', pauseReason: 'legacy-manual-resume', userInitiated: true },
  ])
})
