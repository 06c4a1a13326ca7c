import { expect, test } from 'vitest'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { hasShortSince } from './short-since.ts'
import type { VideoWorkRecord } from './video-services.ts'

/** In minutes, as the owner of a slideshow lives through them. */
interface Post {
  id: string
  reviewed: number
  slides: 'A' | 'B'
  film?: string
  sent?: number
  again?: string
  stopped?: boolean
  short?: Partial<VideoWorkRecord> & { at?: number }
}

const at = (minutes: number) => new Date(Date.UTC(2026, 0, 5, 9, minutes)).toISOString()

const stored = ({ id, reviewed, slides, film, sent, again, stopped }: Post) =>
  ({
    id,
    draftId: 'deck',
    youtubeEnabled: true,
    youtubeChannelId: 'UCguterkaffee',
    createdAt: at(reviewed),
    imageHashes: [slides],
    ...(film && { videoProject: { planHash: film } }),
    ...(sent !== undefined && { startedAt: at(sent) }),
    ...(again && { republishOf: again }),
    ...(stopped && { cancelledAt: at(reviewed) }),
  }) as StoredPublication

const first: Post = { id: 'first', reviewed: 1, slides: 'A' }
const corrected: Post = { id: 'corrected', reviewed: 5, slides: 'B' }
const out = (minutes: number) => ({ status: 'published', at: minutes })
const released = (minutes: number) => ({ youtubeStartApproval: { approvedAt: at(minutes) } })

test.each<[string, Post, Post[], 'goes' | 'stays']>([
  // The corrected version waits for its time.
  ['the first one was out before', corrected, [{ ...first, sent: 1, short: out(2) }], 'goes'],
  ['the first one took long', corrected, [{ ...first, sent: 1, short: out(6) }], 'goes'],
  [
    'the first one is released after a stop',
    corrected,
    [{ ...first, short: { ...out(8), ...released(7) } }],
    'goes',
  ],
  ['the first one goes on', corrected, [{ ...first, sent: 7, short: { status: 'rendering' } }], 'goes'],
  [
    'the first one is sent again',
    corrected,
    [first, { ...first, id: 'again', reviewed: 7, again: 'first', sent: 7, short: out(8) }],
    'goes',
  ],
  [
    'the first film of the same slides is sent again',
    { ...first, id: 'film', reviewed: 5, film: 'new' },
    [{ ...first, film: 'old', short: { ...out(8), ...released(7) } }],
    'goes',
  ],
  [
    'it was sent from another window',
    corrected,
    [{ ...corrected, id: 'twin', sent: 7, short: out(8) }],
    'stays',
  ],
  // The first one waits for its time, or goes on.
  ['its correction is out', first, [{ ...corrected, sent: 6, short: out(7) }], 'stays'],
  [
    'its correction is on its way',
    first,
    [{ ...corrected, sent: 6, short: { status: 'rendering' } }],
    'stays',
  ],
  ['its correction is only planned', first, [{ ...corrected, short: { status: 'waiting-social' } }], 'goes'],
  [
    'its correction was stopped',
    first,
    [{ ...corrected, sent: 6, stopped: true, short: { status: 'waiting-social' } }],
    'goes',
  ],
  // The first one is sent again by name.
  [
    'its correction was out by then',
    { ...first, id: 'again', reviewed: 9, again: 'first' },
    [first, { ...corrected, sent: 6, short: out(7) }],
    'goes',
  ],
  [
    'its correction came out since',
    { ...first, id: 'again', reviewed: 9, again: 'first' },
    [first, { ...corrected, sent: 8, short: out(10) }],
    'stays',
  ],
  [
    'YouTube hides the one that it repeats, and is asked each hour',
    { ...first, id: 'again', reviewed: 9, again: 'first' },
    [
      {
        ...first,
        sent: 1,
        short: { status: 'failed', error: 'YouTube bestätigt private statt public Sichtbarkeit.', at: 59 },
      },
    ],
    'goes',
  ],
])('where %s, its Short still goes or stays', (_where, post, others, becomes) => {
  const works = [post, ...others].flatMap(({ id, short }) =>
    short ? [{ publicationId: id, status: 'queued', updatedAt: at(short.at ?? 0), ...short }] : [],
  )
  const posts = [post, ...others].map(stored)
  expect(hasShortSince(stored(post), posts, () => works) ? 'stays' : 'goes').toBe(becomes)
})
