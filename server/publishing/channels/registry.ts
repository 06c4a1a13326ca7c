import { isRecord } from '../../../src/models/core/json.ts'
import {
  SLIDESHOW_CHANNELS,
  type SlideshowChannelId,
} from '../../../src/models/publishing/channel-capabilities.ts'
import { bluesky } from './bluesky.ts'
import { type ChannelAdapter, type ClassifiedError, classifyError } from './contract.ts'
import { instagram } from './instagram.ts'
import { linkedin } from './linkedin.ts'
import { pinterest } from './pinterest.ts'
import { tiktok } from './tiktok.ts'
import { youtube } from './youtube.ts'

/** Every channel that can be posted to: to add one, write its file and its line here. */
const adapters: readonly ChannelAdapter[] = [instagram, tiktok, youtube, bluesky, pinterest, linkedin]

export function channelAdapter(id: unknown): ChannelAdapter | null {
  return adapters.find((adapter) => adapter.id === id) ?? null
}

/** What a publication can carry; posts to the other channels have records of their own. */
export function isPublicationChannel(id: unknown): id is 'instagram' | 'tiktok' | 'youtube' {
  const adapter = channelAdapter(id)
  return adapter !== null && adapter.transport !== 'api'
}

export function isSlideshowChannel(id: unknown): id is SlideshowChannelId {
  return (SLIDESHOW_CHANNELS as readonly unknown[]).includes(id)
}

/** Older records name the account of a channel here; today's name it in their account binding. */
export const publicationTargets = Object.freeze(
  Object.fromEntries(SLIDESHOW_CHANNELS.map((id) => [id, ''])) as Record<SlideshowChannelId, string>,
)

interface StoredOutcome {
  status?: unknown
  error?: unknown
  authFailure?: unknown
  failurePhase?: unknown
  retry?: unknown
}

/** Tells the person what a stored error means and what to do. For display alone: nothing is sent again by it. */
export function channelIssue(
  id: unknown,
  state: StoredOutcome | null | undefined,
): Pick<ClassifiedError, 'code' | 'kind' | 'message'> | null {
  const adapter = channelAdapter(id)
  if (!adapter || !state) return null
  const signIn = state.authFailure ? { code: 'YOUTUBE_AUTH', authFailure: true } : {}
  if (!state.error && !state.authFailure) return null
  const error = isRecord(state.error)
    ? state.error
    : { ...(state.error ? { message: String(state.error) } : {}), ...signIn }
  const beforeSend =
    state.status === 'blocked' || state.failurePhase === 'before-upload' || state.retry === true
  const { code, kind, message } = classifyError(adapter, error, { afterSend: !beforeSend })
  return { code, kind, message }
}
