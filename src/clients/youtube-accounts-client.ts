import { t } from '../locales/translate.ts'
import { AppError, messageOf } from '../models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { desktopBridge, runsOnPhone } from './desktop-bridge.ts'
import { apiRequest } from './json-request.ts'
import { activeWorkspaceId } from './workspace-scope.ts'

// A brand's YouTube channels. Every screen may ask as often as it likes: replies are shared, and kept for a minute.

const FRESH_MS = 60_000
const LOOK_AGAIN_MS = 300_000
const TIMEOUT_MS = 15_000
const MAX_BRANDS = 8
const FAILED = 'YouTube-Konten konnten nicht geladen werden.'
const NOT_CONNECTED = 'Google-Verbindung konnte nicht hergestellt werden.'

export interface YouTubeAccount {
  id?: string
  channelId: string
  title?: string | null
  selected?: boolean
  connectionState?: 'connected' | 'legacy' | 'pending-oauth' | 'reconnect-required'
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

/** Google takes its sign-in no longer. */
export const youtubeSignedOut = ({ connectionState }: YouTubeAccount): boolean =>
  connectionState === 'reconnect-required'

export interface YouTubeChannelChoice {
  id: string
  title?: string | null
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
  looksAgainAt: number
  reading?: { generation: number; promise: Promise<YouTubeAccounts> }
  change?: Promise<unknown>
}

/** The brand used last stands at the end. */
const entries = new Map<string, Entry>()

function entryOf(workspaceId: string): Entry {
  const entry = entries.get(workspaceId) ?? { generation: 0, freshUntil: 0, looksAgainAt: 0 }
  entries.delete(workspaceId)
  entries.set(workspaceId, entry)
  for (const oldest of entries.keys()) {
    if (entries.size <= MAX_BRANDS) break
    entries.delete(oldest)
  }
  return entry
}

const isAccounts = (reply: unknown): reply is YouTubeAccounts => Array.isArray(recordOf(reply).accounts)

const ask = (
  path: string,
  workspaceId: string,
  body?: JsonRecord,
  signal?: AbortSignal,
): Promise<JsonRecord> =>
  apiRequest(path, body, { workspaceId, timeoutMs: TIMEOUT_MS, failure: FAILED, signal })

/** Whoever gives up stops waiting; the work goes on for everybody else. */
function untilAborted<Answer>(work: Promise<Answer>, signal?: AbortSignal): Promise<Answer> {
  if (!signal) return work
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason)
    if (signal.aborted) giveUp()
    signal.addEventListener('abort', giveUp, { once: true })
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp))
  })
}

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
export const peekYouTubeAccounts = (workspaceId = activeWorkspaceId()): YouTubeAccounts | undefined =>
  entryOf(workspaceId).value

/** The next reading asks the service again. */
export function invalidateYouTubeAccounts(workspaceId = activeWorkspaceId()): YouTubeAccounts | undefined {
  const entry = entryOf(workspaceId)
  expire(entry)
  return entry.value
}

export function clearYouTubeAccountsClient(): void {
  entries.clear()
}

interface YouTubeAccountsRead {
  workspaceId?: string
  force?: boolean
  signal?: AbortSignal
}

export async function readYouTubeAccounts({
  signal,
  ...options
}: YouTubeAccountsRead = {}): Promise<YouTubeAccounts> {
  signal?.throwIfAborted()
  return untilAborted(readShared(options), signal)
}

async function readShared({
  workspaceId = activeWorkspaceId(),
  force = false,
}: Omit<YouTubeAccountsRead, 'signal'>): Promise<YouTubeAccounts> {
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
    return readShared({ workspaceId })
  }
}

/**
 * Google tells nobody when it ends a sign-in. So the service asks, at most every five minutes, and tells every screen
 * what it finds. Nobody waits for the answer.
 */
export function lookAtYouTubeSignIns(workspaceId: string): void {
  const entry = entryOf(workspaceId)
  if (!entry.value?.accounts.length || Date.now() < entry.looksAgainAt || runsOnPhone()) return
  entry.looksAgainAt = Date.now() + LOOK_AGAIN_MS
  ask('youtube-accounts', workspaceId, { action: 'look' }).catch(() => {})
}

export type YouTubeChange =
  | { action: 'select' | 'unlink'; channelId: string }
  /** Without a channel, the chosen one. */
  | { action: 'verify'; channelId?: string }

/** Changes of a brand's channels reach the service one after the other; reads wait for them. */
export async function updateYouTubeAccounts(
  change: YouTubeChange,
  workspaceId = activeWorkspaceId(),
  signal?: AbortSignal,
): Promise<Partial<YouTubeAccounts>> {
  signal?.throwIfAborted()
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
  return untilAborted(sending, signal)
}

// Steps of a sign-in. The desktop program asks for the page, since the service listens to nobody else.

/** The service forgets a sign-in after a while, and when it is started anew. The bridge hands on its words alone. */
function tellEnd(error: unknown): never {
  const isOver = /OAuth flow (not found|expired|is no longer active)\./.test(messageOf(error))
  throw isOver ? new AppError(NOT_CONNECTED, { status: 404, cause: error }) : error
}

export async function readYouTubeOAuth(
  workspaceId: string,
  flowId = '',
  signal?: AbortSignal,
): Promise<YouTubeSignIn> {
  signal?.throwIfAborted()
  const desktop = desktopBridge()
  if (desktop?.getYouTubeOAuthStatus) {
    const reading = desktop.getYouTubeOAuthStatus({ workspaceId, flowId }).catch(tellEnd)
    return untilAborted(reading, signal)
  }
  const query = flowId && `?flowId=${encodeURIComponent(flowId)}`
  return ask(`youtube-oauth${query}`, workspaceId, undefined, signal)
}

export async function confirmYouTubeChannel(
  workspaceId: string,
  flowId: string,
  channelId: string,
  signal?: AbortSignal,
): Promise<YouTubeSignIn & Partial<YouTubeAccounts>> {
  signal?.throwIfAborted()
  const desktop = desktopBridge()
  if (desktop?.confirmYouTubeOAuth) {
    const confirming = desktop.confirmYouTubeOAuth({ workspaceId, flowId, channelId }).catch(tellEnd)
    return untilAborted(confirming, signal)
  }
  return ask('youtube-oauth', workspaceId, { action: 'confirm', flowId, channelId }, signal)
}

/** Without a sign-in there is nothing to end. */
export async function cancelYouTubeOAuth(
  workspaceId: string,
  flowId: string | undefined,
  signal?: AbortSignal,
): Promise<YouTubeSignIn | undefined> {
  if (!flowId) return
  signal?.throwIfAborted()
  const desktop = desktopBridge()
  if (desktop?.cancelYouTubeOAuth) {
    return untilAborted(desktop.cancelYouTubeOAuth({ workspaceId, flowId }), signal)
  }
  return ask('youtube-oauth', workspaceId, { action: 'cancel', flowId }, signal)
}
