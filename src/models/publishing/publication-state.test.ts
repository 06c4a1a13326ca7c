import { describe, expect, test } from 'vitest'
import '../../locales/english-texts.ts'
import { translate } from '../../locales/translate.ts'
import { HAS_SLEPT } from './asked-hours-ago.ts'
import { hasStrongPublicationProof, isCanonicalPlatformPostUrl } from './publication-evidence.ts'
import { publicationBlockReason, publicationIssue } from './publication-issues.ts'
import { publicationQueueMessage, publicationStatusLabel } from './publication-messages.ts'
import {
  blocksPublicationQueue,
  projectPublicationChannel,
  projectPublicationSummary,
  publicationNeedingAttention,
} from './publication-state.ts'
import type { ChannelRecord, PublicationRecord } from './publication-types.ts'

const INSTAGRAM_POST = 'https://www.instagram.com/p/Cabc_1-2/'
const live: ChannelRecord = { status: 'published', url: 'https://www.tiktok.com/@radarez/photo/73' }
const liveInstagram: ChannelRecord = { status: 'published', url: INSTAGRAM_POST }

describe('an address of a post', () => {
  const addresses: [address: string, channel: string, isPost: boolean][] = [
    ['https://www.tiktok.com/@radarez/photo/73?lang=de#top', 'tiktok', true],
    ['https://tiktok.com/@radarez/photo/73', 'tiktok', false],
    ['http://www.tiktok.com/@radarez/photo/73', 'tiktok', false],
    ['https://www.tiktok.com/@radarez', 'tiktok', false],
    ['https://www.tiktok.com/@radarez/photo/abc', 'tiktok', false],
    ['https://www.tiktok.com.example.org/@radarez/photo/73', 'tiktok', false],
    [INSTAGRAM_POST, 'instagram', true],
    ['https://www.instagram.com/radarez/p/Cabc/', 'instagram', false],
    [INSTAGRAM_POST, 'tiktok', false],
    ['@radarez', 'tiktok', false],
  ]
  for (const [address, channel, isPost] of addresses) {
    test(`${address} ${isPost ? 'is' : 'is not'} one on ${channel}`, () => {
      expect(isCanonicalPlatformPostUrl(address, channel)).toBe(isPost)
    })
  }
})

test('a stored confirmation decides alone, and a bare signal needs the confirmed flag', () => {
  const receipt = { signal: 'explicit-success', confirmed: true }
  expect(hasStrongPublicationProof({ confirmation: 'verified-pending-post', receipt })).toBe(false)
  expect(hasStrongPublicationProof({ confirmation: 'explicit-success' })).toBe(true)
  expect(hasStrongPublicationProof({ signal: 'verified-post' })).toBe(false)
  expect(hasStrongPublicationProof({ signal: 'verified-post', confirmed: true })).toBe(true)
  expect(hasStrongPublicationProof({ receipt })).toBe(true)
})

describe('the row of a channel', () => {
  const rows: [name: string, state: ChannelRecord, channel: string, kind: string, status: string][] = [
    ['proof confirms', live, 'tiktok', 'confirmed', 'Bestätigt'],
    [
      'a profile page does not',
      { ...live, url: 'https://www.tiktok.com/@a' },
      'tiktok',
      'unknown',
      'Versand ungeklärt',
    ],
    [
      'a Short with a slash too many does not',
      { status: 'published', url: 'https://www.youtube.com/shorts/a/' },
      'youtube',
      'unknown',
      'Versand ungeklärt',
    ],
    ['a review without proof goes on', { status: 'pending-review' }, 'tiktok', 'review', 'In Prüfung'],
    [
      'a failed upload that never began can start again',
      { status: 'failed', failurePhase: 'before-upload' },
      'youtube',
      'blocked',
      'Upload nicht gestartet',
    ],
    [
      'a login that was lost during the upload may have sent something',
      { status: 'failed', failurePhase: 'during-upload', error: 'login-required' },
      'youtube',
      'unknown',
      'Gestoppt',
    ],
    ['any other failure may have sent something', { status: 'failed' }, 'instagram', 'unknown', 'Gestoppt'],
    [
      'a deleted post keeps its history',
      { ...live, deletionState: 'historical' },
      'tiktok',
      'historical',
      'Als gelöscht gemeldet',
    ],
    ['nothing stored is unknown', {}, 'tiktok', 'unknown', 'Status unbekannt'],
  ]
  for (const [name, state, channel, kind, status] of rows) {
    test(name, () => {
      expect(projectPublicationChannel(state, channel)).toMatchObject({
        kind,
        status,
        confirmed: kind === 'confirmed',
        active: false,
      })
    })
  }
})

test('a publication whose only channel was left out has nothing confirmed', () => {
  expect(projectPublicationSummary({ channels: { tiktok: { status: 'not-selected' } } })).toMatchObject({
    current: [],
    allConfirmed: false,
    label: 'Veröffentlichung prüfen',
  })
})

describe('the label of a publication', () => {
  const labels: [publication: PublicationRecord, label: string][] = [
    [{}, 'Status unbekannt'],
    [{ status: 'published', channels: { tiktok: live } }, 'Veröffentlicht und bestätigt'],
    [{ status: 'published' }, 'Veröffentlichung gemeldet · Link nicht bestätigt'],
    [
      { status: 'published', channels: { tiktok: { status: 'ready' } } },
      'Veröffentlichung gemeldet · Link nicht bestätigt',
    ],
    [
      { status: 'published', channels: { tiktok: live, instagram: { status: 'ready' } } },
      'Teilweise veröffentlicht · ein Kanal offen',
    ],
    [
      { status: 'uncertain', channels: { tiktok: live, instagram: { status: 'uncertain' } } },
      'Teilweise veröffentlicht · Instagram ungeklärt, nicht erneut senden',
    ],
    [
      { status: 'uncertain', channels: { tiktok: { status: 'published' }, instagram: { status: 'ready' } } },
      'Versand ungeklärt · nicht erneut senden',
    ],
    [
      { status: 'publishing', channels: { tiktok: live, instagram: { status: 'ready' } } },
      'Veröffentlichung läuft',
    ],
    [
      { status: 'uncertain', channels: { tiktok: live, instagram: { status: 'reported' } } },
      'Manuell veröffentlicht · Nachweis ausstehend',
    ],
    [
      { status: 'published', channels: { instagram: liveInstagram }, youtube: { status: 'queued' } },
      'Fotobeiträge bestätigt · YouTube wartet auf Social-Beiträge',
    ],
    [
      {
        status: 'published',
        channels: { instagram: liveInstagram, tiktok: { status: 'blocked' } },
        youtube: { status: 'rendering' },
      },
      'YouTube läuft',
    ],
    [{ status: 'youtube-only' }, 'Noch nicht gestartet'],
    [{ status: 'youtube-only', youtube: { status: 'rendering' } }, 'Video wird erstellt'],
  ]
  for (const [publication, label] of labels) {
    test(`${JSON.stringify(publication)} reads "${label}"`, () => {
      expect(publicationStatusLabel(publication)).toBe(label)
    })
  }
})

test('the sentence on a publication names what can still be sent', () => {
  const publication = {
    status: 'uncertain',
    title: 'Ruhe',
    youtubeEnabled: true,
    youtubeStartPolicy: 'after-social-attempts',
    channels: { tiktok: { status: 'uncertain' }, instagram: { status: 'blocked' } },
  }
  expect(publicationQueueMessage(publication)).toBe(
    'Ein Kanalergebnis für „Ruhe“ muss noch geprüft werden. Instagram ist separat fortsetzbar. YouTube startet nach dem Ende aller ausgewählten Social-Versuche, auch wenn ein Ergebnis ungeklärt bleibt.',
  )
  expect(publicationQueueMessage(undefined)).toContain(
    'Der Versand von „Gespeicherter Beitrag“ ist ungeklärt.',
  )
})

describe('the sentence on a publication fits its state', () => {
  const messages: [publication: PublicationRecord, german: string, english: string][] = [
    [
      {
        status: 'ready',
        title: 'Ruhe',
        channels: { tiktok: { status: 'uncertain' }, instagram: { status: 'ready' } },
      },
      'Ein Kanalergebnis für „Ruhe“ muss noch geprüft werden. Instagram ist separat fortsetzbar.',
      'One channel result for “Ruhe” still needs to be checked. Instagram can be continued separately.',
    ],
    [
      { status: 'blocked', channels: { tiktok: { status: 'blocked' }, instagram: { status: 'ready' } } },
      'TikTok und Instagram wurden vor dem Senden angehalten. Die freigegebenen Slides sind gespeichert und können für diese Kanäle fortgesetzt werden.',
      'TikTok and Instagram were paused before sending. The approved slides are saved, so you can resume these channels.',
    ],
    [
      { status: 'scheduled', channels: { tiktok: { status: 'ready' } } },
      'Geplant · vor dem Posten bestätigen',
      'Scheduled · confirm before posting',
    ],
    [
      { status: 'youtube-only', youtubeOnlyPreparation: true },
      'Bereit für den ausdrücklichen YouTube-Start.',
      'Ready to start YouTube manually.',
    ],
  ]
  for (const [publication, german, english] of messages) {
    test(german, () => {
      expect(publicationQueueMessage(publication)).toBe(german)
      expect(translate('en', german)).toBe(english)
    })
  }
})

test('the sentence on a post under review is English from end to end', () => {
  const url = live.url as string
  const message = publicationQueueMessage({
    youtubeEnabled: true,
    channels: {
      tiktok: {
        status: 'pending-review',
        confirmation: 'verified-pending-post',
        contentMatched: true,
        url,
        verification: { source: 'tiktok-studio-row', captionMatched: true, underReview: true },
      },
      instagram: { status: 'ready' },
    },
  })
  expect(translate('en', message)).toBe(
    "TikTok accepted the post and is still checking public visibility. Instagram can continue now; you can still control the channel separately. You can still start YouTube separately while the social review is open. The accepted TikTok post won't be sent again.",
  )
})

describe('an unresolved publication', () => {
  const open: PublicationRecord = {
    status: 'uncertain',
    draftId: 'a',
    imageHashes: ['1', '2'],
    channels: { tiktok: { status: 'uncertain' }, instagram: { status: 'ready' } },
  }
  const attempts = [
    {
      name: 'the same slides on the unclear channel',
      attempt: { draftId: 'a', imageHashes: ['1', '2'], channels: ['tiktok'] },
      blocks: true,
    },
    {
      name: 'a channel that was never sent to',
      attempt: { draftId: 'a', channels: ['instagram'] },
      blocks: false,
    },
    { name: 'another draft', attempt: { draftId: 'b', channels: ['tiktok'] }, blocks: false },
    {
      name: 'other slides',
      attempt: { draftId: 'a', imageHashes: ['2', '1'], channels: ['tiktok'] },
      blocks: false,
    },
  ]
  for (const { name, attempt, blocks } of attempts) {
    test(`${blocks ? 'holds back' : 'lets through'} ${name}`, () => {
      expect(blocksPublicationQueue(open, attempt)).toBe(blocks)
      expect(blocksPublicationQueue({ ...open, status: 'publishing' }, attempt)).toBe(true)
    })
  }
})

test('attention goes to the newest open publication whose draft has not gone out since', () => {
  const at = (day: number) => `2026-10-0${day}T10:00:00.000Z`
  const open = { id: 'open', draftId: 'a', status: 'uncertain', createdAt: at(2) }
  const older = { id: 'older', status: 'blocked', createdAt: at(1) }
  const sent = { id: 'sent', draftId: 'a', status: 'published', channels: { tiktok: live } }
  expect(publicationNeedingAttention([older, open, { ...sent, createdAt: at(1) }])?.id).toBe('open')
  expect(publicationNeedingAttention([older, open, { ...sent, createdAt: at(3) }])?.id).toBe('older')
  expect(publicationNeedingAttention([{ ...sent, createdAt: at(3) }])).toBeUndefined()
})

test('raw errors become plain sentences, the more telling reason first', () => {
  const blocked = (error: string) => publicationBlockReason({ status: 'blocked', error }, 'instagram')
  expect(blocked('Captcha, login-required')).toContain('Zielkonto')
  expect(blocked('Post-Composer ist nicht verfügbar')).toContain('Es wurde nichts gesendet.')
  expect(
    publicationBlockReason({ status: 'blocked', error: 'Post-Composer ist nicht verfügbar' }, 'tiktok'),
  ).toContain('Dieser Kanal wurde vor dem Senden angehalten.')
  expect(publicationIssue('HTTP 401 beim Login')).toContain('Die Anmeldung für diesen Schritt')
  expect(publicationIssue('Login timeout')).toContain('Die Verbindung zur Plattform')
  expect(publicationIssue('')).toBe('')
  // Whoever presses on a second device is told of the first, not of a failed step.
  expect(publicationIssue(publicationQueueMessage({ status: 'publishing' }))).toBe(
    'Gerade wird schon ein Beitrag veröffentlicht. Ein zweiter Versand wurde nicht gestartet.',
  )
  // Nor is whoever has said themselves that it isn't to be sent, or closed their computer over it.
  for (const answer of [
    HAS_SLEPT,
    'Von dir abgebrochen. Nichts wurde gesendet.',
    'Nicht gesendet: Dieser Beitrag wurde schon von Hand gepostet.',
  ]) {
    expect(publicationIssue(answer)).toBe(answer)
  }
})
