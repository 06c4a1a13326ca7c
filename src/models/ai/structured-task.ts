import type { JsonRecord } from '../core/json.ts'

/** What a task module returns for a task name that it owns; `null` for every other name. */
export interface StructuredAiTask<Result extends JsonRecord = JsonRecord> {
  prompt: string
  /** A JSON schema that allows no additional properties. */
  schema: JsonRecord
  /** Turns the answer into the result, or throws a German message. */
  validate(answer: unknown): Result
  /** Runs on the plan's fast model at low effort. */
  fast?: boolean
  effort?: 'low' | 'medium' | 'high'
}

/** What a feature asks for. Provider and model always come from the brand's preferences, never from here. */
export interface AiRequest {
  task?: string
  workspaceId?: string
  kind?: 'text' | 'vision' | 'image'
  /** Data addresses or absolute paths; never taken from a request body unchecked. */
  images?: string[]
  language?: string
  mode?: string
  slideCount?: number
  ideaCount?: number
  imageCount?: number
  [field: string]: unknown
}

export interface AiCallOptions {
  signal?: AbortSignalLike
  workspaceId?: string
  timeoutMs?: number
}

/** The part of an abort signal that models may name without a page or Node. */
export interface AbortSignalLike {
  readonly aborted: boolean
}

/** Every feature's one door to a checked AI answer. */
export type GenerateSelected = (request: AiRequest, options?: AiCallOptions) => Promise<JsonRecord>
