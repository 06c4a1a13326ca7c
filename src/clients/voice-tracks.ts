import { isRecord, recordOf } from '../models/core/json.ts'
import { askOnce, wishesLeftAlone } from './ask-once.ts'
import { activeWorkspaceId, lastingFetch, scopedStorage } from './workspace-scope.ts'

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

const KEY = 'radarez:last-voice'

/**
 * Nobody has to pay for it again because the window was loaded anew, or closed, or the next one failed before they took
 * it.
 */
function keep(work: { wish: VoiceWish; track: VoiceTrack }, brand: string): void {
  try {
    scopedStorage(localStorage, brand).setItem(KEY, JSON.stringify(work))
  } catch {
    // A browser that keeps nothing still has it until then.
  }
}

/** The last one that was made. It stays until there is another one. */
export function keptVoice(): { wish: VoiceWish; track: VoiceTrack } | undefined {
  try {
    const { wish, track } = recordOf(JSON.parse(scopedStorage(localStorage).getItem(KEY) ?? '{}'))
    if (!isRecord(wish) || !isRecord(track)) return undefined
    // Only this file writes them.
    return { wish: wish as unknown as VoiceWish, track: track as unknown as VoiceTrack }
  } catch {
    return undefined
  }
}

export function speak(wish: VoiceWish, takesUp = false): Promise<VoiceTrack> {
  const brand = activeWorkspaceId()
  const asked = askOnce<{ asset: VoiceTrack }>('ai/voice', wish, { fetchImpl: lastingFetch, takesUp })
  const track = asked.then(({ asset }) => asset)
  const work: VoiceWork = { wish, track }
  track.then(
    (spoken) => works.get(brand) === work && keep({ wish, track: spoken }, brand),
    () => {
      work.hasFailed = true
    },
  )
  works.set(brand, work)
  return track
}

/** What was asked for last, or is on its way, also since before the page was loaded anew. */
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
