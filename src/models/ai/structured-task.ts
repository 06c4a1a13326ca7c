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

/** Owns one or several task names. It may refuse a request with a German message. */
export type StructuredTaskModule = (request: AiRequest) => StructuredAiTask | null

/**
 * A task whose prompt the dispatch writes around a description: it adds the language, the rule to invent nothing
 * and the whole request.
 */
export interface DescribedAiTask {
  describe(request: AiRequest): string
  schema?(request: AiRequest): JsonRecord
  /** Turns the answer into the result, or throws a German message. */
  validate?(answer: unknown, request: AiRequest): JsonRecord
}

/** Answers tasks on this computer while one of its switches is `1`. */
export interface OfflineAnswers {
  /** Names of environment variables. */
  switches: readonly string[]
  /** `null` for a task that it doesn't know. */
  answer(request: AiRequest): JsonRecord | null
}

/** What a feature asks for. Provider and model always come from the brand's preferences, never from here. */
export interface AiRequest {
  task?: string
  workspaceId?: string
  kind?: 'text' | 'vision' | 'image'
  /** Data addresses or absolute paths; never taken from a request body unchecked. */
  images?: readonly string[]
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

/** An abort signal, for models that know neither a page nor Node. */
export interface AbortSignalLike {
  readonly aborted: boolean
}

/** Every feature's one door to a checked AI answer. It names the `engine`, `provider` and `model` that answered. */
export type GenerateSelected = (request: AiRequest, options?: AiCallOptions) => Promise<JsonRecord>
