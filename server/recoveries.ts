import { messageOf } from '../src/models/core/app-error.ts'
import { removeAbandonedRuns } from './ai/codex/ended-runs.ts'
import { removeUnusedPictures } from './ai/provider-pictures.ts'
import type { Domains } from './compose.ts'
import { failInterruptedCopyJobs } from './core/interrupted-copy.ts'
import type { ServiceCore } from './core/service-core.ts'

interface Recovery {
  /** Begins the log line of a failure, which never stops the others. */
  failure: string
  run: () => unknown
}

/** What an earlier run left half done, put right before the first request is answered. */
export function startUpRepairs(
  { data, libraryAge, store, now }: ServiceCore,
  { creation, media, mobile, planning, publishing, research, stickers, video }: Domains,
): Recovery[] {
  return [
    {
      failure: 'Plans and work of an older copy of the library not held back:',
      run() {
        if (!libraryAge.isOlderCopy()) return undefined
        creation.holdBack()
        stickers.holdBack()
        return planning.holdBack()
      },
    },
    { failure: 'Sent posts not compared with the library:', run: publishing.recallSentPosts },
    { failure: 'Files of a moved library not found again:', run: publishing.followMove },
    { failure: 'Interrupted publications left as they are:', run: publishing.recover },
    { failure: 'Interrupted channel posts left as they are:', run: publishing.recoverChannelPosts },
    { failure: 'Copy job recovery skipped:', run: () => failInterruptedCopyJobs(store, now()) },
    { failure: 'Research duplicate reconciliation skipped:', run: research.pauseStranded },
    { failure: 'Research requeue skipped:', run: research.requeueInterrupted },
    { failure: 'Interrupted mobile commands left as they are:', run: mobile.failInterrupted },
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

/** Work that domains take up again once requests are answered, in this order. */
export function recoveriesAfterListening(
  _core: ServiceCore,
  { creation, mobile, planning, postCopy, stickers, youtube }: Domains,
): Recovery[] {
  return [
    { failure: 'Mobile access startup failed:', run: mobile.resume },
    { failure: 'Creations not taken up again:', run: creation.recover },
    { failure: 'Automations not taken up again:', run: planning.recover },
    { failure: 'Post texts not taken up again:', run: postCopy.resume },
    { failure: 'Sticker queue startup failed:', run: stickers.recover },
    { failure: 'YouTube workflow recovery failed:', run: youtube.recover },
  ]
}

/** A recovery that says something has its text written to the log. */
export async function runRecoveries(recoveries: readonly Recovery[]): Promise<void> {
  for (const { failure, run } of recoveries) {
    try {
      const line = await run()
      if (typeof line === 'string') console.log(line)
    } catch (error) {
      console.error(failure, messageOf(error))
    }
  }
}
