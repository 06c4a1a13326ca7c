/*
 * Judges a video by the description YouTube returned, without asking YouTube itself. `verifyVideo`
 * turns it into a verdict, while `isHiddenShort` singles out the finished but non-public video
 * that the default verdict calls failed.
 */
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'

/**
 * `error` is a text for `failed` and null for the other two.
 */
export interface Verdict {
  status: 'published' | 'processing' | 'failed'
  error: string | null
}

const lostStates = ['failed', 'rejected', 'deleted']

/** What YouTube's own description of a video says about our upload. */
export function verifyVideo(video: unknown, channelId: string, expectedPrivacy = 'public'): Verdict {
  const { snippet, status } = recordOf(video)
  const { uploadStatus, privacyStatus, failureReason, rejectionReason } = recordOf(status)
  const state = textForm(uploadStatus)
  // Comes first, so even a fully processed video fails if it is on another channel.
  if (recordOf(snippet).channelId !== channelId) {
    return {
      status: 'failed',
      error: 'YouTube hat den Upload nicht dem erwarteten Kanal zugeordnet.',
    }
  }
  if (lostStates.includes(state)) {
    const reason = textForm(failureReason) || textForm(rejectionReason) || 'ohne Grund'
    return { status: 'failed', error: `YouTube hat den Upload ${state}: ${reason}.` }
  }
  // Any state not known as lost counts as still under way, so the lost ones must be sorted out
  // above.
  if (state !== 'processed') return { status: 'processing', error: null }
  if (privacyStatus === expectedPrivacy) return { status: 'published', error: null }
  const privacy = textForm(privacyStatus) || 'unbekannte'
  return {
    status: 'failed',
    error: `YouTube bestätigt ${privacy} statt ${expectedPrivacy} Sichtbarkeit.`,
  }
}

/** YouTube has the whole video on the right channel, and keeps it from the public. */
export function isHiddenShort(provider: JsonRecord | null | undefined, channelId: unknown): boolean {
  const { snippet, status } = recordOf(provider)
  const { uploadStatus, privacyStatus } = recordOf(status)
  // A missing or unknown privacy is not taken for hidden.
  return (
    recordOf(snippet).channelId === channelId &&
    uploadStatus === 'processed' &&
    (privacyStatus === 'private' || privacyStatus === 'unlisted')
  )
}
