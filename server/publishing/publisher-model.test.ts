import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { messageOf } from '../../src/models/core/app-error.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { PublisherWorld } from '../../tests/support/publisher-world.ts'
import { aReviewedRequest, openPublishingRoom, type PublishingRoom } from '../../tests/support/publishing.ts'

// Two locks keep slides that are out from being sent again: the table of steps, and the claim. Here the claim has to hold
// alone, or nobody would notice that it doesn't.
vi.mock('./post-admission.ts', async (original) => {
  const { createAdmission } = await original<typeof import('./post-admission.ts')>()
  const withoutFirstLock: typeof createAdmission = (parts) => {
    const offered = createAdmission(parts)
    return (step, run) => (id, input) => {
      try {
        return offered(step, run)(id, input)
      } catch (error) {
        if (step !== 'send' || !messageOf(error).endsWith('Kein doppelter Versand.')) throw error
        return run(id, input ?? {})
      }
    }
  }
  return { createAdmission: withoutFirstLock }
})

/** `PUBLISHER_RUNS=1000` for a thorough look, `PUBLISHER_SEED=7` to see one run again, both to look further on. */
const { PUBLISHER_SEED, PUBLISHER_RUNS = PUBLISHER_SEED ? '1' : '25' } = process.env
const first = Number(PUBLISHER_SEED ?? 1)
const seeds = Array.from({ length: Number(PUBLISHER_RUNS) }, (_run, index) => first + index)

let room: PublishingRoom
let prepared: StoredPublication
beforeAll(async () => {
  // Refusals are a part of every life.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  room = await openPublishingRoom()
  const { id } = await room.publisher.prepare(await aReviewedRequest())
  prepared = room.store.get<StoredPublication>('publication', id) as StoredPublication
})
afterAll(() => room.close())

test('killed at any step, whatever is pressed, no platform gets a post twice or one that its owner changed', {
  timeout: 3_600_000,
}, async () => {
  const failures: string[] = []
  for (const seed of seeds) {
    const world = new PublisherWorld({ seed, data: room.data, prepared })
    try {
      await world.live()
    } catch (error) {
      failures.push(`seed ${seed}: ${(error as Error).message}\n${world.log.slice(-40).join('\n')}`)
    }
    await world.close()
  }
  expect(failures.slice(0, 3).join('\n\n'), `${failures.length} of ${seeds.length} runs failed`).toBe('')
})

test('slides that are out are refused by the claim alone, too', async () => {
  const { publisher, claim, close } = await openPublishingRoom()
  const prepare = async (musicQuery: string) =>
    publisher.prepare(await aReviewedRequest({ channels: ['tiktok'], musicQuery }))
  const [first, second] = [await prepare('Jazz'), await prepare('Soul')]
  const { id, fingerprint } = first
  const { desktopToken, workspaceId } = claim(first)
  const platform = 'tiktok'
  for (const status of ['submitting', 'uncertain']) {
    publisher.desktopProgress(id, { eventId: status, workspaceId, desktopToken, platform, status })
  }
  publisher.reportManual(id, { platform, fingerprint, confirm: CONFIRMATIONS.postedByHand })
  expect(() => claim(second)).toThrow('Kein doppelter Versand.')
  await close()
})
