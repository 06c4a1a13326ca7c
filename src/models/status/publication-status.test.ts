import { describe, expect, test } from 'vitest'
import type { ChannelRecord } from '../publishing/publication-types.ts'
import { publicationChannelStatus, publicationStatus } from './publication-status.ts'
import type { StatusRecord } from './status-types.ts'

const TIKTOK_POST = 'https://www.tiktok.com/@radarez/photo/7300000000000000001'
const live: ChannelRecord = { status: 'published', url: TIKTOK_POST }
const underReview: ChannelRecord = {
  status: 'pending-review',
  confirmation: 'verified-pending-post',
  contentMatched: true,
  url: TIKTOK_POST,
  verification: { source: 'tiktok-studio-row', captionMatched: true, underReview: true },
}

const channels: { name: string; state: ChannelRecord; channel?: string; shows: Partial<StatusRecord> }[] = [
  {
    name: 'a post with its address is live',
    state: live,
    shows: { state: 'succeeded', label: 'Live · {platform}', evidenceUrl: TIKTOK_POST },
  },
  {
    name: 'a profile address proves no post',
    state: { status: 'published', url: 'https://www.tiktok.com/@radarez' },
    shows: { state: 'uncertain', next: 'Beitrag im Konto prüfen' },
  },
  {
    name: 'a failed later step leaves the post live',
    state: { ...live, followUp: { status: 'failed' } },
    shows: { state: 'succeeded', outline: true, label: 'Live, aber Nachschritt fehlgeschlagen' },
  },
  {
    name: 'a post accepted under review is a success that is not final',
    state: underReview,
    shows: { state: 'succeeded', outline: true, label: 'Angenommen · {platform} prüft' },
  },
  {
    name: 'a review of some other post proves nothing',
    state: { ...underReview, verification: { ...underReview.verification, url: `${TIKTOK_POST}9` } },
    shows: { state: 'uncertain', detail: '{platform} hat den Beitrag noch nicht bestätigt.' },
  },
  {
    name: 'a Short with its video id is live',
    state: { status: 'published', providerVideoId: 'abc' },
    channel: 'youtube',
    shows: { state: 'succeeded', values: { platform: 'YouTube' } },
  },
  {
    name: 'an unclear send that is being confirmed needs no link yet',
    state: { status: 'uncertain', autoConfirm: { status: 'checking' } },
    shows: { state: 'running', action: '' },
  },
  {
    name: 'an unclear send that was not found can be linked',
    state: { status: 'uncertain', autoConfirm: { status: 'not-found' } },
    shows: { state: 'uncertain', action: 'link' },
  },
  {
    name: 'a post that not everybody sees says so',
    state: { status: 'uncertain', issue: { code: 'hidden-post', kind: 'unknown', message: 'Nur für dich.' } },
    shows: { state: 'uncertain', detail: 'Nur für dich.', action: 'link' },
  },
  {
    name: 'an unclear Short has nothing to link',
    state: { status: 'uncertain' },
    channel: 'youtube',
    shows: { state: 'uncertain', action: '' },
  },
  {
    name: 'an expired login asks to reconnect',
    state: { status: 'blocked', issue: { kind: 'reconnect', message: 'Neu anmelden.' } },
    shows: { state: 'needs-you', detail: 'Neu anmelden.', action: 'reconnect' },
  },
  {
    name: 'YouTube stopped before the upload sent nothing',
    state: { status: 'failed', phase: 'Preflight', error: 'x' },
    channel: 'youtube',
    shows: { state: 'needs-you', next: 'YouTube erneut starten' },
  },
]

describe('one channel', () => {
  for (const { name, state, channel, shows } of channels) {
    test(name, () => expect(publicationChannelStatus(state, channel)).toMatchObject(shows))
  }
})

describe('a whole publication', () => {
  test('the channel that needs the user speaks for it', () => {
    const { status } = publicationStatus({ channels: { tiktok: live, instagram: { status: 'failed' } } })
    expect(status).toMatchObject({ state: 'failed', summary: { live: 1, total: 2 } })
  })

  test('several live channels are counted, and are final when one of them is', () => {
    const { status } = publicationStatus({
      channels: { tiktok: underReview },
      youtube: { status: 'published', providerVideoId: 'abc' },
    })
    expect(status).toMatchObject({ label: 'Live · {count} Kanäle', values: { count: 2 }, outline: false })
  })

  test('every placeholder of the leading channel stays filled when several channels share its state', () => {
    const uploading = publicationStatus({
      channels: { instagram: { status: 'submitting' } },
      youtube: { status: 'uploading', uploadedBytes: 1, totalBytes: 4 },
    })
    const reviewed = publicationStatus({
      channels: { tiktok: { status: 'pending-review' }, instagram: { status: 'uncertain' } },
    })
    expect(uploading.status).toMatchObject({ detail: 'Wird gesendet', values: { count: 2 } })
    expect(reviewed.status).toMatchObject({
      label: 'Unklar · {count} Kanäle prüfen',
      detail: '{platform} hat den Beitrag noch nicht bestätigt.',
      values: { platform: 'TikTok', count: 2 },
    })
  })

  test('a started publication runs before its first channel does', () => {
    const { status } = publicationStatus({ status: 'publishing', channels: { tiktok: { status: 'ready' } } })
    expect(status).toMatchObject({ state: 'running', detail: 'Wird gesendet' })
  })

  test.each(['ready', 'preparing'])(
    'a post on its way says where it is out, while the next channel is %s',
    (next) => {
      const { status } = publicationStatus({
        status: 'publishing',
        channels: { tiktok: live, instagram: { status: next } },
      })
      expect(status).toMatchObject({
        state: 'running',
        detail: 'Schon gesendet: {sent} · der Rest läuft noch',
        values: { sent: 'TikTok' },
      })
    },
  )

  test.each([
    ['stopped now', '2026-10-27T09:01:00.000Z', 'cancelled'],
    ['stopped in an earlier run', '2026-10-26T09:00:00.000Z', 'waiting'],
  ])('while one channel is sent, the next one of a post that was %s tells', (_case, cancelledAt, state) => {
    const { channels } = publicationStatus({
      status: 'publishing',
      startedAt: '2026-10-27T09:00:00.000Z',
      cancelledAt,
      channels: { instagram: { status: 'submitting' }, tiktok: { status: 'ready' } },
    })
    expect(channels.find(({ channel }) => channel === 'tiktok')?.status.state).toBe(state)
  })

  test.each(['blocked', 'uncertain'])(
    'what was left out when the program was cut off waits for its person, not for its turn, in a post that is %s',
    (stopped) => {
      const { status } = publicationStatus({
        status: stopped,
        startedAt: '2026-10-27T09:00:00.000Z',
        channels: { instagram: live, tiktok: { status: 'ready' } },
      })
      expect(status).toMatchObject({ state: 'needs-you', next: 'Konto prüfen oder fortsetzen' })
    },
  )

  test('a post on its way that waits for its person says so, wherever else it is out', () => {
    const asking = { status: 'preparing', attention: 'music' }
    const { status } = publicationStatus({
      status: 'publishing',
      channels: { instagram: live, tiktok: asking },
    })
    expect(status).toMatchObject({
      state: 'running',
      detail: 'Wähle im TikTok-Fenster einen Sound. Danach geht es automatisch weiter.',
    })
  })

  test('posts that the user reported as deleted are no longer live', () => {
    const publication = { channels: { tiktok: live }, deletionReport: { channels: ['tiktok'] } }
    expect(publicationStatus(publication).status).toMatchObject({
      state: 'cancelled',
      label: 'Als gelöscht gemeldet',
      summary: null,
    })
  })

  test('only the Short of a planned post waits for its own account', () => {
    const planned = { id: '1', state: 'scheduled', slotAt: '2026-10-27T09:00:00.000Z' } as const
    const told = (channel: string) => {
      const post = {
        status: 'scheduled',
        channels: { tiktok: { status: 'ready' } },
        youtubeEnabled: true,
        youtube: { status: 'waiting-social' },
        planned,
        signedOut: [channel],
      } as const
      return publicationStatus(post).status.detail
    }
    expect(told('tiktok')).toBe('Melde das Konto an, dann geht der Beitrag raus.')
    expect(told('youtube')).toBe('Melde das Konto an, sonst geht der Beitrag ohne Short raus.')
  })

  test('one for YouTube alone waits for its start', () => {
    const publication = { status: 'youtube-only', youtubeOnlyPreparation: true, youtubeEnabled: true }
    for (const youtube of [undefined, { status: 'waiting-social' }]) {
      const { status, channels } = publicationStatus({ ...publication, youtube })
      for (const each of [status, ...channels.map((channel) => channel.status)]) {
        expect(each).toMatchObject({ state: 'waiting', detail: 'Bereit für den YouTube-Start.' })
      }
    }
    const inLine = { ...publication, youtube: { status: 'rendered-waiting-social' } }
    const besideStopped = { ...inLine, status: 'blocked', cancelledAt: 'then', channels: { tiktok: live } }
    for (const released of [inLine, besideStopped]) {
      const short = publicationStatus(released).channels.find(({ channel }) => channel === 'youtube')
      expect(short?.status).toMatchObject({ label: 'Wartet', detail: '' })
    }
    const repeated = { status: 'youtube-only', youtubeOnlyRepublish: true }
    const besideOthers = { status: 'published', channels: { tiktok: live } }
    for (const sent of [publication, repeated, besideOthers]) {
      const { status } = publicationStatus({ ...sent, youtube: { status: 'queued' } })
      expect(status).toMatchObject({ state: 'waiting', detail: 'Wartet auf den Videostart.' })
    }
  })

  test('a record marked as published without any channel is no success', () => {
    expect(publicationStatus({ status: 'published' }).status.state).toBe('uncertain')
  })
})

test('a post that was to be looked at again asks for its owner once that time has come', () => {
  const channels = { tiktok: { status: 'ready' } }
  const post = { channels, scheduledAt: '2026-12-02T10:00:00Z', scheduleMode: 'review-at-due-time' } as const
  expect(publicationStatus({ ...post, status: 'scheduled' }).status.state).toBe('waiting')
  expect(publicationStatus({ ...post, status: 'ready' }).status.state).toBe('needs-you')
  expect(publicationStatus({ ...post, status: 'ready', scheduledAt: null }).status.state).toBe('waiting')
})
