import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { randomNumbers } from '../../tests/support/any-slide.ts'
import { type FakeYoutube, startYoutube, type YoutubeMood } from '../../tests/support/platforms/youtube.ts'
import { openYoutubeRoom, type YoutubeRoom } from '../../tests/support/youtube-room.ts'
import { startWaitingShort } from './youtube-only-start.ts'

// One slideshow, a YouTube with moods, a service that is killed at any request, and a person who follows what the
// record says: it was not sent, so they start it again; nobody knows, so they look at YouTube first.

const runs = 80
/** What a failing disk ruins or takes away whenever the service dies: nothing, or one of its notes, or both. */
const ruins = [
  [],
  ['youtube-workflow.json'],
  ['dividaro-youtube-shorts.json'],
  ['youtube-workflow.json', 'dividaro-youtube-shorts.json'],
]
const moods: YoutubeMood[] = [
  'cut-before',
  'cut-midway',
  'cut-after',
  'cut-after',
  { status: 500 },
  { status: 503 },
  { status: 401, body: { error: { code: 401 } } },
  { status: 403, body: { error: { errors: [{ reason: 'quotaExceeded' }] } } },
  { status: 404 },
  { status: 308 },
]
const settled = ['published', 'failed', 'upload-ambiguous']

let youtube: FakeYoutube
beforeAll(async () => {
  youtube = await startYoutube()
})
afterAll(() => youtube.stop())

interface World {
  random: () => number
  ruined: readonly string[]
  /** Not even ruins are left. */
  isTaken: boolean
  room: YoutubeRoom
  log: string[]
}

/** Lets one attempt run to its end, however often the service dies on the way. */
async function settle(world: World, publication: StoredPublication): Promise<string> {
  const { random, log } = world
  let misfortunes = 6
  const lose = (probability: number) => {
    const isLost = misfortunes > 0 && random() < probability
    if (isLost) misfortunes -= 1
    return isLost
  }
  youtube.treatment.mood = ({ name }) => {
    if (lose(0.04)) {
      const isHeard = random() < 0.5
      log.push(`killed ${isHeard ? 'after' : 'before'} ${name}`)
      world.room.kill()
      return isHeard ? 'killed' : 'cut-before'
    }
    if (!lose(0.15)) return undefined
    const mood = moods[Math.floor(random() * moods.length)]
    log.push(`${typeof mood === 'object' ? mood.status : mood} at ${name}`)
    return mood
  }
  const statusOf = () => String(world.room.workflow.status(publication.id)?.status)
  for (let look = 0; look < 2000; look += 1) {
    if (settled.includes(statusOf())) youtube.treatment.mood = () => undefined
    if (world.room.isKilled()) {
      await expect.poll(youtube.isBusy).toBe(false)
      const { data, keychain } = world.room
      for (const name of world.ruined) {
        if (world.isTaken) await rm(join(data, name), { force: true })
        else await writeFile(join(data, name), '{"records": [{"pub')
      }
      world.room = await openYoutubeRoom({ youtube, data, keychain })
      world.room.restoreNotes()
      // Its notes don't tell that it was released, so it waits for that once more.
      if (statusOf() === 'waiting-social') release(world, publication)
      // It may be killed in the middle of this, too.
      void world.room.workflow.recover()
    } else if (settled.includes(statusOf()) && !youtube.isBusy()) return statusOf()
    void world.room.workflow.pump()
    await new Promise((resolve) => setTimeout(resolve, 5))
  }
  throw new Error(`It never ends: ${statusOf()}`)
}

async function begin(world: World, fields: Partial<StoredPublication>): Promise<StoredPublication> {
  const publication = world.room.publication({ imageHashes: ['one', 'two'], ...fields })
  await world.room.workflow.enqueue(publication.id)
  release(world, publication)
  return publication
}

function release({ room }: World, { id, fingerprint }: StoredPublication): void {
  const publicationOf = (each: string) => room.store.get<StoredPublication>('publication', each)
  const parts = { ...room.workflow, publicationOf, now: () => new Date().toISOString() }
  startWaitingShort(parts, id, { fingerprint, confirm: 'START_YOUTUBE_ONLY' })
}

test(`in ${runs} unlucky lives, YouTube never gets a Short twice, and the record never says what isn't so`, async () => {
  const ends = new Map<string, number>()
  for (let seed = 1; seed <= runs; seed += 1) {
    youtube.videos.length = 0
    Object.assign(youtube.treatment, { mood: () => undefined, readsUntilProcessed: seed % 3 })
    const world: World = {
      random: randomNumbers(seed),
      ruined: ruins[seed % ruins.length] ?? [],
      isTaken: seed % (2 * ruins.length) >= ruins.length,
      room: await openYoutubeRoom({ youtube }),
      log: [],
    }
    world.room.connect()
    let publication = await begin(world, {})
    for (let attempt = 1; ; attempt += 1) {
      const status = await settle(world, publication)
      world.log.push(`attempt ${attempt}: ${status}`)
      const record = world.room.workflow.status(publication.id)
      const what = `seed ${seed}: ${JSON.stringify(record)}\n${world.log.join('\n')}`
      const { videos } = youtube
      ends.set(status, (ends.get(status) ?? 0) + 1)
      expect(videos.length, what).toBeLessThanOrEqual(1)
      if (status === 'published') expect(record?.providerVideoId, what).toBe(videos[0]?.id)
      if (status === 'failed') {
        expect(record?.failurePhase, what).toBe('before-upload')
        expect(videos, what).toHaveLength(0)
      }
      // On YouTube, the person sees it.
      if (videos.length || attempt === 5) break
      const repetition = { republishOf: publication.id, republishRequestId: `r${attempt}` }
      youtube.treatment.mood = () => undefined
      publication = await begin(world, { ...repetition, youtubeOnlyRepublish: true })
    }
    world.room.kill()
    await rm(world.room.data, { recursive: true, force: true, maxRetries: 3 })
  }
  expect([...ends.keys()].sort()).toEqual(['failed', 'published', 'upload-ambiguous'])
}, 120_000)
