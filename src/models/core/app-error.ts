export interface AppErrorOptions {
  /** Machine code: kebab-case, upper snake case for AI errors. */
  code?: string
  /** HTTP status of the reply; 400 when absent. */
  status?: number
  cause?: unknown
  /** Further fields that ride along in the reply, such as `recovery`, `existingId` or `retryAfter`. */
  details?: Readonly<Record<string, unknown>>
}

/** An error whose message is a German sentence for the user. */
export class AppError extends Error {
  readonly code: string | undefined
  readonly status: number | undefined
  readonly details: Readonly<Record<string, unknown>>

  constructor(message: string, { code, status, cause, details = {} }: AppErrorOptions = {}) {
    super(message, cause === undefined ? undefined : { cause })
    this.name = 'AppError'
    this.code = code
    this.status = status
    this.details = details
  }
}

/** Makes the compiler list every place that must handle a new variant. */
export function assertNever(value: never): never {
  throw new Error(`Unexpected value: ${JSON.stringify(value)}`)
}

/** The service has said no, and would again. Everything else may go well the next time. */
export function isRefused(error: unknown): boolean {
  return error instanceof AppError && Number(error.status) < 500
}

/** The service won't ever take it. A phone that is paired anew may ask again, and deleted slideshows can come back. */
export function isTurnedDown(error: unknown): boolean {
  const mayChange = error instanceof AppError && (error.status === 401 || error.code === 'draft-trashed')
  return isRefused(error) && !mayChange
}

/** What is known of anything that was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
