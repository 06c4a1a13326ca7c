import { startTransition, useEffect, useEffectEvent, useRef, useState } from 'react'
import { startWorkspaceAccountPreflight } from '../../clients/account-preflight-client.ts'
import { readApprovals, readAutomations } from '../../clients/automations-client.ts'
import {
  AUTOPILOT_EVENT,
  requestAutopilotCheck,
  setAutomationAutopilot,
} from '../../clients/autopilot-client.ts'
import { runsInDesktop, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { createOrder } from '../../clients/in-order.ts'
import { apiRequest } from '../../clients/json-request.ts'
import {
  type HistoryListener,
  type PublicationHistory,
  readPublicationHistory,
  subscribePublicationHistory,
} from '../../clients/publication-history-client.ts'
import { readResults } from '../../clients/results-client.ts'
import {
  cancelJob,
  confirmMissedJob,
  createScheduleJob,
  LATER_IN_COPY,
  type PlannedJob,
  planNextFree,
  readSchedule,
  rescheduleJob,
  type Schedule,
  SHORT_UNPLANNED,
  saveRhythm,
} from '../../clients/schedule-client.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { useKeptState } from '../../clients/use-kept-state.ts'
import { activeWorkspaceId, getActiveWorkspace } from '../../clients/workspace-scope.ts'
import type { PlanViewProps } from '../../features/frame/screen-props.ts'
import { unplannedNotice } from '../../features/publications/unplanned-notice.ts'
import { showToast, type ToastInput } from '../../kit/toast-stack.ts'
import type { TextValues } from '../../locales/translate.ts'
import { AppError, messageOf } from '../../models/core/app-error.ts'
import { listOf } from '../../models/core/json.ts'
import type { AutopilotAccounts } from '../../models/planning/automation.ts'
import type {
  ApprovalItem,
  AutopilotScheduled,
  ListedAutomation,
} from '../../models/planning/automation-views.ts'
import type { RhythmFields } from '../../models/planning/posting-rhythm.ts'
import type { ScheduleJob } from '../../models/planning/schedule-job.ts'
import { platformName } from '../../models/publishing/channel-capabilities.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import type { ResultsState } from '../../models/results/results-state.ts'
import { timeLabel, WEEK } from './automations/automation-flow.ts'
import { weekdayAndTime, weekdayLabel } from './plan-dates.ts'

type ShowResult = PlanViewProps['onResult']

const READ_EVERY_MS = 30_000
const PLAN_KINDS = ['automation', 'automation-run', 'posting-rhythm', 'publication', 'schedule-job']
const NO_PUBLICATIONS: PublicationHistory = []

export const AUTOPILOT_ON = 'Automatisch posten ist an. Fertige Entwürfe werden zu ihrem Termin geplant.'

/** So long after its last sign, the program that sends posts counts as closed. */
const ALIVE_MS = 3 * 60_000
export const isProgramOpen = (schedule: Schedule | null): boolean =>
  Math.abs(Date.now() - Date.parse(schedule?.heartbeat?.at ?? '')) < ALIVE_MS

/** A phone's door hears much sooner than the calendar that the program was closed. */
async function sendsAtOnce(schedule: Schedule | null): Promise<boolean> {
  if (runsInDesktop()) return true
  const session = runsOnPhone() ? await apiRequest('mobile-session').catch(() => null) : null
  return session ? session.desktopConnected === true : isProgramOpen(schedule)
}

interface Notice {
  message: string
  values?: TextValues
  action?: ToastInput['action']
}

function plannedNotice({ job, hint, unplanned }: PlannedJob, onResult: ShowResult): Notice {
  if (unplanned) {
    const [post = ''] = unplanned
    return { message: SHORT_UNPLANNED, action: { label: 'Ansehen', onClick: () => onResult(post) } }
  }
  if (hint === 'near-cap') {
    return { message: 'Fast am TikTok-Tageslimit. Plane die nächsten Beiträge für morgen.' }
  }
  if (job.retryAt) return { message: LATER_IN_COPY }
  return { message: 'Geplant für {when}.', values: { when: weekdayAndTime(job.slotAt) } }
}

type SavedTimes = Pick<RhythmFields, 'channel' | 'times' | 'weekdays'>

/** An automation that now posts at other times than whoever saved these may expect. */
async function automationToName(
  saved: readonly SavedTimes[],
  before: readonly SavedTimes[],
  workspaceId: string,
): Promise<Notice | null> {
  const timesBefore = before.flatMap(({ times }) => times)
  const { automations } = await readAutomations().catch(() => ({ automations: [] }))
  const affected = automations.filter(
    ({ channels, status, workspaceId: brand }) =>
      status === 'active' && brand === workspaceId && saved.some(({ channel }) => channels.includes(channel)),
  )
  const noticeOf = (found: ListedAutomation | undefined, message: string): Notice | null => {
    if (!found) return null
    const { name, slots } = found
    const days = WEEK.filter((day) => slots.weekdays.includes(day)).map(weekdayLabel)
    return { message, values: { name, times: slots.times.map(timeLabel).join(', '), days: days.join(', ') } }
  }
  const without = affected.find(
    ({ schedule, slots }) => schedule.times.length > 0 && slots.times.length === 0,
  )
  // Chosen times that are gone.
  const withFewer = affected.find(({ schedule, slots }) =>
    schedule.times.some((time) => timesBefore.includes(time) && !slots.times.includes(time)),
  )
  const unchanged = before.filter(({ channel }) => !saved.some((one) => one.channel === channel))
  // Those that follow make their posts at the times and on the days of all their channels together.
  const comparedWith = ({ channels, schedule }: ListedAutomation) =>
    [...saved, ...(schedule.source === 'rhythm' ? unchanged : [])].filter(({ channel }) =>
      channels.includes(channel),
    )
  const hasOtherTimes = (automation: ListedAutomation) =>
    comparedWith(automation).some(({ times }) => automation.slots.times.some((time) => !times.includes(time)))
  const hasOtherDays = (automation: ListedAutomation) =>
    comparedWith(automation).some(({ weekdays }) =>
      automation.slots.weekdays.some((day) => !weekdays.includes(day)),
    )
  const followers = affected.filter(({ schedule }) => schedule.source === 'rhythm')
  const others = affected.filter((automation) => !followers.includes(automation))
  return (
    noticeOf(without, 'Gespeichert. „{name}“ hat jetzt keine Postingzeiten mehr: Wähle dort neue.') ??
    noticeOf(withFewer, 'Gespeichert. „{name}“ nutzt jetzt nur noch {times}: Wähle dort neue Zeiten.') ??
    noticeOf(
      followers.find(hasOtherDays),
      'Gespeichert. „{name}“ macht Beiträge für alle ihre Kanäle um {times} an diesen Tagen: {days}.',
    ) ??
    noticeOf(
      followers.find(hasOtherTimes),
      'Gespeichert. „{name}“ macht Beiträge für alle ihre Kanäle um {times}.',
    ) ??
    noticeOf(others.find(hasOtherTimes), 'Gespeichert. „{name}“ bleibt bei ihren eigenen Zeiten: {times}.')
  )
}

/** The brand's calendar with what belongs to it, kept fresh while it is shown, and all that can be done there. */
export function usePlan(onResult: ShowResult) {
  // Whoever comes back finds the plan as it was, until it is read anew.
  const [schedule, setSchedule] = useKeptState<Schedule | null>('plan', null)
  const [publications, setPublications] = useKeptState('plan posts', NO_PUBLICATIONS)
  const [approvals, setApprovals] = useKeptState<ApprovalItem[]>('plan approvals', [])
  const [autopilotScheduled, setAutopilotScheduled] = useKeptState<AutopilotScheduled[]>('plan autopilot', [])
  const [bestTimes, setBestTimes] = useKeptState<ResultsState['bestTimesByChannel']>('plan best times', {})
  const [isFresh, setIsFresh] = useState(false)
  /** German, of the last reading. */
  const [problem, setProblem] = useState('')
  /** What runs now: one thing at a time. */
  const [busy, setBusy] = useState('')
  const [orders] = useState(() => [createOrder(), createOrder(), createOrder()] as const)
  const outdate = () => {
    for (const { outdate } of orders) outdate()
  }

  /** As they were last asked for here. */
  const ownPosts = useRef<Promise<PublicationHistory>>(null)

  async function readAgain(): Promise<void> {
    const [ofCalendar, ofApprovals, ofResults] = orders
    const approvalsRead = ofApprovals.take(readApprovals(), (queue) => {
      setApprovals(listOf(queue.approvals) as ApprovalItem[])
      setAutopilotScheduled(listOf(queue.autopilotScheduled) as AutopilotScheduled[])
    })
    void ofResults.take(readResults(), ({ bestTimesByChannel = {} }) => setBestTimes(bestTimesByChannel))
    const history = readPublicationHistory({ force: true }).catch(() => NO_PUBLICATIONS)
    ownPosts.current = history
    await ofCalendar.take(
      Promise.all([readSchedule(), history, approvalsRead]),
      ([calendar, list]) => {
        // A full calendar takes more than one frame.
        startTransition(() => {
          setSchedule(calendar)
          setPublications(list)
          setProblem('')
          setIsFresh(true)
        })
      },
      (error) => setProblem(messageOf(error)),
    )
  }
  /** After a change that was made here: what was asked before doesn't know of it. */
  function read(): Promise<void> {
    outdate()
    return readAgain()
  }

  const readAnew = useEffectEvent(() => void readAgain())
  /** The list that was asked for here is no news. A change while it was on its way is told by itself, below. */
  const hearOfPosts = useEffectEvent<HistoryListener>(async ({ value }) => {
    if (!value || value !== (await ownPosts.current)) readAnew()
  })
  const leave = useEffectEvent(outdate)
  useEffect(() => {
    readAnew()
    // Whoever is signed out is found before the time of a post. A phone takes over what the computer knows.
    if (runsInDesktop()) startWorkspaceAccountPreflight(getActiveWorkspace()).catch(() => {})
    const timer = setInterval(readAnew, READ_EVERY_MS)
    window.addEventListener(AUTOPILOT_EVENT, readAnew)
    // Another page, the activity list or another window may have changed a post.
    const forget = subscribePublicationHistory({ listener: hearOfPosts, immediate: false })
    return () => {
      forget()
      clearInterval(timer)
      window.removeEventListener(AUTOPILOT_EVENT, readAnew)
      leave()
    }
  }, [])

  // A draft is made within seconds. And posting times that are changed from old ones would undo another window's.
  useChangesOf(PLAN_KINDS, () => void readAgain())

  async function run<Answer>(
    key: string,
    action: () => Promise<Answer>,
    noticeOf: (answer: Answer) => Notice,
    channels: readonly string[] = [],
  ): Promise<Answer | null> {
    setBusy(key)
    try {
      const answer = await action()
      showToast({ id: 'plan', tone: 'ok', ...noticeOf(answer) })
      await read()
      return answer
    } catch (error) {
      const isFull = error instanceof AppError && error.code === 'daily-cap'
      const isLeft = error instanceof DOMException && error.name === 'AbortError'
      const message = isFull
        ? 'An diesem Tag ist das Limit erreicht. Nimm den nächsten freien Termin.'
        : isLeft
          ? 'Abgebrochen, weil du die Marke gewechselt hast.'
          : messageOf(error)
      showToast({ id: 'plan', ...unplannedNotice(error, channels), message })
      // What is refused was often changed elsewhere.
      void read()
      return null
    } finally {
      setBusy((current) => (current === key ? '' : current))
    }
  }

  const noticeOfPlanned = (planned: PlannedJob) => plannedNotice(planned, onResult)
  const planAt = ({ id, reviewToken = null }: ListedPublication, slotAt: string) =>
    createScheduleJob({ publicationId: id, reviewToken, slotAt })

  return {
    schedule,
    /** It was read since the page opened. */
    isFresh,
    publications,
    approvals,
    autopilotScheduled,
    bestTimes,
    problem,
    busy,
    read,
    /** The draft has gone; nobody waits for the next reading to see it. */
    forgetApprovals(draftId: string) {
      setApprovals((known) => known.filter((approval) => approval.draftId !== draftId))
      orders[1].outdate()
    },

    plan: (publication: ListedPublication, slotAt: string) =>
      run(`plan:${publication.id}`, () => planAt(publication, slotAt), noticeOfPlanned),
    planNext: (publication: ListedPublication) =>
      run(
        `plan:${publication.id}`,
        () => planNextFree({ publicationId: publication.id, reviewToken: publication.reviewToken ?? null }),
        noticeOfPlanned,
        Object.keys(publication.channels ?? {}),
      ),
    move: ({ id }: ScheduleJob, slotAt: string) =>
      run(`job:${id}`, () => rescheduleJob(id, slotAt), noticeOfPlanned),
    moveNext: (job: ScheduleJob) =>
      run(
        `job:${job.id}`,
        () => planNextFree({ publicationId: job.publicationId, reviewToken: null, job }),
        noticeOfPlanned,
        job.channels,
      ),
    lift: ({ id }: ScheduleJob) =>
      run(
        `job:${id}`,
        () => cancelJob(id),
        () => ({ message: 'Termin aufgehoben.' }),
      ),
    sendNow: ({ id }: ScheduleJob) =>
      run(
        `job:${id}`,
        async () => {
          await confirmMissedJob(id)
          return sendsAtOnce(schedule)
        },
        (isOpen) => ({
          message: isOpen
            ? 'Wird jetzt gesendet.'
            : 'Öffne Radarez auf deinem Mac. Dann wird der Beitrag gesendet.',
        }),
      ),
    confirmAutopilot: ({ automationId, channels }: ApprovalItem, accounts: AutopilotAccounts) =>
      run(
        `consent:${automationId}`,
        async () => {
          await setAutomationAutopilot(automationId, { enabled: true, channels, accounts })
          requestAutopilotCheck()
        },
        () => ({ message: AUTOPILOT_ON }),
      ),
    saveTimes: (rhythms: readonly Omit<RhythmFields, 'timezone'>[]) =>
      run(
        'rhythm',
        async () => {
          // Another brand may be opened between two of these steps.
          const workspaceId = activeWorkspaceId()
          for (const rhythm of rhythms) {
            const saved = await saveRhythm(rhythm, { workspaceId })
            // Whoever reads that they are saved can close their dialog at once, and isn't asked whether to lose them.
            setSchedule((known) => {
              const others = known?.rhythms.filter(({ id }) => id !== saved.id) ?? []
              return known && { ...known, rhythms: [...others, saved] }
            })
            outdate()
          }
          return automationToName(rhythms, schedule?.rhythms ?? [], workspaceId)
        },
        (notice): Notice =>
          notice ?? {
            message: 'Postingzeiten gespeichert für {channel}.',
            values: { channel: rhythms.map(({ channel }) => platformName(channel)).join(', ') },
          },
      ),
  }
}

export type Plan = ReturnType<typeof usePlan>
