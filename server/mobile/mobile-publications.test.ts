import { expect, test } from 'vitest'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { createPhonePublications } from './mobile-publications.ts'

/** A publishing service that prepares what it is told to and writes down what it was asked. */
function phonePublications(prepared: JsonRecord = {}, channel: JsonRecord = {}) {
  const asked: string[] = []
  const publication = { id: 'p1', workspaceId: 'acme', reviewToken: 't', status: 'ready', ...prepared }
  const answer =
    <T>(name: string, value: T) =>
    async () => {
      asked.push(name)
      return value
    }
  const run = createPhonePublications({
    store: { get: (_kind, id) => (id === 'trashed' ? ({ trashedAt: 'x' } as never) : null) },
    publisher: {
      prepare: answer('prepare', publication),
      republish: answer('republish', publication),
      desktopResume: answer('resume', publication),
      begun: () => null,
      startShort: answer('start youtube', { status: 'queued' }),
    },
    youtube: {
      enqueueSafely: answer('enqueue', null),
      resolveChannel: async () => ({ connectionState: 'connected', credentialConfigured: true, ...channel }),
    },
    warmPublicationMusic: answer('music', null),
  })
  return {
    asked,
    run: (payload: JsonRecord, desktopConnected = true) =>
      run({ workspaceId: 'acme', ...payload }, { desktopConnected, assertOpen: () => {} }),
  }
}

const youtube = { youtubeEnabled: true, youtubeChannelId: 'UC1' }
const confirm = 'REPUBLISH_SELECTED_CHANNELS'

test('a new publication becomes a reviewed command for the computer', async () => {
  const { asked, run } = phonePublications({ accountTargets: { tiktok: {} } })
  expect(await run({ input: { draftId: 'd', channels: ['tiktok'] } })).toEqual({
    method: 'publishPublication',
    payload: {
      workspaceId: 'acme',
      publicationId: 'p1',
      reviewToken: 't',
      confirm: 'XAEGTKV_HHSDAHNN_BAIU',
      accountTargets: { tiktok: {} },
    },
    prepared: expect.objectContaining({ id: 'p1', mobileAccepted: true }),
  })
  expect(asked).toEqual(['music', 'prepare'])
})

test('a Short alone starts without the computer', async () => {
  const prepared = { youtubeEnabled: true, youtubeOnlyPreparation: true, status: 'youtube-only' }
  const { asked, run } = phonePublications(prepared)
  expect(await run({ input: youtube }, false)).toMatchObject({
    immediateResult: { id: 'p1', youtube: { status: 'queued' }, mobileAccepted: true },
  })
  expect(asked).toEqual(['music', 'prepare', 'enqueue', 'start youtube'])

  const again = phonePublications()
  await again.run({ republish: { sourceId: 's', input: { confirm, channels: ['youtube'] } } }, false)
  expect(again.asked).toEqual(['republish', 'start youtube'])
})

const refused = [
  { payload: { input: { channels: ['tiktok'] } }, away: true, says: 'bevor du die Veröffentlichung' },
  { payload: { resume: { publicationId: 'p' } }, away: true, says: 'bevor du den Kanal fortsetzt' },
  {
    payload: { republish: { sourceId: 's', input: { confirm, channels: ['tiktok', 'youtube'] } } },
    away: true,
    says: 'bevor du den gespeicherten Versuch startest',
  },
  { payload: { republish: { sourceId: 's', input: {} } }, says: 'ist unvollständig' },
  { payload: { input: { draftId: 'trashed' } }, says: 'liegt im Papierkorb' },
  { payload: { input: { youtubeEnabled: true } }, says: 'Wähle einen verbundenen YouTube-Kanal' },
  { payload: { input: youtube }, channel: { credentialConfigured: false }, says: 'nichts gesendet' },
]
for (const { payload, away, channel, says } of refused) {
  test(`nothing is prepared when it "${says}"`, async () => {
    const { asked, run } = phonePublications({}, channel)
    await expect(run(payload, !away)).rejects.toThrow(says)
    expect(asked).toEqual([])
  })
}

test('a publication that is not ready is never handed on', async () => {
  const { run } = phonePublications({ status: 'blocked' })
  await expect(run({ input: { draftId: 'd' } })).rejects.toThrow('noch nicht freigabebereit')
})

test.each([
  { what: 'a new post', payload: { input: { draftId: 'd' } } },
  {
    what: 'one sent again',
    payload: { republish: { sourceId: 's', input: { confirm, channels: ['tiktok'] } } },
  },
])(
  'whoever asks again, or is slower than the computer, learns that $what is out or planned',
  async ({ payload }) => {
    for (const status of ['published', 'scheduled']) {
      const { run } = phonePublications({ status })
      expect(await run(payload)).toEqual({
        immediateResult: expect.objectContaining({ id: 'p1', status }),
      })
    }
  },
)
