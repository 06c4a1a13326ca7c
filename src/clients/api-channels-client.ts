import type { JsonRecord } from '../models/core/json.ts'
import { CONFIRMATIONS } from '../models/publishing/confirmations.ts'
import { apiRequest } from './json-request.ts'
import { untilAnswered } from './until-answered.ts'
import { lastingFetch } from './workspace-scope.ts'

// Bluesky, Pinterest and LinkedIn, connected with the user's own credentials. Typed secrets pass through here
// once; nothing is kept.

export type ApiChannel = 'bluesky' | 'pinterest' | 'linkedin'

export interface ApiChannelConnection {
  channel?: ApiChannel
  label?: string
  status?: 'not-connected' | 'connected' | 'reauth' | 'error'
  /** Where the user makes an app password or a developer app. */
  developerPortal?: string
  accountId?: string
  redirectUri?: string
  handle?: string
  displayName?: string
  scopesNeeded?: string[]
  scopes?: string[]
  missingScopes?: string[]
  /** In milliseconds since 1970. */
  expiresAt?: number | null
  /** The end of the stored client id. */
  clientIdHint?: string
  boardId?: string
  boardName?: string
}

export interface ApiChannelFlow {
  id: string
  channel: ApiChannel
  status: 'starting' | 'awaiting-callback' | 'exchanging' | 'connected' | 'cancelled' | 'error'
  error: string | null
  missingScopes?: string[]
}

export interface PinterestBoard {
  id: string
  name: string
}

const TIMEOUT_MS = 30_000
const METRICS_TIMEOUT_MS = 60_000
const SEND_TIMEOUT_MS = 180_000
const MOST_SEND_WAITS = 10
/** Until a service that ended is back. */
const MOST_LOST_ANSWERS = 30

const call = <Answer = JsonRecord>(
  path: string,
  body?: JsonRecord,
  timeoutMs = TIMEOUT_MS,
): Promise<Answer> => apiRequest<Answer>(path, body, { timeoutMs })

export const readApiChannels = () =>
  call<{ channels?: Partial<Record<ApiChannel, ApiChannelConnection>>; stub?: boolean }>('api-channels')

export const connectBluesky = (login: { identifier: string; appPassword: string; service?: string }) =>
  call<ApiChannelConnection>('api-channels/bluesky', login)

/** Without keys, the app that was used before is used again. */
export const beginApiChannelOAuth = ({
  channel,
  clientId,
  clientSecret,
}: {
  channel: ApiChannel
  clientId?: string
  clientSecret?: string
}) =>
  call<ApiChannelFlow & { authorizationUrl: string; redirectUri: string }>('api-channels/connect', {
    channel,
    clientId: clientId || undefined,
    clientSecret: clientSecret || undefined,
  })

export const apiChannelFlow = (id: string) =>
  call<ApiChannelFlow>(`api-channels/flow?id=${encodeURIComponent(id)}`)
export const cancelApiChannelFlow = (id: string) => call<ApiChannelFlow | null>('api-channels/cancel', { id })
export const disconnectApiChannel = (channel: ApiChannel) =>
  call<ApiChannelConnection>('api-channels/disconnect', { channel })

export const readPinterestBoards = () => call<{ boards?: PinterestBoard[] }>('api-channels/pinterest/boards')
export const choosePinterestBoard = ({ id, name }: PinterestBoard) =>
  call<ApiChannelConnection>('api-channels/pinterest/board', { boardId: id, boardName: name })

/** One post on such a channel. */
export interface ChannelPostRecord {
  id: string
  channel: ApiChannel
  status?: string
  createdAt: string
  draftId?: string
  title?: string
  accountId?: string
  handle?: string
  receipt?: { url?: string } | null
  /** Why it wasn't sent, or what is unclear. */
  error?: { message?: string } | null
  deletionReport?: object | null
}

export const readChannelPosts = () => call<{ posts?: ChannelPostRecord[] }>('channel-posts')
/**
 * The person has looked: the post isn't there (any more), so its slides may go out anew. One that they saw as unclear
 * stays live if it has shown up since.
 */
export const reportChannelPostMissing = (id: string, seen: 'published' | 'uncertain') =>
  call(`channel-posts/${encodeURIComponent(id)}/deleted`, { confirm: CONFIRMATIONS.channelPostDeleted, seen })
/** The person has looked, and sees it there. */
export const reportChannelPostFound = (id: string) =>
  call(`channel-posts/${encodeURIComponent(id)}/found`, {})
export const readChannelMetrics = (channel: ApiChannel) =>
  call(`channel-posts/metrics?channel=${encodeURIComponent(channel)}`, undefined, METRICS_TIMEOUT_MS)

/**
 * The same `requestId` never sends twice. A refusal's code `duplicate` comes with `details.existingId`, the
 * earlier post. On a slow line a post takes minutes: whoever asks again meanwhile waits for the same one.
 */
export async function sendChannelPost(post: JsonRecord, workspaceId: string): Promise<ChannelPostRecord> {
  const options = { timeoutMs: SEND_TIMEOUT_MS, workspaceId, fetchImpl: lastingFetch }
  for (let tries = 1; ; tries++) {
    try {
      return await untilAnswered(
        () => apiRequest<ChannelPostRecord>('channel-posts', post, options),
        MOST_LOST_ANSWERS,
      )
    } catch (error) {
      const isOnItsWay = error instanceof DOMException && error.name === 'TimeoutError'
      if (!isOnItsWay || tries === MOST_SEND_WAITS) throw error
    }
  }
}
