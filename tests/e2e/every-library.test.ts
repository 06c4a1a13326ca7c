import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { copyFile, cp, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { openWorkRecords } from '../../server/youtube/workflow-records.ts'
import { createYoutubeAccounts } from '../../server/youtube/youtube-accounts.ts'
import { sendRequest } from '../../src/clients/publication-recovery.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { PublicationRecord } from '../../src/models/publishing/publication-types.ts'
import { sendAsDesktop } from '../support/desktop-in-page.ts'
import { makePost } from '../support/make-post.ts'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { aReviewedRequest, aSlidePicture } from '../support/publishing.ts'
import { canMount } from '../support/read-only-disk.ts'
import { type RunningService, startService } from '../support/start-service.ts'

afterAll(closeBrowser)

test('whoever finds their library damaged keeps the slideshows that can be read, and is told once of the others', async () => {
  const data = await mkdtemp(join(tmpdir(), 'radarez-rescued-'))
  const library = join(data, 'library.sqlite')
  const first = await startService({ data })
  for (let n = 10; n < 50; n++) {
    const body = `Number ${n}. `.repeat(50)
    await first.request('/api/drafts', { body: { title: `Tea ${n}`, slides: [{ title: `Tea ${n}`, body }] } })
  }
  process.kill(first.pid, 'SIGTERM')
  await first.ended

  const sound = await readFile(library)
  const at = Math.floor(sound.indexOf('Number 30. Number 30.') / 4096) * 4096
  const lost = new Set(sound.toString('latin1', at, at + 4096).match(/"title":"Tea \d\d"/g))
  await writeFile(library, Buffer.from(sound).fill(0xff, at, at + 4096))

  const service = await startService({ data })
  const { page, complaints } = await openPage(`${service.url}/#library`)
  const notice = page.getByRole('alert').filter({ hasText: 'Your library was damaged and has been rescued.' })
  await notice.filter({ hasText: new RegExp(`${lost.size}|1 slideshow`) }).waitFor()
  await page.getByRole('radio', { name: `Drafts ${40 - lost.size}` }).waitFor()
  // Found by words that no card carries.
  await page.getByRole('searchbox').fill('number 11.')
  await page.getByRole('button', { name: 'Tea 11', exact: true }).waitFor()
  await notice.getByRole('button', { name: 'Dismiss notice' }).click()
  await page.reload()
  await page.getByRole('searchbox').waitFor()
  expect([await notice.count(), complaints]).toEqual([0, []])
  await service.stop()
  await rm(data, { recursive: true, force: true })
})

test('a library that was put back from a backup knows what was sent since, and sends none of it again', async () => {
  const data = await mkdtemp(join(tmpdir(), 'radarez-put-back-'))
  const library = join(data, 'library.sqlite')
  const all = { tiktok: 'published', instagram: 'published' } as const
  const now = () => new Date().toISOString()
  const channel = { channelId: 'UCloma123456', workspaceId: 'main' }
  const youtube = createYoutubeAccounts({ data, now })
  youtube.connectVerified({ ...channel, title: 'Loma', credentialId: `youtube-${randomUUID()}` })
  youtube.select(channel.channelId, channel)
  async function whileRunning<T>(work: (service: RunningService) => Promise<T>): Promise<T> {
    const service = await startService({ data })
    const result = await work(service)
    process.kill(service.pid, 'SIGTERM')
    await service.ended
    return result
  }
  const send = (service: RunningService, post: PublicationRecord) =>
    sendAsDesktop(service, { ...sendRequest(post as never, 'main'), publicationId: String(post.id) }, all)

  let short: JsonRecord = {}
  const prepareShort = async (service: RunningService) =>
    (await service.request('/api/publications', { body: short })).body.id
  const postTides = (service: RunningService) =>
    makePost(service, 'When the tides turn', { draftId: String(short.draftId), sent: all })
  const posts: PublicationRecord[] = await whileRunning(async (service) => {
    const slides = [{ title: 'Tides' }, { title: 'Try it' }]
    const { body: draft } = await service.request('/api/drafts', {
      body: { title: 'Tides', brand: 'Loma', slides },
    })
    short = await aReviewedRequest({
      draftId: draft.id,
      channels: [],
      accountTargets: {},
      youtubeEnabled: true,
      youtubeChannelId: channel.channelId,
    })
    for (const title of ['What low tide leaves', 'What high tide takes', 'What the moon has to do']) {
      await makePost(service, title)
    }
    const images = [await aSlidePicture(90), await aSlidePicture(91)]
    const { youtubeEnabled, youtubeChannelId } = short
    const { body: other } = await service.request('/api/drafts', {
      body: { title: 'Moon', brand: 'Loma', slides },
    })
    await service.request('/api/publications', {
      body: await aReviewedRequest({ draftId: other.id, images, youtubeEnabled, youtubeChannelId }),
    })
    return (await service.request('/api/publications')).body.publications
  })
  const [withShort, sent, removed, unsent] = posts as [
    PublicationRecord,
    PublicationRecord,
    PublicationRecord,
    PublicationRecord,
  ]
  await copyFile(library, `${library}.backup`)
  const shortId = await whileRunning(async (service) => {
    await send(service, withShort)
    await send(service, sent)
    await send(service, removed)
    await postTides(service)
    const { publications } = (await service.request('/api/publications')).body
    const ofTides = publications.find(({ draftId }: PublicationRecord) => draftId === short.draftId)
    const ids = { ids: [removed.id, ofTides.id] }
    await service.request('/api/publications/trash', { body: { ...ids, trashed: true } })
    const purge = { ...ids, confirm: CONFIRMATIONS.purge }
    expect(await service.request('/api/publications/purge', { body: purge })).toMatchObject({ status: 200 })
    return prepareShort(service)
  })
  const works = openWorkRecords({ data, now })
  works.update(shortId, { status: 'published', providerVideoId: 'tides' })
  // Its Short has yet to follow.
  const approvedAt = now()
  works.update(String(withShort.id), {
    status: 'queued',
    youtubeStartApproval: { fingerprint: '', confirm: 'START_YOUTUBE_ONLY', approvedAt },
  })
  await copyFile(`${library}.backup`, library)

  await whileRunning(async (service) => {
    const found: PublicationRecord[] = (await service.request('/api/publications')).body.publications
    const states = Object.fromEntries(found.map(({ id, status }) => [id, status]))
    expect(states).toEqual({
      [String(withShort.id)]: 'published',
      [String(sent.id)]: 'published',
      [String(removed.id)]: 'published',
      [String(unsent.id)]: 'ready',
      [shortId]: 'youtube-only',
    })
    // Of a copy of the whole data folder, nothing but its owner's memory tells what went out.
    expect((await service.request('/api/state?parts=')).body.fields.repair).toMatchObject({
      isOlderCopy: true,
    })
    expect(await prepareShort(service)).toBe(shortId)
    await expect(send(service, sent)).rejects.toThrow()
    await expect(send(service, removed)).rejects.toThrow()
    await expect(postTides(service)).rejects.toThrow('already')
    await send(service, unsent)
  })
  await rm(data, { recursive: true, force: true })
})

test.runIf(canMount)(
  'a library that was put back onto a full disk learns what was sent before anything else is sent',
  async () => {
    const data = await mkdtemp(join(tmpdir(), 'radarez-full-'))
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=12m', 'tmpfs', data])
    const [library, films] = [join(data, 'library.sqlite'), join(data, 'films')]
    const end = async (service: RunningService) => {
      process.kill(service.pid, 'SIGTERM')
      await service.ended
    }
    const send = async (service: RunningService) => {
      const [post] = (await service.request('/api/publications')).body.publications
      const all = { tiktok: 'published', instagram: 'published' } as const
      await sendAsDesktop(service, { ...sendRequest(post, 'main'), publicationId: post.id }, all)
    }
    try {
      const first = await startService({ data })
      await makePost(first, 'When the tides turn')
      await end(first)
      const backup = await readFile(library)
      const second = await startService({ data })
      await send(second)
      await end(second)

      await writeFile(library, backup)
      await writeFile(films, Buffer.alloc(13_000_000)).catch(() => {})
      const third = await startService({ data })
      expect((await third.request('/api/publications')).body.publications).toMatchObject([
        { status: 'ready' },
      ])
      await expect(send(third)).rejects.toThrow('kein Speicherplatz')
      await rm(films)
      await expect(send(third)).rejects.toThrow()
      expect((await third.request('/api/publications')).body.publications).toMatchObject([
        { status: 'published' },
      ])
      await third.kill()
    } finally {
      execFileSync('umount', ['--lazy', data])
      await rm(data, { recursive: true, force: true })
    }
  },
)

test.each([
  { copied: 'the library', what: 'library.sqlite' },
  { copied: 'the whole data folder', what: '' },
])(
  'from an older copy of $copied, nothing goes out or is made before its owner was asked',
  async ({ what }) => {
    const home = await mkdtemp(join(tmpdir(), 'radarez-older-copy-'))
    const [data, backup] = [join(home, 'data'), join(home, 'backup')]
    const env = { RADAREZ_LIBRARY_AGE: join(home, 'age.json'), RADAREZ_REMIX_STUB_DELAY_MS: '2000' }
    const start = () => startService({ data, env })
    const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString()
    const jobsOf = async (service: RunningService): Promise<JsonRecord[]> =>
      (await service.request('/api/schedule')).body.jobs
    async function end(service: RunningService) {
      process.kill(service.pid, 'SIGTERM')
      await service.ended
    }

    const first = await start()
    for (const title of ['What low tide leaves', 'What high tide takes']) await makePost(first, title)
    for (const { id: publicationId, reviewToken } of (await first.request('/api/publications')).body
      .publications) {
      const body = {
        publicationId,
        reviewToken,
        slotAt: inHours(30),
        idempotencyKey: `plan-${publicationId}`,
      }
      expect((await first.request('/api/schedule/jobs', { body })).status).toBe(201)
    }
    const automation = {
      name: 'Tides',
      channels: ['tiktok'],
      topics: { mode: 'list', list: ['Ebb', 'Flood'] },
      look: { templateIds: ['money-habits'] },
      // Not within the next day, whose drafts a slow computer would begin before the copy is made.
      schedule: { times: ['09:00'], weekdays: [(new Date().getUTCDay() + 3) % 7], timezone: 'UTC' },
      delivery: 'autopilot',
      autopilotConsent: true,
    }
    const { body: made } = await first.request('/api/automations', { body: automation })
    expect((await first.request(`/api/automations/${made.id}/run`, { body: {} })).status).toBe(202)
    const idea = { idea: 'Tides', generateImages: true, slideCount: 4 }
    const begun = await first.request('/api/public-adapt', { body: idea, headers: { Origin: first.url } })
    await end(first)
    await cp(data, backup, { recursive: true })

    // A restart alone changes nothing, and neither does a copy that knows all there is.
    const second = await start()
    const planned = await jobsOf(second)
    expect(planned.map(({ state }) => state)).toEqual(['scheduled', 'scheduled'])
    await second.request(`/api/schedule/jobs/${planned[0]?.id}/cancel`, { body: {} })
    await end(second)

    if (!what) await rm(data, { recursive: true })
    await cp(join(backup, what), join(data, what), { recursive: true })
    const third = await start()
    expect(await jobsOf(third)).toMatchObject([
      { state: 'failed', lastError: { code: 'older-copy', preUpload: true } },
      { state: 'failed', lastError: { code: 'older-copy', preUpload: true } },
    ])
    const ofIdea = `/api/public-adapt?jobId=${begun.body.job.id}`
    const { job } = (await third.request(ofIdea, { headers: { Origin: third.url } })).body
    expect(job).toMatchObject({
      status: 'blocked',
      errorDetail: expect.stringContaining('vielleicht eine Kopie'),
    })
    const { automations } = (await third.request('/api/automations')).body
    expect(automations).toMatchObject([
      { status: 'paused', delivery: 'autopilot', counts: { queued: 0, generating: 0 } },
    ])
    const { page, complaints } = await openPage(`${third.url}/#library`)
    await page.getByRole('alert').filter({ hasText: 'not be the latest state of your library' }).waitFor()
    // No card plans a post anew that may be out already, without a word of that.
    await page.getByRole('button', { name: 'View details' }).first().click()
    await page.getByText('Check whether the post is out already').first().waitFor()
    await page.goto(`${third.url}/#plan`)
    expect(complaints).toEqual([])
    const scheduled = async () => (await jobsOf(third)).filter(({ state }) => state === 'scheduled')
    // Another window was a moment slower.
    const { page: other } = await openPage(`${third.url}/#plan`)
    const isKept = Promise.withResolvers<void>()
    await other.route(/schedule\/(next-slot|jobs)/, (route) => isKept.promise.then(() => route.continue()))
    await other.getByRole('button', { name: 'Keep its time' }).first().click()
    await page.getByRole('button', { name: 'Keep its time' }).first().click()
    const kept = [
      { slotAt: expect.stringMatching(new RegExp(planned.map(({ slotAt }) => slotAt).join('|'))) },
    ]
    await expect.poll(scheduled).toMatchObject(kept)
    isKept.resolve()
    await other.getByText(/^Scheduled for/).waitFor()
    expect(await scheduled()).toMatchObject(kept)
    await end(third)

    const last = await start()
    const states = (await jobsOf(last)).map(({ state }) => state)
    expect(states.toSorted()).toEqual(['failed', 'scheduled'])
    await last.stop()
    await rm(home, { recursive: true, force: true })
  },
)
