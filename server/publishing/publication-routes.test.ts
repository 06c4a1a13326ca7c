/*
 * Runs the publication routes over HTTP against a real service with a data directory of its own.
 * One service is shared by all tests, and what they prepare stays in its list, so the tests run in
 * order and most look up their post by id. Requests travel through small helpers: one saves a
 * draft and prepares a post from it, one acts on a post, one reads the list afresh. Expectations
 * compare the replies, and in the purge test also the files left on disk.
 */
import { randomUUID } from 'node:crypto'
import { readdir, rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { withFiles } from '../../src/clients/with-files.ts'
import { listOf } from '../../src/models/core/json.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { exportPlan, publicationProject, totalFrames } from '../../src/models/video/export-plan.ts'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import type { VideoProject } from '../../src/models/video/video-project.ts'
import { planShots } from '../../src/models/video/video-timeline.ts'
import { accounts, aDraft, aReviewedRequest, aSlidePicture } from '../../tests/support/publishing.ts'
import { type RunningService, startService } from '../../tests/support/start-service.ts'

/**
 * Not constant, because the test of the moved library puts a new service here. The helpers read it
 * at each call and so reach whichever one is current.
 */
let service: RunningService
beforeAll(async () => {
  service = await startService()
  // The brand test sends its requests as this second workspace, while the helper for actions uses
  // `main` unless told otherwise.
  await service.request('/api/workspaces', { body: { id: 'acme', name: 'Acme' } })
})
afterAll(async () => {
  // The service stops first, so that it isn't still working in the directory while that is
  // deleted.
  await service.stop()
  await rm(service.data, { recursive: true, force: true })
})

/**
 * Saves the draft before the request that refers to it by id. The whole reply comes back, so that
 * callers can check the status as well as the body.
 */
async function prepare(draftId: string) {
  await service.request('/api/drafts', { body: aDraft({ id: draftId }) })
  return service.request('/api/publications', { body: await aReviewedRequest({ draftId }) })
}
/**
 * The path is either an id with an action, as in `<id>/schedule`, or just `trash` or `purge`. The
 * locale is fixed because the brand test compares a German error text.
 */
const act = (path: string, body: object, workspace = 'main') =>
  service.request(`/api/publications/${path}`, { body, workspace, locale: 'de' })
const listed = async () => (await service.request('/api/publications')).body.publications

test('a slideshow is prepared, listed without its secrets, planned, and sent from the desktop program', async () => {
  const prepared = await prepare('walk')
  expect(prepared).toMatchObject({ status: 201, body: { status: 'ready' } })
  const { id, reviewToken } = prepared.body
  // Taking the first entry works only because this test runs first, when the list holds a single
  // post.
  const [shown] = await listed()
  expect(shown).toMatchObject({ id, reviewToken, platformPreviews: { instagram: { height: 1350 } } })
  expect(shown).not.toHaveProperty('manifest')
  // Thousands of posts would each name dozens of files.
  expect(JSON.stringify(shown)).not.toContain(service.data)

  // One hour ahead: 3,600,000 milliseconds.
  const at = new Date(Date.now() + 3_600_000).toISOString()
  const planned = await act(`${id}/schedule`, { reviewToken, scheduledAt: at })
  expect(planned.body).toMatchObject({ status: 'scheduled', scheduledAt: at })
  // The reply to planning carries no review token. The one from the preparation stays valid and
  // starts the post below.
  expect(planned.body).not.toHaveProperty('reviewToken')
  expect((await act(`${id}/cancel`, {})).body.status).toBe('ready')

  // Preview addresses are relative to the service. A plain fetch is used because the content type
  // is read from the headers.
  const picture = await fetch(service.url + shown.platformPreviews.tiktok.images[0])
  expect(picture.headers.get('content-type')).toMatch(/^image\//)

  const claim = await act(`${id}/desktop-start`, {
    reviewToken,
    confirm: 'XAEGTKV_HHSDAHNN_BAIU',
    accountTargets: accounts,
  })
  expect(claim.body).toMatchObject({ channels: ['instagram', 'tiktok'] })
  // The token that a desktop start hands out must reach only the program that asked for it, never
  // the list.
  expect((await listed())[0]).not.toHaveProperty('desktopToken')
  // While the desktop program holds the post, it can't be moved to the trash. Giving it up leaves
  // it `blocked`, not `ready`.
  expect((await act('trash', { ids: [id], trashed: true })).body.code).toBe('publication-active')
  expect((await act(`${id}/desktop-abandon`, {})).body.status).toBe('blocked')
})

test('a page sends its pictures as files; one of an earlier version sends the same post as text', async () => {
  const { id } = (await prepare('sent-as-text')).body
  const request = await aReviewedRequest({ draftId: 'sent-as-text' })
  // In the text form a picture is a data address, and its bytes follow the first comma:
  // `data:image/png;base64,AAAA` yields `AAAA`, which is then decoded.
  const fileOf = (address: unknown) => new Blob([Buffer.from(String(address).split(',')[1] ?? '', 'base64')])
  const send = async (images: Blob[]) => {
    const body = withFiles({ ...request, images })
    return (await fetch(`${service.url}/api/publications`, { method: 'POST', body })).json()
  }
  const [first, second] = listOf(request.images).map(fileOf) as [Blob, Blob]
  // The same content sent as files must lead to the post that the text form already made, not to a
  // second one.
  expect(await send([first, second])).toMatchObject({ id })
  expect(await send([first, new Blob(['no picture'])])).toHaveProperty('error')
})

test('the list costs nothing while nothing changes', async () => {
  const first = await fetch(`${service.url}/api/publications`)
  const etag = String(first.headers.get('etag'))
  // Asks with the tag of an earlier answer. The same first tag is used both times, before and
  // after a post is added.
  const again = (tag: string) =>
    fetch(`${service.url}/api/publications`, { headers: { 'If-None-Match': tag } })
  expect((await again(etag)).status).toBe(304)
  await prepare('news')
  // The new post has changed the list, so the old tag no longer matches and the full list is sent
  // again.
  expect((await again(etag)).status).toBe(200)
})

test('a planned post whose slideshow is edited says so, and goes nowhere until its owner has seen it', async () => {
  const { id, reviewToken } = (await prepare('edited')).body
  const slotAt = new Date(Date.now() + 3_600_000).toISOString()
  const wish = { publicationId: id, reviewToken, slotAt, timezone: 'UTC', idempotencyKey: `plan-${id}` }
  const { job } = (await service.request('/api/schedule/jobs', { body: wish })).body
  // Reads the list at each call, since the same post is compared before the edit, after it and
  // after cancelling.
  const post = async () => (await listed()).find((one: { id: string }) => one.id === id)
  expect(await post()).toMatchObject({ status: 'scheduled', planned: { id: job.id, state: 'scheduled' } })

  // Copied first, because `reverse` changes an array in place. The slides themselves stay the
  // same: a different order alone counts as an edit.
  const slides = [...aDraft().slides].reverse()
  await service.request('/api/drafts', { body: aDraft({ id: 'edited', slides }) })
  expect(await post()).toMatchObject({ slideshow: 'edited' })
  const later = { slotAt: new Date(Date.now() + 7_200_000).toISOString() }
  // Moving the time must not carry an unseen edit along. The request is refused although the new
  // slot, two hours ahead, lies in the future.
  expect(await service.request(`/api/schedule/jobs/${job.id}/reschedule`, { body: later })).toMatchObject({
    status: 400,
    body: { code: 'draft-changed' },
  })
  // Cancelling still works after the edit, and frees the post from its slot.
  expect((await service.request(`/api/schedule/jobs/${job.id}/cancel`, { body: {} })).status).toBe(200)
  expect(await post()).toMatchObject({ status: 'ready', scheduledAt: null })
})

test('a planned reel whose film is changed says so; whoever only looks at the film changes nothing', async () => {
  const draftId = 'filmed'
  await service.request('/api/drafts', { body: aDraft({ id: draftId }) })
  const request = await aReviewedRequest({ draftId, instagramMediaType: 'reel' })
  const { id, reviewToken } = (await service.request('/api/publications', { body: request })).body
  const slotAt = new Date(Date.now() + 3_600_000).toISOString()
  const wish = { publicationId: id, reviewToken, slotAt, timezone: 'UTC', idempotencyKey: `plan-${id}` }
  expect((await service.request('/api/schedule/jobs', { body: wish })).status).toBe(201)
  // Undefined means that the post still matches what was reviewed.
  const slideshow = async () => (await listed()).find((one: { id: string }) => one.id === id).slideshow

  const film = projectFromSlides(aDraft().slides)
  // Each save starts from the untouched `film`, not from what was saved last, so changes don't add
  // up: a save that leaves out the fade takes it back.
  const save = async (change: Partial<VideoProject>) => {
    const path = `/api/video-studio/project/${draftId}`
    // A save names the revision it builds on, so the current one is read first. Without a saved
    // project that is 0.
    const baseRevision = (await service.request(path)).body.project?.revision ?? 0
    const answer = await service.request(path, { body: { project: { ...film, ...change }, baseRevision } })
    expect(answer.status).toBe(200)
  }
  // The studio chooses the music for a film that has none yet, and measures its beats.
  const music = { trackId: 'late-coffee', excerptStartMs: 0 }
  const beats = { bpm: 88, sourceKey: 'late-coffee:0', markersMs: [586] }
  await save({ audio: { ...film.audio, music, beats } })
  // Music and beats added to a film that had none don't count as a change by its owner.
  expect(await slideshow()).toBeUndefined()
  // Only the longer fade at the end is meant to matter here. As this save starts from `film`, it
  // also drops the music again.
  await save({ fades: { ...film.fades, videoOutMs: 1000 } })
  expect(await slideshow()).toBe('edited')
  // The fade is back to what was reviewed, and the missing beats make no difference, so the mark
  // disappears.
  await save({ audio: { ...film.audio, music } })
  expect(await slideshow()).toBeUndefined()

  // Prepared on a phone, a post goes without that film, with music of its own. The studio takes that over.
  const images = [await aSlidePicture(5), await aSlidePicture(6)]
  const body = await aReviewedRequest({ draftId, instagramMediaType: 'reel', images })
  const { body: fromPhone } = await service.request('/api/publications', { body })
  await save({ audio: { ...film.audio, music: { trackId: 'second-wind', excerptStartMs: 0 } } })
  const shown = (await listed()).find((one: { id: string }) => one.id === fromPhone.id)
  expect(shown).toMatchObject({ status: 'ready' })
  // The key itself must be absent, not merely hold another value.
  expect(shown).not.toHaveProperty('slideshow')
})

test('the list of posts leaves out the pictures that a film is drawn from: there are hundreds', async () => {
  const project = publicationProject(projectFromSlides(aDraft().slides))
  // A single overlay picture stands for the whole film: its frame count is that of all shots
  // together at 30 frames a second.
  const overlay = [{ file: 'o-1.png', frames: totalFrames(planShots(project), 30) }]
  const { body: upload } = await service.request('/api/video-studio/export', {
    body: { plan: exportPlan(project, { overlay }) },
  })
  const data = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 0, 0, 0]).toString('base64')
  // Every file that the export asks for is delivered before the reel names that export.
  for (const name of upload.files) {
    await service.request(`/api/video-studio/export/${upload.id}/file`, { body: { name, data } })
  }
  await service.request('/api/drafts', { body: aDraft({ id: 'drawn' }) })
  const reel = { draftId: 'drawn', instagramMediaType: 'reel', videoExportId: upload.id }
  const { id } = (await service.request('/api/publications', { body: await aReviewedRequest(reel) })).body
  const { videoProject } = (await listed()).find((post: { id: string }) => post.id === id)
  // The shots stay in the listed plan, so the list loses the file names and not the plan itself.
  expect(videoProject.plan.shots).toHaveLength(project.shots.length)
  expect(JSON.stringify(videoProject)).not.toContain('.png')
})

test('post texts as long as TikTok takes them are kept in Japanese, too', async () => {
  await service.request('/api/drafts', { body: aDraft({ id: 'long-texts' }) })
  // This character takes three bytes in UTF-8, so 4,000 of them make 12,000 bytes, and both texts
  // together 24,000. A limit that counted bytes as characters would cut them or turn them away.
  const text = '朝'.repeat(4000)
  const edit = { instagram: text, tiktok: text }
  const kept = await service.request('/api/drafts/long-texts/publish-copy', { body: { edit } })
  expect(kept.body.publishCopy).toMatchObject(edit)
})

test('another brand sees nothing of a publication', async () => {
  const { id } = (await prepare('private')).body
  const answer = { status: 404, body: { error: 'Veröffentlichung nicht gefunden.' } }
  expect(await act(`${id}/desktop-start`, {}, 'acme')).toMatchObject(answer)
  // An action that doesn't exist gets the same answer as a real one, so the reply doesn't reveal
  // that the post exists.
  expect(await act(`${id}/nonsense`, {}, 'acme')).toMatchObject(answer)
})

test('only what lies in the trash is removed for good, and stays removed', async () => {
  const { id } = (await prepare('old')).body
  const purge = () => act('purge', { ids: [id], confirm: 'PURGE_TRASHED_PUBLICATIONS' })
  // Without the trash as a step in between, even a confirmed removal is refused.
  expect((await purge()).body.code).toBe('publication-not-trashed')
  // An id given twice counts once.
  expect((await act('trash', { ids: [id, id], trashed: true })).body.publications).toHaveLength(1)
  const files = () => readdir(join(service.data, 'publications', id))
  expect(await files()).toContain('slide-1.png')
  // As beside one that was sent.
  await writeFile(join(service.data, 'publications', id, 'short-begun'), '')
  expect((await purge()).body).toEqual({ removedPublicationIds: [id] })
  // The pictures go, but the marker file survives the removal.
  expect(await files()).toEqual(['short-begun'])
  // The record is gone as well, so repeating the removal finds nothing.
  expect((await purge()).status).toBe(404)
  expect((await listed()).map((publication: { id: string }) => publication.id)).not.toContain(id)
})

test('a repeated post that had stopped goes on, also once the one before it was removed for good', async () => {
  const start = ({ id, reviewToken }: { id: string; reviewToken: string }) =>
    act(`${id}/desktop-start`, { reviewToken, confirm: CONFIRMATIONS.publish, accountTargets: accounts })
  // Starts a post and gives it up at once, which leaves it `blocked`. Both the first post and its
  // repetition are brought into this state.
  const stop = async (post: { id: string; reviewToken: string }) => {
    await start(post)
    expect((await act(`${post.id}/desktop-abandon`, {})).body.status).toBe('blocked')
  }
  await service.request('/api/drafts', { body: aDraft({ id: 'repeated' }) })
  const images = [await aSlidePicture(7), await aSlidePicture(8)]
  const { body: first } = await service.request('/api/publications', {
    body: await aReviewedRequest({ draftId: 'repeated', images }),
  })
  await stop(first)
  const { body: again } = await act(`${first.id}/republish`, {
    fingerprint: first.fingerprint,
    requestId: randomUUID(),
    channels: ['tiktok'],
    confirm: CONFIRMATIONS.republish,
    contentReviewed: true,
  })
  await stop(again)
  // The purge takes only what is in the trash, so this has to come first.
  await act('trash', { ids: [first.id], trashed: true })
  expect((await act('purge', { ids: [first.id], confirm: CONFIRMATIONS.purge })).status).toBe(200)

  const { fingerprint } = again
  // Resuming is tied to the fingerprint of the repeated post. Its reply supplies the id and the
  // review token that the next start needs.
  const resumed = await act(`${again.id}/desktop-resume`, { fingerprint, confirm: CONFIRMATIONS.resume })
  // The accounts of both platforms are passed, yet the post stays limited to the channel it was
  // repeated for.
  expect((await start(resumed.body)).body).toMatchObject({ channels: ['tiktok'] })
  // Leaves no running post behind for the next test, which uses the same service.
  await act(`${again.id}/desktop-abandon`, {})
})

test('a planned post of a library that was moved shows its pictures and is handed over', async () => {
  const { id, reviewToken } = (await prepare('moved')).body
  const at = new Date(Date.now() + 3_600_000).toISOString()
  expect((await act(`${id}/schedule`, { reviewToken, scheduledAt: at })).status).toBe(200)

  // The service has to be down before its directory is renamed.
  await service.kill()
  const data = `${service.data}-elsewhere`
  await rename(service.data, data)
  // From here on the helpers and the final cleanup work with the new service.
  service = await startService({ data })

  const post = (await listed()).find((one: { id: string }) => one.id === id)
  expect(post).toMatchObject({ status: 'scheduled', scheduledAt: at })
  // Checks each picture of each platform, as a single stale path would be enough to break a
  // preview.
  for (const { images } of Object.values<{ images: string[] }>(post.platformPreviews)) {
    for (const image of images) expect((await fetch(service.url + image)).status).toBe(200)
  }
  // Takes the post out of its slot, so that the desktop program can start it by hand.
  await act(`${id}/cancel`, {})
  const { desktopToken } = (
    await act(`${id}/desktop-start`, {
      reviewToken,
      confirm: 'XAEGTKV_HHSDAHNN_BAIU',
      accountTargets: accounts,
    })
  ).body
  for (const platform of ['tiktok', 'instagram'] as const) {
    const accountProfileId = accounts[platform].profileId
    const handedOver = await act(`${id}/desktop-manifest`, { platform, desktopToken, accountProfileId })
    // The files must be named in the new directory, not where they lay when the post was prepared.
    // If there are no images, the error from the reply is shown with the failure.
    expect(handedOver.body.images?.[0].path, handedOver.body.error).toContain(`${data}/publications/${id}/`)
  }
})
