import { messageOf } from '../src/models/core/app-error.ts'
import { type StorageProblem, storageProblem } from '../src/models/core/storage-problem.ts'
import { removeAbandonedRuns } from './ai/codex/ended-runs.ts'
import { removeUnusedPictures } from './ai/provider-pictures.ts'
import type { Domains } from './compose.ts'
import { failInterruptedCopyJobs } from './core/interrupted-copy.ts'
import type { RouteHandler } from './core/request-road.ts'
import type { ServiceCore } from './core/service-core.ts'

const RETRY_MS = 5000

interface Recovery {
  /** Begins the log line of a failure, which never stops the others. No two have the same. */
  failure: string
  run: () => unknown
  /** The others wait until the disk has taken it. */
  isFirst?: true
}

/** What an earlier run left half done, put right before the first request is answered. */
export function startUpRepairs(
  { libraryAge, store, now }: ServiceCore,
  { creation, mobile, planning, publishing, research, stickers, youtube }: Domains,
): Recovery[] {
  return [
    // Before anything is stored with a post: its note would then say what the older copy does.
    { failure: 'Sent posts not compared with the library:', run: publishing.recallSentPosts, isFirst: true },
    {
      failure: 'Plans and work of an older copy of the library not held back:',
      // The repair of interrupted posts would say that nothing was sent.
      isFirst: true,
      async run() {
        if (!libraryAge.isOlderCopy()) return undefined
        creation.holdBack()
        stickers.holdBack()
        const line = planning.holdBack()
        // It would let phones in again that were shut out since.
        await mobile.stop()
        libraryAge.accept()
        return line
      },
    },
    { failure: 'Files of a moved library not found again:', run: publishing.followMove },
    { failure: 'Damaged list of YouTube channels kept:', run: youtube.setAsideDamaged },
    { failure: 'Damaged notes of Shorts kept:', run: youtube.restoreNotes },
    { failure: 'Interrupted publications left as they are:', run: publishing.recover },
    { failure: 'Interrupted channel posts left as they are:', run: publishing.recoverChannelPosts },
    { failure: 'Copy job recovery skipped:', run: () => failInterruptedCopyJobs(store, now()) },
    { failure: 'Research duplicate reconciliation skipped:', run: research.pauseStranded },
    { failure: 'Research requeue skipped:', run: research.requeueInterrupted },
    { failure: 'Interrupted mobile commands left as they are:', run: mobile.failInterrupted },
  ]
}

/** What an earlier run left lying about. Nobody waits for it: a file that can't be removed stays. */
export function tidyingUp({ data, store }: ServiceCore, { media, mobile, video }: Domains): Recovery[] {
  return [
    { failure: 'Mobile command archive skipped:', run: mobile.archiveOldCommands },
    { failure: 'Cut-off uploads kept:', run: media.recover },
    { failure: 'Left-over video exports kept:', run: video.recover },
    { failure: 'Abandoned AI runs kept:', run: () => removeAbandonedRuns(data) },
    {
      failure: 'Unused AI pictures kept:',
      run: () => {
        // A sticker keeps what it was cut out of.
        const sources = store.list('sticker-job').map(({ generatedPath }) => generatedPath)
        return removeUnusedPictures(data, sources)
      },
    },
  ]
}

/** Work that domains take up again once requests are answered. What is begun anew must not be taken for it. */
export function interruptedWork({ creation, planning, postCopy, stickers }: Domains): Recovery[] {
  return [
    { failure: 'Creations not taken up again:', run: creation.recover },
    { failure: 'Automations not taken up again:', run: planning.recover },
    { failure: 'Post texts not taken up again:', run: postCopy.resume },
    { failure: 'Sticker queue startup failed:', run: stickers.recover },
  ]
}

/** What goes on beside everything else. */
export function recoveriesAfterListening({ mobile, publishing, youtube }: Domains): Recovery[] {
  return [
    { failure: 'Mobile access startup failed:', run: mobile.resume },
    { failure: 'YouTube workflow recovery failed:', run: youtube.recover },
    { failure: 'Sign-ins of channels not looked for:', run: publishing.findLostSignIns },
  ]
}

export interface Recoveries {
  areDone(): boolean
  /**
   * Runs those that are left, one after another. A failure is written down and never tried again, unless the disk
   * refused: it is full, or another program holds the library. Returns what it says then.
   */
  run(): Promise<StorageProblem | undefined>
}

export function createRecoveries(recoveries: readonly Recovery[]): Recoveries {
  let left = recoveries
  let attempt: Promise<StorageProblem | undefined> | undefined
  const told = new Set<string>()

  async function runLeft(): Promise<StorageProblem | undefined> {
    const refused: Recovery[] = []
    let problem: StorageProblem | undefined
    for (const [place, recovery] of left.entries()) {
      const { failure, run } = recovery
      try {
        const line = await run()
        if (typeof line === 'string') console.log(line)
      } catch (error) {
        if (!told.has(failure)) console.error(failure, messageOf(error))
        told.add(failure)
        const refusal = storageProblem(error)
        if (!refusal) continue
        problem = refusal
        refused.push(recovery)
        if (!recovery.isFirst) continue
        refused.push(...left.slice(place + 1))
        break
      }
    }
    left = refused
    return problem
  }

  return {
    areDone: () => left.length === 0,
    async run() {
      if (left.length === 0) return undefined
      attempt ??= runLeft().finally(() => {
        attempt = undefined
      })
      return attempt
    },
  }
}

/**
 * Lets nothing begin before the repairs, which a full disk may have refused at the start: a post that an older copy of
 * the library doesn't know of would go out a second time. What is stored still shows.
 */
export function createRepairGate(repairs: Recoveries, interrupted: Recoveries, others: Recoveries) {
  const all = [repairs, interrupted, others]
  let triedAt = 0
  async function repair(): Promise<StorageProblem | undefined> {
    triedAt = Date.now()
    const problem = (await repairs.run()) ?? (await interrupted.run())
    if (!problem) void others.run()
    return problem
  }
  const route: RouteHandler = ({ method }, _response, { path }) => {
    if (all.every((each) => each.areDone()) || !path.startsWith('/api/') || path === '/api/health')
      return false
    const isRead = method === 'GET' || method === 'HEAD'
    // Each try goes through the whole library, and an open window asks all the time.
    if (isRead && Date.now() - triedAt < RETRY_MS) return false
    return repair().then((problem) => {
      if (problem && !isRead) throw problem
      return false
    })
  }
  return { repair, route }
}
