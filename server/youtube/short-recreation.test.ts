/*
 * Runs `recreateDeletedShort` against a fake YouTube and real slide files on disk. Before each
 * test a two-slide publication is stored and its Short brought to `published`, because a
 * recreation needs that finished receipt. The fake serves the whole run and only its video list is
 * emptied, while the room is opened and closed around each test. The tests then change one thing,
 * such as a confirmed field, a slide or another record, and look at what was stored.
 */
import { createHash } from 'node:crypto'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { LicensedMusic, StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { type FakeYoutube, startYoutube } from '../../tests/support/platforms/youtube.ts'
import { openYoutubeRoom, type YoutubeRoom } from '../../tests/support/youtube-room.ts'
import { recreateDeletedShort } from './short-recreation.ts'
import { startWaitingShort } from './youtube-only-start.ts'

/**
 * The first test finds 'Calm' in the second video's description; the lower-case `id` could not
 * satisfy that check.
 */
const music = {
  id: 'calm',
  sha256: 'aa',
  excerptStart: 3,
  attribution: 'Calm',
  licenseUrl: 'x',
} as LicensedMusic
let youtube: FakeYoutube
let room: YoutubeRoom
let source: StoredPublication

/**
 * Built anew on each call, since `room` is replaced before every test and is still unset when this
 * line runs.
 */
const parts = () => ({
  ...room.workflow,
  data: room.data,
  store: room.store,
  now: () => new Date().toISOString(),
  publicationOf: (id: string) => room.store.get<StoredPublication>('publication', id),
  licensedMusic: async () => music,
})
/**
 * Gives back a function so that `expect.poll` can ask again and again; it yields undefined as long
 * as there is no record.
 */
const statusOf = (id: string) => () => room.workflow.status(id)?.status

beforeAll(async () => {
  youtube = await startYoutube()
  youtube.treatment.readsUntilProcessed = 0
})
beforeEach(async () => {
  // Empties the array in place, so `videos[0]` is the Short of the current test and `videos[1]`
  // its recreation.
  youtube.videos.length = 0
  room = await openYoutubeRoom({ youtube })
  room.connect()
  const slides = ['eins', 'zwei'].map((text) => Buffer.from(text))
  // Hashes the same bytes that are written below, because copying compares each file with the hash
  // at its position.
  const imageHashes = slides.map((bytes) => createHash('sha256').update(bytes).digest('hex'))
  source = room.publication({ imageHashes })
  const folder = join(room.data, 'publications', source.id)
  await mkdir(folder, { recursive: true })
  for (const [index, bytes] of slides.entries())
    await writeFile(join(folder, `slide-${index + 1}.png`), bytes)
  await room.workflow.enqueue(source.id)
  // The upload goes on after this call returns, so the poll has to see `published` before a test
  // may begin.
  startWaitingShort(parts(), source.id, { fingerprint: source.fingerprint, confirm: 'START_YOUTUBE_ONLY' })
  await expect.poll(statusOf(source.id)).toBe('published')
})
afterEach(() => room.close())
afterAll(() => youtube.stop())

/**
 * Read at call time, when `source` and the first video exist. Fields in `more` win, so a test can
 * spoil exactly one of them, even with undefined.
 */
const confirmed = (more: JsonRecord = {}): JsonRecord => ({
  confirm: 'RECREATE_DELETED_YOUTUBE_ONLY',
  deletedConfirmed: true,
  fingerprint: source.fingerprint,
  youtubeReceiptId: youtube.videos[0]?.id,
  youtubeMusicTrackId: 'calm',
  ...more,
})

test('a deleted Short is made anew once, with other music, and the first one stays as its proof', async () => {
  youtube.remove(String(youtube.videos[0]?.id))
  const record = await recreateDeletedShort(parts(), source.id, confirmed())
  // The same request again must lead to the same publication; the two videos counted below show
  // that no third was sent.
  expect(await recreateDeletedShort(parts(), source.id, confirmed())).toMatchObject({
    publicationId: record.publicationId,
  })
  await expect.poll(statusOf(record.publicationId)).toBe('published')
  expect(youtube.videos).toHaveLength(2)
  expect(youtube.videos[1]?.snippet.description).toContain('Calm')
  expect(room.store.get('publication', source.id)).toMatchObject({
    status: source.status,
    youtubeDeletionReport: { providerVideoId: youtube.videos[0]?.id },
  })
  expect(statusOf(source.id)()).toBe('published')
})

test('what became of its post while the new music was fetched stays', async () => {
  // Changes the publication in the middle of the recreation, at the point where it waits for the
  // music.
  const licensedMusic = async () => {
    room.store.put('publication', { ...source, status: 'publishing' })
    return music
  }
  await recreateDeletedShort({ ...parts(), licensedMusic }, source.id, confirmed())
  expect(room.store.get('publication', source.id)).toMatchObject({
    status: 'publishing',
    youtubeDeletionReport: { providerVideoId: youtube.videos[0]?.id },
  })
})

const refusals: [string, JsonRecord, string][] = [
  ['without a word on the deletion', { deletedConfirmed: undefined }, 'Bestätige zuerst'],
  ['for another version', { fingerprint: 'earlier' }, 'gehört nicht zu dieser'],
  ['for another Short', { youtubeReceiptId: 'other' }, 'gehört nicht zur ausgewählten'],
]
test.each(refusals)('%s, nothing is made', async (_name, input, message) => {
  await expect(recreateDeletedShort(parts(), source.id, confirmed(input))).rejects.toThrow(message)
  // The one left is the source itself.
  expect(room.store.list('publication')).toHaveLength(1)
})

test('changed slides and an open Short elsewhere stop it before anything is stored', async () => {
  room.connect('tee')
  const other = room.publication({ workspaceId: 'tee' })
  await room.workflow.enqueue(other.id)
  // Just updated, this record counts as open, although it belongs to another workspace.
  room.workflow.records.update(other.id, { status: 'upload-ambiguous' })
  await expect(recreateDeletedShort(parts(), source.id, confirmed())).rejects.toThrow('ungeklärt')
  // What stays unclear stands in nobody's way for good.
  const nextWeek = { ...parts(), now: () => new Date(Date.now() + 7 * 86_400_000).toISOString() }
  const folder = join(room.data, 'publications')
  // Only the second slide differs, so the first has already been copied when the check fails. The
  // folder list below shows that this half-made copy is gone as well.
  await writeFile(join(folder, source.id, 'slide-2.png'), 'drei')
  await expect(recreateDeletedShort(nextWeek, source.id, confirmed())).rejects.toThrow('stimmen nicht mehr')
  expect(await readdir(folder)).toEqual([source.id])
})
