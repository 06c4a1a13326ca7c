import { askOnce, wishesLeftAlone } from './ask-once.ts'
import { activeWorkspaceId, lastingFetch } from './workspace-scope.ts'

export interface VoiceWish {
  text: string
  voiceId: string
  model: string
}

export interface VoiceTrack {
  url: string
  name: string
}

interface VoiceWork {
  wish: VoiceWish
  /** Missing once its failure was read: what had caused it may be put right by the next visit. */
  track?: Promise<VoiceTrack>
  hasFailed?: boolean
}

/** The last one of each brand. It is paid for, so it goes on while its person looks elsewhere, and waits here. */
const works = new Map<string, VoiceWork>()

export function speak(wish: VoiceWish, takesUp = false): Promise<VoiceTrack> {
  const asked = askOnce<{ asset: VoiceTrack }>('ai/voice', wish, { fetchImpl: lastingFetch, takesUp })
  const track = asked.then(({ asset }) => asset)
  const work: VoiceWork = { wish, track }
  track.catch(() => {
    work.hasFailed = true
  })
  works.set(activeWorkspaceId(), work)
  return track
}

/** What was spoken last, or is on its way, also since before the page was loaded anew. */
export function lastSpoken(): VoiceWork | undefined {
  const [left] = wishesLeftAlone<VoiceWish>('ai/voice')
  if (left) void speak(left, true)
  return works.get(activeWorkspaceId())
}

/** Its person has read why the last one failed. */
export function settleFailure(): void {
  const work = works.get(activeWorkspaceId())
  if (work?.hasFailed) delete work.track
}
