import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { isStillOut } from '../../src/models/publishing/deletion-state.ts'
import type { DesktopClaim } from '../../src/models/publishing/desktop-run.ts'
import type { ListedPublication } from '../../src/models/publishing/listed-publication.ts'
import { isBeforeUpload } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { ChannelId } from '../../src/models/publishing/publication-types.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { sameChannelAccount } from './account-binding.ts'
import { createChannelDeletion } from './channel-deletion.ts'
import { createChannelRecreation } from './channel-recreation.ts'
import { publicationTargets } from './channels/registry.ts'
import { claimedChannels, createDesktopClaims, stoppedStatus, unsentChannels } from './desktop-claim.ts'
import { createDesktopManifest } from './desktop-manifest.ts'
import { createDesktopProgress } from './desktop-progress.ts'
import { withMovedFiles } from './moved-files.ts'
import { createOutcomeConfirmation } from './outcome-confirmation.ts'
import { createAdmission } from './post-admission.ts'
import type { SlideshowFacts, VersionFacts } from './post-facts.ts'
import { createPreparationQueue, type PreparationLimits, type PreparationQueue } from './preparation-queue.ts'
import { isCorrectedSince, isPostedElsewhere } from './prior-delivery.ts'
import { type PublicPublication, publicView } from './public-view.ts'
import { enqueueVideoSafely } from './publication-glue.ts'
import { createPreparation } from './publication-preparation.ts'
import { createPublicationQueue, type PublicationQueue } from './publication-queue.ts'
import { INTERRUPTED, recoverInterrupted } from './publication-recovery.ts'
import { createPublicationStore, newReviewToken, type PublicationStore } from './publication-store.ts'
import { placesTakenBy } from './replaced-accounts.ts'
import { createRepublish } from './republish.ts'
import { hasShortSince, isHeldBack, mayHaveLeft } from './short-since.ts'
import { type VideoServices, type VideoWorkRecord, withoutVideo } from './video-services.ts'

export interface PublisherOptions {
  /** The user's data directory; publications lie in its folder of that name. */
  data: string
  store: DocumentStore
  now?: () => string
  video?: VideoServices
  limits?: PreparationLimits
}

/** What the parts of the publisher share. All that lasts is in the store. */
export interface PublisherParts extends Required<Omit<PublisherOptions, 'limits' | 'now'>> {
  publications: PublicationStore
  queue: PublicationQueue
  preparations: PreparationQueue
  /** Takes earlier versions of slideshows out of the way of these posts. */
  supersedePreviews: (newer: readonly StoredPublication[]) => void
  /** What was planned for accounts that others have replaced gives way to the post that goes to those. */
  takePlaces: (newer: StoredPublication) => void
}

export type Publisher = ReturnType<typeof createPublisher>

const dayMs = 86_400_000

/** The only writer of publications. */
export function createPublisher({
  data,
  store,
  now = () => new Date().toISOString(),
  video = withoutVideo,
  limits,
}: PublisherOptions) {
  const publications = createPublicationStore(store, now, video.postedFilm)
  const queue = createPublicationQueue(publications)
  const preparations = createPreparationQueue(publications, limits)
  const isShortTaken = (publication: StoredPublication) =>
    hasShortSince(publication, publications.all(), video.history)

  /** What its record doesn't say of it. */
  function factsOf(publication: StoredPublication): SlideshowFacts {
    const hasStopped = publication.status === 'blocked' || publication.status === 'uncertain'
    return { ...slideshowFacts(publication, hasStopped), ...versionOf(publication) }
  }

  /** Whether something that its owner has edited since would go out as it was. */
  function versionOf(publication: StoredPublication): VersionFacts {
    const isEarlierVersion = publications.isEarlierVersion(publication)
    const isEarlierFilm = publications.isEarlierFilm(publication)
    const hasEarlierTexts = publications.hasEarlierTexts(publication)
    return {
      ...(isEarlierVersion && { isEarlierVersion }),
      ...(isEarlierFilm && { isEarlierFilm }),
      ...(hasEarlierTexts && { hasEarlierTexts }),
    }
  }

  function slideshowFacts(publication: StoredPublication, hasStopped: boolean): SlideshowFacts {
    // One that had stopped goes on channel by channel, with what was reviewed.
    const slideshow = hasStopped ? undefined : slideshowOf(publication)
    if (slideshow) return { slideshow }
    const claimed = hasStopped ? [] : claimedChannels(publication)
    const left = unsentChannels(publication).filter((channel) => !claimed.includes(channel))
    const takenChannels = left.filter(
      (channel) =>
        isPostedElsewhere(publications, publication, [channel]) ||
        (hasStopped && isCorrectedSince(publications, publication, channel)),
    )
    if (takenChannels.length === 0) return {}
    // Whoever has an unclear channel looks for its post first.
    const isDone = publication.status === 'blocked' && takenChannels.length === left.length
    return { takenChannels, ...(isDone && { slideshow: 'posted' as const }) }
  }

  function slideshowOf(publication: StoredPublication): ListedPublication['slideshow'] {
    const channels = claimedChannels(publication)
    const reason = publications.slideshowOf(publication, channels)
    return reason ?? (isPostedElsewhere(publications, publication, channels) ? 'posted' : undefined)
  }

  /** Nothing is left to send: other posts have taken the same slides to each of its channels. */
  function isDone(publication: StoredPublication): boolean {
    const channels = claimedChannels(publication)
    return (
      channels.length > 0 &&
      channels.every((channel) => isPostedElsewhere(publications, publication, [channel]))
    )
  }

  /** Another post brings its slides to these channels. To the others it still goes, as it was reviewed. */
  function leaveOut(id: string, channels: readonly string[]): void {
    const publication = publications.find(id)
    if (!publication) return
    const others = <T extends object>(byChannel: T): T =>
      Object.fromEntries(Object.entries(byChannel).filter(([channel]) => !channels.includes(channel))) as T
    const { accountTargets, resumeChannels, youtubeEnabled } = publication
    publications.save({
      ...publication,
      channels: others(publication.channels),
      ...(accountTargets && { accountTargets: others(accountTargets) }),
      ...(resumeChannels && {
        resumeChannels: resumeChannels.filter((channel) => !channels.includes(channel)),
      }),
      youtubeEnabled: youtubeEnabled && !channels.includes('youtube'),
    })
  }

  /** Other posts bring its slides to all channels but YouTube: its Short has no time, and waits for its owner to send it. */
  function leaveShort(id: string): void {
    const publication = publications.find(id)
    if (!publication) return
    const claimed = claimedChannels(publication)
    // Where it was refused and left alone, nobody has taken its place.
    const taken: readonly string[] = unsentChannels(publication).filter((channel) =>
      claimed.includes(channel),
    )
    const channels = Object.fromEntries(
      Object.entries(publication.channels).filter(([channel]) => !taken.includes(channel)),
    )
    const isAlone = Object.keys(channels).length === 0
    publications.save({
      ...publication,
      ...(isAlone
        ? { status: 'youtube-only', youtubeOnlyPreparation: true, accountTargets: {} }
        : { status: stoppedStatus(channels) }),
      channels,
      resumeChannels: null,
      scheduledAt: null,
      updatedAt: now(),
      ...(publication.startedAt && !isShortReleased(publication) && { cancelledAt: now() }),
    })
  }

  /** It was begun, and would go out by itself as soon as its post has ended. */
  const holdsShort = ({ id, youtubeEnabled, startedAt }: StoredPublication) =>
    youtubeEnabled === true &&
    Boolean(startedAt) &&
    video.history().some((work) => work.publicationId === id && isBeforeUpload(work))

  /** Names the film of its slideshow as it is now, where a video of it has yet to go out. */
  function presentFilm(publication: StoredPublication): string | null {
    const { id, youtubeEnabled, instagramMediaType, draftId, cancelledAt } = publication
    // One that had failed before its upload goes out with its post. What its owner has stopped waits for their word.
    const isShortOut = video.history().some((work) => work.publicationId === id && mayHaveLeft(work))
    const isShortStopped = Boolean(cancelledAt) && !isShortReleased(publication)
    const hasShort = youtubeEnabled === true && !isShortOut && !isShortStopped
    const hasReel = instagramMediaType === 'reel' && claimedChannels(publication).includes('instagram')
    const draft = hasShort || hasReel ? publications.draft(draftId) : null
    return (draft && video.postedFilm(draft)) ?? null
  }

  const isShortReleased = (post: StoredPublication) =>
    video
      .history()
      .some((work) => work.publicationId === post.id && work.youtubeStartApproval && !isHeldBack(post, work))

  /** What another post has brought to one of its channels since doesn't keep a planned one from the others. */
  function leaveOutPosted(id: string): void {
    const planned = publications.all().find((post) => post.id === id)
    if (!planned) return
    const isOut = (channel: SlideshowChannelId) =>
      publications
        .all()
        .some(
          (post) =>
            post.id !== id &&
            post.draftId === planned.draftId &&
            post.channels?.[channel]?.status === 'published',
        ) && isPostedElsewhere(publications, planned, [channel])
    const claimed = claimedChannels(planned)
    const posted: ChannelId[] = claimed.filter(isOut)
    if (posted.length === claimed.length) return
    // One that is being made or uploaded may be stopped, or fail. Whoever claims this post looks again.
    const hasLeft = (work: VideoWorkRecord) => mayHaveLeft(work) && work.status !== 'uploading'
    if (hasShortSince(planned, publications.all(), video.history, hasLeft)) posted.push('youtube')
    if (posted.length > 0) leaveOut(id, posted)
  }

  const isShortReplaced = ({ id }: StoredPublication, { inPlaceOf }: StoredPublication) =>
    inPlaceOf?.youtube?.includes(id) === true

  /** Its Short goes to the channel that the earlier one was for. */
  const bringsShort = (newer: StoredPublication, earlier: StoredPublication) =>
    newer.youtubeEnabled === true && newer.youtubeChannelId === earlier.youtubeChannelId

  /** Left to its owner, a press would send it where they no longer want it. One that they have sent by itself goes on. */
  const isChannelChosenAnew = (newer: StoredPublication, earlier: StoredPublication) =>
    newer.youtubeEnabled === true &&
    newer.youtubeChannelId !== earlier.youtubeChannelId &&
    !isShortReleased(earlier)

  /** Those without a time look the same, and none of them is to go out in its place. */
  function versionsBefore(newer: StoredPublication) {
    // Made later, but of what was reviewed earlier.
    if (newer.republishOf || newer.recreateOf) return []
    const due = claimedChannels(newer)
    return publications.all().flatMap((earlier) => {
      const isWaiting = earlier.status === 'ready' && !earlier.scheduledAt
      const isEarlier = earlier.draftId === newer.draftId && earlier.createdAt < newer.createdAt
      // What an automation makes takes no place of what its owner has reviewed.
      const mayGo = !newer.automationRunId || earlier.automationRunId
      if (!isWaiting || !isEarlier || !mayGo) return []
      const taken = claimedChannels(earlier).filter(
        (channel) => due.includes(channel) && sameChannelAccount(earlier, newer, channel),
      )
      return taken.length > 0 ? [{ earlier, taken }] : []
    })
  }

  function takePlaces(newer: StoredPublication): void {
    // Of one post, it may take a channel whose account was exchanged, and another whose account is the same.
    const places = [...placesTakenBy(newer, publications.find), ...versionsBefore(newer)]
    for (const [id, own] of Map.groupBy(places, ({ earlier }) => earlier.id)) {
      const { earlier } = own[0]!
      const taken = [...new Set(own.flatMap((place) => place.taken))]
      const { scheduledAt, youtubeEnabled, startedAt } = earlier
      const isShortTaken =
        bringsShort(newer, earlier) || (newer.youtubeEnabled && isShortReplaced(earlier, newer))
      const isShortLeft = youtubeEnabled && !isShortTaken && (!startedAt || holdsShort(earlier))
      if (taken.length < claimedChannels(earlier).length) leaveOut(id, taken)
      else if (scheduledAt && isShortLeft && keepsShort(id, newer)) leaveShort(id)
      else setAside(earlier, newer)
    }
  }

  function setAside(preview: StoredPublication, replacement: StoredPublication): void {
    const isShortHeld = holdsShort(preview)
    const isPartlyOut = Object.values(preview.channels ?? {}).some(({ status }) => status === 'published')
    const isShortWanted = (isPartlyOut || isShortReleased(preview)) && !replacement.youtubeEnabled
    publications.save({
      ...preview,
      status: 'blocked',
      replacedBy: replacement.id,
      scheduledAt: null,
      reviewToken: null,
      // It belongs to what is out, or was sent by itself, unless the newer one brings its own.
      ...(isShortHeld && !isShortWanted && { cancelledAt: now() }),
      error:
        'Diese ältere Vorschau wurde durch einen neueren veröffentlichten Beitrag ersetzt. Nicht erneut posten.',
    })
  }

  /** Takes earlier versions of slideshows out of the way of these posts, where they went out, may have, or are planned. */
  function supersedePreviews(newer: readonly StoredPublication[], missed?: ReadonlySet<string>): void {
    const byDraft = Map.groupBy(newer, ({ draftId }) => draftId)
    const brings = (post: StoredPublication, channel: SlideshowChannelId) =>
      post.status === 'scheduled' ? post.channels?.[channel] !== undefined : isStillOut(post, channel)
    /** Else the same slides keep their time, should it turn out that nothing was sent. */
    const isCertain = ({ status }: StoredPublication) => status === 'published' || status === 'scheduled'
    /** What had stopped may be planned as it was reviewed, although its slides have been edited since. */
    const isCorrectedBy = (post: StoredPublication, preview: StoredPublication) =>
      preview.resumeImmutable === true && !post.deletionReport && publications.isEarlierVersion(preview)
    const replacementOf = (preview: StoredPublication) =>
      byDraft.get(preview.draftId)?.find(
        (post) =>
          preview.id !== post.id &&
          // Two windows may prepare the same slides at once, and the first of them be sent.
          (preview.createdAt <= post.createdAt || isDone(preview)) &&
          // One that is planned, or was missed, still goes to its other channels if it shows what its owner sees.
          (post.status === 'published' && preview.status === 'ready' && !preview.scheduledAt
            ? true
            : slideshowOf(preview) === 'edited' ||
              // Its slideshow is as old as the copy, and doesn't tell of the correction.
              missed?.has(post.id) ||
              isCorrectedBy(post, preview) ||
              (isCertain(post) && isDone(preview))) &&
          claimedChannels(preview).some(
            (channel) => brings(post, channel) && sameChannelAccount(preview, post, channel),
          ),
      )
    for (const preview of publications.all()) {
      const isWaiting = preview.status === 'ready' || preview.status === 'scheduled'
      const replacement = isWaiting && replacementOf(preview)
      if (!replacement) continue
      const claimed = claimedChannels(preview)
      const taken = claimed.filter(
        (channel) => brings(replacement, channel) && sameChannelAccount(preview, replacement, channel),
      )
      // Its owner has yet to say what becomes of the others that it was planned for.
      if (preview.scheduledAt && taken.length < claimed.length && !isDone(preview)) {
        leaveOut(preview.id, taken)
        continue
      }
      const isShortLeft =
        preview.youtubeEnabled === true &&
        (!preview.startedAt || holdsShort(preview)) &&
        !isShortReplaced(preview, replacement) &&
        !isChannelChosenAnew(replacement, preview) &&
        (isDone(preview) || (isCorrectedBy(replacement, preview) && !bringsShort(replacement, preview)))
      if (preview.scheduledAt && isShortLeft && !isShortTaken(preview)) {
        leaveShort(preview.id)
        continue
      }
      setAside(preview, replacement)
    }
  }

  const parts: PublisherParts = {
    data,
    store,
    video,
    publications,
    queue,
    preparations,
    supersedePreviews,
    takePlaces,
  }

  /** What had begun leaves its Short to its owner, also once its slides were edited. */
  function keepsShort(id: string, newer: StoredPublication): boolean {
    const publication = publications.find(id)
    return (
      publication !== null &&
      !isChannelChosenAnew(newer, publication) &&
      slideshowOf({ ...publication, resumedHash: null }) === undefined
    )
  }

  function isStillReviewed(id: string): boolean {
    const publication = publications.find(id)
    return publication !== null && slideshowOf(publication) === undefined
  }

  const offered = createAdmission({ publications, video, factsOf })
  const { republish } = createRepublish(parts)
  const { openedJustNow, begun, callOff, reopen, holdBack, abandonDesktop, ...claims } =
    createDesktopClaims(parts)
  const startReady = offered('send', claims.desktopStart)
  const desktopResume = offered('continue', claims.desktopResume)
  const cancel = offered('cancel', (id): PublicPublication => {
    const publication = publications.find(id)
    // One whose time has come unsent waits for its owner; without a time it doesn't.
    if (!publication || !['scheduled', 'ready'].includes(publication.status)) {
      throw new AppError('Nur geplante Termine können abgebrochen werden.')
    }
    // It may have been handed over to be sent a moment ago, and its accounts are still checked.
    const reviewToken = publication.status === 'ready' ? newReviewToken() : publication.reviewToken
    return publicView(publications.save({ ...publication, status: 'ready', scheduledAt: null, reviewToken }))
  })

  /** Its owner may want a planned post now after all. If it can't be sent, it keeps its time. */
  function desktopStart(id: string, input: JsonRecord = {}): DesktopClaim {
    const planned = input.isBeforeItsTime === true ? publications.findOwn(id, input.workspaceId) : null
    // It was taken off the plan while its accounts were checked.
    if (planned?.status === 'ready' && !planned.scheduledAt) {
      throw new AppError('Die konkrete Veröffentlichung wurde nicht freigegeben.')
    }
    if (planned?.status !== 'scheduled') return startReady(id, input)
    const { busy } = queue
    try {
      return store.transaction(() => {
        publications.save({ ...planned, status: 'ready', scheduledAt: null })
        return startReady(id, input)
      })
    } catch (refusal) {
      queue.busy = busy
      throw refusal
    }
  }
  const { linkPost, ...confirmation } = createOutcomeConfirmation(parts)
  const deletion = createChannelDeletion(parts)
  const noteDeleted = offered('deleted', deletion.noteDeleted)
  const noteFound = offered('found', deletion.noteFound)

  return {
    isStillReviewed,
    keepsShort,
    leaveOut,
    leaveShort,
    leaveOutPosted,
    slideshowOf,
    factsOf,
    versionOf,
    hasShortSince: isShortTaken,
    ...createPreparation(parts),
    ...createChannelRecreation(parts),
    ...createDesktopManifest(parts),
    ...createDesktopProgress(parts),
    ...confirmation,
    republish: offered('again', republish),
    desktopStart,
    desktopResume: (id: string, input: JsonRecord) => openedJustNow(id, input) ?? desktopResume(id, input),
    begun,
    callOff,
    holdBack,
    abandonDesktop: offered('stop', abandonDesktop),
    linkPost: offered('link', linkPost),

    /** The person sends a Short that was left waiting by itself. */
    async startShort(id: string, input: JsonRecord): Promise<unknown> {
      const publication = publications.find(id)
      if (publication && isShortTaken(publication)) {
        throw new AppError(
          'Ein neuerer Beitrag hat diesen Short schon zu YouTube gebracht. Er wurde nicht noch einmal gesendet.',
        )
      }
      return video.startWaiting(id, input)
    },

    /** Finds the files of every publication again after the library was moved or copied to another folder. */
    followMove(): void {
      store.transaction(() => {
        for (const publication of publications.all()) {
          const moved = withMovedFiles(publication, data)
          if (moved) publications.save(moved)
        }
      })
    },

    /**
     * Puts right what an earlier run of the service left in the middle of a send. Of what an older copy of the library
     * has planned, the posts that it had `missed` take the places again.
     */
    recover(missed?: ReadonlySet<string>): void {
      for (const publication of publications.all()) {
        const repaired = recoverInterrupted(publication, now())
        if (repaired) publications.save(repaired)
      }
      // One that is still under review, or came to only some of its channels, is out there, too.
      const out = publications.all().filter(({ id, status }) => status === 'published' || missed?.has(id))
      supersedePreviews(out, missed)
      // The service ended before it began the work of a Short alone, or has lost what it knew of it: nobody can tell.
      const begun = new Set(video.history().map(({ publicationId }) => publicationId))
      for (const publication of publications.all()) {
        const { id, status, youtubeError } = publication
        if (status !== 'youtube-only' || youtubeError || begun.has(id)) continue
        publications.save({ ...publication, youtubeError: INTERRUPTED })
      }
    },

    /**
     * Every publication, newest first. Planned ones whose time has come are ready from now on; to whoever only looks,
     * they stay planned while the disk is full.
     */
    history({ isLook = false } = {}): PublicPublication[] {
      for (const publication of publications.all()) {
        const { status, scheduledAt, scheduleMode } = publication
        if (status !== 'scheduled' || !(Date.parse(scheduledAt ?? '') <= Date.parse(now()))) continue
        try {
          publications.save({
            ...publication,
            status: 'ready',
            due: true,
            error:
              scheduleMode === 'auto-at-slot'
                ? null
                : 'Termin erreicht. Chrome-Konto und Vorschau erneut prüfen, dann ausdrücklich veröffentlichen. Kein automatischer Versand.',
          })
        } catch (error) {
          if (!isLook || !storageProblem(error)) throw error
        }
      }
      return [...publications.all()]
        .sort((a, b) => (a.createdAt < b.createdAt ? 1 : a.createdAt > b.createdAt ? -1 : 0))
        .map(publicView)
    },

    schedule: offered('plan', (id, input): PublicPublication => {
      const stored = publications.find(id)
      if (!stored || input.reviewToken !== stored.reviewToken) {
        throw new AppError('Zuerst die konkrete Vorschau vorbereiten.')
      }
      const at = Date.parse(textForm(input.scheduledAt))
      const wait = at - Date.parse(now())
      if (!(wait >= 60_000 && wait <= 30 * dayMs)) {
        throw new AppError('Termin muss 1 Minute bis 30 Tage in der Zukunft liegen.')
      }
      const isOpen = ['ready', 'scheduled'].includes(stored.status)
      const publication = isOpen ? stored : reopen(stored, factsOf(stored).takenChannels)
      const isAutomatic = input.mode === 'auto-at-slot' && publication.transport === 'desktop'
      const scheduled: StoredPublication = {
        ...publication,
        status: 'scheduled',
        scheduledAt: new Date(at).toISOString(),
        scheduleMode: isAutomatic ? 'auto-at-slot' : 'review-at-due-time',
        wantedAt: null,
        resumedHash: publications.presentHash(publication),
        resumedFilm: presentFilm(publication),
        // Whoever has sent its Short since the stop wants it out.
        ...(isShortReleased(publication) && { cancelledAt: null }),
      }
      const planned = store.transaction(() => {
        const saved = publications.save(scheduled)
        takePlaces(saved)
        supersedePreviews([saved])
        return publicView(saved)
      })
      // Its Short gets the same time.
      void enqueueVideoSafely(store, video, id)
      return planned
    }),

    /** What was prepared for nobody's eyes, and isn't wanted any more, makes room for another. */
    withdraw(id: string): void {
      const publication = publications.find(id)
      if (publication?.status !== 'ready' || publication.startedAt || publication.scheduledAt) return
      publications.save({ ...publication, trashedAt: now() })
    },

    cancel(id: string, input?: JsonRecord): PublicPublication {
      const publication = publications.findOwn(id, input?.workspaceId ?? publications.find(id)?.workspaceId)
      // Whoever never heard that it was taken back asks once more.
      const isLifted = publication?.status === 'ready' && publication.scheduledAt === null
      return isLifted ? publicView(publication) : cancel(id, input)
    },

    /** The person deleted every post of it. The proof stays, but the slides may go out anew. */
    reportDeleted(
      id: string,
      input: JsonRecord,
      { youtubeStatus }: { youtubeStatus?: unknown } = {},
    ): PublicPublication {
      const publication = publications.find(id)
      const isNamed =
        input.confirm === CONFIRMATIONS.allDeleted && input.fingerprint === publication?.fingerprint
      if (!publication || !isNamed) {
        throw new AppError('Die Löschbestätigung muss genau diesem veröffentlichten Beitrag zugeordnet sein.')
      }
      if (publication.deletionReport) return publicView(publication)
      const states = Object.values(publication.channels ?? {})
      const isComplete =
        publication.status === 'published' &&
        states.length > 0 &&
        states.every(({ status }) => status === 'published') &&
        (!publication.youtubeEnabled || youtubeStatus === 'published')
      if (!isComplete) {
        throw new AppError(
          'Nur vollständig abgeschlossene Veröffentlichungen können als gelöscht gemeldet werden. Laufende oder ungeklärte Uploads zuerst prüfen.',
        )
      }
      if (queue.busy) throw new AppError('Der Publisher beendet noch einen Auftrag. Bitte kurz warten.')
      const channels = Object.keys(publication.channels) as ChannelId[]
      const reported: StoredPublication = {
        ...publication,
        deletionReport: {
          reportedAt: now(),
          source: 'user',
          channels: publication.youtubeEnabled ? [...channels, 'youtube'] : channels,
        },
      }
      return publicView(publications.save(reported))
    },

    /** The same of one channel alone, which they may also take back. */
    reportChannel(id: string, input: JsonRecord): PublicPublication {
      const isThere = input.isThere === true
      return deletion.isSaid(id, input, isThere) ?? (isThere ? noteFound : noteDeleted)(id, input)
    },

    /** The service itself never posts to the account channels. */
    async publish(): Promise<never> {
      throw new AppError(
        'Öffne Radarez 2 auf deinem Mac, um über deine verbundenen Kanäle zu veröffentlichen.',
      )
    },

    availability: (): JsonRecord => ({
      available: false,
      busy: queue.busy,
      targets: publicationTargets,
      accountVerification: 'Vor dem Senden jedes ausgewählte Konto prüfen.',
      message:
        'Foto-Slideshows werden erst nach ausdrücklicher Freigabe veröffentlicht. Ein YouTube Short kann zusätzlich erstellt werden.',
    }),
  }
}
