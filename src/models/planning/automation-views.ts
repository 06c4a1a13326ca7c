import type { Recovery } from '../ai/recovery.ts'
import type { Slide } from '../slide/slide-types.ts'
import type {
  Automation,
  AutomationChannel,
  AutomationRun,
  AutomationSchedule,
  AutopilotConsent,
  AutopilotRecord,
  RunNotice,
  RunState,
} from './automation.ts'

// What the service tells the plan screen about a brand's automations.

export type PublicOutcome = Omit<AutopilotRecord, 'runnerId' | 'firstAt'>

/** A finished draft that waits for its review. */
export interface ApprovalItem {
  runId: string
  automationId: string
  automationName: string
  workspaceId: string
  slotAt: string
  /** One that was asked for has no time to keep. */
  trigger: AutomationRun['trigger']
  /** Its time has passed. */
  overdue: boolean
  channels: AutomationChannel[]
  draftId: string
  title: string
  language: string
  /** Number of slides. */
  total: number
  slide: Slide | null
  delivery: 'approval' | 'autopilot'
  autopilot: Omit<AutopilotConsent, 'accounts'> | null
  autopilotRun: PublicOutcome | null
  /** What went another way than its automation asks for, such as its photos. */
  notice?: RunNotice | null
}

/** What its automation means for a draft that nobody has planned or published yet. */
export interface DraftWish {
  channels: readonly AutomationChannel[] | null
  slotAt?: string
}

/** A post that an automation has planned by itself. */
export interface AutopilotScheduled {
  runId: string
  automationId: string
  automationName: string
  slotAt: string
  draftId: string | null
  publicationId: string | null
  jobId: string | null
}

interface RecentDraft {
  runId: string
  draftId: string
  title: string
  language: string | null
  total: number
  slide: Slide | null
}

export type ListedAutomation = Omit<Automation, 'history'> & {
  history: { topics: string[]; hooks: string[]; used: number }
  lastAutopilot: (PublicOutcome & { runId: string; slotAt: string; title: string | null }) | null
  recentDrafts: RecentDraft[]
  lastFailure: {
    runId: string
    code: string
    message: string
    recovery?: Recovery | null
    /** Nobody need do anything about it. */
    goesOn?: boolean
    at: string
  } | null
  nextRunAt: string | null
  nextTopic: string | null
  /** The times that hold now, its own or those of its channels. */
  slots: { source: 'rhythm' | 'own' } & Pick<AutomationSchedule, 'times' | 'weekdays' | 'timezone'>
  todayCount: number
  topicsLeft: number | null
  /** The newest first. */
  runs: AutomationRun[]
  counts: Record<RunState, number>
}

export interface AutomationsState {
  automations: ListedAutomation[]
  limits: { perDay: number; slides: [number, number]; topics: number }
  /** A draft is being made. */
  working: boolean
}
