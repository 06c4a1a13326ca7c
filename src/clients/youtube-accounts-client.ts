import { t } from '../locales/translate.ts'
import { AppError } from '../models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { desktopBridge } from './desktop-bridge.ts'
import { apiRequest } from './json-request.ts'
import { activeWorkspaceId } from './workspace-scope.ts'

// A brand's YouTube channels. Every screen may ask as often as it likes: replies are shared, and kept for a minute.

const FRESH_MS = 60_000
const TIMEOUT_MS = 15_000
const MAX_BRANDS = 8
const FAILED = 'YouTube-Konten konnten nicht geladen werden.'

export interface YouTubeAccount {
  id?: string
  channelId: string
  title?: string
  selected?: boolean
  connectionState?: 'connected' | 'legacy' | 'pending-oauth' | 'disconnected' | 'login-required'
  credentialConfigured?: boolean
}

export interface YouTubeAccounts {
  selectedChannelId?: string | null
  accounts: YouTubeAccount[]
}

/** Signed in, as far as this computer knows. */
export const youtubeAccountReady = (account: YouTubeAccount): boolean =>
  account.credentialConfigured === true &&
  (account.connectionState === 'connected' || account.connectionState === 'legacy')

export interface YouTubeChannelChoice {
  id: string
  title?: string
  description?: string
  thumbnailUrl?: string
}

/** A sign-in at Google. Neither its address nor a token ever reaches the page. */
export interface YouTubeSignIn {
  id?: string
  status?: 'authorizing' | 'choosing-channel' | 'connected' | 'cancelled' | 'error' | null
  channels?: YouTubeChannelChoice[]
  error?: string
  /** Whether this installation offers the sign-in at all. */
  configured?: boolean
}

interface Entry {
  /** Rises with everything that makes a reply on its way worthless. */
  generation: number
  value?: YouTubeAccounts
  freshUntil: number
  reading?: { generation: number; promise: Promise<YouTubeAccounts> }
  change?: Promise<unknown>
}

/** The brand used last stands at the end. */
const entries = new Map<string, Entry>()

function entryOf(workspaceId: string): Entry {
  const entry = entries.get(workspaceId) ?? { generation: 0, freshUntil: 0 }
  entries.delete(workspaceId)
  entries.set(workspaceId, entry)
  for (const oldest of entries.keys()) {
    if (entries.size <= MAX_BRANDS) break
    entries.delete(oldest)
  }
  return entry
}

const isAccounts = (reply: unknown): reply is YouTubeAccounts => Array.isArray(recordOf(reply).accounts)

const ask = (path: string, workspaceId: string, body?: JsonRecord): Promise<JsonRecord> =>
  apiRequest(path, body, { workspaceId, timeoutMs: TIMEOUT_MS, failure: FAILED })

function store(entry: Entry, value: YouTubeAccounts): void {
  entry.value = value
  entry.freshUntil = Date.now() + FRESH_MS
}

function expire(entry: Entry): number {
  entry.freshUntil = 0
  entry.generation += 1
  return entry.generation
}

/** What is known without asking. */
export function peekYouTubeAccounts(
  workspaceId = activeWorkspaceId(),
  { freshOnly = false } = {},
): YouTubeAccounts | undefined {
  const entry = entryOf(workspaceId)
  const isFresh = !entry.change && entry.freshUntil > Date.now()
  return freshOnly && !isFresh ? undefined : entry.value
}

export async function readYouTubeAccounts({
  workspaceId = activeWorkspaceId(),
  force = false,
}: {
  workspaceId?: string
  force?: boolean
} = {}): Promise<YouTubeAccounts> {
  const entry = entryOf(workspaceId)
  while (entry.change) await entry.change
  if (force) expire(entry)
  else if (entry.value && entry.freshUntil > Date.now()) return entry.value
  const { generation } = entry
  if (entry.reading?.generation === generation) return entry.reading.promise

  const reading = { generation, promise: read() }
  entry.reading = reading
  return reading.promise

  async function read(): Promise<YouTubeAccounts> {
    try {
      const reply: unknown = await ask('youtube-accounts', workspaceId)
      if (!isAccounts(reply)) throw new AppError(t('YouTube-Konten sind unvollständig. Lade sie neu.'))
      if (entry.generation === generation) {
        store(entry, reply)
        return reply
      }
    } finally {
      if (entry.reading?.generation === generation) entry.reading = undefined
    }
    return readYouTubeAccounts({ workspaceId })
  }
}

export type YouTubeChange =
  | { action: 'select' | 'unlink'; channelId: string }
  /** Without a channel, the chosen one. */
  | { action: 'verify'; channelId?: string }

/** Changes of a brand's channels reach the service one after the other; reads wait for them. */
export function updateYouTubeAccounts(
  change: YouTubeChange,
  workspaceId = activeWorkspaceId(),
): Promise<Partial<YouTubeAccounts>> {
  const entry = entryOf(workspaceId)
  const generation = expire(entry)
  const sending = (entry.change ?? Promise.resolve()).then(async () => {
    const reply: unknown = await ask('youtube-accounts', workspaceId, change)
    if (isAccounts(reply) && entry.generation === generation) store(entry, reply)
    return reply as Partial<YouTubeAccounts>
  })
  const settled = sending
    .catch(() => {})
    .then(() => {
      if (entry.change === settled) entry.change = undefined
    })
  entry.change = settled
  return sending
}

// Steps of a sign-in. The desktop program asks for the page, since the service listens to nobody else.

export async function readYouTubeSignIn(workspaceId: string, flowId = ''): Promise<YouTubeSignIn> {
  const desktop = desktopBridge()
  if (desktop?.getYouTubeOAuthStatus) return desktop.getYouTubeOAuthStatus({ workspaceId, flowId })
  return ask(`youtube-oauth${flowId && `?flowId=${encodeURIComponent(flowId)}`}`, workspaceId)
}

export async function confirmYouTubeChannel(
  workspaceId: string,
  flowId: string,
  channelId: string,
): Promise<YouTubeSignIn & Partial<YouTubeAccounts>> {
  const desktop = desktopBridge()
  if (desktop?.confirmYouTubeOAuth) return desktop.confirmYouTubeOAuth({ workspaceId, flowId, channelId })
  return ask('youtube-oauth', workspaceId, { action: 'confirm', flowId, channelId })
}

export async function cancelYouTubeSignIn(workspaceId: string, flowId: string): Promise<YouTubeSignIn> {
  const desktop = desktopBridge()
  if (desktop?.cancelYouTubeOAuth) return desktop.cancelYouTubeOAuth({ workspaceId, flowId })
  return ask('youtube-oauth', workspaceId, { action: 'cancel', flowId })
}
