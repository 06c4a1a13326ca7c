import type { ChatGPTQuickStatus, ChatGPTStatus } from '../../../src/models/ai/chatgpt-status.ts'
import type { JsonRecord } from '../../../src/models/core/json.ts'
import type { CodexEffort, CodexModel } from '../codex/codex-models.ts'

/** What the rest of the service asks of the user's ChatGPT plan. */
export interface ChatGPTPlan {
  /** Looks at the real sign-in at most once a minute; `force` looks now. */
  status(options?: { force?: boolean }): Promise<ChatGPTStatus>
  /** What is known without starting a program. */
  quickStatus(): Promise<ChatGPTQuickStatus>
  /** The parsed JSON answer; its shape is for the caller to check. Failures carry a `CHATGPT_` code. */
  generate(request: PlanTextRequest, options?: PlanCallOptions): Promise<unknown>
  generateImage(request: PlanImageRequest, options?: PlanCallOptions): Promise<PlanImage>
}

export interface PlanTextRequest {
  prompt: string
  responseSchema?: JsonRecord
  /** Data addresses or absolute paths. */
  images?: readonly string[]
  /** Runs on the fast model at low effort. */
  agentFast?: boolean
  effort?: CodexEffort
  /** Counts only when `routed`. */
  model?: string
  /** Runs `model` and `effort` exactly as given. */
  routed?: boolean
}

export interface PlanImageRequest {
  prompt: string
  /** A data address. */
  referenceImage?: string
  background?: 'opaque' | 'transparent'
  /** Width and height: `1024x1536`. */
  size?: string
  /** The turn that calls the image tool; the image's own model is fixed. */
  orchestrator?: { model: CodexModel; effort: CodexEffort }
}

export interface PlanCallOptions {
  signal?: AbortSignal
  timeoutMs?: number
}

export interface PlanImage {
  bytes: Buffer
  mime: 'image/png' | 'image/jpeg'
  provider: 'chatgpt'
  model: 'chatgpt-image'
  timing?: JsonRecord
}
