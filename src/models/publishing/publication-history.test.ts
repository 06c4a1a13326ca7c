import { describe, expect, test } from 'vitest'
import { publicationChannelStatus } from '../status/publication-status.ts'
import { publicationChannelDeletionState } from './deletion-state.ts'
import { publicationDiagnostics } from './publication-diagnostics.ts'
import {
  groupPublicationOccurrences,
  publicationDisplayMedia,
  publicationGroupMatchesFilter,
  publicationGroupMatchesQuery,
} from './publication-groups.ts'
import {
  publicationAttentionItems,
  publicationChannelLabel,
  publicationDisplayChannels,
  publicationHistoryState,
} from './publication-history.ts'
import type { ChannelRecord, PublicationRecord } from './publication-types.ts'

const live: ChannelRecord = { status: 'published', confirmation: 'explicit-success' }
const short: ChannelRecord = { status: 'published', providerVideoId: 'v' }
const deletionReport = { reportedAt: '2026-10-05T10:00:00.000Z', channels: ['tiktok', 'instagram'] }

describe('what became of an attempt', () => {
  const attempts: [publication: PublicationRecord, label: string, group: string][] = [
    [
      { deletionReport, channels: { tiktok: live }, youtube: short },
      'Aktuelle Kanäle bestätigt',
      'published',
    ],
    [{ deletionReport }, 'Als gelöscht gemeldet', 'history'],
    [{ status: 'publishing' }, 'In Arbeit', 'progress'],
    [{ status: 'blocked' }, 'Vor dem Senden gestoppt', 'review'],
    [
      { channels: { tiktok: { status: 'published', url: 'https://www.tiktok.com/@a' } } },
      'Ergebnis ungeklärt',
      'review',
    ],
    [
      { channels: { tiktok: { status: 'submitting' }, instagram: { status: 'blocked' } } },
      'In Arbeit · ein Kanal braucht Prüfung',
      'review',
    ],
    [
      { channels: { tiktok: { status: 'submitting' } }, youtube: { status: 'uploaded' } },
      'Plattform prüft',
      'progress',
    ],
    [
      {
        status: 'uncertain',
        channels: { tiktok: live, instagram: { status: 'uncertain', autoConfirm: { status: 'checking' } } },
      },
      'In Arbeit',
      'progress',
    ],
    [{ channels: { tiktok: { status: 'ready' }, instagram: live } }, 'Teilweise bestätigt', 'progress'],
    [{ channels: { tiktok: { status: 'ready' } } }, 'Noch nicht gesendet', 'progress'],
    [{ youtubeEnabled: true }, 'Status unbekannt', 'review'],
  ]
  for (const [publication, label, group] of attempts) {
    test(`${JSON.stringify(publication)} reads "${label}"`, () => {
      expect(publicationHistoryState(publication)).toMatchObject({ label, group })
    })
  }
})

test.each(['edited', 'away', 'posted', 'renamed'] as const)(
  'a planned post whose slideshow is %s is called the same as its channel',
  (slideshow) => {
    const channel: ChannelRecord = { status: 'ready' }
    const post = {
      status: 'scheduled',
      scheduledAt: '2027-01-02T10:00:00.000Z',
      scheduleMode: 'auto-at-slot',
      slideshow,
      channels: { tiktok: channel },
    }
    const { label } = publicationChannelStatus(channel, 'tiktok', post) ?? {}
    expect(publicationHistoryState(post).label).toBe(label)
    // Its Short goes out after it, or not at all.
    const withShort = { ...post, youtube: { status: 'waiting-social' } }
    expect(publicationHistoryState(withShort)).toMatchObject({ label, group: 'review' })
  },
)

test('a post that was to be looked at again is listed among those that need somebody once that time has come', () => {
  const post = {
    scheduledAt: '2026-12-02T10:00:00.000Z',
    scheduleMode: 'review-at-due-time',
    channels: { tiktok: { status: 'ready' } },
    youtube: { status: 'waiting-social' },
  }
  const waiting = publicationHistoryState({ ...post, status: 'scheduled' })
  // It doesn't go out by itself, unlike other planned ones.
  expect(waiting).toMatchObject({ group: 'progress', label: 'Geplant · vor dem Posten bestätigen' })
  expect(publicationHistoryState({ ...post, status: 'ready' }).group).toBe('review')
})

describe('a Short that was made again after its deletion', () => {
  const publication: PublicationRecord = {
    id: 'old',
    deletionReport: { reportedAt: '2026-10-05T10:00:00.000Z', channels: ['youtube'] },
  }
  const remade = { publicationId: 'new', originalPublicationId: 'old', recreateOf: 'old' }
  const cases: [createdAt: string, status: string, state: string][] = [
    ['2026-10-05T10:00:00.001Z', 'published', 'current'],
    ['2026-10-05T10:00:00.000Z', 'published', 'unknown'],
    ['2026-10-05T09:59:59.999Z', 'uploading', 'unknown'],
    ['2026-10-05T09:59:59.999Z', 'published', 'historical'],
    ['', 'published', 'unknown'],
  ]
  for (const [createdAt, status, state] of cases) {
    test(`created at "${createdAt}" and ${status} it is ${state}`, () => {
      expect(publicationChannelDeletionState(publication, 'youtube', { ...remade, createdAt, status })).toBe(
        state,
      )
    })
  }

  test('the report that names its video counts first', () => {
    const named = { youtubeDeletionReport: { providerVideoId: 'v' }, youtube: short }
    expect(publicationDisplayChannels(named)[0]?.[1].status).toBe('deleted')
    expect(publicationChannelDeletionState(named, 'youtube', { ...short, status: 'uncertain' })).toBe(
      'unknown',
    )
  })
})

test('a published channel without proof says so', () => {
  expect(publicationChannelLabel('tiktok', { status: 'published' })).toBe('Nachweis fehlt')
  expect(publicationChannelLabel('youtube', short)).toBe('Bestätigt')
  expect(publicationChannelLabel('tiktok', { status: 'preparing' })).toBe('Wird vorbereitet')
})

test('the latest activity of a channel or its Short comes first', () => {
  const items = publicationAttentionItems([
    { id: 'a', status: 'blocked', updatedAt: '2026-10-03T00:00:00Z' },
    { id: 'b', channels: { tiktok: live } },
    {
      id: 'c',
      createdAt: '2026-10-01T00:00:00Z',
      youtube: { status: 'uploading', updatedAt: '2026-10-04T00:00:00Z' },
    },
  ])
  expect(items.map(({ id }) => id)).toEqual(['c', 'a'])
})

describe('the attempts of a draft', () => {
  const attempts: PublicationRecord[] = [
    {
      id: '1',
      draftId: 'a',
      createdAt: '2026-10-01',
      updatedAt: '2026-10-09',
      status: 'blocked',
      fingerprint: 'f',
      images: ['/1.png'],
    },
    { id: '2', draftId: ' a ', createdAt: '2026-10-02', channels: { tiktok: live }, fingerprint: 'f' },
    { id: '3', draftId: 'a', workspaceId: 'zwei', createdAt: '2026-10-03' },
    { id: '4' },
    { id: '5' },
  ]
  const groups = groupPublicationOccurrences(attempts)

  test('stand together by draft and brand, the newest creation first', () => {
    expect(groups.map(({ occurrences }) => occurrences.map(({ id }) => id))).toEqual([
      ['3'],
      ['2', '1'],
      ['4'],
      ['5'],
    ])
  })

  test('stand above those that were made later and sent earlier', () => {
    const planned = { id: '7', createdAt: '2026-09-01', startedAt: '2026-10-05' }
    expect(groupPublicationOccurrences([...attempts, planned])[0]?.latest.id).toBe('7')
  })

  test('are found by the latest state, by an older one that needs review, and by title', () => {
    const group = groups[1]!
    expect(publicationGroupMatchesFilter(group, 'published')).toBe(true)
    expect(publicationGroupMatchesFilter(group, 'review')).toBe(true)
    expect(publicationGroupMatchesFilter(group, 'progress')).toBe(false)
    expect(publicationGroupMatchesQuery(group, ' ÜBER ', ({ id }) => (id === '1' ? 'Überblick' : ''))).toBe(
      true,
    )
    expect(publicationGroupMatchesQuery(group, 'x')).toBe(false)
  })

  test('show the one that went out, not a newer one that was prepared beside it', () => {
    const beside = { id: '6', draftId: 'a', createdAt: '2026-10-04', status: 'blocked', replacedBy: '2' }
    const [, group] = groupPublicationOccurrences([...attempts, beside])
    expect(group).toMatchObject({ latest: { id: '2' }, latestState: { group: 'published' } })
  })

  test('show the planned one that brought the Short after another attempt at it had stopped', () => {
    const youtube = { status: 'failed', failurePhase: 'before-upload' }
    const since = { id: '6', draftId: 'a', createdAt: '2026-10-04', status: 'youtube-only', youtube }
    const latestWith = (takenChannels?: string[]) =>
      groupPublicationOccurrences([...attempts, { ...since, takenChannels }]).find(
        ({ key }) => key === 'draft:main:a',
      )
    expect(latestWith()).toMatchObject({ latest: { id: '6' }, latestState: { group: 'review' } })
    const group = latestWith(['youtube'])
    expect(group).toMatchObject({ latest: { id: '2' }, latestState: { group: 'published' } })
    expect(group?.reviewOccurrences.map(({ id }) => id)).toEqual(['1'])
  })

  test('share pictures only when their content is the same', () => {
    const group = groups[1]!
    expect(publicationDisplayMedia(group)).toEqual({ images: ['/1.png'], hashes: [], slideCount: 1 })
    const other = { ...group, latest: { ...group.latest, fingerprint: 'g' } }
    expect(publicationDisplayMedia(other).slideCount).toBe(0)
  })
})

test('the support snapshot holds no text, address or foreign id', () => {
  const snapshot = publicationDiagnostics({
    id: 'a/b',
    workspaceId: 'main',
    title: 'Geheim',
    transport: 'phone',
    createdAt: '2026-10-01T00:00:00Z',
    imageHashes: ['x', 'y'],
    channels: {
      tiktok: { status: 'uncertain', url: 'https://geheim.example', error: 'timeout geheim' },
      pinterest: live,
    },
  })
  expect(JSON.parse(snapshot)).toEqual({
    app: 'Dividaro',
    publicationId: null,
    workspaceId: 'main',
    updatedAt: '2026-10-01T00:00:00.000Z',
    transport: 'unknown',
    slides: 2,
    channels: [
      {
        channel: 'tiktok',
        status: 'Versand ungeklärt',
        confirmed: false,
        active: false,
        updatedAt: null,
        issue:
          'Die Verbindung zur Plattform wurde unterbrochen. Der zuletzt gesicherte Stand bleibt erhalten.',
      },
    ],
  })
})
