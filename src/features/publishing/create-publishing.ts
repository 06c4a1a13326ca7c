import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { currentVisit } from '../../clients/page-history.ts'
import {
  begunElsewhere,
  invalidatePublicationHistory,
  type PublicationHistory,
  peekPublicationHistory,
  readPublicationHistory,
} from '../../clients/publication-history-client.ts'
import {
  brandOf,
  canResumePublicationChannel,
  resumePublicationRequest,
  sendRequest,
  validateResumedPublication,
} from '../../clients/publication-recovery.ts'
import {
  cancelJob,
  createScheduleJob,
  liftTime,
  NOT_LIFTED,
  type PlannedJob,
  readSchedule,
  rescheduleJob,
  SHORT_UNPLANNED,
} from '../../clients/schedule-client.ts'
import { startPublication } from '../../clients/start-publication.ts'
import { type Unsent, whileUnsent } from '../../clients/unsent-posts.ts'
import { preparePublicationVideo } from '../../clients/video-exporter.ts'
import { withFiles } from '../../clients/with-files.ts'
import { requestId, roadToBrand } from '../../clients/workspace-scope.ts'
import { closeToast, showToast, type ToastInput } from '../../kit/toast-stack.ts'
import { AppError, isRefused, messageOf } from '../../models/core/app-error.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { isUnreachable } from '../../models/core/unreachable.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'
import type { ScheduleJob } from '../../models/planning/schedule-job.ts'
import { slotTime } from '../../models/planning/slot-time.ts'
import { refuseAfterSleep } from '../../models/publishing/asked-hours-ago.ts'
import { CONFIRMATIONS } from '../../models/publishing/confirmations.ts'
import type { ListedChannel, ListedPublication } from '../../models/publishing/listed-publication.ts'
import { PUBLICATION_ORDER } from '../../models/publishing/publication-copy.ts'
import { newsUntil } from '../../models/publishing/publication-evidence.ts'
import { publicationSlideLabel } from '../../models/publishing/publication-limits.ts'
import { publicationQueueMessage } from '../../models/publishing/publication-messages.ts'
import { blocksPublicationQueue } from '../../models/publishing/publication-state.ts'
import { setupErrorMessage } from '../channels/account-setup.ts'
import { startedPublication } from '../publications/publication-events.ts'
import { SHORT_MAY_BE_OUT } from '../publications/unclear-outcome.ts'
import { askPhone, NOT_HERE } from '../publications/use-resume.ts'
import { loadSavedFilm } from '../video-studio/project-autosave.ts'
import { callOff, outcomeOf, standing, waitsForPress } from './handed-over.ts'
import type { PublishingPanelProps } from './PublishingPanel.tsx'
import { publicationRequest } from './panel-requests.ts'
import { preparedMessage, prepareRequest, renderPublishSlides, type VideoChoice } from './publish-flow.ts'
import { forgetPrepare, inflightKey, pendingPrepare, trackPrepare } from './publish-inflight.ts'
import { saveAsSeen, shownSlides } from './save-as-seen.ts'
import { type Compose, panelAbilities, publishedNames } from './use-compose.ts'
import { type Operation, type Operations, STILL_PREPARING } from './use-operations.ts'
import type { Question } from './use-question.ts'

interface PublishingOptions {
  panel: PublishingPanelProps
  compose: Compose
  workspaceId: string
  operations: Operations
  question: Question
  /** What its person knew when they pressed. */
  publications: PublicationHistory
  /** Whether the user has left this attempt behind. */
  isAside: (publication: ListedPublication) => boolean
  show: (publication: ListedPublication) => void
  onPrepared: () => void
}

export interface Publishing {
  /** Prepares the draft as it is and sends it, or plans it for a time. */
  prepare(slotAt?: string): void
  /** Sends what is prepared. */
  send(publication: ListedPublication): void
  resume(publication: ListedPublication, channel: string): void
  /** Asks for a look at a time of the user's choice. */
  schedule(publication: ListedPublication, scheduledAt: string): void
  unschedule(publication: ListedPublication): void
  /** All its posts are gone from the platforms, so its slides may go out once more. */
  reportDeleted(publication: ListedPublication, then: () => void): void
}

const AWAY =
  'Dein Mac ist gerade nicht erreichbar. Was aus dem Beitrag wurde, steht hier, sobald er es wieder ist.'
const NO_VIDEO: VideoChoice = { youtubeChannelId: null, music: null }

/** Which earlier attempts stand in the way. */
export const queuedChannels = (channels: readonly string[], youtube: boolean): readonly string[] =>
  channels.length === 0 && youtube ? ['youtube'] : channels

const isYoutubeAlone = ({ youtubeOnlyPreparation, status }: ListedPublication): boolean =>
  youtubeOnlyPreparation === true && status === 'youtube-only'

/** Where it goes now: channels that were sent to before are left alone. */
export function namesOf({ channels, youtubeEnabled, resumeChannels }: ListedPublication): string[] {
  const isDue = (channel: string) => channels?.[channel]?.status === 'ready'
  return publishedNames(PUBLICATION_ORDER.filter(isDue), youtubeEnabled === true && !resumeChannels)
}

/** For whoever has closed the panel since the press. */
function tellLate(
  { id, tiktokTitle, title }: ListedPublication,
  notice: Pick<ToastInput, 'message' | 'values' | 'action'>,
): void {
  const name = tiktokTitle || title
  showToast({ id: `late:${id}`, name, tone: 'warn', duration: Number.POSITIVE_INFINITY, ...notice })
}

/** It was on its way already when its person discarded it, and would go out. */
function tellPlanned(publication: ListedPublication, { id, slotAt }: ScheduleJob, workspaceId: string): void {
  const lift = () =>
    void cancelJob(id, workspaceId).then(
      () => showToast({ tone: 'ok', message: 'Termin aufgehoben.' }),
      (refusal: unknown) => tellLate(publication, { message: messageOf(refusal) }),
    )
  tellLate(publication, {
    message: 'Geplant für {when}.',
    values: { when: slotTime(slotAt) },
    action: { label: 'Termin aufheben', onClick: lift },
  })
}

const publicationPath = ({ id }: ListedPublication, action: string) =>
  `publications/${encodeURIComponent(id)}/${action}`

/** The road from the panel to the platforms. Each step is taken only while the panel is still there. */
export function createPublishing(options: PublishingOptions): Publishing {
  const { panel, compose, workspaceId, operations, question, publications, isAside, show, onPrepared } =
    options
  const { native, nativePublishing, onPhone } = panelAbilities()
  const { channels, captions, copy, video } = compose

  async function assertQueueFree({ step }: Operation): Promise<void> {
    const list = await step(readPublicationHistory({ workspaceId, force: true }))
    const blocker = list.find(
      (publication) =>
        (publication.status === 'publishing' || !isAside(publication)) &&
        blocksPublicationQueue(publication, {
          draftId: panel.draftId,
          channels: queuedChannels(channels, video.youtube),
        }),
    )
    if (!blocker) return
    show(blocker)
    throw new AppError(publicationQueueMessage(blocker))
  }

  /** No answer doesn't mean no post: when the computer has taken it, that is what the phone shows. */
  async function askComputer(
    input: JsonRecord,
    unsent: Unsent & { before: readonly string[] },
    { askedAt, say, stopped }: Operation,
  ): Promise<ListedPublication> {
    const { before } = unsent
    const name = requestId()
    // Also when the answer comes while its person is asked whether to discard it.
    stopped.addEventListener('abort', () => void callOff(workspaceId, { ...unsent, calledOff: name }))
    try {
      return await askPhone({ input, workspaceId, requestId: name, askedAt }, stopped)
    } catch (lost) {
      if (stopped.aborted || (lost instanceof AppError && lost.status !== undefined)) throw lost
      const outcome = await outcomeOf({
        workspaceId,
        draftId: input.draftId,
        before,
        channels,
        isWaiting: () => !stopped.aborted,
        onAsked(error) {
          if (!error) say(STILL_PREPARING.text)
          else if (!isRefused(error)) say(AWAY)
        },
      })
      const taken = outcome?.taken
      if (taken && !waitsForPress(taken)) return taken
      // Somebody stopped it meanwhile, or the computer never got to it.
      if (taken && !stopped.aborted) show(taken)
      if (taken || (outcome?.isUndone && isUnreachable(lost))) {
        throw new AppError('Der Auftrag vom Handy wurde nicht ausgeführt.')
      }
      throw lost
    }
  }

  async function post(input: JsonRecord): Promise<ListedPublication> {
    try {
      return await publicationRequest<ListedPublication>('publications', withFiles(input))
    } catch (cause) {
      // A plain browser has no accounts to choose from, whatever the refusal asks for.
      if (native || !(cause instanceof AppError && cause.status === 400)) throw cause
      throw new AppError(
        'Öffne Radarez 2 auf deinem Mac, um über deine verbundenen Kanäle zu veröffentlichen.',
        { cause },
      )
    }
  }

  /** What the dialog shows right now. */
  function wishNow(): string {
    const { youtube, channel, instagramMediaType, music, film } = video
    return JSON.stringify([
      shownSlides(panel),
      channels,
      captions,
      copy.values.title,
      compose.accountTargets,
      [youtube && channel.channelId, instagramMediaType, music, film?.revision],
    ])
  }

  /** What was asked for before the dialog was closed goes out only if it is what is asked for now. */
  async function prepareOnce(operation: Operation, slotAt?: string): Promise<ListedPublication> {
    const pending = pendingPrepare<ListedPublication>(inflightKey(workspaceId, panel.draftId))
    if (!pending) return prepareNew(operation, slotAt)
    operation.say('Wird noch vorbereitet …')
    if (pending.wish === wishNow()) return settle(pending, operation)
    await settle(pending, operation).catch(() => operation.step(Promise.resolve()))
    return prepareNew(operation, slotAt)
  }

  async function prepareNew(operation: Operation, slotAt?: string): Promise<ListedPublication> {
    const wish = wishNow()
    const unsent = {
      draftId: panel.draftId ?? '',
      title: copy.values.title,
      planAt: slotAt ?? null,
      names: publishedNames(channels, video.youtube).join(', '),
      chosen: panel.selectedChannels,
      choices: {
        accounts: Object.fromEntries(
          [
            ...compose.accounts.map(({ channel, profileId }) => [channel, profileId]),
            ['youtube', video.channel.channelId],
          ].filter(([, account]) => account),
        ),
        instagramMediaType: video.instagramMediaType,
      },
    }
    const input = await whileUnsent(workspaceId, unsent, async () => {
      const request = await drawnRequest(operation, slotAt)
      // The computer sends what it gets at once.
      if (onPhone && !slotAt) await operation.step(question.answered())
      return request
    })
    // What a phone asks for now is sent by the computer right after; what is planned only waits in the calendar.
    const before =
      onPhone && !slotAt ? standing(peekPublicationHistory(workspaceId) ?? [], input.draftId) : null
    const { entry, joined } = trackPrepare(inflightKey(workspaceId, input.draftId as string), wish, () =>
      before
        ? whileUnsent(workspaceId, { ...unsent, before, channels }, () =>
            askComputer(input, { ...unsent, before }, operation),
          )
        : whileUnsent(workspaceId, unsent, () => post(input)),
    )
    if (joined) operation.say('Wird noch vorbereitet …')
    // The next dialog has nothing to tell of what was discarded in this one.
    if (before) operation.stopped.addEventListener('abort', () => forgetPrepare(entry))
    return settle(entry, operation)
  }

  /** The post as it shows right now, as the service takes it. */
  async function drawnRequest(operation: Operation, slotAt?: string): Promise<JsonRecord> {
    const { step, say } = operation
    await assertQueueFree(operation)
    await step(copy.flush())
    say('Entwurf wird gespeichert …')
    // The studio goes on with what this post plays, also where nobody chose it.
    if (video.isRequired && video.music && !video.film) panel.onVideoMusicChange(video.music)
    const draft = await step(saveAsSeen(panel))
    const instagram = native && channels.includes('instagram') && video.instagramMediaType === 'carousel'
    const slides = await renderPublishSlides(draft, { instagram, operation })
    say('{v0} werden beim Server geprüft …', { v0: publicationSlideLabel(draft.slides.length) })
    const videoChoice = native && video.isRequired ? await prepareVideo(draft, operation) : NO_VIDEO
    // Of a post that they knew to be there, the platform may have ended its review since.
    const asKnown = (peekPublicationHistory(workspaceId) ?? []).filter(isAside)
    return prepareRequest(draft, slides, {
      channels,
      captions,
      title: copy.values.title,
      rightsConfirmed: compose.rightsGiven,
      contentReviewed: compose.contentGiven,
      accountsConfirmed: compose.accountsConfirmed,
      slotAt,
      knownUntil: newsUntil([...publications, ...asKnown]),
      desktop: native
        ? {
            instagramMediaType: video.instagramMediaType,
            accountTargets: compose.accountTargets,
            connectedAccounts: compose.connectedAccounts,
            video: videoChoice,
          }
        : undefined,
    })
  }

  /** The draft's own video, with its own music, goes before one that is made from the slides. */
  async function prepareVideo(draft: Draft, { step, say, isCurrent }: Operation): Promise<VideoChoice> {
    const youtubeChannelId = video.youtube ? video.channel.channelId : null
    // A phone draws no video: the computer makes one from the slides.
    if (onPhone) return { youtubeChannelId, music: video.music }
    say('Video-Projekt wird für die Veröffentlichung vorbereitet …')
    const { id, slides, theme, brand, image, language } = draft
    const own = await step(
      preparePublicationVideo({
        draft: { id, slides, theme, brand, image: image ?? '', language: language ?? 'de' },
        seen: video.film?.revision,
        load: loadSavedFilm,
        isCancelled: () => !isCurrent(),
      }),
    )
    return { youtubeChannelId, ...(own ?? { music: video.music }) }
  }

  /** The result of a preparation that nobody waits for any more stays where the panel finds it again. */
  async function settle(
    entry: ReturnType<typeof trackPrepare<ListedPublication>>['entry'],
    { step, isCurrent }: Operation,
  ): Promise<ListedPublication> {
    try {
      return await step(entry.promise)
    } finally {
      if (isCurrent()) forgetPrepare(entry)
    }
  }

  async function planFor(publication: ListedPublication, slotAt: string, { step, say, stopped }: Operation) {
    say('Termin wird gespeichert …')
    const { id, reviewToken = null } = publication
    // The very same post may have missed its time, or an automation or another window has planned it meanwhile: it gets
    // the time that is wanted here.
    const { jobs } = await step(readSchedule())
    const planned = jobs.find(
      (job) => job.publicationId === id && (job.state === 'scheduled' || job.state === 'missed'),
    )
    const planning: Promise<PlannedJob> = planned
      ? rescheduleJob(planned.id, slotAt)
      : createScheduleJob({ publicationId: id, reviewToken, slotAt })
    planning.then(
      (late) => stopped.aborted && tellPlanned(publication, late.job, workspaceId),
      () => {},
    )
    const { job, hint, unplanned } = await step(planning)
    show({ ...publication, status: 'scheduled', scheduledAt: job.slotAt, scheduleMode: 'auto-at-slot' })
    // How its Short stands only the list says, which may have been read before this answer came.
    invalidatePublicationHistory(workspaceId)
    const nearCap = 'Geplant. Fast am TikTok-Tageslimit – plane die nächsten Beiträge für morgen.'
    const text = unplanned ? SHORT_UNPLANNED : hint === 'near-cap' ? nearCap : null
    operations.setProgress(text ? { text } : null)
  }

  const isPlannable = ({ status, mobileAccepted }: ListedPublication) =>
    native && !mobileAccepted && (status === 'ready' || status === 'scheduled')

  async function goOn(publication: ListedPublication, operation: Operation, isKnownPlan: boolean) {
    const { id, status } = publication
    if (publication.mobileAccepted) {
      operation.say('Der Mac setzt die Veröffentlichung unabhängig von diesem Handy-Fenster fort …')
      if (id) startedPublication(id)
    } else if (status === 'ready' || isYoutubeAlone(publication)) await sendNow(publication, operation)
    // Whoever knew of its time and sends it all the same wants it now instead.
    else if (status === 'scheduled' && isKnownPlan) await sendNow(publication, operation, true)
    else operation.say(preparedMessage(publication))
  }

  async function startYoutube(publication: ListedPublication, operation: Operation): Promise<void> {
    if (brandOf(publication) !== workspaceId) {
      throw new AppError(
        'Die Marke wurde gewechselt. Öffne den gespeicherten Versuch bei der ursprünglichen Marke.',
      )
    }
    operation.say('Dein YouTube Short wird vorbereitet …')
    const { id, fingerprint } = publication
    const youtube = await operation.step(
      publicationRequest<ListedChannel & { publicationId?: string }>(
        publicationPath(publication, 'youtube-start'),
        { fingerprint, confirm: CONFIRMATIONS.startYoutube },
      ),
    )
    if (youtube.publicationId !== id) {
      throw new AppError('Der YouTube-Status gehört nicht zu diesem Versuch.')
    }
    show({ ...publication, youtube })
    // The very same Short is out already, or may be.
    if (youtube.status === 'published') operations.setProgress(null)
    if (youtube.status === 'upload-ambiguous') operations.setProgress({ text: SHORT_MAY_BE_OUT })
  }

  async function sendNow(
    publication: ListedPublication,
    operation: Operation,
    isBeforeItsTime = false,
  ): Promise<void> {
    // What a phone asks for expires by itself.
    if (!onPhone) refuseAfterSleep(operation.askedAt)
    if (native && isYoutubeAlone(publication)) return startYoutube(publication, operation)
    if (publication.status !== 'ready' && !isBeforeItsTime) return
    const { step, say } = operation
    if (!native) {
      say('Upload wird gestartet. Der Status bleibt gespeichert …')
      const { reviewToken } = publication
      const confirmed = { reviewToken, confirm: CONFIRMATIONS.publish }
      show(
        await step(publicationRequest<ListedPublication>(publicationPath(publication, 'publish'), confirmed)),
      )
      return
    }
    const publishPublication = desktopBridge()?.publishPublication
    if (!nativePublishing || !publishPublication) throw new AppError('Starte Radarez nach dem Update neu.')
    if (publication.transport !== 'desktop') {
      throw new AppError(
        'Diese ältere Vorschau kann noch nicht direkt veröffentlichen. Geh zurück zur Bearbeitung und bereite sie neu vor.',
      )
    }
    say('{v0}: Konten, Formate, Musik und Texte werden geprüft …', { v0: namesOf(publication).join(', ') })
    const request = {
      ...sendRequest(publication, publication.workspaceId || workspaceId),
      ...(onPhone && { askedAt: operation.askedAt }),
      ...(isBeforeItsTime && { isBeforeItsTime }),
    }
    const clickedOn = currentVisit()
    const started = await startPublication(publishPublication, request).catch(async (refusal: unknown) => {
      const present = await begunElsewhere(publication)
      if (!present && !operation.isCurrent()) {
        tellLate(publication, { message: setupErrorMessage(refusal, 'Nicht gesendet') })
      }
      if (!present || !operation.isCurrent()) throw refusal
      operations.setProgress(null)
      show(present)
      return null
    })
    if (!started) return
    if (started.status !== 'publishing') {
      throw new AppError('Die native Veröffentlichung wurde nicht gestartet.')
    }
    if (operation.isCurrent()) show({ ...publication, status: 'publishing' })
    startedPublication(publication.id, clickedOn)
  }

  return {
    prepare(slotAt) {
      if (native && !nativePublishing) {
        operations.setError('Die Vorbereitung im App-Browser gibt es in dieser Version noch nicht.')
        return
      }
      if (compose.held) return
      const planned = (peekPublicationHistory(workspaceId) ?? []).filter(
        ({ status }) => status === 'scheduled',
      )
      operations.run(async (operation) => {
        const publication = await prepareOnce(operation, slotAt)
        await operation.step(question.answered())
        if (slotAt && isPlannable(publication)) {
          // Should the time be refused, the panel still asks for another one.
          await planFor(publication, slotAt, operation)
          onPrepared()
          return
        }
        show(publication)
        onPrepared()
        await goOn(
          publication,
          operation,
          planned.some(({ id }) => id === publication.id),
        )
      })
    },
    send: (publication) => operations.run((operation) => sendNow(publication, operation)),
    resume(publication, channel) {
      const request = resumePublicationRequest(publication, channel, workspaceId)
      if (!request || !canResumePublicationChannel(publication, channel, workspaceId)) {
        if (brandOf(publication) !== workspaceId) {
          operations.setError('Dieser Auftrag gehört zu einem anderen Arbeitsbereich.')
        }
        return
      }
      if (!native) return operations.setError(NOT_HERE)
      operations.run(async (operation) => {
        const asked = onPhone
          ? askPhone({ resume: { publicationId: publication.id, input: request }, workspaceId })
          : publicationRequest<ListedPublication>(publicationPath(publication, 'desktop-resume'), request)
        const answer = await operation.step(
          asked.catch(async (refusal: unknown) => {
            const present = await begunElsewhere(publication, channel)
            if (!present) throw refusal
            return present
          }),
        )
        // Another window or device was faster.
        if (answer.status !== 'ready') return show(answer)
        const resumed = validateResumedPublication(answer, publication, channel, workspaceId)
        // Only the list knows that its slides were edited since.
        show({ ...publication, ...resumed })
        if (resumed.mobileAccepted) {
          operation.say('Der Mac setzt die Veröffentlichung fort. Du kannst dieses Fenster schließen.')
        } else await sendNow(resumed, operation)
      })
    },
    schedule: (publication, scheduledAt) =>
      operations.run(async ({ step }) => {
        const { reviewToken } = publication
        const path = publicationPath(publication, 'schedule')
        show(await step(publicationRequest<ListedPublication>(path, { reviewToken, scheduledAt })))
      }),
    reportDeleted: (publication, then) =>
      operations.run(async ({ step }) => {
        const { fingerprint, workspaceId: brand } = publication
        const report = { fingerprint, confirm: CONFIRMATIONS.allDeleted }
        await step(publicationRequest(publicationPath(publication, 'report-deleted'), report))
        invalidatePublicationHistory(brand)
        then()
      }),
    unschedule: (publication) =>
      operations.run(async ({ step, isCurrent }) => {
        closeToast(`late:${publication.id}`)
        const road = roadToBrand()
        const path = publicationPath(publication, 'cancel')
        const lifted = liftTime((headers) =>
          publicationRequest<ListedPublication>(path, {}, { ...road, headers }),
        ).catch((refusal: unknown) => {
          if (!isCurrent()) tellLate(publication, { message: NOT_LIFTED })
          throw refusal
        })
        show(await step(lifted))
        // Such as that it is planned.
        operations.setProgress(null)
      }),
  }
}
