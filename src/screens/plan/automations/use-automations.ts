import { useEffect, useEffectEvent, useState } from 'react'
import {
  deleteAutomation,
  pauseAutomation,
  readAutomations,
  resumeAutomation,
  retryRun,
  runAutomation,
} from '../../../clients/automations-client.ts'
import {
  AUTOPILOT_CHECK_EVENT,
  AUTOPILOT_EVENT,
  requestAutopilotCheck,
  setAutomationAutopilot,
} from '../../../clients/autopilot-client.ts'
import { createOrder } from '../../../clients/in-order.ts'
import { useChangesOf } from '../../../clients/use-changes.ts'
import { useKeptState } from '../../../clients/use-kept-state.ts'
import { closeToast, showToast } from '../../../kit/toast-stack.ts'
import { messageOf } from '../../../models/core/app-error.ts'
import type { Automation, AutopilotAccounts } from '../../../models/planning/automation.ts'
import type { AutomationsState, ListedAutomation } from '../../../models/planning/automation-views.ts'
import { hasPlannedPosts } from '../../../models/planning/planned-posts.ts'
import type { PostingRhythm } from '../../../models/planning/posting-rhythm.ts'
import type { ScheduleJob } from '../../../models/planning/schedule-job.ts'
import { AUTOPILOT_ON } from '../use-plan.ts'
import { isActiveRun } from './AutomationCard.tsx'

const WORKING_MS = 4000
const IDLE_MS = 20_000

interface AutomationsOptions {
  rhythms: readonly PostingRhythm[]
  /** The brand's calendar, in which automations plan posts by themselves. */
  jobs: readonly ScheduleJob[]
  onDraftsMade: () => void
}

/** The brand's automations, kept fresh while they are shown, and what can be done with each. */
export function useAutomations({ rhythms, jobs, onDraftsMade }: AutomationsOptions) {
  const [state, setState] = useKeptState<AutomationsState | null>('automations', null)
  /** German, of the last reading. */
  const [problem, setProblem] = useState('')
  /** German: why the last change of an automation failed, by its id. */
  const [cardProblems, setCardProblems] = useState<Record<string, string>>({})
  const [busy, setBusy] = useState('')
  const [order] = useState(createOrder)
  const isWorking = state?.automations.some(({ runs }) => runs.some(isActiveRun)) ?? false

  const readAgain = () =>
    order.take(
      readAutomations(),
      (answer) => {
        setState(answer)
        setProblem('')
      },
      (error) => setProblem(messageOf(error)),
    )
  /** After a change of its own: what was asked before doesn't know of it. */
  function read(): Promise<AutomationsState | null> {
    order.outdate()
    return readAgain()
  }
  const readAnew = useEffectEvent(() => void readAgain())
  const calendar = JSON.stringify([
    rhythms.map(({ channel, times, weekdays, enabled }) => [channel, times, weekdays, enabled]),
    jobs.map(({ id, state, slotAt }) => [id, state, slotAt]),
  ])
  // biome-ignore lint/correctness/useExhaustiveDependencies: cards tell of posting times and of posts that were planned
  useEffect(() => readAnew(), [calendar])
  // Another window may switch one off, or delete it.
  useChangesOf(['automation', 'automation-run'], () => void readAgain())
  const tellOfDrafts = useEffectEvent(onDraftsMade)
  useEffect(() => {
    const timer = setInterval(readAnew, isWorking ? WORKING_MS : IDLE_MS)
    window.addEventListener(AUTOPILOT_EVENT, readAnew)
    window.addEventListener(AUTOPILOT_CHECK_EVENT, readAnew)
    return () => {
      clearInterval(timer)
      window.removeEventListener(AUTOPILOT_EVENT, readAnew)
      window.removeEventListener(AUTOPILOT_CHECK_EVENT, readAnew)
      if (isWorking) tellOfDrafts()
    }
  }, [isWorking])
  useEffect(() => order.outdate, [order])

  const keepsPosts = (automation: ListedAutomation) => hasPlannedPosts(automation, jobs)

  async function run(id: string, action: () => Promise<unknown>, notice = ''): Promise<void> {
    setBusy(id)
    setCardProblems(({ [id]: _solved, ...others }) => others)
    try {
      await action()
      // What was said of the press before may not be true any more.
      if (notice) showToast({ id: 'automation', tone: 'ok', message: notice })
      else closeToast('automation')
      // Its drafts wait for their owner now, or no longer.
      onDraftsMade()
      await read()
    } catch (error) {
      setCardProblems((known) => ({ ...known, [id]: messageOf(error) }))
      // Another window may have changed it.
      void read()
    } finally {
      setBusy('')
    }
  }

  return {
    state,
    problem,
    cardProblems,
    busy,
    isWorking: isWorking || state?.working === true,
    read,
    hasPlannedPosts: keepsPosts,
    /** Whoever opens it again at once goes on from what they saved, and doesn't save the earlier topics over it. */
    takeSaved({ history: _own, ...saved }: Automation): void {
      setState(
        (known) =>
          known && {
            ...known,
            automations: known.automations.map((one) => (one.id === saved.id ? { ...one, ...saved } : one)),
          },
      )
      void read()
    },
    runNow: ({ id }: ListedAutomation) =>
      run(id, () => runAutomation(id), 'Läuft. Der Entwurf erscheint gleich oben unter „Braucht dich“.'),
    toggle: (automation: ListedAutomation) => {
      const { id, status } = automation
      if (status !== 'active') return run(id, () => resumeAutomation(id))
      const notice = 'Automation pausiert. Bereits geplante Beiträge gehen noch raus.'
      return run(id, () => pauseAutomation(id), keepsPosts(automation) ? notice : '')
    },
    remove: (automation: ListedAutomation) =>
      run(
        automation.id,
        () => deleteAutomation(automation.id),
        keepsPosts(automation)
          ? 'Automation gelöscht. Bereits geplante Beiträge gehen noch raus.'
          : 'Automation gelöscht. Erstellte Entwürfe bleiben.',
      ),
    retry: ({ id }: ListedAutomation, runId: string) =>
      run(id, () => retryRun(runId), 'Wird erneut versucht.'),
    setAutopilot: ({ id, channels }: ListedAutomation, enabled: boolean, accounts?: AutopilotAccounts) =>
      run(
        id,
        async () => {
          await setAutomationAutopilot(id, { enabled, channels, accounts })
          if (enabled) requestAutopilotCheck()
        },
        enabled ? AUTOPILOT_ON : 'Automatisch posten ist aus. Bereits geplante Beiträge bleiben im Kalender.',
      ),
  }
}
