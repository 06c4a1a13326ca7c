import { type JSX, useEffect, useEffectEvent, useRef, useState } from 'react'
import { readWishFor } from '../../clients/automations-client.ts'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { hasWish } from '../../clients/page-wishes.ts'
import { beginPageWork } from '../../clients/page-work.ts'
import {
  invalidatePublicationHistory,
  type PublicationHistory,
  peekPublicationHistory,
  readPublicationHistory,
  usePublicationHistory,
} from '../../clients/publication-history-client.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { usePhoneLayout } from '../../kit/floating/media-queries.ts'
import { Modal } from '../../kit/Modal.tsx'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import type { DesignCheckItem } from '../../models/design-check/design-check.ts'
import { coverTitle } from '../../models/drafts/draft-presentation.ts'
import type { Draft, DraftTheme } from '../../models/drafts/draft-types.ts'
import type { DraftWish } from '../../models/planning/automation-views.ts'
import { slotTime } from '../../models/planning/slot-time.ts'
import { isAllDeleted } from '../../models/publishing/deletion-state.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { isOutdated, postState, postSteps, renewal } from '../../models/publishing/post-steps.ts'
import { channelsWithShort, mayBeOut } from '../../models/publishing/publication-evidence.ts'
import { publicationIssue } from '../../models/publishing/publication-issues.ts'
import {
  PUBLICATION_MAX_SLIDES,
  PUBLICATION_MIN_SLIDES,
  publicationSlideLabel,
} from '../../models/publishing/publication-limits.ts'
import { publicationQueueMessage } from '../../models/publishing/publication-messages.ts'
import { blocksPublicationQueue } from '../../models/publishing/publication-state.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { publicationStatus } from '../../models/status/publication-status.ts'
import { useActivityCenter } from '../activity/activity-context.ts'
import { setupErrorMessage } from '../channels/account-setup.ts'
import { openAccountPage } from '../channels/open-account-page.ts'
import { PublicationResultCard } from '../publications/PublicationResultCard.tsx'
import { ComposeView } from './ComposeView.tsx'
import { createPublishing, queuedChannels } from './create-publishing.ts'
import { EarlierAttempts } from './EarlierAttempts.tsx'
import {
  type Begun,
  channelsBegun,
  editedPlans,
  isLeftAside,
  type Left,
  lacksItsTime,
  postAtHand,
  postInFront,
  shownNext,
  wishedPost,
} from './post-at-hand.ts'
import {
  forgetPrepare,
  inflightKey,
  isPrepareBusy,
  pendingPrepare,
  takeSettledPrepare,
} from './publish-inflight.ts'
import { ReviewView } from './ReviewView.tsx'
import { type Compose, isTimeTaken, panelAbilities, useCompose } from './use-compose.ts'
import { STILL_PREPARING, useOperations } from './use-operations.ts'
import { usePlanning } from './use-planning.ts'
import { useQuestion } from './use-question.ts'
import { PublishingSendingView } from './views/PublishingSendingView.tsx'
import { isAhead, SchedulePicker } from './views/SchedulePicker.tsx'
import { SendRow } from './views/SendRow.tsx'
import { scheduleWord } from './views/schedule-word.ts'

export interface PublishingPanelProps {
  /** A time slot handed over by the plan. */
  planAt: string | null
  /** The earlier post whose new version is wished for. */
  renews: string | null
  areChannelsWished: boolean
  /** The post that was wished for is there. */
  onPrepared: () => void
  /** The panel opens each time that this rises. */
  openRequest: number
  /** Missing before the first check. */
  designCheck?: readonly DesignCheckItem[]
  /** Shows a slide, with a text of it selected. */
  onOpenSlide: (index: number, selection?: string) => void
  slides: Slide[]
  brand: string
  theme: DraftTheme
  /** Of slides without a picture of their own. */
  image: string
  /** A new picture of a slide is being made. */
  awaitsPicture: boolean
  /** The post is to go without it. */
  onLeavePicture: () => void
  /** Whether AI writes others on the slides right now. */
  awaitsTexts: () => boolean
  language: string
  draftId: string | null
  saveDraft: () => Promise<Draft>
  selectedChannels: readonly string[]
  /** Those of an earlier post, or for this one alone, are no choice for the next slideshow. */
  onSelectedChannelsChange: (channels: readonly string[], isForThisAlone?: boolean) => void
  videoMusicSelection: JsonRecord | null
  onVideoMusicChange: (selection: JsonRecord | null) => void
  onOpenVideo: () => void
}

const HISTORY_FAILED =
  'Die Verbindung zum lokalen Dienst ist unterbrochen. Der letzte gespeicherte Status bleibt erhalten, und nichts wird doppelt gesendet.'

const SHORT_ALONE =
  'Ein Short allein lässt sich nicht planen. Nimm TikTok oder Instagram dazu, oder sende ihn jetzt.'
const FURTHER_ALONE = 'Weitere Kanäle lassen sich nicht planen, nur gleich senden.'
const SELECTION_LOST = 'Deine Auswahl und deine Häkchen gehen verloren. Deine Texte bleiben gespeichert.'
const GOES_WITHOUT =
  'Dein geplanter Beitrag geht mit den früheren Texten raus. Plane ihn hier neu, damit er die neuen bekommt. Sie bleiben gespeichert.'
const REST_UNSENT = 'Was noch nicht unterwegs ist, wird dann nicht gesendet. Deine Texte bleiben gespeichert.'
const REST_PLANNED =
  'Was noch nicht unterwegs ist, wird dann nicht gesendet. Dein geplanter Beitrag behält aber seine Zeit. Deine Texte bleiben gespeichert.'

const TEXTS_MISSING = 'Diesem Beitrag fehlt deine letzte Textänderung.'
const sayTextsMissing = ({ tiktokTitle, title }: ListedPublication) =>
  showToast({
    id: TEXTS_MISSING,
    name: tiktokTitle || title,
    tone: 'warn',
    message: TEXTS_MISSING,
    duration: Number.POSITIVE_INFINITY,
  })
const SOCIAL = ['tiktok', 'instagram'] as const

const isSending = (publication: ListedPublication | null) =>
  publication !== null &&
  !publication.deletionReport &&
  publicationStatus(publication).status.state === 'running'

/** Nothing more happens to it by itself. */
const hasEnded = (publication: ListedPublication) =>
  !['running', 'waiting'].includes(publicationStatus(publication).status.state)

/** Whether it goes out with what stands in the fields. */
function hasTexts(
  { channels, captions, tiktokTitle }: ListedPublication,
  { copy, ...own }: Compose,
): boolean {
  const isTitled = !channels?.tiktok || tiktokTitle === copy.values.title.trim()
  return (
    isTitled &&
    SOCIAL.every((channel) => !channels?.[channel] || captions?.[channel] === own.captions[channel])
  )
}

/** One look before the post goes out; afterwards, what became of it. */
export default function PublishingPanel(panel: PublishingPanelProps): JSX.Element | null {
  const { slides, draftId, openRequest, planAt, selectedChannels } = panel
  const { t, locale } = useLocale()
  const isPhone = usePhoneLayout()
  const activity = useActivityCenter()
  const workspaceId = activeWorkspaceId()
  const abilities = panelAbilities()
  const [open, setOpen] = useState(false)
  const [planOpen, setPlanOpen] = useState(false)
  const pickedTime = useRef<string | null>(null)
  useEffect(() => {
    if (!planOpen) pickedTime.current = null
  }, [planOpen])
  /** Picked before its person left the picker to correct something: it opens with it again. */
  const [leftTime, setLeftTime] = useState<string | null>(null)
  /** The main button plans for it, until the person decides otherwise. Once it has passed, they choose another one. */
  const [chosenTime, setChosenTime] = useState<string | null>()
  const [shown, setShown] = useState<ListedPublication | null>(null)
  /** From whose page its person has begun the post at hand. */
  const [begun, setBegun] = useState<Begun | null>(null)
  /** Counts how often the panel was closed. */
  const [opening, setOpening] = useState(0)
  /** Attempts that the user has left behind for a new one, as they stood, and in which opening of the panel. */
  const [left, setLeft] = useState<readonly Left[]>([])
  const isAside = (post: ListedPublication) =>
    isLeftAside(post, left, { opening, channels: selectedChannels })
  /** For channels that the service itself posts to, however the others stand: it was opened for them, or sends there. */
  const [isForFurther, setForFurther] = useState(false)
  const [retryReady, setRetryReady] = useState(false)
  /** How often the panel has chosen other channels by itself. */
  const [ownChoices, setOwnChoices] = useState(0)
  const consent = useRef<HTMLDivElement>(null)
  const sendFurther = useRef(() => {})
  const question = useQuestion()
  const operations = useOperations()
  const { busy, progress, setError, setProgress } = operations
  const history = usePublicationHistory({ workspaceId, enabled: open })
  const { publications } = history
  const historyFailed = Boolean(history.error)

  const blocker = publications.find(
    (publication) =>
      (!shown?.republishRequestId || publication.status === 'publishing') &&
      (publication.status === 'publishing' || !isAside(publication)) &&
      blocksPublicationQueue(publication, {
        draftId,
        channels: queuedChannels(
          selectedChannels.filter((channel) => channel !== 'youtube'),
          abilities.native && selectedChannels.includes('youtube'),
        ),
      }),
  )
  const wished = wishedPost(publications, panel.renews)
  const atHand = postAtHand(publications, {
    draftId,
    begun: begun ?? (wished ? { post: wished } : null),
    channels: selectedChannels,
  })
  const compose = useCompose({
    panel,
    atHand,
    workspaceId,
    open,
    composing: shown === null,
    ownChoices,
    busy,
    history: { ready: history.ready, failed: historyFailed, publications },
    queueMessage: blocker ? publicationQueueMessage(blocker) : '',
    retryReady,
    onError: setError,
  })
  const planning = usePlanning(open && abilities.native)

  const findEdited = (list: PublicationHistory) => editedPlans(list, draftId)[0]
  const unplanned = publications.find(
    (post) => post.draftId === draftId && !post.trashedAt && lacksItsTime(post),
  )
  const asked = { draftId, planAt, renews: panel.renews, isAside }
  const findOwn = (list: PublicationHistory) => (isForFurther ? null : postInFront(list, asked))
  /** Whoever writes a new post is called away only by one that goes out without these words, or may be out already. */
  const followed = useRef(false)
  /** Whether the list was read since the panel opened. Before, it may lack the news of the last moments. */
  const isRead = useRef(false)
  const findNews = (list: PublicationHistory) => {
    const own = findOwn(list)
    const isComing = own?.status === 'scheduled' || own?.status === 'publishing'
    const isOut = channelsWithShort(own).some(([, state]) => mayBeOut(state))
    return !followed.current || isComing || isOut ? own : null
  }
  /** What its person was offered last: whoever has switched a channel since keeps that, however late an answer comes. */
  const offered = useRef('')
  const chosen = selectedChannels.toSorted().join()
  const openNow = useEffectEvent(() => {
    if (!open) {
      closeToast(TEXTS_MISSING)
      offered.current = chosen
      followed.current = false
      isRead.current = false
      const noteRead = () => {
        isRead.current = true
      }
      readPublicationHistory({ workspaceId, force: true }).then(noteRead, noteRead)
      setLeftTime(null)
    }
    if (panel.renews) setBegun(null)
    setOpen(true)
    setError('')
    // Who has it open already keeps the time that stands on its button.
    setChosenTime((last) => planAt ?? (open ? last : undefined))
    // On a phone it would cover the post that is to be looked at first.
    if (planAt && !isPhone) setPlanOpen(true)
    const goesFurther = hasWish('further-channels')
    setForFurther(goesFurther)
    if (goesFurther) return setShown(null)
    // What is known already decides what the dialog opens with, and not what it showed last: the slideshow may have been
    // edited or planned since. Only a post that was just made may still be unknown.
    const known = peekPublicationHistory(workspaceId)
    if (!known) return
    const isListed = (post: ListedPublication) => known.some(({ id }) => id === post.id)
    setShown((last) => (open && last) || findOwn(known) || (last && !isListed(last) ? last : null))
  })
  useEffect(() => {
    if (openRequest > 0) openNow()
  }, [openRequest])

  /** Posts and drafts whose channels were chosen once: their owner may then choose others for good. */
  const begunWith = useRef(new Set<string>())
  const beginWith = (id: string, channels: readonly string[] = []) => {
    if (panel.areChannelsWished || begunWith.current.has(id)) return
    begunWith.current.add(id)
    const wanted = channels.toSorted().join()
    if (chosen !== offered.current || chosen === wanted || wanted === '') return
    offered.current = wanted
    panel.onSelectedChannelsChange(channels, true)
    setOwnChoices((last) => last + 1)
  }
  /**
   * Whoever edits a planned post and publishes as usual, comes back to one that never got its time, or has deleted the
   * last one, means the same channels.
   */
  const beginAsBefore = () => {
    const last = publications.find((post) => draftId !== null && post.draftId === draftId && post.startedAt)
    const deleted = last && isAllDeleted(last) ? last : undefined
    const earlier = findEdited(publications) ?? unplanned ?? deleted
    if (!earlier || isAside(earlier) || findOwn(publications)) return
    // One that was prepared here has the channels that are chosen.
    const isOwn = earlier === unplanned && followed.current
    beginWith(earlier.id, isOwn ? [] : renewal(earlier).channels)
  }

  /** An automation's draft goes where and when its automation posts, from whichever page it was opened. */
  const beginAsAutomated = useEffectEvent((draft: string, { channels, slotAt }: DraftWish) => {
    // What is being sent goes where its owner saw it go.
    if (!channels || draft !== draftId || busy) return
    beginWith(draft, channels)
    setLeftTime((last) => last ?? slotAt ?? null)
  })
  useEffect(() => {
    if (!open || !abilities.native || !draftId) return
    readWishFor(draftId).then(
      (wish) => beginAsAutomated(draftId, wish),
      () => undefined,
    )
  }, [open, abilities.native, draftId])

  // The list knows best how an attempt stands; which one is shown changes only at the user's wish.
  const follow = useEffectEvent(() => {
    beginAsBefore()
    const newest = publications.find(({ id }) => id === shown?.id)
    // What was said about the last step is over, too.
    if (shown && newest && hasEnded(newest) && !hasEnded(shown)) setProgress(null)
    // Another device sends it after all.
    const isSent = newest?.status === 'publishing' || newest?.status === 'published'
    if (isSent && newest.status !== shown?.status) setError('')
    const news = findNews(publications)
    followed.current = isRead.current
    if (!shown && news && !busy && compose.copy.editedNow && !hasTexts(news, compose)) sayTextsMissing(news)
    const own = findOwn(publications)
    setShown((last) => (last ? shownNext(last, publications, { asked, own, news }) : news))
  })
  useEffect(() => {
    if (open && history.ready && publications) follow()
  }, [open, history.ready, publications])
  /** Where it is to go only now, an earlier one may have been found since it was begun. */
  const lookAgain = useEffectEvent(() => {
    if (!shown && !busy && followed.current) setShown(findNews(publications))
  })
  useEffect(() => {
    if (open && chosen !== '') lookAgain()
  }, [open, chosen])

  const pickUp = useEffectEvent((entry: { value?: ListedPublication; error?: unknown }) => {
    if (busy) return
    if (isPrepareBusy(entry.error)) return setProgress(STILL_PREPARING)
    setProgress(null)
    if (entry.error) setError(setupErrorMessage(entry.error, 'Anfrage fehlgeschlagen.'))
    // Whoever writes other texts meanwhile goes on writing. Only the list tells whether its slides were edited since.
    const post = publications.find(({ id }) => id === entry.value?.id) ?? entry.value
    if (post?.id && !compose.copy.editedNow && !lacksItsTime(post) && !isOutdated(post)) setShown(post)
  })
  useEffect(() => {
    if (!open || !draftId) return
    const key = inflightKey(workspaceId, draftId)
    const settled = takeSettledPrepare<ListedPublication>(key)
    if (settled) return pickUp(settled)
    const pending = pendingPrepare<ListedPublication>(key)
    if (!pending) return
    let current = true
    setProgress(STILL_PREPARING)
    const settle = () => {
      if (!current) return
      forgetPrepare(pending)
      pickUp(pending)
    }
    pending.promise.then(settle, settle)
    return () => {
      current = false
    }
  }, [open, draftId, workspaceId, setProgress])

  // On a phone the times lie over what has to be read first.
  const mustRead = operations.error !== '' || !compose.contentGiven
  useEffect(() => {
    if (isPhone && mustRead) setPlanOpen(false)
  }, [isPhone, mustRead])

  const { copy, rights, further, isFurtherAlone } = compose
  /** Their results stand in the panel. */
  const isAllSent = isFurtherAlone && further.isOver && !busy
  const isOnItsWay = busy && !copy.writing
  useEffect(() => (isOnItsWay ? beginPageWork() : undefined), [isOnItsWay])
  const hasOwnWork = isOnItsWay || (!isAllSent && (copy.editedNow || rights.confirmed))
  // Whoever waits here with the next post would take it for sent when the panel closes with the one before.
  const finished = useEffectEvent((publicationId: string) => {
    if (shown?.id === publicationId) setOpen(false)
  })
  useEffect(() => desktopBridge()?.onPublicationFinished?.((post) => finished(post.publicationId)), [])

  if (!open) return null

  const publishing = createPublishing({
    panel,
    compose,
    workspaceId,
    operations,
    question,
    publications,
    isAside,
    show: setShown,
    onPrepared: () => {
      panel.onPrepared()
      compose.forgetChoices()
      setBegun(null)
      // Each that still waits for its new version says anew where that is to go.
      for (const { id } of publications) begunWith.current.delete(id)
      // What was switched for this post says nothing of the next one.
      offered.current = chosen
      setRetryReady(false)
      setPlanOpen(false)
    },
  })
  const close = () => {
    operations.stop()
    closeToast(TEXTS_MISSING)
    setOpen(false)
    setForFurther(false)
    setOpening(opening + 1)
    // What goes out at its time has its page again. From any other one, its person goes on where they were.
    setBegun((last) => (last?.post.status === 'scheduled' ? null : last))
    setPlanOpen(false)
    compose.confirm(false)
    void desktopBridge()
      ?.closeBrowser?.()
      .catch(() => {})
  }
  const accountOf = (channel: string, profileId: string) => ({
    ...shown?.accountTargets?.[channel],
    platform: channel,
    profileId,
    workspaceId,
  })
  const openAccount = async (channel: string, profileId: string) =>
    desktopBridge()?.openAccountProfile?.(accountOf(channel, profileId))
  const checkAccount = (channel: string, profileId: string) => {
    openAccountPage(accountOf(channel, profileId)).catch((error: unknown) =>
      setError(setupErrorMessage(error, t('{v0} konnte nicht geöffnet werden.', { v0: channel }))),
    )
  }
  const showOther = (publication: ListedPublication | null) => {
    closeToast(TEXTS_MISSING)
    setShown(publication)
    setError('')
    setProgress(null)
  }
  /** `deletedFrom`: where its owner has deleted it. */
  const startAnew = (deletedFrom?: readonly string[]) => {
    // Among the earlier posts are those of other slideshows: what takes the place of one is made there.
    if (shown?.draftId && shown.draftId !== draftId) {
      const { id, draftId: other, scheduledAt = null } = shown
      close()
      activity?.renew({ draftId: other, slotAt: scheduledAt, channels: renewal(shown).channels, renews: id })
      return
    }
    // A time that has passed unsent says that it was to be planned, too.
    const isUnsent = shown?.status === 'scheduled' || shown?.status === 'ready'
    if (isUnsent && shown.scheduledAt) setChosenTime(shown.scheduledAt)
    const from = shown && { post: shown, deletedFrom, isBeside: !isOutdated(shown) }
    // It takes the place of this one, wherever the last slideshow went, but not where this one is out.
    // Whoever is called back to it has chosen already.
    const isChosen = begun?.post.id === shown?.id && !deletedFrom
    const channels = from && !isChosen ? channelsBegun(from, publications) : []
    if (channels.length > 0) panel.onSelectedChannelsChange(channels, true)
    setBegun(from)
    // One that was just prepared or planned may not stand in the list yet, and would come back with it.
    const known = shown ? [shown, ...publications] : publications
    const own = known.filter((one) => one.draftId === draftId)
    setLeft((last) => [...last, ...own.map((post) => ({ post, leftIn: opening }))])
    showOther(null)
    compose.confirm(false)
  }
  const historyNote = historyFailed && (
    <ErrorBanner
      title={t(HISTORY_FAILED)}
      action={
        <Button size="compact" onClick={() => invalidatePublicationHistory(workspaceId)}>
          {t('Status erneut laden')}
        </Button>
      }
    />
  )
  const message = progress ? t(progress.text, progress.values) : ''

  if (shown && isSending(shown)) {
    const steps = postSteps(shown)
    // The search for it on its platform may take half an hour: whoever has corrected the slideshow needn't wait for that.
    // What can still be stopped, as a Short on its way, would go out beside the new version.
    const isOnlySought =
      shown.draftId === draftId &&
      steps.includes('again') &&
      !steps.includes('stop') &&
      Object.keys(shown.channels ?? {}).some((channel) => postState(shown, channel) === 'checking')
    return (
      <Modal
        title={t('Wird veröffentlicht')}
        subtitle={shown.tiktokTitle || shown.title || coverTitle(slides)}
        className="publication-sending-modal"
        onClose={close}
        actions={
          <>
            {isOnlySought && (
              <Button onClick={() => startAnew()}>
                {t('Neuen Beitrag mit aktuellem Entwurf vorbereiten')}
              </Button>
            )}
            <Button onClick={close}>{t('Schließen')}</Button>
          </>
        }
      >
        {historyNote}
        <PublishingSendingView
          job={shown}
          error={operations.error && t(publicationIssue(operations.error))}
          onCheckAccount={abilities.canOpenAccounts ? checkAccount : undefined}
        />
      </Modal>
    )
  }
  if (shown) {
    return (
      <ReviewView
        shown={shown}
        blocker={blocker}
        publications={publications}
        own={findOwn(publications)}
        draftId={draftId}
        abilities={abilities}
        operations={operations}
        message={message}
        historyReady={history.ready && !historyFailed}
        historyNote={historyNote}
        publishing={publishing}
        onShow={showOther}
        onStartAnew={() => startAnew()}
        onDeleted={startAnew}
        onRetry={() => {
          const { captions = {}, tiktokTitle = '' } = shown
          compose.copy.restore({
            title: tiktokTitle,
            instagram: captions.instagram ?? '',
            tiktok: captions.tiktok ?? '',
            hashtags: '',
          })
          panel.onSelectedChannelsChange(Object.keys(shown.channels ?? {}), true)
          startAnew()
          setRetryReady(true)
        }}
        onCheckAccount={abilities.canOpenAccounts ? openAccount : undefined}
        onClose={close}
      />
    )
  }

  const eligible =
    slides.length >= PUBLICATION_MIN_SLIDES &&
    slides.length <= PUBLICATION_MAX_SLIDES &&
    panel.brand.trim() !== ''
  const canPlan = planning && compose.channels.length > 0
  const keptTime = chosenTime === undefined ? atHand.time : chosenTime
  const slotAt = abilities.native && compose.channels.length > 0 ? keptTime : null
  const isOpen = (time: string | null) =>
    isAhead(time) && !isTimeTaken(publications, { draftId, time, channels: compose.channels })
  const lacksTime = slotAt !== null && !isOpen(slotAt)
  const send = () => {
    if (isFurtherAlone) sendFurther.current()
    // It may have passed since it was drawn.
    else if (slotAt && !isOpen(slotAt)) setPlanOpen((isOpen) => !isOpen)
    else publishing.prepare(slotAt ?? undefined)
  }
  const whyNoPlan =
    !planning || canPlan ? '' : compose.video.youtube ? SHORT_ALONE : further.names && FURTHER_ALONE
  const planned = publications.filter(
    (post) => post.draftId === draftId && post.planned?.state === 'scheduled' && !isOutdated(post),
  )
  const goesWithout = copy.editedNow ? planned.find((post) => !hasTexts(post, compose)) : undefined
  const unsent = planned.length > 0 ? REST_PLANNED : REST_UNSENT
  const held = compose.held || isAllSent
  const lacking = compose.checklist.find(({ tone }) => tone !== 'warning')
  return (
    <Modal
      title={t('Beitrag veröffentlichen')}
      summary={[coverTitle(slides), publicationSlideLabel(slides.length)].filter(Boolean).join(' · ')}
      className="publication-compose-modal"
      wide
      parted
      dirty={hasOwnWork}
      saved={copy.saved && !isOnItsWay}
      dirtyMessage={isOnItsWay ? unsent : copy.problem || (goesWithout ? GOES_WITHOUT : SELECTION_LOST)}
      // Whoever spots a mistake now would take “Weiter bearbeiten” for the way to correct it, and it went out.
      keepLabel={isOnItsWay ? 'Weiterlaufen lassen' : undefined}
      onQuestion={question.toggle}
      onClose={close}
      actions={
        eligible ? (
          <SendRow
            consent={{
              ...rights,
              confirmed: rights.confirmed && rights.content && (abilities.native || rights.accountsConfirmed),
              needsAccountCheck: !abilities.native,
              onConfirm: compose.confirm,
              onRemember: compose.setRemember,
              onForget: () => compose.setRemember(false),
              onAccountsConfirm: compose.confirmAccounts,
              box: consent,
            }}
            busy={busy}
            held={held}
            label={
              compose.button.tone !== 'ready'
                ? t(compose.button.label, compose.button.values)
                : slotAt
                  ? [scheduleWord(locale, t), !lacksTime && slotTime(slotAt)].filter(Boolean).join(' · ')
                  : t('Jetzt senden')
            }
            isForLater={slotAt !== null}
            lacksTime={lacksTime}
            status={
              message ||
              t(whyNoPlan) ||
              (held || slotAt ? '' : t('Du kannst die App während des Versands weiter nutzen.'))
            }
            onNow={
              slotAt && !held && !busy
                ? () => {
                    setChosenTime(null)
                    setPlanOpen(false)
                  }
                : undefined
            }
            error={shownError(t(operations.error))}
            recovery={operations.recovery}
            onSend={send}
            plan={
              canPlan
                ? {
                    open: planOpen,
                    onOpen: setPlanOpen,
                    onLeave() {
                      // What is still missing or to be corrected lies outside. The main button names the time it plans for.
                      if (isAhead(pickedTime.current)) {
                        setLeftTime(pickedTime.current)
                        if (held || slotAt) setChosenTime(pickedTime.current)
                      }
                      setPlanOpen(false)
                    },
                    picker: (
                      <SchedulePicker
                        channels={[...compose.channels, ...(compose.video.youtube ? ['youtube'] : [])]}
                        busy={busy}
                        held={compose.held}
                        lacks={lacking ? t(lacking.label, lacking.values) : ''}
                        initialSlotAt={[keptTime ?? leftTime].find(isOpen) ?? null}
                        onPick={(picked) => {
                          pickedTime.current = picked
                        }}
                        onCancel={() => setPlanOpen(false)}
                        onWithout={
                          slotAt
                            ? () => {
                                setChosenTime(null)
                                setPlanOpen(false)
                              }
                            : undefined
                        }
                        onConfirm={(chosen) => {
                          setChosenTime(chosen)
                          publishing.prepare(chosen)
                        }}
                      />
                    ),
                  }
                : undefined
            }
          />
        ) : (
          <Button onClick={close}>{t('Schließen')}</Button>
        )
      }
    >
      <div className="publishing-notes">
        {!abilities.native && (
          <p>{t('Melde dich auf deinem Mac in Chrome bei den ausgewählten Konten an.')}</p>
        )}
        {historyNote}
        {blocker && (
          <PublicationResultCard
            job={blocker}
            onCheckAccount={abilities.canOpenAccounts ? openAccount : undefined}
            onRepublishResult={showOther}
            onDetails={() => showOther(blocker)}
          />
        )}
        {abilities.native && !abilities.nativePublishing && (
          <ErrorBanner title={t('Starte Radarez nach dem Update neu, um direkt zu veröffentlichen.')} />
        )}
        {eligible ? (
          <ComposeView
            panel={panel}
            compose={compose}
            operations={operations}
            consent={consent}
            sendFurther={sendFurther}
            onFurther={() => setForFurther(true)}
            question={question}
            plannedFor={(channel) =>
              publications.filter(
                (post) => post.draftId === draftId && postState(post, channel) === 'planned' && post.planned,
              )
            }
            onCheckAccount={checkAccount}
            onReload={() => void history.refresh().catch(() => {})}
            // Its buttons lead to accounts, slides and the video, and ask nothing first.
            onClose={() => {
              close()
              if (goesWithout) sayTextsMissing(goesWithout)
            }}
          />
        ) : (
          <p>
            {panel.brand.trim()
              ? `${t('Erstelle einen eigenen Produkt-Entwurf mit')} ${PUBLICATION_MIN_SLIDES}–${PUBLICATION_MAX_SLIDES} ${t('Slides. Bestehende Entwürfe bleiben erhalten.')}`
              : t('Gib deiner Marke zuerst einen Namen: Einstellungen → Marke.')}
          </p>
        )}
        <EarlierAttempts publications={publications.filter(isAside)} busy={busy} onShow={showOther} />
      </div>
    </Modal>
  )

  function shownError(error: string): string {
    return /failed to fetch|networkerror|load failed/i.test(error)
      ? t('Radarez auf deinem Mac antwortet gerade nicht. Deine Arbeit ist gespeichert.')
      : error.slice(0, 500)
  }
}
