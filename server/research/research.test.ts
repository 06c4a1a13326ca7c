/*
 * Plays the life of a search against one running service over HTTP: a person starts, follows,
 * cancels or restarts it, while a worker claims it, sends captures and reports progress. The tests
 * share that service and its library and count on running in order, since a claim hands out what
 * waits there. So a test brings the searches it began to done or cancelled before the next one
 * claims. States that are needed ready-made are written straight into the library's database file.
 */
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { connectWorker, readPost } from '../../tests/support/research-worker.ts'
import { type RunningService, restarted, startService } from '../../tests/support/start-service.ts'

/**
 * Not a constant, because a restart puts another object here. The helpers below read it at each
 * call, so they reach the service that runs now, and afterAll stops the last one.
 */
let service: RunningService
beforeAll(async () => {
  service = await startService()
})
afterAll(() => service.stop())

/**
 * Without an action the message starts a search; with cancel or restart it steers the one that
 * jobId names. The locale is fixed because the tests compare German messages.
 */
const steer = (message: object, workspace?: string) =>
  service.request('/api/public-research', {
    body: message,
    headers: { Origin: service.url },
    locale: 'de',
    workspace,
  })
/**
 * Puts a job into the library past all routes. The given fields come last, so they win over the
 * defaults, and userInitiated is missing unless a test passes it. The id has to stand both in the
 * column and in the JSON value.
 */
function storeJob(id: string, fields: object): void {
  const job = { id, keyword: 'fasting', createdAt: new Date().toISOString(), events: [], ...fields }
  const library = new DatabaseSync(join(service.data, 'library.sqlite'))
  library.prepare('INSERT INTO docs (kind, id, value) VALUES (?, ?, ?)').run('job', id, JSON.stringify(job))
  library.close()
}
const follow = (jobId: string) =>
  service.request(`/api/public-research?jobId=${jobId}`, {
    headers: { Origin: service.url },
    locale: 'de',
  })

test('a search goes from a person to a worker and back, and survives a crash of the service', async () => {
  const started = await steer({ keyword: 'Morgenroutine', minViews: 0 })
  expect(started).toMatchObject({ status: 201, body: { job: { status: 'pending' } } })
  expect(started.body.message).toBe('Recherche vorgemerkt. Öffne die Mac-App, um die Suche zu starten.')
  const { id } = started.body.job

  // The same workerId is used after each restart, so that the service can tell that the worker
  // which held the job is back.
  let worker = await connectWorker(service, { workerId: 'view' })
  expect((await worker.ask('pending')).body).toMatchObject({ pending: true, userInitiated: true })
  expect((await worker.ask('claim', {})).body.job).toMatchObject({ id, status: 'running', workerId: 'view' })
  // The first two niches differ in case and a leading space yet belong to the search; the third is
  // another topic. All three are stored, which the answer counts, but the results further down
  // leave the third out.
  const captured = await worker.ask('capture', {
    researchJobId: id,
    mediaMode: 'none',
    accounts: [{ handle: 'Maker', followers: '12,5K' }],
    posts: [
      readPost('7300000000000000001', { niche: ' morgenroutine' }),
      readPost('7300000000000000002', { niche: 'Morgenroutine', views: 1000 }),
      readPost('7300000000000000003', { niche: 'etwas anderes' }),
    ],
  })
  expect(captured.body).toEqual({ accounts: 1, posts: 3, media: [] })
  await worker.ask('progress', { id, status: 'running', phase: 'profiles', pages: 4, message: 'Profil 1' })

  service = await restarted(service)
  // The run is over with the restart, so the job waits again, but the pages already counted stay.
  // The next claim carries on from 4 instead of 0.
  expect((await follow(id)).body.job).toMatchObject({ status: 'pending', pages: 4, phase: 'profiles' })
  worker = await connectWorker(service, { workerId: 'view' })
  expect((await worker.ask('claim', {})).body.job).toMatchObject({ id, pages: 4 })

  // This time the worker is in the middle of a page, and notices nothing.
  service = await restarted(service)
  worker = await connectWorker(service, { workerId: 'view' })
  const late = readPost('7300000000000000004', { niche: 'Morgenroutine', views: 500 })
  const page = { researchJobId: id, mediaMode: 'none', accounts: [], posts: [late] }
  // No claim comes before this capture: the job went back to waiting with the restart, and the
  // worker that held it simply sends its next page. Refusing it would lose what was read.
  const kept = await worker.ask('capture', page)
  expect(kept.body).toMatchObject({ posts: 1 })
  const other = await connectWorker(service, { workerId: 'another' })
  // With its capture the first worker has the job again, so another one finds nothing to claim.
  expect((await other.ask('claim', {})).body.job).toBeNull()
  await worker.ask('progress', { id, status: 'done', measured: 2, message: '2 Vorlagen gefunden' })

  const { body } = await follow(id)
  expect(body).toMatchObject({ message: '2 Vorlagen gefunden', job: { status: 'done', measured: 2 } })
  // The first post was captured without a view count of its own, so 2,500,000 is what readPost
  // fills in. The late post from after the second restart is in the list, too.
  expect(body.posts.map((post: { views: number }) => post.views)).toEqual([2_500_000, 1000, 500])
  const found = await service.request(`/api/posts?q=Morgenroutine&minPreset=all&jobId=${id}&onlyJob=1`)
  // Four posts are in the library, three from the first capture and one late; the one about
  // something else is missing from the total of 3.
  expect(found.body).toMatchObject({ total: 3, libraryCount: 4, query: { jobId: id } })
  // The tag of the first answer is sent twice. It still fits while nothing has changed, and has to
  // stop fitting once a note is added to one of the posts listed.
  const known = { headers: { 'If-None-Match': found.headers.get('ETag') ?? '' } }
  const again = `/api/posts?q=Morgenroutine&minPreset=all&jobId=${id}&onlyJob=1`
  expect((await service.request(again, known)).status).toBe(304)
  await service.request('/api/posts/7300000000000000001', { body: { notes: 'Guter Einstieg' } })
  expect((await service.request(again, known)).status).toBe(200)
  expect((await service.request('/api/posts?jobId=unknown')).status).toBe(404)

  // What is read of a post later shows in the results of its search, too.
  const library = new DatabaseSync(join(service.data, 'library.sqlite'))
  // Written past the service, so no route tells it of the change. Both lists below, the one bound
  // to the job and the one of the whole library, must still show the text.
  library
    .prepare("UPDATE docs SET value = json_set(value, '$.onDeviceLabels.slideText', ?) WHERE id = ?")
    .run('Steh einfach auf', '7300000000000000001')
  library.close()
  const read = { id: '7300000000000000001', onDeviceLabels: { slideText: 'Steh einfach auf' } }
  for (const address of [again, '/api/posts?q=Morgenroutine&minPreset=all']) {
    const { items } = (await service.request(address)).body
    expect(items).toContainEqual(expect.objectContaining(read))
  }
  const searches = await service.request('/api/research/searches')
  // An array in toMatchObject has to agree in length, too. This counts on no other search being
  // listed yet, so the test has to stay ahead of those that start more.
  expect(searches.body.searches).toMatchObject([{ id, query: 'Morgenroutine', status: 'done' }])
})

test('what a person stops stays stopped, whatever its worker still reports', async () => {
  const { id } = (await steer({ keyword: 'Abendroutine' })).body.job
  const worker = await connectWorker(service)
  await worker.ask('claim', {})
  expect((await steer({ action: 'cancel', jobId: id, keyword: 'x' })).body.job.status).toBe('cancelled')
  // A late report is no error for the worker: it gets 200 and the job as it stands, with measured
  // still 0 and not the 9 that it sent.
  const late = await worker.ask('progress', { id, status: 'done', measured: 9, message: 'fertig' })
  expect(late).toMatchObject({ status: 200, body: { status: 'cancelled', measured: 0 } })
  // A capture, unlike progress, is refused, and even an empty one: the state of the job decides,
  // not what is sent.
  expect(await worker.ask('capture', { researchJobId: id, posts: [] })).toMatchObject({
    status: 409,
    body: { error: 'Diese Recherche ist nicht mehr aktiv.' },
  })
  // A second cancel is a conflict on this route, while the older one below just answers with the
  // job as cancelled.
  expect(await steer({ action: 'cancel', jobId: id, keyword: 'x' })).toMatchObject({ status: 409 })
  // The older route knows it, too.
  expect((await service.request(`/api/jobs/${id}/cancel`, { body: {} })).body.status).toBe('cancelled')
})

test('a search that its person starts anew is not ended by the failure of the run before', async () => {
  const { id } = (await steer({ keyword: 'Feierabend' })).body.job
  const worker = await connectWorker(service)
  await worker.ask('claim', {})
  const failure = { id, status: 'error', message: 'TikTok-Seite lädt zu lange.' }
  await worker.ask('progress', failure)
  // From here until the next claim the job waits for a new run. If the repeated failure counted in
  // that gap, the job would end as an error and the claim would get nothing.
  await steer({ action: 'restart', jobId: id, keyword: 'x' })
  // Its answer got lost, so the worker says it again.
  await worker.ask('progress', failure)
  expect((await worker.ask('claim', {})).body.job).toMatchObject({ id, status: 'running' })
  await worker.ask('progress', { id, status: 'done', message: 'Fertig' })
  expect((await follow(id)).body.job.status).toBe('done')
})

test('a campaign’s search that its person has begun at the worker goes on and is stopped like any other', async () => {
  const id = 'of-a-campaign'
  // No userInitiated is stored, so the worker is told first that no person waits for this job.
  storeJob(id, { status: 'pending' })
  const worker = await connectWorker(service)
  expect((await worker.ask('pending')).body).toMatchObject({ pending: true, userInitiated: false })
  await worker.ask('claim', {})
  // This report turns the job into one that a person asked for: the next answer says userInitiated
  // and names the job to resume.
  await worker.ask('progress', { id, status: 'priority-wait' })
  expect((await worker.ask('pending')).body).toMatchObject({ userInitiated: true, resumeJobId: id })
  expect((await steer({ action: 'cancel', jobId: id, keyword: 'x' })).body.job.status).toBe('cancelled')
})

test('a search stays with its worker as long as that one asks for anything', async () => {
  const { id } = (await steer({ keyword: 'Mittagspause' })).body.job
  const [view, other] = [await connectWorker(service), await connectWorker(service)]
  await view.ask('claim', {})
  const library = new DatabaseSync(join(service.data, 'library.sqlite'))
  // The stored time is set back by 89 seconds, so the test needn't sit through a real silence.
  const quietSince = new Date(Date.now() - 89_000).toISOString()
  library
    .prepare("UPDATE docs SET value = json_set(value, '$.updatedAt', ?) WHERE id = ?")
    .run(quietSince, id)
  library.close()
  // The question names a creator and no job, so the service has to know by itself which search
  // this worker holds.
  await view.ask('known', { handle: 'maker', urls: [] })
  const { updatedAt } = (await view.ask(`job?id=${id}`)).body.job
  // Left alone, the age would be at least 89 seconds. Less than 60 shows that the worker's
  // requests have renewed it.
  expect(Date.now() - Date.parse(updatedAt)).toBeLessThan(60_000)
  expect((await other.ask('claim', {})).body.job).toBeNull()
  // The report comes from a worker that doesn't hold the job, so it is a conflict, and the search
  // is still open for its own worker to finish.
  expect(await other.ask('progress', { id, status: 'done' })).toMatchObject({ status: 409 })
  await view.ask('progress', { id, status: 'done', message: 'Fertig' })
})

test("a creation has its template's pictures read before searches that wait", async () => {
  const { id } = (await steer({ keyword: 'Frühstück' })).body.job
  const worker = await connectWorker(service)
  const sourceId = '7300000000000000031'
  // The template has to be in the library before a creation can name it. This capture belongs to
  // no search, so it carries no researchJobId.
  await worker.ask('capture', { mediaMode: 'none', posts: [readPost(sourceId)] })
  const headers = { Origin: service.url }
  const creation = { intent: 'remix', mode: 'topic', sourceId }
  const started = await service.request('/api/public-adapt', { body: creation, headers })
  const claim = async () => (await worker.ask('claim', {})).body.job
  let capture: { id: string; adaptationId?: string } | null = null
  // The creation's job may take a moment to appear, so claims are repeated until one yields
  // something. The older search waits all the while; had it been handed out first, the check of
  // adaptationId would fail.
  await expect.poll(async () => (capture = await claim())).not.toBeNull()
  expect(capture).toMatchObject({ adaptationId: started.body.job.id })
  const cancel = { action: 'cancel', jobId: started.body.job.id }
  await service.request('/api/public-adapt', { body: cancel, headers })
  // With the creation cancelled, the search that had to wait is next.
  expect(await claim()).toMatchObject({ id })
  await worker.ask('progress', { id, status: 'done', message: 'Fertig' })
})

test('one wrong entry keeps a whole capture out', async () => {
  const worker = await connectWorker(service)
  const posts = [readPost('7300000000000000011'), { url: 'https://example.org/post' }]
  expect(await worker.ask('capture', { mediaMode: 'none', posts })).toMatchObject({ status: 400 })
  // The first entry was fine by itself, but it must not be stored when its neighbour is refused.
  expect(await service.request('/api/posts/7300000000000000011')).toMatchObject({ status: 404 })
})

test('only the program itself and paired workers get in', async () => {
  // Pairing goes by the Origin header: 404 without one, 403 for another site, and the address to
  // work with for the service's own page.
  const pair = (headers: Record<string, string>) => service.request('/api/pairing', { body: {}, headers })
  expect((await pair({})).status).toBe(404)
  expect((await pair({ Origin: 'https://example.org' })).status).toBe(403)
  expect((await pair({ Origin: service.url })).body).toMatchObject({ base: service.url })
  const foreign = { headers: { Authorization: `Bearer ${'0'.repeat(64)}` } }
  expect((await service.request('/api/bridge/pending', foreign)).status).toBe(401)
})

test('a pasted link has one post read, and shows it beside its creator', async () => {
  const paste = (url: string, workspace?: string) =>
    service.request('/api/research/link', { body: { url }, workspace, locale: 'de' })
  // The link sits in a sentence, with a query and an exclamation mark after it; the post's number
  // has to be found all the same.
  const link = 'Schau mal: https://www.tiktok.com/@Maker/photo/7300000000000000021?lang=de!'
  const first = await paste(link)
  expect(first).toMatchObject({ status: 201, body: { postId: '7300000000000000021' } })
  expect(first.body.job).toMatchObject({ keyword: '@Maker', jobKind: 'link', captureCount: 1 })
  expect(await paste(link)).toMatchObject({
    status: 200,
    body: { reused: true, job: { id: first.body.job.id } },
  })
  // Changes the last digits of the post's number from 21 to 22, so this is a different post. While
  // the first link is still open it is turned down, and the answer names the post and job in the
  // way.
  expect(await paste(link.replace('21?', '22?'))).toMatchObject({
    status: 409,
    body: { code: 'research-busy', postId: '7300000000000000021', job: { id: first.body.job.id } },
  })
  expect(await paste('https://www.instagram.com/p/abcdefgh/')).toMatchObject({ status: 422 })
  expect(await paste('guten Morgen')).toMatchObject({ status: 400, body: { code: 'invalid-link' } })

  const worker = await connectWorker(service)
  const { job } = (await worker.ask('claim', {})).body
  // Fourteen posts numbered from …010 to …023: the first is pinned, and the one at index 11 is
  // …021, the pasted post itself. BigInt is needed because such numbers are beyond what a
  // JavaScript number holds exactly.
  const baselineSample = Array.from({ length: 14 }, (_, index) => ({
    id: String(7_300_000_000_000_000_010n + BigInt(index)),
    views: 100_000,
    ...(index === 0 && { pinned: true }),
  }))
  const baselineCapturedAt = new Date().toISOString()
  await worker.ask('capture', {
    researchJobId: job.id,
    mediaMode: 'none',
    accounts: [{ handle: 'Maker', followers: 9000, raw: { baselineSample, baselineCapturedAt } }],
    posts: [readPost('7300000000000000021', { handle: 'Maker', niche: '@maker' })],
  })
  await worker.ask('progress', { id: job.id, status: 'done', message: 'Gelesen' })
  const { body } = await service.request('/api/research/creator?postId=7300000000000000021')
  // Of the 14 posts the pinned one and the pasted one don't count, which leaves n at 12. Their
  // views are 100,000 each, and 2,500,000 / 100,000 gives the score of 25.
  expect(body).toMatchObject({ handle: 'maker', score: 25, n: 12, inSample: true, followers: 9000 })
  expect(body.posts.map(({ state }: { state: string }) => state).slice(0, 2)).toEqual(['pinned', 'used'])
  // Lists show creators, not the posts that they were measured by.
  const state = await service.request('/api/state?parts=accounts')
  // Here no single post is being compared, so just the pinned one drops out and n is 13 instead of
  // 12.
  expect(state.body.lists.accounts.put[0].raw).toMatchObject({ baseline: { n: 13 } })
  expect(state.body.lists.accounts.put[0].raw).not.toHaveProperty('baselineSample')
  // What was read so lately spares the next visit.
  const urls = ['https://www.tiktok.com/@Maker/photo/7300000000000000021']
  // The handle comes with an @ and a capital, though the creator is kept as maker. The answer is
  // keyed by the addresses just as they were asked.
  const known = await worker.ask('known', { handle: '@Maker', urls })
  expect(known.body.known).toMatchObject({ [urls[0]!]: { views: 2_500_000 } })
})

test('a version that waits for its pictures, which only its creation goes on with, keeps no link from being read', async () => {
  // If this paused job counted as open work, the link below would get 409, as a second link does
  // in the test before.
  storeJob('of-a-version', { status: 'paused', userInitiated: true, adaptationId: 'version' })
  const url = 'https://www.tiktok.com/@maker/photo/7300000000000000044'
  const { status, body } = await service.request('/api/research/link', { body: { url } })
  expect(status).toBe(201)
  await service.request(`/api/jobs/${body.job.id}/cancel`, { body: {} })
})

test('a link that could not be read has all its pages again with another try', async () => {
  const worker = await connectWorker(service)
  const url = 'https://www.tiktok.com/@maker/photo/7300000000000000055'
  const { id } = (await service.request('/api/research/link', { body: { url } })).body.job
  await worker.ask('claim', {})
  // All 6 of 6 pages are used up when the job fails. A restart that kept the count would leave
  // nothing to read with, so it must go back to 0.
  await worker.ask('progress', { id, status: 'error', message: 'Keine Bilder.', pages: 6, pageCap: 6 })
  const body = { keyword: '@maker', jobId: id, action: 'restart' }
  const again = await service.request('/api/public-research', { body, headers: { Origin: service.url } })
  expect(again.body).toMatchObject({ job: { pages: 0 } })
  await service.request(`/api/jobs/${id}/cancel`, { body: {} })
})

test('a search also shows the posts that an earlier one has read in detail, though it only saw their cards', async () => {
  const worker = await connectWorker(service)
  const id = '7300000000000000041'
  const caption = 'Nackendehnung und Schultertraining'
  // The same post comes twice, and its caption fits both searches. The second time it arrives with
  // empty slides, as from a card, and must still be listed thanks to the first capture.
  for (const [niche, details] of Object.entries({ Nackendehnung: {}, Schultertraining: { slides: [] } })) {
    const { job } = (await steer({ keyword: niche, minViews: 0 })).body
    await worker.ask('claim', {})
    const posts = [readPost(id, { niche, caption, ...details })]
    await worker.ask('capture', { researchJobId: job.id, mediaMode: 'none', accounts: [], posts })
    await worker.ask('progress', { id: job.id, status: 'done', message: 'Fertig.' })
    expect((await follow(job.id)).body.posts, niche).toMatchObject([{ id }])
  }
})

test('a creator whose post is read again for an own version keeps the topic that they were found for', async () => {
  const worker = await connectWorker(service)
  // One whole run for a wish: create the job, claim it, capture one post and finish. An empty list
  // of handles leaves the creator out of the capture, so just the post speaks of them.
  const read = async (wish: object, niche: string, handles: string[]) => {
    await service.request('/api/jobs', { body: wish })
    const { job } = (await worker.ask('claim', {})).body
    const posts = [readPost('7300000000000000031', { handle: 'quietdesk', niche })]
    const accounts = handles.map((handle) => ({ handle, niche }))
    const capture = { researchJobId: job.id, mediaMode: 'none', accounts, posts }
    expect(await worker.ask('capture', capture)).toMatchObject({ status: 200 })
    await worker.ask('progress', { id: job.id, status: 'done', message: 'Gelesen' })
  }
  // Most searches visit nobody's profile.
  await read({ keyword: 'Schreibtisch' }, 'Schreibtisch', [])
  const postUrls = ['https://www.tiktok.com/@quietdesk/photo/7300000000000000031']
  const title = 'Fünf Dinge am Morgen'
  await read({ keyword: title, postUrls }, title, ['quietdesk'])
  // The second reading meets a creator already reported by the first, so the topic has to hold on
  // a first report as well as on a repeated one.
  await read({ keyword: title, postUrls }, title, ['quietdesk'])

  const { accounts } = (await service.request('/api/state?parts=accounts')).body.lists
  // No capture reported this creator with Schreibtisch, only with the title. The topic can only
  // come from the post that the first search found.
  expect(accounts.put).toContainEqual(expect.objectContaining({ id: 'quietdesk', niche: 'Schreibtisch' }))
  const { body: post } = await service.request('/api/posts/7300000000000000031')
  expect(post.niche).toBe('Schreibtisch')
})
