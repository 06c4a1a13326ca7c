import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { ServiceCore } from '../core/service-core.ts'

/** A picture on this computer that waits to be imported. */
export interface MadePicture {
  path: string
  generator: string | null
  provider: string | null
  model: string | null
  timing?: JsonRecord
}

interface PictureRequest {
  prompt: string
  /** A picture to draw after. */
  referencePath?: string
  workspaceId: string
  /** The same order is never paid for twice, as long as its picture wasn't imported. */
  orderId?: string
  signal?: AbortSignal
}

export interface ImageLimiter {
  acquire(signal?: AbortSignal): Promise<() => void>
  throttle(limit?: number): number
  pause(ms: number): void
  readonly limit: number
  readonly active: number
}

interface ImageRetry {
  rateLimited: boolean
  backoff: boolean
  attempt: number
  limit: number
}

/** How many pictures are asked for at a time, and how often. */
export interface ImagePool {
  createLimiter(limit?: number): ImageLimiter
  /** Asks within the limit, and again where that may help. */
  request<Image>(options: {
    limiter: ImageLimiter
    signal?: AbortSignal
    request(state: { attempt: number }): Promise<Image>
    canRetry?(error: unknown): boolean
    onRetry?(error: unknown, retry: ImageRetry): void
    beforeRetry?(): void
  }): Promise<Image>
  /** Whether a failure is one picture's alone. */
  isRetryable(error: unknown, signal?: AbortSignal): boolean
  /** It would be declined again, and the others are drawn. */
  isDeclined(error: unknown): boolean
  /** Of one creation. */
  concurrency: number
}

/** What the creation pipeline takes from the rest of the service. */
export interface CreationServices {
  core: ServiceCore
  workspaceFor: (id: unknown) => Workspace
  media: {
    read(name: string): Promise<Buffer | null>
    has(name: string): Promise<boolean>
    write(name: string, bytes: Buffer, record: () => void): Promise<unknown>
  }
  generate: GenerateSelected
  generateImage: (request: PictureRequest) => Promise<MadePicture>
  /** Whether its person has ordered a picture in the editor, for this slide or any, that isn't there yet. */
  isDrawingFor: (draftId: string, slide?: number) => boolean
  imagePool: ImagePool
  saveDraft: (draft: JsonRecord) => Draft
  /** Title, description and hashtags of a post. */
  postCopy: {
    make(draft: Draft): Promise<JsonRecord>
    save(draft: Draft, copy: JsonRecord): Promise<unknown>
  }
  /** Makes texts readable on the photos they stand on. */
  legible(slides: readonly Slide[], options?: { darken?: boolean }): Promise<Slide[]>
  /** Waits until research has handed the browser over. */
  awaitResearchYield(options: { adaptationId: string; signal?: AbortSignal }): Promise<unknown>
}
