import { expect, test } from 'vitest'
import { publicationStatus } from '../status/publication-status.ts'
import { publicationHistoryState } from './publication-history.ts'
import { publicationQueueMessage, publicationStatusLabel } from './publication-messages.ts'
import { blocksPublicationQueue } from './publication-state.ts'
import type { ChannelRecord, PublicationRecord } from './publication-types.ts'

// Every state that a publication with two channels and a Short can be in.

const proof = { confirmation: 'explicit-success' }
const live: ChannelRecord = { status: 'published', ...proof }
const unsent: ChannelRecord[] = [{ status: 'ready' }, { status: 'scheduled' }, { status: 'blocked' }]
const perhapsSent: ChannelRecord[] = [
  { status: 'submitting' },
  { status: 'published' },
  { status: 'pending-review' },
  { status: 'uncertain' },
  { status: 'uncertain', autoConfirm: { status: 'checking' } },
  { status: 'uncertain', autoConfirm: { status: 'stopped' } },
  { status: 'failed' },
  { status: 'reported' },
]
const shorts: (ChannelRecord | undefined)[] = [
  undefined,
  { status: 'queued' },
  { status: 'uploading' },
  { status: 'upload-ambiguous' },
  { status: 'failed', failurePhase: 'during-upload', error: 'login-required' },
  { status: 'published', providerVideoId: 'v' },
]
const statuses = ['ready', 'scheduled', 'publishing', 'published', 'uncertain', 'blocked']
const states = [live, ...unsent, ...perhapsSent]

const publications = statuses.flatMap((status) =>
  states.flatMap((tiktok) =>
    states.flatMap((instagram) =>
      shorts.map(
        (youtube): PublicationRecord => ({ status, draftId: 'a', channels: { tiktok, instagram }, youtube }),
      ),
    ),
  ),
)

const isProven = (state: ChannelRecord) => 'confirmation' in state || 'providerVideoId' in state
const channelsOf = ({ channels, youtube }: PublicationRecord) =>
  [channels?.tiktok, channels?.instagram, youtube].filter((state) => state !== undefined && state !== null)
const textsOf = (publication: PublicationRecord) => [
  publicationStatusLabel(publication),
  publicationQueueMessage(publication),
  publicationHistoryState(publication).label,
]

test('only proof of every post reads as a success', () => {
  const claimed = publications.filter(
    (publication) =>
      !channelsOf(publication).every(isProven) &&
      (/Veröffentlicht und bestätigt|ist abgeschlossen|Alle Kanäle bestätigt/.test(
        textsOf(publication).join(),
      ) ||
        publicationStatus(publication).status.state === 'succeeded'),
  )
  expect(claimed).toEqual([])
})

test('a post that may be out is never said to be unsent, nor offered to be sent', () => {
  const offersSending = /Ein Klick startet|Bereit zur Freigabe|Vor dem Senden gestoppt|Noch nicht gesendet/
  const misleading = publications.filter(
    (publication) =>
      Object.values(publication.channels ?? {}).some((state) => perhapsSent.includes(state!)) &&
      offersSending.test(textsOf(publication).join()),
  )
  expect(misleading).toEqual([])
})

test('whoever has to act is told one next step', () => {
  const silent = publications
    .map((publication) => publicationStatus(publication).status)
    .filter(({ state, next }) => ['needs-you', 'failed', 'uncertain'].includes(state) && !next)
  expect(silent).toEqual([])
})

test('an unclear channel holds back every attempt that could repeat it', () => {
  for (const other of [live, ...unsent]) {
    const unclear = { status: 'uncertain', draftId: 'a', imageHashes: ['1'] }
    const publication = { ...unclear, channels: { tiktok: { status: 'uncertain' }, instagram: other } }
    expect(blocksPublicationQueue(publication)).toBe(true)
    expect(blocksPublicationQueue(publication, { channels: ['instagram', 'tiktok'] })).toBe(true)
    expect(blocksPublicationQueue(publication, { draftId: 'a', imageHashes: ['1'] })).toBe(true)
  }
})
