import { fileFingerprint } from './codex-exec.ts'

interface SignInCheckOptions<Status> {
  /** Where the program keeps its sign-in; only looked at from outside. */
  authFile: string
  keptMs: number
  check(): Promise<Status>
  /** Whether the answer holds until the file changes. */
  isKept(status: Status): boolean
}

export interface SignInCheck<Status> {
  /** What is known while the file stays as it is, else a new check. Callers share one that is under way. */
  look(options?: { force?: boolean }): Promise<{ status: Status; cached: boolean }>
  /** What was found for the file as it is now, however long ago. */
  known(): Promise<Status | undefined>
  /** What was found so far, or is being looked for, no longer counts. */
  forget(): void
}

/** Spares the program the question whether it is signed in. */
export function createSignInCheck<Status>({
  authFile,
  keptMs,
  check,
  isKept,
}: SignInCheckOptions<Status>): SignInCheck<Status> {
  let found: { status: Status; fingerprint: string; at: number } | undefined
  let checking: Promise<Status> | undefined
  let round = 0

  async function known(): Promise<Status | undefined> {
    const fingerprint = await fileFingerprint(authFile)
    return found?.fingerprint === fingerprint ? found.status : undefined
  }

  async function checkNow(): Promise<Status> {
    const ownRound = round
    const fingerprint = await fileFingerprint(authFile)
    const status = await check()
    if (ownRound === round) found = isKept(status) ? { status, fingerprint, at: Date.now() } : undefined
    return status
  }

  return {
    async look({ force = false } = {}) {
      const isFresh = found !== undefined && Date.now() - found.at < keptMs
      const status = !force && isFresh ? await known() : undefined
      if (status !== undefined) return { status, cached: true }
      checking ??= checkNow()
      const current = checking
      try {
        return { status: await current, cached: false }
      } finally {
        if (checking === current) checking = undefined
      }
    },
    known,
    forget() {
      round += 1
      found = undefined
      checking = undefined
    },
  }
}
