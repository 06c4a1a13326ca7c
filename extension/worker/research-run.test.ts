/*
 * Plays whole research runs with the real page reader and session against a browser and a service
 * that exist only in memory. aRun builds both from a few overrides; the tests then compare the
 * message that run() gives back, the progress reports in their order and the state left in
 * storage. Reader, session and storage outlive a single run, so calling run() again plays a search
 * that is resumed.
 */
import { expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { PendingAnswer, ProgressReport } from '../../src/models/research/bridge-protocol.ts'
import type { ResearchJob } from '../../src/models/research/research-job.ts'
import type { WorkerBrowser } from '../../src/models/research/worker-host.ts'
import { type BridgeClient, BridgeInterrupted } from './bridge-client.ts'
import type { ReadPage, ReadPost } from './page-programs.ts'
import { createPageReader } from './page-reader.ts'
import { createResearchRun, handoffKind } from './research-run.ts'
import { createWorkerSession } from './worker-session.ts'

const post = 'https://www.tiktok.com/@maker/photo/7300000000000000001'

interface Surroundings {
  /**
   * Spread over the defaults of a link search, so an explicit undefined, as for jobKind, removes a
   * default.
   */
  job?: Partial<ResearchJob>
  pending?: Partial<PendingAnswer>
  bridge?: Partial<BridgeClient>
  /** What happens as soon as a page is opened. */
  onOpen?: () => void
  /** What the page at an address shows. */
  show?: (url: string) => Partial<ReadPage>
}

/** A worker with one search, and pages that never come. */
function aRun({ job: fields = {}, pending = {}, bridge: others, onOpen = () => {}, show }: Surroundings) {
  // claim and job hand out this same object, so a test that changes its status changes what the
  // service answers next.
  const job = { id: 'search', keyword: '@maker', jobKind: 'link', postUrls: [post], ...fields } as ResearchJob
  const reports: Partial<ProgressReport>[] = []
  const stored: JsonRecord = {}
  // Stays undefined unless show is given. The script then has no result, so each reading throws,
  // and the tab has no address that counts as a public page.
  let url: string | undefined
  const browser = {
    storage: {
      local: {
        get: async () => stored,
        set: async (values: JsonRecord) => void Object.assign(stored, values),
        remove: async () => {},
      },
    },
    tabs: {
      create: async () => ({ id: 1 }),
      get: async () => ({ id: 1, status: 'complete', url }),
      async update(_id: number, to: { url: string }) {
        // Set before onOpen runs, so the address has changed even when onOpen throws.
        if (show) url = to.url
        onOpen()
      },
    },
    scripting: {
      executeScript: async () => [{ result: url && { url, posts: [], ...show?.(url) } }],
    },
  } as unknown as WorkerBrowser
  const bridge = {
    claim: async () => ({ job }),
    pending: async () => ({ pending: true, userInitiated: true, resumeJobId: null, ...pending }),
    job: async () => ({ job }),
    progress: async (report: Partial<ProgressReport>) => void reports.push(report),
    message: async () => {},
    ...others,
  } as unknown as BridgeClient
  const session = createWorkerSession()
  // No pause takes time, yet the reader's loops keep their full number of looks.
  const timing = { sleep: async () => {}, looks: (count: number) => count }
  const { run } = createResearchRun({
    browser,
    host: { prepareResearchSession: async () => {} },
    bridge,
    reader: createPageReader({ browser, bridge, session, timing }),
    session,
    timing,
  })
  return { run, job, reports, stored, session, browser }
}

test('the pages of earlier workers count: a search that has used them all up ends with what it has', async () => {
  const { run, reports, session } = aRun({ job: { pages: 40, jobKind: undefined, postUrls: [] } })
  expect(await run()).toBe('Seitenlimit erreicht.')
  // The 40 pages used before lie above the cap, and the report gives 36 for both.
  expect(reports.at(-1)).toMatchObject({ status: 'done', pageCapReached: true, pages: 36, pageCap: 36 })
  expect(session).toMatchObject({ busy: false, activeClaim: '' })
})

test('a link whose post has shown nothing until the last page counts as unread', async () => {
  const { run, reports } = aRun({ job: { pages: 9 } })
  await run()
  // The array must match in length too, so this is the one and only report.
  expect(reports).toMatchObject([{ status: 'error', pages: 6 }])
})

test("a link leads to its post once its person has looked, though its creator's list stays away", async () => {
  const slides = ['https://p16-sign.tiktokcdn.com/1.jpeg', 'https://p16-sign.tiktokcdn.com/2.jpeg']
  const { run, reports } = aRun({
    // The post's own address shows it with two slides; any other address, such as the creator's
    // profile, shows an error and no cards.
    show: (url) =>
      url === post
        ? {
            posts: [
              { url, caption: 'Three breads', type: 'photo', views: null, slides, raw: {} } as ReadPost,
            ],
          }
        : { profileState: 'error' },
    bridge: { capture: async () => ({ media: [{ id: '7300000000000000001', files: slides }] }) as never },
  })
  expect(await run()).toContain('Das Profil lädt gerade nicht.')
  // The first run has stored the failed profile, so this one passes over the same failure and
  // reaches the post.
  await run()
  expect(reports.at(-1)).toMatchObject({ status: 'done', measured: 1 })
})

test('a search whose posts all speak of something else is over: there is nothing to check in the browser', async () => {
  // The caption contains the letters of the keyword "cake" but must not count as a match.
  const pancakes = { url: post, caption: 'Pancakes', type: 'photo', views: null, slides: [], raw: {} }
  const { run, reports } = aRun({
    job: { keyword: 'cake', jobKind: undefined, postUrls: [] },
    show: () => ({ posts: [pancakes as unknown as ReadPost] }),
    bridge: { capture: async () => ({ media: [] }) as never },
  })
  await run()
  expect(reports.at(-1)).toMatchObject({ status: 'done', measured: 0 })
})

test("a search steps aside for a creation, but not a creation's own", async () => {
  const pending = { priorityWait: true, adaptationId: 'draft', message: 'Gleich geht es weiter.' }
  const waiting = aRun({ pending })
  expect(await waiting.run()).toBe('Recherche wartet auf die Slideshow-Erstellung.')
  expect(waiting.reports).toEqual([
    { id: 'search', status: 'priority-wait', message: 'Gleich geht es weiter.', measured: 0 },
  ])
  // The state is stored before the search steps aside, with the creator still to be visited.
  expect(waiting.stored.run).toMatchObject({ id: 'search', phase: 'profiles', handles: ['maker'] })

  // The same wait is pending, but the job carries the same adaptationId, so it runs on until its
  // pages are used up.
  const own = aRun({ pending, job: { adaptationId: 'draft', pages: 9 } })
  expect(await own.run()).toBe('Seitenlimit erreicht.')
})

test('a search that a person stops ends without an error, whatever was on its way', async () => {
  const { run, job, reports } = aRun({
    onOpen() {
      // The reader's navigate opens a page again after a failure and then reports a slow load; the
      // stopped status must win over that error.
      job.status = 'cancelled'
      throw new Error('Diese Recherche ist nicht mehr aktiv.')
    },
  })
  expect(await run()).toBe('Recherche gestoppt.')
  expect(reports).toEqual([])
})

test('a lost service leaves a search that can be resumed', async () => {
  const lost = new BridgeInterrupted(new TypeError('fetch failed'))
  const { run, reports } = aRun({ bridge: { pending: () => Promise.reject(lost) } })
  // The caller gets the very same error object, and the service is told as well.
  await expect(run()).rejects.toBe(lost)
  expect(reports).toMatchObject([{ status: 'error', errorCode: 'bridge-interrupted', resumeAllowed: true }])
})

test('a research tab that was closed is asked for, not missed silently', async () => {
  const { run, reports, browser } = aRun({
    onOpen() {
      // The opening itself succeeds; the next look at the tab fails, which the reader turns into
      // TabGone.
      browser.tabs.get = () => Promise.reject(new Error('No tab with id: 1.'))
    },
  })
  expect(await run()).toBe('TikTok-Tab nicht mehr verfügbar.')
  expect(reports).toMatchObject([{ status: 'paused', pauseReason: 'check' }])
})

// The first reason names both a slider and a login, and the slider decides.
test.each([
  ['Ein Schieberegler vor dem Login', 'captcha'],
  ['TikTok zeigt einen optionalen Registrierungsdialog.', 'login'],
  ['TikTok lässt den Recherche-Browser gerade nicht zu (Access Denied).', 'check'],
])('"%s" asks for a %s', (reason, kind) => {
  expect(handoffKind(reason)).toBe(kind)
})
