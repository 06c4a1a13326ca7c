/*
 * Draws the planning page and holds the state that its parts share: the week that shows, the post
 * being carried, the open time form and the two dialogs. Each render derives its lists afresh from
 * what usePlan returns, and hands them to the tray, the calendar and the sections below. A post
 * picked up in the tray or the calendar goes through carry into state, and a chosen time takes it
 * through place to plan.move or plan.plan, after which follow moves the focus. Carrying and the
 * time form exclude each other: starting one ends the other.
 */
import './PlanView.css'
import { CalendarClock } from 'lucide'
import { type MouseEvent, startTransition, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { usePageWish } from '../../clients/page-wishes.ts'
import { useKeptState } from '../../clients/use-kept-state.ts'
import { useYouTubeAccounts } from '../../clients/use-youtube-accounts.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import type { PlanViewProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { isFocusFree } from '../../kit/floating/lost-focus.ts'
import { usePhoneLayout } from '../../kit/floating/media-queries.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { PageHead } from '../../kit/PageHead.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import { showToast } from '../../kit/toast-stack.ts'
import { clamp } from '../../models/core/numbers.ts'
import type { AutomationChannel } from '../../models/planning/automation.ts'
import type { ApprovalItem } from '../../models/planning/automation-views.ts'
import { keepsTime } from '../../models/planning/autopilot-state.ts'
import type { ScheduleJob } from '../../models/planning/schedule-job.ts'
import { postSteps } from '../../models/publishing/post-steps.ts'
import { AutomationsSection } from './automations/AutomationsSection.tsx'
import type { TimeForm } from './DayColumn.tsx'
import { NeedsYou } from './NeedsYou.tsx'
import { PostingTimesEditor, PostingTimesPanel } from './PostingTimes.tsx'
import { monthAndYear, weekdayAndTime } from './plan-dates.ts'
import { hasOpenTime, needsYouItems } from './plan-states.ts'
import type { CarriedPost } from './post-drag.ts'
import { ReadyTray } from './ReadyTray.tsx'
import { isProgramOpen, usePlan } from './use-plan.ts'
import { WeekCalendar } from './WeekCalendar.tsx'
import {
  lastWeek,
  nextJob,
  readyToPlan,
  relativeParts,
  weekColumns,
  weekStart,
  weeksUntil,
} from './week-model.ts'

/**
 * Ends the frame loop in follow. A post whose new time lies outside the week on screen may not
 * appear at all, and the search would go on without end.
 */
const LONGEST_TO_SHOW_MS = 2000

/**
 * Takes the first match in the document and does nothing where there is none.
 */
const focusOn = (selector: string) => document.querySelector<HTMLElement>(selector)?.focus()

/**
 * Turns a kept Monday into weeks from now. A Monday kept at offset 2 gives 1 a week later, and the
 * clamp keeps one that has passed at 0, the current week.
 */
const offsetOf = (monday: number) => clamp(weeksUntil(monday), 0, lastWeek())

/** When what goes out: posts that wait for a time or for their owner, the calendar and the automations. */
export default function PlanView({
  onResult,
  onNavigate,
  onOpenDraft,
  onReviewApproval,
  onTrashDraft,
}: PlanViewProps) {
  const { t } = useLocale()
  const isPhone = usePhoneLayout()
  const plan = usePlan(onResult)
  const { schedule, publications, approvals } = plan
  /** The Monday of the week that shows: on the next Monday, it still begins the same one. */
  const [monday, setMonday] = useKeptState('plan week', 0)
  // Worked out in each render instead of being kept, so that it shrinks by itself as weeks go by.
  const offset = offsetOf(monday)
  // Null while nothing is held. A post that comes to place along with the time goes before this
  // one.
  const [carried, setCarried] = useState<CarriedPost | null>(null)
  const [timeForm, setTimeForm] = useState<TimeForm | null>(null)
  // The confirm dialog is open exactly as long as this is set.
  const [discarding, setDiscarding] = useState<ApprovalItem | null>(null)
  /** The channel whose posting times are being set. */
  const [timesOf, setTimesOf] = useState<{ channel: AutomationChannel; areWanted: boolean } | null>(null)
  const editTimes = (channel: AutomationChannel = 'tiktok') => setTimesOf({ channel, areWanted: false })
  // The wish is taken only once the plan is fresh, because the editor tells from the rhythms
  // whether a channel has stored times or needs proposed ones.
  usePageWish('plan', (wish) => {
    if (!plan.isFresh || wish.show !== 'times') return false
    setTimesOf({ channel: wish.channel, areWanted: true })
    return true
  })
  // Sits on the whole board, tray and calendar together, and is where choosePost scrolls to.
  const tray = useRef<HTMLDivElement>(null)

  /** A full week takes more than one frame: the one before stays until it is there. */
  const turn = (weeks: number) =>
    startTransition(() => setMonday((shown) => weekStart(new Date(), offsetOf(shown) + weeks).getTime()))

  // Until the schedule is read, empty lists stand in, so that everything derived below works
  // without a check for null.
  const jobs = schedule?.jobs ?? []
  const rhythms = schedule?.rhythms ?? []
  const automatic = approvals
    .filter(({ delivery, autopilotRun }) => keepsTime({ delivery, autopilot: autopilotRun }))
    .map(({ slotAt }) => slotAt)
  const columns = weekColumns({ start: weekStart(new Date(), offset), jobs, rhythms, automatic })
  const needsYou = needsYouItems({ approvals, jobs, publications })
  // Only items of kind 'post' carry a job. The jobs have to be the same objects as in the
  // schedule, since includes further down compares them by identity.
  const stuck = needsYou.flatMap((item) => (item.kind === 'post' ? [item.job] : []))
  // A post whose job is stuck already stands among those that need somebody, and would otherwise
  // show twice.
  const ready = readyToPlan(publications, jobs).filter(
    (post) => !stuck.some(({ publicationId }) => publicationId === post.id),
  )
  // The tray also holds posts that must be renewed before they can be planned, so the first in the
  // list need not be the one that a free time takes.
  const first = ready.find((post) => postSteps(post).includes('plan'))
  /** What a free time takes. */
  const toPlace: CarriedPost | null = carried ?? (first ? { kind: 'publication', id: first.id } : null)
  // Jobs that wait for somebody are left out, so the status names one that goes out by itself.
  // With a stuck job at 9:00 and another at 12:00, it names the one at 12:00; only if nothing else
  // is left does the stuck one become next.
  const goesOut = nextJob(jobs.filter((job) => !stuck.includes(job)))
  const next = goesOut ?? nextJob(stuck)
  // Google tells nobody that it has ended a sign-in. It is asked while a page needs its channels.
  useYouTubeAccounts(
    activeWorkspaceId(),
    publications.some(({ planned, youtubeEnabled }) => planned && youtubeEnabled),
  )
  /** Whatever needs somebody comes first, and would push all the rest down. */
  const isReading = !schedule && !plan.problem
  const isAlive = isProgramOpen(schedule)
  const posts = new Map(publications.map((post) => [post.id, post]))
  // An empty title counts as none: the publication's title goes first, then the one that a job
  // carries, then the general word.
  const titleOf = (publicationId: string): string =>
    publications.find(({ id }) => id === publicationId)?.title ||
    jobs.find((job) => job.publicationId === publicationId)?.title ||
    t('Beitrag')
  // A carried job holds the id of the job, not of its post, so the publication has to be looked up
  // through the job list first.
  const nameOf = (post: CarriedPost): string =>
    titleOf(post.kind === 'job' ? (jobs.find(({ id }) => id === post.id)?.publicationId ?? '') : post.id)

  /** Someone who works by keyboard goes on where the post went, as soon as it shows there. */
  const follow = ({ id, slotAt }: ScheduleJob) => {
    const latest = performance.now() + LONGEST_TO_SHOW_MS
    // Looks once per frame for the post at its new time. The selector asks for id and time
    // together, because a moved post still stands at its old time until the calendar is drawn
    // again. Once the title is found the loop ends, even if the focus is in use elsewhere and
    // stays there.
    const look = () => {
      const title = document.querySelector<HTMLElement>(`[data-job="${id}"][data-at="${slotAt}"] .plan-title`)
      if (title && isFocusFree()) title.focus()
      else if (!title && performance.now() < latest) requestAnimationFrame(look)
    }
    requestAnimationFrame(look)
  }
  // Gives a time to the post that came with the call, else to the carried one, else to the first
  // that can be planned. It ends in one of three ways: an existing job is moved, a ready
  // publication is planned, or a toast says why neither is possible. Without a post nothing
  // happens.
  async function place(slotAt: string, wanted?: CarriedPost | null): Promise<void> {
    const post = wanted ?? toPlace
    setCarried(null)
    const taken = post?.kind === 'job' ? jobs.find(({ id }) => id === post.id) : undefined
    const publicationId = taken?.publicationId ?? post?.id
    // Searched only among the ready ones. If it is found there, other jobs of the same post are
    // not considered below, and it is planned anew unless the carried job itself still has an open
    // time.
    const publication = ready.find(({ id }) => id === publicationId)
    // Another window may have planned it meanwhile, or lifted its time.
    const job = [taken, ...jobs.filter((each) => !publication && each.publicationId === publicationId)].find(
      (each) => each && hasOpenTime(each),
    )
    if (post && !job && !publication) {
      // A job that was found but has no open time is running or done; in the other case nothing is
      // left that could be sent.
      const message = taken
        ? 'Dieser Termin läuft bereits oder ist abgeschlossen.'
        : 'Diese Vorschau ist nicht mehr sendebereit. Bitte neu vorbereiten.'
      showToast({ id: 'plan', tone: 'error', message })
      return
    }
    // A job goes before a publication, so that a post with an open time is moved and not planned a
    // second time. Without a result there is nothing to follow, and the focus stays.
    const planned = job ? await plan.move(job, slotAt) : publication && (await plan.plan(publication, slotAt))
    if (planned) follow(planned.job)
  }
  // Works as a switch: carrying the post that is already held lets it go. By keyboard, a post from
  // the tray sends the focus to the first free time, one frame later, when the calendar has had a
  // chance to draw it.
  const carry = (post: CarriedPost, isByKey: boolean) => {
    setTimeForm(null)
    setCarried(carried?.id === post.id ? null : post)
    // From a post in the week, the arrow keys lead on.
    if (isByKey && post.kind === 'publication') requestAnimationFrame(() => focusOn('.plan-free'))
  }
  // Listens only while something is carried, and on the window, so that Escape works wherever the
  // focus is.
  useEffect(() => {
    if (!carried) return
    const letGo = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      // Has to run before the state is cleared: the button is found by its pressed mark, which the
      // next render takes away.
      focusOn('.plan-carry[aria-pressed="true"]')
      setCarried(null)
    }
    window.addEventListener('keydown', letGo)
    return () => window.removeEventListener('keydown', letGo)
  }, [carried])

  // With nothing ready, it explains the way and opens the library. Otherwise it scrolls to the
  // board and picks up the first post that can be planned, but only if none is held, since a
  // second carry would let it go. A click by keyboard has a detail of 0, which tells carry to move
  // the focus.
  const choosePost = ({ detail }: MouseEvent) => {
    if (ready.length === 0) {
      const message = 'So planst du eine Slideshow: Öffne sie und wähle beim Veröffentlichen „Planen“.'
      showToast({ id: 'plan', message })
      return onNavigate('library')
    }
    tray.current?.scrollIntoView({ behavior: 'smooth' })
    // In a high window nothing scrolls: the first post asks for its time.
    if (toPlace && !carried) carry(toPlace, detail === 0)
  }

  /** What the last reading didn't find may have been planned since, where there is no newer one. */
  const isKnown = schedule !== null && !plan.problem
  // Stays empty while the plan isn't known for certain: after a failed reading without a next
  // post, the page must not claim that nothing is planned.
  let status = ''
  if (next) {
    // One that was missed goes out from its owner's word on.
    const at = next.confirmedAt ?? next.slotAt
    const { key, values } = relativeParts(new Date(at))
    const when = `${weekdayAndTime(at)} (${t(key, values)})`
    const title = next.title || titleOf(next.publicationId)
    status = goesOut
      ? t('Nächster Beitrag: {when} · {title}', { when, title })
      : `${t('Braucht dich')}: ${when} · ${title}`
  } else if (isKnown) {
    status = t('Noch nichts geplant.')
    if (ready.length > 0) {
      status = isPhone
        ? t('Noch nichts geplant. Tippe auf einen fertigen Beitrag, dann auf einen Termin.')
        : t('Noch nichts geplant. Zieh einen fertigen Beitrag auf einen Termin.')
    }
  }
  // The board and the lower part are hidden while reading, not left out, so they stay mounted and
  // keep their state.
  return (
    <>
      <PageHead
        className="plan-head"
        title={t('Planen')}
        // A page that stays open over the end of a month draws this anew only with its day.
        meta={monthAndYear(columns.find(({ today }) => today)?.day)}
        sub={
          <>
            <span
              className="plan-beat"
              data-alive={isAlive || undefined}
              data-stuck={(next && !goesOut) || undefined}
            />
            {schedule && <span className="plan-status">{status}</span>}
            {/* Until the plan is read, it is all there is to say. */}
            <span className={schedule ? 'plan-runs' : undefined}>
              {schedule && (next ? ' · ' : ' ')}
              {t('Läuft, solange Radarez offen ist')}
            </span>
          </>
        }
        actions={
          isPhone ? (
            <IconButton icon={CalendarClock} edge label={t('Beitrag planen')} onClick={choosePost} />
          ) : (
            <Button look="primary" icon={CalendarClock} onClick={choosePost}>
              {t('Beitrag planen')}
            </Button>
          )
        }
      />
      {plan.problem && (
        <ErrorBanner
          className="plan-problem"
          title={t(plan.problem)}
          action={
            <Button size="compact" onClick={() => void plan.read()}>
              {t('Erneut versuchen')}
            </Button>
          }
        />
      )}
      {!isReading && needsYou.length > 0 && (
        <NeedsYou
          items={needsYou}
          plan={plan}
          titleOf={titleOf}
          onDiscard={setDiscarding}
          onResult={onResult}
          onReviewApproval={onReviewApproval}
        />
      )}
      {isReading && <Skeleton className="plan-wait" />}
      <div className="plan-board" ref={tray} hidden={isReading}>
        <ReadyTray
          ready={ready}
          plan={plan}
          carried={carried}
          onCarry={carry}
          onNavigate={onNavigate}
          onRenew={onReviewApproval}
        />
        <WeekCalendar
          columns={columns}
          offset={offset}
          onTurn={turn}
          carriedTitle={carried ? nameOf(carried) : ''}
          onLetGo={() => setCarried(null)}
          approvals={approvals}
          autopilotScheduled={plan.autopilotScheduled}
          posts={posts}
          titleOf={titleOf}
          isLoaded={isKnown}
          isBusy={plan.busy !== ''}
          running={plan.busy}
          carried={carried}
          firstReady={toPlace ? nameOf(toPlace) : ''}
          onCarry={carry}
          onPlace={(slotAt, post) => void place(slotAt, post)}
          onLift={(job) => void plan.lift(job)}
          timeForm={timeForm}
          onTimeForm={(form) => {
            // A carried post still reaches the form, although it is let go here: toPlace holds the
            // value of this render. A form that closes arrives as null and stays null.
            setCarried(null)
            // Another post may come first until its time is chosen.
            setTimeForm(form && { ...form, post: form.post ?? toPlace })
          }}
          onResult={onResult}
          onReviewApproval={onReviewApproval}
        />
      </div>
      <div className="plan-lower" hidden={isReading}>
        <PostingTimesPanel rhythms={schedule && rhythms} onEdit={editTimes} />
        <AutomationsSection
          rhythms={rhythms}
          jobs={jobs}
          stuck={stuck}
          isShown={!isReading}
          knownProblem={plan.problem}
          onOpenDraft={onOpenDraft}
          onNavigate={onNavigate}
          onEditTimes={editTimes}
          onChanged={() => void plan.read()}
        />
      </div>
      {timesOf && (
        <PostingTimesEditor
          rhythms={rhythms}
          best={plan.bestTimes}
          initialChannel={timesOf.channel}
          areWanted={timesOf.areWanted}
          busy={plan.busy === 'rhythm'}
          onSave={(changed) => void plan.saveTimes(changed)}
          onClose={() => setTimesOf(null)}
        />
      )}
      {discarding && (
        <ConfirmDialog
          title={t('Entwurf verwerfen?')}
          confirmLabel={t('In den Papierkorb')}
          onCancel={() => setDiscarding(null)}
          onConfirm={async () => {
            // The dialog closes before the wait. The approvals are forgotten only if the draft
            // really went to the trash, so a failure leaves the item in the list.
            setDiscarding(null)
            if (await onTrashDraft(discarding.draftId)) plan.forgetApprovals(discarding.draftId)
          }}
        >
          {t(
            '„{title}“ kommt in den Papierkorb und wird nicht veröffentlicht. Die Automation läuft weiter.',
            { title: discarding.title || t('Beitrag') },
          )}
        </ConfirmDialog>
      )}
    </>
  )
}
