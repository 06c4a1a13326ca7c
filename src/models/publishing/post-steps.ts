import { accountHandle } from './account-handle.ts'
import { isReportedDeleted, publicationChannelDeletionState } from './deletion-state.ts'
import type { ListedPublication } from './listed-publication.ts'
import {
  channelsWithShort,
  hasStrongPublicationProof,
  isShortUnderWay,
  isVerifiedPendingReview,
  mayBeOut,
} from './publication-evidence.ts'
import { type ChannelRowKind, projectPublicationChannel } from './publication-state.ts'
import type { ChannelRecord } from './publication-types.ts'

// What may still be done with a post has one answer. Every screen draws its buttons from this table, and the service
// refuses what it doesn't list. A state without a step needs nobody.

export type PostStep =
  /** Sends what is prepared, or the Short that still waits. */
  | 'send'
  /** Sends to a channel that stopped before anything was sent there. */
  | 'continue'
  /** Gives it a time, or another one. */
  | 'plan'
  /** Opens the slideshow, of which something else is to go out: its present version, or to other channels. */
  | 'renew'
  /** Takes back its time, or ends the search for it on the platform. */
  | 'cancel'
  /** Stops what is being sent. */
  | 'stop'
  /** Opens the account in which it is, or should be. */
  | 'look'
  /** Names the post that it became. */
  | 'link'
  /** Says that its owner has posted it there by hand. */
  | 'by-hand'
  /** Signs in to its account again. */
  | 'reconnect'
  /** Posts the same once more, or on a further channel. */
  | 'again'
  /** Says that it is gone from one channel, which may then have another one. */
  | 'deleted'
  /** Takes that back. */
  | 'found'
  | 'trash'
  | 'restore'

/** What a phone can't do, for want of the program that sends. */
export const COMPUTER_ONLY: ReadonlySet<PostStep> = new Set(['stop', 'link', 'by-hand', 'deleted', 'found'])

/** A publication with what the service's list adds to it. */
export type ListedPost = Omit<ListedPublication, 'id'>

/** Where a channel of a post stands for a person. */
export type PostState =
  | ChannelRowKind
  | 'planned'
  /** Planned, but nobody is signed in to its account. */
  | 'signed-out'
  /** Planned, but another account was connected in the place of its own. */
  | 'exchanged'
  /** It has lost its time, and nothing was sent. */
  | 'missed'
  /** Its slideshow has been edited since the review. */
  | 'changed'
  /** One of its channels has the same slides already. */
  | 'posted'
  /** Its slideshow lies in the trash, or is gone. */
  | 'abandoned'
  /** A newer version has taken its place. */
  | 'replaced'
  /** Its owner stopped it. */
  | 'cancelled'
  | 'trashed'

/** The most pressing state comes first, and in each the most useful step. */
const STEPS: Readonly<Record<PostState, readonly PostStep[]>> = {
  trashed: ['restore'],
  changed: ['renew', 'cancel', 'again', 'trash'],
  posted: ['renew', 'cancel', 'again', 'trash'],
  abandoned: ['again', 'cancel', 'trash'],
  // Whoever has written other texts since wants these sent.
  missed: ['renew', 'plan', 'send', 'cancel', 'again', 'trash'],
  exchanged: ['renew', 'plan', 'cancel', 'send', 'again', 'trash'],
  'signed-out': ['reconnect', 'plan', 'cancel', 'send', 'again', 'trash'],
  blocked: ['reconnect', 'continue', 'plan', 'look', 'by-hand', 'again', 'trash'],
  waiting: ['renew', 'send', 'plan', 'stop', 'again', 'trash'],
  unknown: ['look', 'link', 'reconnect', 'again', 'trash'],
  manual: ['look', 'link', 'again', 'trash'],
  // It goes out by itself.
  planned: ['plan', 'cancel', 'send', 'renew', 'again', 'trash'],
  cancelled: ['continue', 'send', 'plan', 'by-hand', 'again', 'trash'],
  preparing: ['stop'],
  sending: ['stop'],
  rendering: ['stop'],
  checking: ['look', 'link', 'cancel', 'again', 'trash'],
  review: ['look', 'deleted', 'again', 'trash'],
  confirmed: ['look', 'deleted', 'again', 'trash'],
  historical: ['found', 'again', 'trash'],
  inactive: ['again', 'trash'],
  replaced: ['trash'],
}
const pressing = Object.keys(STEPS)
/** Possible with nearly every post, and seldom what it needs. */
const lastSteps: readonly PostStep[] = ['again', 'trash']
/** Never said of all channels at once. */
const ofOneChannel: readonly PostStep[] = ['by-hand', 'deleted', 'found']

interface Reason {
  /** German. */
  message: string
  code?: 'draft-changed' | 'not-ready'
}

const changed: Reason = {
  message: 'Der Entwurf wurde geändert. Bitte neu vorbereiten.',
  code: 'draft-changed',
}
/** Why a step is missing, where the state alone explains it; below, where only the step does. */
const REASONS: Readonly<Partial<Record<PostState, Reason>>> = {
  changed,
  abandoned: changed,
  planned: { message: 'Dieser Post ist schon geplant.' },
  posted: { message: 'Diese Slides wurden bereits gesendet oder gemeldet. Kein doppelter Versand.' },
  replaced: {
    message:
      'Diese ältere Vorschau wurde durch einen neueren veröffentlichten Beitrag ersetzt. Nicht erneut posten.',
    code: 'not-ready',
  },
  trashed: {
    message: 'Dieser Beitrag liegt im Papierkorb. Stelle ihn zuerst wieder her.',
    code: 'not-ready',
  },
}
const NOT_OFFERED = 'Dieser Versuch kann nicht fortgesetzt werden.'
/** Another window or a phone has just let one of its channels go on. */
const GOES_ON_ELSEWHERE =
  'Dieser Beitrag geht gerade auf einem anderen Kanal weiter. Danach kannst du diesen fortsetzen.'
const REFUSALS: Readonly<Partial<Record<PostStep, string>>> = {
  send: 'Dieser Versuch läuft bereits oder muss geprüft werden. Kein erneuter Versand.',
  plan: 'Zuerst die konkrete Vorschau vorbereiten.',
  cancel: 'Nur geplante Termine können abgebrochen werden.',
  stop: 'Diese Veröffentlichung läuft nicht mehr.',
  link: 'Nur ein Kanal mit ungeklärtem Versand kann mit einem Beitrag verknüpft werden.',
  again: 'Die ursprüngliche Veröffentlichung läuft noch. Warte auf ihren Abschluss.',
  deleted: 'Nur veröffentlichte Beiträge können als gelöscht gemeldet werden.',
  trash:
    'Ein aktiver Veröffentlichungsversuch oder laufender YouTube-Auftrag kann nicht in den Papierkorb gelegt werden.',
}

/** What runs keeps its post in one piece. */
const underWay: readonly PostState[] = ['rendering', 'preparing', 'sending']
const settled = ['ready', 'blocked', 'published', 'pending-review', 'uncertain', 'reported']

/** It was to go out by itself. */
export const isTimed = ({ scheduledAt, scheduleMode }: ListedPost) =>
  Boolean(scheduledAt) && scheduleMode === 'auto-at-slot'
/** Its owner wanted to look at it again by now. */
export const isToBeReviewed = (post: ListedPost): boolean =>
  post.status === 'ready' && Boolean(post.scheduledAt) && !isTimed(post)
const hasStopped = ({ status }: ListedPost) => status === 'blocked' || status === 'uncertain'
const isUnsent = (state: ChannelRecord | null | undefined) =>
  state?.status === 'ready' || state?.status === 'blocked'

/** Previews of earlier versions don't name what replaced them, but nothing else stops one that was never started. */
export function isReplaced({ replacedBy, status, startedAt, channels, youtube }: ListedPost): boolean {
  const states = Object.values(channels ?? {})
  return (
    Boolean(replacedBy) ||
    (status === 'blocked' &&
      !startedAt &&
      !youtube?.providerVideoId &&
      states.length > 0 &&
      states.every((state) => state?.status === 'ready'))
  )
}

/** Whether a Short that waits for the other channels may go out by itself. */
function mayStartShort(post: ListedPost): boolean {
  const social = Object.values(post.channels ?? {})
  const isAlone = Boolean(post.youtubeOnlyPreparation || post.youtubeOnlyRepublish) && social.length === 0
  const attemptsEnded =
    Boolean(post.startedAt) &&
    ['uncertain', 'blocked', 'published', 'publishing'].includes(post.status ?? '') &&
    social.length > 0 &&
    social.every((state) => settled.includes(state?.status ?? ''))
  const { status, cancelled } = post.youtube ?? {}
  // Once it is made, it goes out by itself, unless its owner has stopped it.
  const isSent = status === 'rendered-waiting-social' && !cancelled
  return (
    ['waiting-social', 'rendered-waiting-social'].includes(status ?? '') &&
    post.youtubeEnabled === true &&
    !post.deletionReport &&
    post.transport === 'desktop' &&
    !isSent &&
    (isAlone || attemptsEnded)
  )
}

/** It goes out next, and nobody is asked again. */
const isShortDue = ({ status, startedAt, youtubeStartPolicy, youtube }: ListedPost) =>
  // Sent alone, it waits until the one before it is made.
  (status === 'youtube-only' && ['queued', 'rendered-waiting-social'].includes(youtube?.status ?? '')) ||
  (Boolean(startedAt) &&
    (youtubeStartPolicy === 'after-social-attempts' || youtube?.status === 'rendered-waiting-social') &&
    status !== 'ready' &&
    status !== 'scheduled')

const stateIn = (post: ListedPost, channel: string): ChannelRecord | null | undefined =>
  channel === 'youtube' ? post.youtube : post.channels?.[channel]

/** Another post has brought the same slides there. */
export const isServed = ({ takenChannels }: ListedPost, channel: string): boolean =>
  takenChannels?.includes(channel) ?? false

/** A Short that was planned with others, which have gone out without it. Alone it gets no time: its owner sends it. */
const isLeftBehind = ({ status, scheduleMode }: ListedPost, state: ChannelRecord): boolean =>
  status === 'youtube-only' && scheduleMode === 'auto-at-slot' && state.status === 'waiting-social'

export function postState(post: ListedPost, channel: string): PostState {
  if (post.trashedAt) return 'trashed'
  const state = stateIn(post, channel)
  if (!state) return 'inactive'
  const deletionState = publicationChannelDeletionState(post, channel, state)
  const { kind } = projectPublicationChannel({ ...state, deletionState }, channel, post)
  if (channel === 'youtube' && state.cancelled && !isServed(post, channel)) {
    return isReplaced(post) ? 'replaced' : 'cancelled'
  }
  if (kind !== 'waiting' && kind !== 'blocked') return kind
  if (post.status === 'publishing' && channel !== 'youtube' && kind === 'waiting') return 'preparing'
  if (isReplaced(post)) return 'replaced'
  const isWhole = channel !== 'youtube' && post.slideshow === 'posted' && !post.takenChannels
  if (isWhole || isServed(post, channel)) return 'posted'
  // Of a Short that was begun, its own record tells: it may have been released again since.
  const isShortStopped = channel === 'youtube' && post.cancelledAt && state.status === 'waiting-social'
  if (state.cancelled || isShortStopped) return 'cancelled'
  // Its turn never came.
  if (kind === 'blocked' || (channel !== 'youtube' && hasStopped(post))) return 'blocked'
  if (isLeftBehind(post, state)) return 'missed'
  if (post.status !== 'ready' && post.status !== 'scheduled') return kind
  if (post.slideshow === 'edited' || post.slideshow === 'renamed') return 'changed'
  if (post.slideshow === 'away') return 'abandoned'
  if (post.signedOut?.includes(channel)) {
    return channel === 'youtube' && post.shortExchanged ? 'exchanged' : 'signed-out'
  }
  if (post.planned && ['missed', 'failed'].includes(post.planned.state)) return 'missed'
  if (post.planned) return 'planned'
  if (post.status === 'scheduled') return 'planned'
  return isTimed(post) ? 'missed' : 'waiting'
}

/** A new one is to take its place: it shows an earlier version of its slideshow, would double what is out, or can't
 * reach the channel of its Short any more. */
export function isOutdated(post: ListedPost): boolean {
  const short = postState(post, 'youtube')
  // A Short alone waits for its owner. One that is to be sent again may well be the earlier one.
  const isNew = post.youtubeOnlyPreparation === true && !post.youtubeOnlyRepublish
  const isPrepared = isNew && (short === 'waiting' || short === 'cancelled') && mayStartShort(post)
  if (short === 'exchanged' || (isPrepared && (post.isEarlierVersion || post.isEarlierFilm))) return true
  return Object.keys(post.channels ?? {}).some((channel) =>
    ['changed', 'posted', 'replaced'].includes(postState(post, channel)),
  )
}

/** Whether a channel would get what its owner has edited since: the slides, or the film of its video. */
export const showsEarlier = (post: ListedPost, channel: string): boolean => {
  const isVideo = channel === 'youtube' || (channel === 'instagram' && post.instagramMediaType === 'reel')
  return Boolean(post.isEarlierVersion || (isVideo && post.isEarlierFilm))
}

/** The same of what a new time would send. A Short that its owner has stopped stays behind. */
const wouldShowEarlier = (post: ListedPost): boolean =>
  channelsWithShort(post).some(([channel, state]) => {
    const goesAlong =
      channel === 'youtube' ? ['waiting', 'blocked'].includes(postState(post, channel)) : isUnsent(state)
    return goesAlong && showsEarlier(post, channel)
  })

const HOLD_WORDS: Readonly<Record<NonNullable<ListedPost['slideshow']>, string>> = {
  edited: 'Entwurf geändert',
  away: 'Entwurf gelöscht',
  posted: 'Slides schon gepostet',
  renamed: 'Konto geändert',
}

/** In a word, what became of a post's slideshow or account, so that it stays unsent. German. */
export const holdWord = ({ slideshow = 'edited' }: ListedPost): string => HOLD_WORDS[slideshow]

interface Renewal {
  /** German, as is the reason. */
  label: string
  reason: string
  /** Where the new version is for; none where its owner has to choose. */
  channels?: readonly string[]
}

const mayBeThere: readonly PostState[] = ['sending', 'checking', 'review', 'unknown', 'manual', 'confirmed']

/** Where a post is out already, nobody asked for another one. */
const channelsWithout = (post: ListedPost): string[] =>
  channelsWithShort(post).flatMap(([channel, state]) =>
    (mayBeOut(state) && !isReportedDeleted(post, channel)) || mayBeThere.includes(postState(post, channel))
      ? []
      : [channel],
  )

/** What "renew" is called, and why it is needed. */
export function renewal(post: ListedPost): Renewal {
  if (post.slideshow === 'posted') {
    return { label: 'Andere Kanäle wählen', reason: 'Einer der Kanäle hat diese Slides schon.' }
  }
  const channels = channelsWithout(post)
  return post.slideshow === 'renamed' || (!post.slideshow && post.shortExchanged)
    ? {
        label: 'Mit jetzigem Konto prüfen',
        reason: 'Verbunden ist jetzt ein anderes Konto oder ein anderer Kontoname als bei der Freigabe.',
        channels,
      }
    : {
        label: 'Neue Version prüfen',
        reason: 'Dieser Beitrag zeigt noch die frühere Version.',
        channels,
      }
}

const openEnds: readonly PostState[] = ['unknown', 'manual', 'blocked', 'cancelled', 'missed', 'posted']

/** Whether a newer post of the same slideshow stands like this on a channel. */
const hasNewer = (
  post: ListedPost,
  channel: string,
  posts: readonly ListedPost[],
  states: readonly PostState[],
  counts: (other: ListedPost) => boolean = () => true,
): boolean =>
  Boolean(post.draftId) &&
  posts.some(
    (other) =>
      other.draftId === post.draftId &&
      (other.createdAt ?? '') > (post.createdAt ?? '') &&
      states.includes(postState(other, channel)) &&
      counts(other),
  )

/** The account of its review isn't there any more. */
const accountIssues: readonly unknown[] = ['account-renamed', 'account-replaced']

/** The same slides may go to two accounts. Early records name none. */
export function mayShareAccount(post: ListedPost, other: ListedPost, channel: string): boolean {
  const [one, two] = [post, other].map(({ accountTargets }) =>
    accountHandle(accountTargets?.[channel]?.expectedHandle),
  )
  return !one || !two || one === two
}

/** What a newer post brings to a second account doesn't make up for what the first lacks. */
function makesUpFor(post: ListedPost, other: ListedPost, channel: string): boolean {
  const isAccountGone = accountIssues.includes(stateIn(post, channel)?.issue?.code)
  const isSentFromIt = Boolean(post.fingerprint) && other.republishSourceFingerprint === post.fingerprint
  return isAccountGone || isSentFromIt || mayShareAccount(post, other, channel)
}

const isOutSince = (post: ListedPost, channel: string, posts: readonly ListedPost[]): boolean =>
  hasNewer(post, channel, posts, ['confirmed'], (other) => makesUpFor(post, other, channel))

/** It goes out, is out, or may be; or its owner has reviewed it since, also if it missed its time or was held up. */
const takesItsPlace: readonly PostState[] = [
  ...underWay,
  'waiting',
  'changed',
  'planned',
  'missed',
  'blocked',
  'signed-out',
  'exchanged',
  'checking',
  'review',
  'unknown',
  'manual',
  'confirmed',
]

/**
 * Whether newer posts of its slideshow take the place of one on all its channels, or on these. It would double them, or
 * lack what they correct.
 */
export function isOvertaken(
  post: ListedPost,
  posts: readonly ListedPost[],
  channels: readonly string[] = channelsWithShort(post).map(([channel]) => channel),
): boolean {
  return (
    channels.length > 0 &&
    channels.every((channel) =>
      hasNewer(post, channel, posts, takesItsPlace, (other) => mayShareAccount(post, other, channel)),
    )
  )
}

/**
 * Where a new version of a post is for; none where its owner has to choose. They may have deleted it on some channels,
 * or say so now, or have sent again what had stopped: there, a newer one may have its place already.
 */
export function channelsAnew(
  post: ListedPost,
  posts: readonly ListedPost[],
  deletedFrom: readonly string[] = [],
): readonly string[] {
  // Of one that had stopped, it is known which channels have these slides since.
  const own = post.takenChannels ? channelsWithout(post) : (renewal(post).channels ?? [])
  const free = deletedFrom.length > 0 ? deletedFrom : own
  const isDeleted = (channel: string) => deletedFrom.includes(channel) || isReportedDeleted(post, channel)
  const isThereAgain = (channel: string) =>
    hasNewer(post, channel, posts, mayBeThere, (other) =>
      isDeleted(channel) ? mayShareAccount(post, other, channel) : makesUpFor(post, other, channel),
    )
  return free.filter(
    (channel) =>
      !isServed(post, channel) && (!(isDeleted(channel) || hasStopped(post)) || !isThereAgain(channel)),
  )
}

const openChannels = (post: ListedPost): string[] =>
  channelsWithShort(post)
    .map(([channel]) => channel)
    .filter((channel) => openEnds.includes(postState(post, channel)))

/** What a post left open, and a newer one of its slideshow has brought since. */
export const settledSince = (post: ListedPost, posts: readonly ListedPost[]): readonly string[] =>
  openChannels(post).filter((channel) => isOutSince(post, channel, posts))

/** Whether all that a post left open has gone out since, with a newer one of its slideshow. */
export function isSettledSince(post: ListedPost, posts: readonly ListedPost[]): boolean {
  const open = openChannels(post).length
  return open > 0 && settledSince(post, posts).length === open
}

/** Of these, nothing can be on the platform. */
const unsentEnds: readonly PostState[] = ['blocked', 'cancelled', 'missed']

/**
 * Whether its owner has nothing left to do about what a post left open: it has gone out since, or has its time. One that
 * was tried again and refused again asks for them itself.
 */
export function isSeenTo(post: ListedPost, posts: readonly ListedPost[]): boolean {
  const open = openChannels(post)
  const isTriedSince = (channel: string) =>
    unsentEnds.includes(postState(post, channel)) &&
    hasNewer(post, channel, posts, ['planned', 'blocked'], (other) => makesUpFor(post, other, channel))
  return open.length > 0 && open.every((channel) => isOutSince(post, channel, posts) || isTriedSince(channel))
}

/**
 * Whether a newer post has the last word on a channel: it takes the place of this one, or its owner has stopped it or
 * said that it is gone. Stopping it says nothing of one that may be out.
 */
export function isOutdone(post: ListedPost, channel: string, posts: readonly ListedPost[]): boolean {
  const ended: PostState[] = unsentEnds.includes(postState(post, channel))
    ? ['cancelled', 'historical']
    : ['historical']
  return hasNewer(post, channel, posts, [...takesItsPlace, ...ended], (other) =>
    mayShareAccount(post, other, channel),
  )
}

/** Whether a post has yet to go out on a channel. */
export function stillWaits(post: ListedPost, channel: string, posts: readonly ListedPost[]): boolean {
  const state = postState(post, channel)
  if (state === 'planned' || state === 'signed-out' || state === 'exchanged') return true
  return (state === 'missed' || state === 'blocked') && !isOutSince(post, channel, posts)
}

/** What was approved for one name never goes to another, and pictures that are gone don't come back. */
const NO_WAY_ON: readonly unknown[] = [...accountIssues, 'slides-missing']

/** What can be done about one channel of a post. */
export function channelSteps(post: ListedPost, channel: string): readonly PostStep[] {
  const state = stateIn(post, channel)
  const stands = postState(post, channel)
  const isShort = channel === 'youtube'
  const isAtItsEnd = NO_WAY_ON.includes(state?.issue?.code)
  const mayContinue = !isShort && hasStopped(post) && isUnsent(state) && !isAtItsEnd
  // With its earlier slides or film, it would take the place of the corrected version in the plan.
  const mayGetTime = (mayContinue || post.status === 'ready') && !wouldShowEarlier(post)
  const offers: Partial<Record<PostStep, boolean>> = {
    send: isShort ? mayStartShort(post) : post.status === 'ready' && state?.status === 'ready',
    continue: mayContinue,
    again: !state?.cancelled || !['queued', 'rendering'].includes(state.status ?? ''),
    stop: !state?.stopping && (stands !== 'waiting' || (isShort && isShortDue(post))),
    plan: !isShort && (post.status === 'scheduled' || mayGetTime),
    cancel:
      (!isServed(post, channel) && (post.status === 'scheduled' || isTimed(post))) ||
      state?.status === 'uncertain',
    reconnect: stands === 'signed-out' || state?.issue?.kind === 'reconnect',
    // A single channel that has its post already needs nobody.
    renew: post.slideshow !== undefined || stands === 'exchanged' || post.hasEarlierTexts === true,
    // A Short that stopped before its upload left nothing to look at.
    look: !isShort || stands !== 'blocked',
    link: !isShort && !post.deletionReport && !post.trashedAt,
    'by-hand': !isShort && hasStopped(post),
    // Only what its platform has confirmed is known to be this very post.
    deleted:
      !isShort &&
      (hasStrongPublicationProof(state) || isVerifiedPendingReview(state)) &&
      post.status !== 'publishing',
    found: !isShort,
  }
  return STEPS[stands].filter((step) => offers[step] ?? true)
}

/** What can be done with a post as a whole. */
export function postSteps(post: ListedPost): readonly PostStep[] {
  const channels = channelsWithShort(post).map(([channel]) => ({ channel, state: postState(post, channel) }))
  if (channels.length === 0) return post.trashedAt ? ['restore'] : ['trash']
  if (post.status === 'publishing') return ['stop']
  // The channels whose turn never came wait for the one that lacks its account.
  const lacksAccount = ({ channel }: { channel: string }) =>
    Number(channelSteps(post, channel)[0] === 'reconnect')
  channels.sort(
    (a, b) => pressing.indexOf(a.state) - pressing.indexOf(b.state) || lacksAccount(b) - lacksAccount(a),
  )
  // A Short that is left behind has its own button, since the others aren't sent with it.
  const isPartOf = (step: PostStep, channel: string) =>
    !ofOneChannel.includes(step) && (step !== 'send' || channel !== 'youtube' || channels.length === 1)
  const steps = new Set(
    channels.flatMap(({ channel }) => channelSteps(post, channel).filter((step) => isPartOf(step, channel))),
  )
  if (channels.some(({ state }) => underWay.includes(state))) {
    return [...steps].filter((step) => step === 'look' || step === 'cancel' || step === 'stop')
  }
  const hasShortUnderWay = isShortUnderWay(post.youtube ?? {})
  // What has a time, or is being made into a video, is stopped first.
  if (post.status === 'scheduled' || hasShortUnderWay) steps.delete('trash')
  // Its Short waits for the channel that is sent next.
  if (post.status === 'ready' && hasShortUnderWay) steps.delete('again')
  return [...steps].sort((a, b) => lastSteps.indexOf(a) - lastSteps.indexOf(b))
}

/** Why a post doesn't offer a step, for all or for these channels; null where it does. */
export function whyNot(post: ListedPost, step: PostStep, channels?: readonly string[]): Reason | null {
  const own = channels ?? channelsWithShort(post).map(([channel]) => channel)
  // A single channel has its own button, also while the Short of its post is made.
  const isOffered = channels
    ? channels.every((channel) => channelSteps(post, channel).includes(step))
    : postSteps(post).includes(step)
  if (isOffered) return null
  const reason = own.map((channel) => REASONS[postState(post, channel)]).find(Boolean)
  if (!reason && step === 'plan' && wouldShowEarlier(post)) return changed
  const isUnderWay = ['ready', 'publishing'].includes(post.status ?? '')
  const message = step === 'continue' && isUnderWay ? GOES_ON_ELSEWHERE : REFUSALS[step]
  return reason ?? { message: message ?? NOT_OFFERED }
}
