import { CalendarX2, X } from 'lucide'
import { type DragEvent, type JSX, memo, type SubmitEvent, useEffect, useId, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { PlanViewProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { isTouchScreen, usePhoneLayout } from '../../kit/floating/media-queries.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { isUnseen } from '../../kit/second-press.ts'
import { pressCount } from '../../kit/stray-presses.ts'
import { TextField } from '../../kit/TextField.tsx'
import { unlessDoubled } from '../../kit/unless-doubled.ts'
import type { ApprovalItem, AutopilotScheduled } from '../../models/planning/automation-views.ts'
import { LONGEST_AHEAD_MS, type ScheduleJob } from '../../models/planning/schedule-job.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { holdWord, postSteps } from '../../models/publishing/post-steps.ts'
import { PlanStateChip } from './PlanStateChip.tsx'
import { PlanThumb } from './PlanThumb.tsx'
import { PostChannels } from './PostChannels.tsx'
import { clockTime, shortWeekday } from './plan-dates.ts'
import { approvalProgress, hasOpenTime, jobPlanState } from './plan-states.ts'
import { beginDrag, type CarriedPost, carriesPost, droppedPost } from './post-drag.ts'
import { atTime, type DayColumn as Day, type FreeTime, proposedTime, shownAt } from './week-model.ts'

/** What every day of the calendar needs. */
export interface DayPlan extends Pick<PlanViewProps, 'onResult' | 'onReviewApproval'> {
  approvals: readonly ApprovalItem[]
  autopilotScheduled: readonly AutopilotScheduled[]
  /** The publications, by their ids. */
  posts: ReadonlyMap<string, ListedPublication>
  titleOf: (publicationId: string) => string
  isLoaded: boolean
  isBusy: boolean
  /** What runs now, as the plan names it. */
  running: string
  /** There are too many posts for pictures. */
  isDense: boolean
  /** So many posts and free times show. */
  limit: number
  carried: CarriedPost | null
  /** What a free time takes when nothing is carried; empty when there is nothing. */
  firstReady: string
  onCarry: (post: CarriedPost, isByKey: boolean) => void
  /** Gives a post its time; without one, what is carried or comes first. */
  onPlace: (slotAt: string, post?: CarriedPost | null) => void
  onLift: (job: ScheduleJob) => void
  timeForm: TimeForm | null
  onTimeForm: (form: TimeForm | null) => void
}

/** A post that was dropped on a day and still lacks its time. */
export interface TimeForm {
  day: Date
  post: CarriedPost | null
}

type DayColumnProps = DayPlan & { column: Day; isAskedFor: boolean }
/** What a card takes: nothing that changes while the others come. */
type CardProps = Omit<DayPlan, 'approvals' | 'limit'>

export function DayColumn(props: DayColumnProps): JSX.Element {
  const { column, isAskedFor, approvals, limit, ...shared } = props
  const { timeForm, onTimeForm, onPlace, carried } = shared
  const { t } = useLocale()
  const id = useId()
  const [isOver, setIsOver] = useState(false)
  useEffect(() => {
    if (!isOver) return
    // A drag may also end on a time of this day, or nowhere.
    const end = () => setIsOver(false)
    window.addEventListener('dragend', end)
    return () => window.removeEventListener('dragend', end)
  }, [isOver])
  const { day, jobs, free, today } = column
  const isPast = !today && day.getTime() < Date.now()
  const isClosed = isPast || day.getTime() > Date.now() + LONGEST_AHEAD_MS
  const hasForm = timeForm?.day.getTime() === day.getTime()

  const entries = [
    ...approvals.map((approval) => ({
      at: approval.slotAt,
      card: <ApprovalCard key={approval.runId} {...shared} approval={approval} />,
    })),
    ...jobs.map((job) => ({ at: shownAt(job), card: <JobCard key={job.id} {...shared} job={job} /> })),
    ...free.map((time) => ({ at: time.at, card: <FreeSlot key={time.at} {...shared} free={time} /> })),
  ].sort((a, b) => (a.at < b.at ? -1 : a.at > b.at ? 1 : 0))

  const dropped = (event: DragEvent) => {
    event.preventDefault()
    setIsOver(false)
    const post = droppedPost(event)
    if (post) onTimeForm({ day, post })
  }
  return (
    <li
      className="plan-day"
      data-today={today || undefined}
      data-empty={(entries.length === 0 && !isAskedFor && !hasForm) || undefined}
      data-past={isPast || undefined}
      data-over={isOver || undefined}
      onDragOver={(event) => {
        if (isClosed || !carriesPost(event)) return
        event.preventDefault()
        setIsOver(true)
      }}
      onDragLeave={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsOver(false)
      }}
      onDrop={dropped}
    >
      <h3 id={id} aria-current={today ? 'date' : undefined}>
        {shortWeekday(day)} <span>{day.getDate()}</span>
      </h3>
      {/* Whoever goes by ear from one time to the next hears which day has begun. */}
      <ul aria-labelledby={id}>
        {entries.slice(0, limit).map(({ card }) => card)}
        {isAskedFor && entries.length === 0 && <li className="plan-note">{t('Noch nichts geplant.')}</li>}
        {(carried || (isAskedFor && entries.length === 0 && shared.firstReady)) && !isClosed && !hasForm && (
          <li>
            <button type="button" className="plan-free" onClick={() => onTimeForm({ day, post: carried })}>
              {carried ? t('Eigene Zeit') : t('{title} hier planen', { title: shared.firstReady })}
            </button>
          </li>
        )}
      </ul>
      {hasForm && (
        <OwnTime
          day={day}
          jobs={jobs}
          onCancel={() => onTimeForm(null)}
          onSubmit={(time) => {
            onTimeForm(null)
            onPlace(atTime(day, time).toISOString(), timeForm.post)
          }}
        />
      )}
    </li>
  )
}

interface OwnTimeProps extends Pick<Day, 'day' | 'jobs'> {
  onSubmit: (time: string) => void
  onCancel: () => void
}

function OwnTime({ day, jobs, onSubmit, onCancel }: OwnTimeProps) {
  const { t } = useLocale()
  const [time, setTime] = useState(() => proposedTime(day, jobs))
  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    onSubmit(time)
  }
  return (
    <form className="plan-time-form" onSubmit={submit}>
      <TextField
        type="time"
        required
        autoFocus
        label={t('Uhrzeit')}
        labelHidden
        value={time}
        onChange={setTime}
      />
      <Button type="submit" look="primary" size="compact">
        {t('Planen')}
      </Button>
      <IconButton icon={X} size="compact" label={t('Abbrechen')} onClick={onCancel} />
    </form>
  )
}

const FreeSlot = memo(function FreeSlot({
  free: { at, channels },
  carried,
  firstReady,
  isBusy,
  onPlace,
}: CardProps & { free: FreeTime }) {
  const { t } = useLocale()
  const [isOver, setIsOver] = useState(false)
  const hint = firstReady ? t('{title} hier planen', { title: firstReady }) : t('Freier Termin')
  return (
    <li>
      <button
        type="button"
        className="plan-free"
        title={hint}
        aria-description={hint}
        disabled={isBusy || (!carried && !firstReady)}
        data-over={isOver || undefined}
        onClick={unlessDoubled(() => isUnseen() || onPlace(at))}
        onDragOver={(event) => {
          if (!carriesPost(event)) return
          event.preventDefault()
          event.stopPropagation()
          setIsOver(true)
        }}
        onDragLeave={() => setIsOver(false)}
        onDrop={(event) => {
          event.preventDefault()
          event.stopPropagation()
          setIsOver(false)
          const post = droppedPost(event)
          if (post) onPlace(at, post)
        }}
      >
        {clockTime(at)} <span className="plan-free-label">{hint}</span>
        <PostChannels channels={channels} />
      </button>
    </li>
  )
})

function ApprovalCard({ approval, onReviewApproval }: CardProps & { approval: ApprovalItem }) {
  const { t } = useLocale()
  const isPhone = usePhoneLayout()
  const { slotAt, channels, slide, title, language } = approval
  const { needsYou, preparing } = approvalProgress(approval)
  return (
    <li className="plan-card">
      <p className="plan-card-head">
        {clockTime(slotAt)} <PostChannels channels={channels} />
      </p>
      <PlanThumb slide={slide} title={title} language={language} width={isPhone ? undefined : 240} />
      <button
        type="button"
        className="plan-title"
        title={t('Prüfen & planen')}
        onClick={() => onReviewApproval(approval)}
      >
        {title || t('Beitrag')}
      </button>
      <PlanStateChip
        state={needsYou ? 'needs-you' : 'planned'}
        automatic={preparing}
        label={preparing && 'Automatisch'}
      />
    </li>
  )
}

const JobCard = memo(function JobCard({
  job,
  autopilotScheduled,
  posts,
  titleOf,
  carried,
  isBusy,
  running,
  isDense,
  onCarry,
  onLift,
  onResult,
}: CardProps & { job: ScheduleJob }) {
  const { t } = useLocale()
  const [isDragged, setIsDragged] = useState(false)
  /** Hundreds of posts do without their button until somebody comes near. A finger would press it as it appears. */
  const [isNear, setIsNear] = useState(isTouchScreen)
  const { id, publicationId, slotAt, channels, state } = job
  const publication = posts.get(publicationId)
  const planState = jobPlanState(job, publication, posts.values())
  if (!planState) return null
  const title = job.title || titleOf(publicationId)
  const isPlannable = publication !== undefined && postSteps(publication).includes('plan')
  const canMove = hasOpenTime(job) && isPlannable
  /** Its page says what it lacks, and leads to its new version. */
  const opensPage = !canMove || publication?.hasEarlierTexts === true
  /** It would go out as it was before, and so stays. */
  const isEdited = state === 'scheduled' && publication?.slideshow !== undefined
  const needsYou = planState === 'needs-you'
  /** The program looks for the post by itself, so there is nothing to check yet. */
  const isConfirming =
    planState === 'check' &&
    Object.values(publication?.channels ?? {}).some(
      (state) => state?.status === 'uncertain' && state.autoConfirm?.status === 'checking',
    )
  const post: CarriedPost = { kind: 'job', id }
  const isAutomatic =
    planState === 'planned' &&
    autopilotScheduled.some((run) => run.jobId === id || run.publicationId === publicationId)
  return (
    <li
      className="plan-card"
      data-job={id}
      data-at={slotAt}
      data-dense={isDense || undefined}
      data-carried={carried?.id === id || undefined}
      draggable={canMove}
      data-dragged={isDragged || undefined}
      onPointerEnter={() => setIsNear(true)}
      onFocus={() => setIsNear(true)}
      onDragStart={(event) => {
        beginDrag(event, post)
        setIsDragged(true)
      }}
      onDragEnd={() => setIsDragged(false)}
    >
      <p className="plan-card-head">
        {clockTime(shownAt(job))} <PostChannels channels={channels} />
      </p>
      {!isDense && <PlanThumb src={publication?.images?.[0]} />}
      {!opensPage && (
        <button
          type="button"
          className="plan-title plan-carry"
          title={title}
          aria-pressed={carried?.id === id}
          // A double click on a free time only fills it.
          onClick={(event) => pressCount(event) < 2 && onCarry(post, event.detail === 0)}
        >
          {title}
        </button>
      )}
      {state === 'sending' && <span className="plan-title">{title}</span>}
      {opensPage && state !== 'sending' && (
        <button
          type="button"
          className="plan-title"
          title={t(state === 'sent' ? 'Ansehen' : 'Prüfen')}
          onClick={() => onResult(publicationId)}
        >
          {title}
        </button>
      )}
      {state === 'sending' && <PlanStateChip state={planState} sending label="Wird gesendet" />}
      {/* In a full week, the time to come says it. */}
      {state !== 'sending' && !(isDense && state === 'scheduled' && !isAutomatic && !needsYou) && (
        <PlanStateChip
          state={planState}
          automatic={isAutomatic}
          sending={isConfirming}
          label={
            isConfirming
              ? 'Wird automatisch bestätigt'
              : isEdited
                ? holdWord(publication)
                : planState === 'planned' && publication?.hasEarlierTexts
                  ? 'Geplant · frühere Texte'
                  : isAutomatic && 'Geplant · automatisch'
          }
        />
      )}
      {state === 'scheduled' && isNear && (
        <IconButton
          icon={CalendarX2}
          size="compact"
          onPicture
          data-aside=""
          className="plan-card-lift"
          label={t('Termin aufheben')}
          busy={running === `job:${id}`}
          disabled={isBusy}
          onClick={() => isUnseen() || onLift(job)}
        />
      )}
    </li>
  )
})
