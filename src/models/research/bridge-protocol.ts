import type { JsonRecord } from '../core/json.ts'
import type {
  ResearchCounters,
  ResearchJob,
  ResearchPauseReason,
  ResearchPhase,
  ResearchStatus,
} from './research-job.ts'

// What a research worker and the service say to each other: JSON bodies under `/api/bridge/`, each with the pairing
// token as its bearer token.

/** Workers that speak an older version are asked to update. */
export const WORKER_PROTOCOL = 3

/** Stands in every body that a worker sends. */
export interface WorkerIdentity {
  workerId: string
  workerProtocol: number
  transport: 'desktop' | 'chrome'
}

/** `POST /api/pairing`, for the interface and the desktop program only. */
export interface PairingAnswer {
  token: string
  /** The folder that a browser loads the extension from. */
  extensionPath: string
  /** The address of the service. */
  base: string
}

/** `POST heartbeat` */
export interface HeartbeatRequest extends WorkerIdentity {
  autoResearch: boolean
}

export interface HeartbeatAnswer {
  ok: true
  updateRequired: boolean
}

/** `GET pending`. A worker begins when `pending` and `userInitiated` are both true. */
export interface PendingAnswer {
  pending: boolean
  userInitiated: boolean
  resumeJobId: string | null
  /** True while a creation needs the browser: every search but its own steps aside. */
  priorityWait?: boolean
  adaptationId?: string
  reason?: 'slideshow-adaptation'
  message?: string
}

/** `POST claim`, and `GET job?id=` between two pages. */
export interface JobAnswer {
  job: ResearchJob | null
}

/** `POST known`: may the visit of a creator's profile be skipped? */
export interface KnownRequest extends WorkerIdentity {
  handle: string
  urls: string[]
}

export interface KnownAnswer {
  /** By the address that was asked for; null when the profile must be visited. */
  known: Record<string, { views: number; observedAt: string }> | null
}

/** Which slides of a captured post are stored: none, the first one, or all. */
export type MediaMode = 'none' | 'preview' | 'full'

/** `POST capture` */
export interface CaptureRequest extends WorkerIdentity {
  accounts: JsonRecord[]
  posts: JsonRecord[]
  mediaMode: MediaMode
  /** Missing when a person captures the open page. */
  researchJobId?: string
}

export interface CaptureAnswer {
  accounts: number
  posts: number
  media: MediaEntry[]
}

/** `POST store-media`, for posts whose slide addresses are known already. */
export interface StoreMediaRequest extends WorkerIdentity {
  ids: string[]
  mode: Exclude<MediaMode, 'none'>
}

export interface StoreMediaAnswer {
  /** In the order in which they were finished. */
  media: MediaEntry[]
}

export interface MediaEntry {
  /** Of the post. */
  id: string
  slideCount?: number
  files: { index: number; url: string }[]
  errors: { index?: number; error: string }[]
}

/** `POST progress`; answered with the stored search, which a person may have cancelled. */
export interface ProgressReport extends WorkerIdentity, Partial<ResearchCounters> {
  /** Of the search. */
  id: string
  status: Extract<ResearchStatus, 'running' | 'paused' | 'priority-wait' | 'done' | 'error'>
  /** German. */
  message: string
  target?: number
  viewsAtLeast50k?: number
  viewsAtLeast1m?: number
  phase?: ResearchPhase
  current?: number
  total?: number
  pageCapReached?: true
  pauseReason?: Extract<ResearchPauseReason, 'captcha' | 'login' | 'check'>
  errorCode?: 'bridge-interrupted'
  resumeAllowed?: boolean
}
