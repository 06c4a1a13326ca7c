import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { WebContentsView } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type VideoWorkRecord, withoutVideo } from '../../server/publishing/video-services.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import {
  accounts,
  aReviewedRequest,
  openPublishingRoom,
  type PublishingRoom,
} from '../../tests/support/publishing.ts'
import { canMount, whileReadOnly } from '../../tests/support/read-only-disk.ts'
import type { NativePublisher } from '../parts.ts'
import { ChannelStop, type RunChannel } from './channel-run.ts'
import { createNativePublisher, type IdleReport, type NativePublisherOptions } from './native-publisher.ts'
import { type AskService, RefusedRequest } from './run-requests.ts'

let room: PublishingRoom
beforeEach(async () => {
  room = await openPublishingRoom()
})
afterEach(() => room.close())

const view = { webContents: { isDestroyed: () => false } } as unknown as WebContentsView
const never = new Promise<never>(() => {})
const addresses = {
  instagram: 'https://www.instagram.com/p/Cx1/',
  tiktok: 'https://www.tiktok.com/@my.shop/photo/7400000000000000000',
}

/** The service itself, without the way to it. */
const askRoom: AskService = async (request, id, body) => {
  const { publisher } = room
  const operations = {
    'desktop-start': publisher.desktopStart,
    'desktop-manifest': publisher.desktopManifest,
    'desktop-progress': publisher.desktopProgress,
    'desktop-abandon': publisher.abandonDesktop,
  }
  try {
    return (await operations[request](id, body as JsonRecord)) as unknown as JsonRecord
  } catch (error) {
    const { message, code } = error as Error & { code?: unknown }
    throw new RefusedRequest(message, { status: 400, code })
  }
}

const clicks: string[] = []
beforeEach(() => {
  clicks.length = 0
})
/** A platform that takes every post. */
const post: RunChannel = async ({ platform, progress }) => {
  await progress('submitting', 'Beitrag wird gesendet')
  clicks.push(platform)
  return { confirmed: true, account: 'my.shop', signal: 'explicit-success', url: addresses[platform] }
}

function startShell(options: Partial<NativePublisherOptions> = {}) {
  const idle = Promise.withResolvers<IdleReport>()
  const publisher = createNativePublisher({
    views: new Map([
      ['ig-1', view],
      ['tt-1', view],
    ]),
    dataRoot: room.data,
    ask: askRoom,
    run: post,
    load: async () => {},
    inspectAccount: async () => ({ status: 'connected', handle: 'my.shop' }),
    resolveAccount: async ({ profileId }) => ({ id: String(profileId), expectedHandle: 'my.shop' }),
    onIdle: idle.resolve,
    terminalRecoveryDelayMs: 5,
    terminalRecoveryAttempts: 3,
    ...options,
  })
  return { publisher, idle: idle.promise }
}

interface Reviewed {
  id: string
  reviewToken?: string | null
}
function publish(publisher: NativePublisher, { id, reviewToken }: Reviewed) {
  const confirmed = { reviewToken, confirm: CONFIRMATIONS.publish, accountTargets: accounts }
  return publisher.publishPublication({ publicationId: id, workspaceId: 'main', ...confirmed })
}
const stored = () => room.publisher.history()[0]
const statuses = () => Object.values(stored()?.channels ?? {}).map((channel) => channel?.status)
const outbox = () => readFile(join(room.data, 'native-publication-outbox.json'), 'utf8').catch(() => '[]')

test('both channels are sent in order, also to an account that was connected anew since, and it is told', async () => {
  const { publisher, idle } = startShell({
    views: new Map([
      ['ig-1', view],
      ['tt-2', view],
    ]),
    resolveAccount: async ({ platform, profileId }) => ({
      id: platform === 'tiktok' ? 'tt-2' : String(profileId),
      expectedHandle: 'my.shop',
    }),
  })
  await publish(publisher, await room.publisher.prepare(await aReviewedRequest()))
  expect(await idle).toMatchObject({ completed: true, readBacks: [] })
  expect(clicks).toEqual(['instagram', 'tiktok'])
  expect(stored()).toMatchObject({ status: 'published', channels: { tiktok: { url: addresses.tiktok } } })
})

/** Ends without a trace once so many steps are done: nothing that it waits for ever comes. */
function dyingShell(lastMoment: number) {
  let moment = 0
  const died = Promise.withResolvers<void>()
  const step = async () => {
    if (++moment <= lastMoment) return
    died.resolve()
    await never
  }
  const ask: AskService = async (...request) => {
    await step()
    const answer = await askRoom(...request)
    await step()
    return answer
  }
  const run: RunChannel = async (channel) => {
    const receipt = await post({
      ...channel,
      progress: async (...report) => [await channel.progress(...report), await step()],
    })
    await step()
    return receipt
  }
  const { publisher, idle } = startShell({ ask, run })
  return { publisher, ended: Promise.race([idle.then(() => 'finished'), died.promise.then(() => 'died')]) }
}

/** A failing disk has ruined what the shell wrote down. The next start refuses everybody, and the one after it goes on. */
async function ruinNotes(): Promise<void> {
  for (const name of ['outbox', 'attempts']) {
    await writeFile(join(room.data, `native-publication-${name}.json`), '[{"id":"pu')
  }
  const { publisher } = startShell()
  await expect(publish(publisher, { id: 'any' })).rejects.toMatchObject({ code: 'notes-damaged' })
}

test.each([
  { found: 'its notes', ruin: async () => {} },
  { found: 'ruined notes', ruin: ruinNotes },
])(
  'killed at any moment and started again with $found, it sends nothing twice and leaves nothing open',
  async ({ ruin }) => {
    for (let moment = 1; ; moment++) {
      const publication = await room.publisher.prepare(await aReviewedRequest())
      const first = dyingShell(moment)
      publish(first.publisher, publication).catch(() => {})
      const ending = await first.ended
      const sent = [...clicks]
      if (ending === 'finished') break

      room.restart()
      await ruin()
      const { publisher, idle } = startShell()
      await vi.waitFor(async () => expect(await outbox()).toBe('[]'))
      const { id, fingerprint } = stored() ?? {}
      expect(stored()?.status, `after moment ${moment}`).not.toBe('publishing')
      for (const platform of sent) {
        expect(stored()?.channels[platform as 'tiktok']?.status).toMatch(/^(?:published|uncertain)$/)
      }
      if (statuses().some((status) => status === 'blocked' || status === 'ready')) {
        const resume = { workspaceId: 'main', fingerprint, confirm: CONFIRMATIONS.resume }
        const isReady = stored()?.status === 'ready'
        const resumed = isReady ? stored() : room.publisher.desktopResume(String(id), resume)
        // Refused where the intent to send was written down, although the click may never have come.
        await publish(publisher, resumed as Reviewed).then(
          () => idle,
          () => {},
        )
      }
      expect(clicks.toSorted(), `sent after moment ${moment}`).toEqual([...new Set(clicks)].toSorted())
      expect(stored()?.status).not.toBe('publishing')
      expect(await outbox()).toBe('[]')

      await room.close()
      room = await openPublishingRoom()
      clicks.length = 0
    }
    expect(clicks).toHaveLength(2)
  },
  60_000,
)

test.runIf(canMount)('a disk that refuses right before the click leaves nothing unclear', async () => {
  const run: RunChannel = (channel) =>
    new Promise((_, stop) => void whileReadOnly(room.data, () => post(channel).then(() => {})).catch(stop))
  const first = startShell({ run })
  await publish(first.publisher, await room.publisher.prepare(await aReviewedRequest()))
  expect(await first.idle).toMatchObject({ readBacks: [] })
  expect(statuses()).toEqual(['blocked', 'blocked'])

  const { id = '', fingerprint } = stored() ?? {}
  const resume = { workspaceId: 'main', fingerprint, confirm: CONFIRMATIONS.resume }
  const { publisher, idle } = startShell()
  await publish(publisher, room.publisher.desktopResume(id, resume) as Reviewed)
  expect(await idle).toMatchObject({ completed: true })
  expect(clicks).toEqual(['instagram', 'tiktok'])
})

test('a cancel that was accepted is never followed by the click', async () => {
  let publisher: NativePublisher
  let answer: unknown
  let isHeldBack = false
  const run: RunChannel = async (channel) => {
    answer = await publisher.cancelPublication(String(stored()?.id))
    // The service holds the Short back at once, however long this step still takes.
    await expect.poll(() => stored()?.cancelledAt).toBeTruthy()
    isHeldBack = true
    return post(channel)
  }
  const shell = startShell({ run })
  publisher = shell.publisher
  await publish(publisher, await room.publisher.prepare(await aReviewedRequest()))
  expect(await shell.idle).toMatchObject({ completed: false, readBacks: [] })
  expect([answer, clicks, statuses()]).toEqual([{ cancelling: true }, [], ['blocked', 'blocked']])
  expect(isHeldBack).toBe(true)
})

test('a post that its person has made of a left composer is not sent again, and its other channel is', async () => {
  const left = { composerOpen: true, earlierPosts: [] }
  const run: RunChannel = () => Promise.reject(new ChannelStop('Die Seite sieht anders aus.', left))
  const first = startShell({ run })
  await publish(first.publisher, await room.publisher.prepare(await aReviewedRequest()))
  await first.idle
  const { id = '', fingerprint, channels } = stored() ?? {}
  expect(channels).toMatchObject({ instagram: { earlierPosts: [] }, tiktok: { earlierPosts: [] } })

  const found = { confirmed: true, account: 'my.shop', url: addresses.instagram } as const
  const { publisher, idle } = startShell({
    async findPostedByHand(_post, platform) {
      if (platform === 'tiktok') throw new Error('Its account could not be read.')
      return { ...found, signal: 'verified-post' }
    },
  })
  const resume = { workspaceId: 'main', confirm: CONFIRMATIONS.resume, fingerprint }
  await publish(publisher, room.publisher.desktopResume(id, resume))
  expect(await idle).toMatchObject({ completed: true })
  expect(clicks).toEqual(['tiktok'])
  expect(stored()?.channels.instagram).toMatchObject({ status: 'published', url: addresses.instagram })
})

test('a composer that stays open after the last click is left to its owner, and Instagram’s page for as long as it may upload', async () => {
  const run: RunChannel = async ({ progress }) => {
    await progress('submitting', 'Beitrag wird gesendet')
    throw new ChannelStop('Die Seite fragt etwas.', { composerOpen: true })
  }
  const onAttention = vi.fn()
  const kept: unknown[] = []
  const onChannelSettled: NativePublisherOptions['onChannelSettled'] = ({ platform, isFilled }) =>
    kept.push([platform, isFilled])
  const { publisher, idle } = startShell({ run, onAttention, onChannelSettled })
  await publish(publisher, await room.publisher.prepare(await aReviewedRequest()))
  await idle
  expect(statuses()).toEqual(['uncertain', 'uncertain'])
  expect(onAttention).toHaveBeenCalledTimes(2)
  expect(kept.toSorted()).toEqual([
    ['instagram', true],
    ['tiktok', false],
  ])
})

test('what a sleeping computer has not sent waits for its owner when it wakes, hours later', async () => {
  const now = Date.now.bind(Date)
  const run: RunChannel = async (channel) => {
    const receipt = await post(channel)
    vi.spyOn(Date, 'now').mockImplementation(() => now() + 8 * 3_600_000)
    return receipt
  }
  const { publisher, idle } = startShell({ run })
  await publish(publisher, await room.publisher.prepare(await aReviewedRequest()))
  await idle.finally(() => vi.restoreAllMocks())
  expect([clicks.length, statuses().sort()]).toEqual([1, ['blocked', 'published']])
})

test('a stop from a window without this program, right before the click, leaves nothing unclear', async () => {
  const run: RunChannel = async (channel) => {
    room.publisher.abandonDesktop(String(stored()?.id), { workspaceId: 'main' })
    return post(channel)
  }
  const { publisher, idle } = startShell({ run })
  await publish(publisher, await room.publisher.prepare(await aReviewedRequest()))
  expect(await idle).toMatchObject({ completed: false, readBacks: [] })
  expect(clicks).toEqual([])
  const stopped = { status: 'blocked', cancelled: true, error: 'Von dir abgebrochen. Nichts wurde gesendet.' }
  expect(stored()).toMatchObject({ status: 'blocked', channels: { instagram: stopped, tiktok: stopped } })

  const held = stored()
  const resumed = room.publisher.desktopResume(String(held?.id), {
    workspaceId: 'main',
    confirm: CONFIRMATIONS.resume,
    fingerprint: held?.fingerprint,
  })
  const again = startShell()
  await publish(again.publisher, resumed)
  expect(await again.idle).toMatchObject({ completed: true })
  expect(clicks).toEqual(['instagram', 'tiktok'])
})

test('a stop that comes with a last click or right after it holds back all that is left, the Short too', async () => {
  const moments = [
    // While the first channel is being sent, the second one stays at home.
    { stopAt: 'instagram', isClicked: false, stays: ['published', 'blocked'], answer: { cancelling: true } },
    { stopAt: 'tiktok', isClicked: false, stays: ['published', 'published'], answer: { cancelling: true } },
    { stopAt: 'tiktok', isClicked: true, stays: ['published', 'published'], answer: { cancelling: true } },
    // Its Short is out, so nothing is left to stop.
    {
      stopAt: 'tiktok',
      isClicked: false,
      short: 'published',
      stays: ['published', 'published'],
      answer: { cancelling: false, reason: 'sending' },
    },
  ]
  for (const { stopAt, isClicked, short = 'waiting-social', stays, answer } of moments) {
    const works: VideoWorkRecord[] = []
    await room.close()
    room = await openPublishingRoom({ video: { ...withoutVideo, history: () => works } })
    let answered: unknown
    const stop = async () => {
      answered = await shell.publisher.cancelPublication(String(stored()?.id))
    }
    const run: RunChannel = async (channel) => {
      const receipt = await post(channel)
      if (channel.platform === stopAt && !isClicked) await stop()
      return receipt
    }
    const stopped = Promise.withResolvers<void>()
    const shell = startShell({
      run,
      onChannelSettled({ platform }) {
        if (platform === stopAt && isClicked) stop().then(stopped.resolve, stopped.reject)
        else stopped.resolve()
      },
    })
    const { id } = await room.publisher.prepare(await aReviewedRequest())
    const prepared = room.store.get<StoredPublication>('publication', id) as StoredPublication
    room.store.put('publication', { ...prepared, youtubeEnabled: true })
    works.push({ publicationId: id, status: short })
    await publish(shell.publisher, prepared)
    await shell.idle
    await stopped.promise
    const states = [stored()?.channels.instagram?.status, stored()?.channels.tiktok?.status]
    expect([answered, states]).toEqual([answer, stays])
    expect(stored()?.cancelledAt).toBeTruthy()
  }
})

test('a channel waits for the video that the service still makes, and says so', async () => {
  const phases: unknown[] = []
  let isReady = false
  const ask: AskService = async (request, id, body) => {
    if (request === 'desktop-progress') phases.push((body as JsonRecord).phase)
    if (request !== 'desktop-manifest' || isReady) return askRoom(request, id, body)
    isReady = true
    return { status: 'video-preparing', phase: 'Video wird gerendert' }
  }
  const { publisher, idle } = startShell({ ask })
  await publish(publisher, await room.publisher.prepare(await aReviewedRequest({ channels: ['instagram'] })))
  expect(await idle).toMatchObject({ completed: true })
  expect(phases).toContain('Video wird gerendert')
})

test('proof that the service does not believe leaves the post unclear, and blocks nothing', async () => {
  const run: RunChannel = async (channel) => ({
    ...(await post(channel)),
    url: 'https://www.tiktok.com/@someone.else/photo/7400000000000000000',
  })
  const { publisher, idle } = startShell({ run })
  await publish(publisher, await room.publisher.prepare(await aReviewedRequest({ channels: ['tiktok'] })))
  expect(await idle).toMatchObject({ completed: false, readBacks: [{ platform: 'tiktok' }] })
  expect(stored()?.channels.tiktok).toMatchObject({
    status: 'uncertain',
    autoConfirm: { status: 'checking' },
  })
  expect(await outbox()).toBe('[]')
})

test('a result that can not be told ends the run, waits, and refuses new ones until it is told', async () => {
  let isAway = false
  const ask: AskService = async (...request) => {
    if (isAway) throw new TypeError('fetch failed')
    return askRoom(...request)
  }
  const run: RunChannel = async (channel) => {
    const receipt = await post(channel)
    isAway = true
    return receipt
  }
  const first = startShell({ ask, run })
  const publication = await room.publisher.prepare(await aReviewedRequest())
  await publish(first.publisher, publication)
  expect(await first.idle).toMatchObject({ completed: false })
  await expect(publish(first.publisher, publication)).rejects.toThrow('wird noch sicher gespeichert')
  expect(clicks).toEqual(['instagram'])

  startShell()
  await vi.waitFor(() => expect(statuses().toSorted()).toEqual(['blocked', 'published']))
  expect(stored()?.status).toBe('blocked')
})
