/*
 * Pins down when a stored publication may go on or be posted again, and what is handed to the
 * desktop program once the service has answered. Two builders make a source and an answer whose
 * ids, fingerprints and request id match by default, so a test changes the few fields its rule
 * depends on. The rules for channels and slides are checked on plain objects and lists of posts.
 * The dispatch tests pass in their own request and publish functions, then look at both the
 * settled promise and whether the publish function was called.
 */
import { expect, test, vi } from 'vitest'
import { HAS_SLEPT } from '../models/publishing/asked-hours-ago.ts'
import type { ListedPublication } from '../models/publishing/listed-publication.ts'
import {
  canResumePublicationChannel,
  channelsWithSlides,
  dispatchRepublish,
  earlierNames,
  isLiveElsewhere,
  preselectedRepublishChannels,
  republishAvailability,
  sendRequest,
  unclearChannels,
  validateResumedPublication,
} from './publication-recovery.ts'

const proven = { status: 'published', url: 'https://www.instagram.com/p/abc/', confirmation: 'verified-post' }
/**
 * Fields replace whole top-level values. A test that passes `channels` loses both default
 * channels, so a channel it leaves out is not offered at all.
 */
const aPublication = (fields: Partial<ListedPublication> = {}): ListedPublication => ({
  id: 'p1',
  fingerprint: 'f1',
  workspaceId: 'main',
  status: 'uncertain',
  channels: { instagram: { status: 'ready' }, tiktok: { status: 'uncertain' } },
  ...fields,
})

test('only a channel that was surely never sent can go on, and only where it belongs', () => {
  const publication = aPublication()
  expect(canResumePublicationChannel(publication, 'instagram', 'main')).toBe(true)
  expect(canResumePublicationChannel(publication, 'tiktok', 'main')).toBe(false)
  // The brand is compared before the channel's steps, so even a ready channel stays closed to
  // another brand.
  expect(canResumePublicationChannel(publication, 'instagram', 'other')).toBe(false)
  // Instagram is still ready here; the status of the whole post alone takes the step away.
  expect(canResumePublicationChannel(aPublication({ status: 'published' }), 'instagram', 'main')).toBe(false)
})

test('an answer that would send more than was asked for never reaches a platform', () => {
  const source = aPublication()
  // Id, fingerprint and Instagram's ready state come from the defaults, and the check needs them
  // as much as the token and the channel list.
  const answer = aPublication({ status: 'ready', reviewToken: 'r', resumeChannels: ['instagram'] })
  const check = (changes: Partial<ListedPublication>) =>
    validateResumedPublication({ ...answer, ...changes }, source, 'instagram', 'main')
  expect(check({})).toMatchObject({ id: 'p1' })
  // Each entry breaks one condition. The first joins to "instagram,tiktok", which is not
  // "instagram", so one extra channel is enough to refuse.
  for (const wrong of [
    { resumeChannels: ['instagram', 'tiktok'] },
    { status: 'publishing' },
    { fingerprint: 'f2' },
    { reviewToken: null },
  ]) {
    expect(() => check(wrong)).toThrow('hat sich geändert')
  }
})

test('posting again starts with what lacks its post alone', () => {
  const channels = {
    tiktok: { status: 'uncertain' },
    instagram: { status: 'blocked' },
  }
  // TikTok is uncertain and may already have its post, so ticking it could double it.
  expect(preselectedRepublishChannels(aPublication({ channels }))).toEqual(['instagram'])
  expect(preselectedRepublishChannels(aPublication({ channels: { instagram: proven } }))).toEqual([])
  // Its corrected version went there.
  const corrected = { channels, status: 'uncertain', takenChannels: ['instagram'] }
  expect(preselectedRepublishChannels(aPublication(corrected))).toEqual([])
  // It is planned there: the earlier one would go out beside it.
  const [draftId, imageHashes, createdAt] = ['d', ['a', 'b'], '2026-12-01T09:00:00Z']
  const earlier = aPublication({ channels, draftId, imageHashes, createdAt })
  // This one has the draft but neither image hashes nor a drawn hash, so it does not count as the
  // same slides. It therefore stays among the rivals that can overtake the earlier post.
  const planned = aPublication({
    ...{ id: 'p2', draftId: 'd', createdAt: '2026-12-01T10:00:00Z', status: 'scheduled' },
    channels: { instagram: { status: 'ready' } },
  })
  expect(preselectedRepublishChannels(earlier, [planned, earlier])).toEqual([])
  // Sent again, it failed there once more.
  const again = { ...earlier, id: 'p3', createdAt: '2026-12-01T10:00:00Z', status: 'blocked' }
  // With the same image hashes, this attempt is judged by its state on the channel instead.
  // Blocked there, it is neither out nor planned, so Instagram is still lacking.
  expect(preselectedRepublishChannels(earlier, [again, earlier])).toEqual(['instagram'])
  const underReview = { status: 'pending-review' }
  expect(preselectedRepublishChannels(aPublication({ channels: { tiktok: underReview } }))).toEqual([])
})

test('a channel whose post was deleted has its post again once a new one brought the same slides there', () => {
  const imageHashes = ['a', 'b']
  const deleted = { ...proven, deletedAt: '2026-12-31T10:00:00Z' }
  const earlier = aPublication({ imageHashes, channels: { instagram: deleted } })
  const isThere = (status: string) => {
    // Link and confirmation are the same in both runs and only the status differs, which shows
    // that a link alone does not make a post live.
    const next = aPublication({ id: 'p2', imageHashes, channels: { instagram: { ...proven, status } } })
    return isLiveElsewhere(earlier, 'instagram', [next, earlier])
  }
  expect([isThere('blocked'), isThere('published')]).toEqual([false, true])
})

const refusedShort = { status: 'failed', retry: true, failurePhase: 'before-upload' }
const unclear = { tiktok: { status: 'uncertain', autoConfirm: { status: 'stopped' } } }
/**
 * Covers YouTube and TikTok at once, so the same second post serves every row of the table.
 */
const sentAgain = { youtube: { status: 'published', providerVideoId: 'v' }, channels: { tiktok: proven } }
test.each([
  ['a refused Short', 'youtube', { youtube: refusedShort, takenChannels: ['youtube'] }, true],
  ['an unclear post', 'tiktok', { channels: unclear }, true],
  // It may be there twice: its owner was asked to look.
  ['an unclear post after it', 'tiktok', { channels: unclear, createdAt: '2026-12-01T11:00:00Z' }, false],
])('beside one that brought the same slides, %s is called live where it is', (_, channel, fields, isLive) => {
  // Without image hashes, the two posts are matched by draft and drawn hash together.
  const slides = { draftId: 'd', drawnHash: 'h', status: 'published' }
  // The row's fields come last, so the third row moves this post from 09:00 to 11:00, behind the
  // other one of 10:00.
  const post = aPublication({ ...slides, channels: {}, createdAt: '2026-12-01T09:00:00Z', ...fields })
  const other = aPublication({ ...slides, id: 'p2', createdAt: '2026-12-01T10:00:00Z', ...sentAgain })
  expect(isLiveElsewhere(post, channel, [other, post])).toBe(isLive)
})

test('YouTube gets the same slides a second time as little as the others, whatever music goes with them', () => {
  // No account targets are given, so YouTube is the one channel that can come back, and it is
  // found through the Short alone.
  const draft = { draftId: 'd', drawnHash: 'h', accountTargets: {}, youtubeChannelId: 'UC1' }
  const taken = (status: string, post: Partial<ListedPublication> = {}) =>
    channelsWithSlides(draft, [
      aPublication({ draftId: 'd', drawnHash: 'h', youtubeChannelId: 'UC1', youtube: { status }, ...post }),
    ])
  expect(taken('published', { youtube: { status: 'published', providerVideoId: 'v' } })).toEqual(['youtube'])
  expect(taken('processing')).toEqual(['youtube'])
  // A Short in this state does not count as out, so it does not hold the slides' place.
  expect(taken('waiting-social')).toEqual([])
  expect(taken('processing', { youtubeChannelId: 'UC2' })).toEqual([])
  expect(taken('processing', { drawnHash: 'other' })).toEqual([])
})

test('whoever wants to post slides anew is told where nobody knows whether they have arrived', () => {
  const drawn = { draftId: 'd', drawnHash: 'h', accountTargets: {}, youtubeChannelId: 'UC1' }
  // Makes one post per status, all with the same slides and the same YouTube channel.
  const shorts = (...statuses: string[]) =>
    statuses.map((status, index) =>
      aPublication({
        ...{ id: `p${index}`, draftId: 'd', drawnHash: 'h', youtubeChannelId: 'UC1' },
        youtube: { status, ...(status === 'published' ? { providerVideoId: 'v' } : {}) },
      }),
    )
  expect(unclearChannels(drawn, shorts('upload-ambiguous'))).toEqual(['youtube'])
  // A channel is unclear only if every post that is or may be out there is in doubt; one published
  // Short settles it.
  expect(unclearChannels(drawn, shorts('upload-ambiguous', 'published'))).toEqual([])
})

test('slides that went out before their account was renamed are told under its earlier name', () => {
  // The profile id stays the same by default while the handle changes, which is how a renamed
  // account looks.
  const target = (expectedHandle: string, profileId = 'tt-1') => ({ tiktok: { profileId, expectedHandle } })
  const earlier = (state: object, accountTargets = target('old.shop')) =>
    earlierNames({ draftId: 'd', drawnHash: 'h', accountTargets: target('new.shop') }, [
      aPublication({ draftId: 'd', drawnHash: 'h', accountTargets, channels: { tiktok: state } }),
    ])
  expect(earlier(proven)).toEqual({ tiktok: 'old.shop' })
  expect(earlier({ ...proven, deletedAt: '2026-12-31T10:00:00Z' })).toEqual({})
  expect(earlier(proven, target('old.shop', 'tt-2'))).toEqual({})
  // Handles are compared after normalising, so a leading @ does not make an earlier name.
  expect(earlier(proven, target('@new.shop'))).toEqual({})
})

test('a running attempt shows the action disabled, an idle approved one not at all', () => {
  const availability = (status: string) => {
    const publication = aPublication({ status, channels: { tiktok: { status: 'ready' } } })
    // With nothing requested, all offered channels are looked at. Ready is neither an ended nor an
    // active status, hence hidden.
    const { visible, disabled } = republishAvailability(publication, undefined, 'main')
    return visible ? (disabled ? 'disabled' : 'offered') : 'hidden'
  }
  expect(['ready', 'publishing', 'published'].map(availability)).toEqual(['hidden', 'disabled', 'offered'])
})

test('a post whose Short was stopped once it was made can be sent again', () => {
  const isDisabled = (cancelled: boolean) => {
    // This status counts as active unless the Short was stopped. `youtubeEnabled` is needed below,
    // because otherwise YouTube is not among the channels whose state is looked at.
    const youtube = { status: 'rendered-waiting-social', cancelled }
    return republishAvailability(aPublication({ youtubeEnabled: true, youtube }), undefined, 'main').disabled
  }
  expect([isDisabled(false), isDisabled(true)]).toEqual([true, false])
})

/**
 * The republish fields repeat the id and fingerprint of the source and the request id used below.
 * No brand is set, which reads as "main".
 */
const anOccurrence = (fields: Partial<ListedPublication> = {}) => ({
  id: 'p2',
  fingerprint: 'f2',
  status: 'ready',
  reviewToken: 'r2',
  republishOf: 'p1',
  republishRequestId: 'q',
  republishSourceFingerprint: 'f1',
  republishChannels: ['tiktok'],
  ...fields,
})

/**
 * Leaving out `askedAt` passes undefined, so the dispatch falls back to the current time.
 */
function republish(answer: object, askedAt?: number) {
  // The id must be that of the occurrence: a start reported for another publication is refused as
  // unconfirmed.
  const publishNative = vi.fn(async () => ({ status: 'publishing' as const, publicationId: 'p2' }))
  const result = dispatchRepublish({
    source: aPublication(),
    channels: ['tiktok'],
    requestId: 'q',
    askedAt,
    workspaceId: 'main',
    request: async () => answer,
    publishNative,
    isCurrent: () => true,
  })
  // The promise is returned unawaited, so a test can expect a rejection and still look at the spy
  // afterwards.
  return { result, publishNative }
}

test('the new attempt is handed over once; a repeated request that already runs is not', async () => {
  const first = republish(anOccurrence())
  expect(await first.result).toMatchObject({ id: 'p2', status: 'publishing' })
  expect(first.publishNative).toHaveBeenCalledOnce()
  // Any status but ready is returned as it is, before the handover.
  const again = republish(anOccurrence({ status: 'publishing' }))
  expect(await again.result).toMatchObject({ status: 'publishing' })
  expect(again.publishNative).not.toHaveBeenCalled()
})

test('what a computer slept over while it looked at the accounts is not posted again hours later', async () => {
  // Eight hours in milliseconds. The refusal comes before the service is even asked.
  const { result, publishNative } = republish(anOccurrence(), Date.now() - 8 * 3_600_000)
  await expect(result).rejects.toThrow(HAS_SLEPT)
  expect(publishNative).not.toHaveBeenCalled()
})

test('whoever sends a post, on whichever page, can be asked whether they have posted it by hand', () => {
  expect(sendRequest(aPublication(), 'main')).toMatchObject({ isAtDesk: true })
})

test('an attempt with another channel than chosen is not sent', async () => {
  // Channel sets are compared sorted, so order does not matter but the additional Instagram does:
  // "instagram,tiktok" against "tiktok".
  const { result, publishNative } = republish(anOccurrence({ republishChannels: ['tiktok', 'instagram'] }))
  await expect(result).rejects.toThrow('passt nicht zu deiner Auswahl')
  expect(publishNative).not.toHaveBeenCalled()
})
