import { useEffect, useSyncExternalStore } from 'react'
import { messageOf } from '../models/core/app-error.ts'
import { type JsonRecord, recordOf } from '../models/core/json.ts'
import type { KeyStatus } from '../models/creator/create-form.ts'
import { runsOnPhone } from './desktop-bridge.ts'
import { activeWorkspaceId, workspaceFetch } from './workspace-scope.ts'

type ReadState = 'loading' | 'ready' | 'timeout' | 'error'

export interface ProviderCatalog extends JsonRecord {
  providers?: JsonRecord[]
  /** The brand's own choice. */
  selected?: { provider?: string; model?: string }
  preferences?: { textProvider?: string; visionProvider?: string; imageProvider?: string } & JsonRecord
  chatgpt?: { signedIn?: boolean } & JsonRecord
}

export interface ProviderCredentials extends JsonRecord {
  configured?: Record<string, boolean>
  keychain?: { available?: boolean; code?: string; error?: string }
}

export interface AiSetup {
  providers: ReadState
  /** `mac-only`: a paired phone may not see the keys. */
  keys: ReadState | 'mac-only'
  catalog: ProviderCatalog | null
  credentials: ProviderCredentials | null
  providersError: string
  keysError: string
}

/** Advised for an own key, since one key serves texts and images; also assumed where a brand chose none. */
export const RECOMMENDED_TEXT_PROVIDER = 'openai'
const PLAN_PROVIDER = 'chatgpt'

const PROVIDERS_TIMEOUT_MS = 8000
/** The Keychain can take its time. */
const KEYS_TIMEOUT_MS = 15_000
const FRESH_MS = 60_000
/** A busy computer that didn't answer in time would else be taken to have no AI, right after its person signed in. */
const AGAIN_MS = 2000

const UNKNOWN: AiSetup = {
  providers: 'loading',
  keys: 'loading',
  catalog: null,
  credentials: null,
  providersError: '',
  keysError: '',
}

interface Known {
  brand: string
  setup: AiSetup
  /** The newest reading while it runs: none that began before it counts any more. */
  reading: Promise<AiSetup> | null
  readAt: number
}

/** Of the open brand: each chooses its own, and is read anew when it opens. */
let newest: Known | undefined
const listeners = new Set<() => void>()

function knownOf(brand: string): Known {
  if (newest?.brand === brand) return newest
  const known = { brand, setup: UNKNOWN, reading: null, readAt: 0 }
  if (brand === activeWorkspaceId()) newest = known
  return known
}

export const currentSetup = (): AiSetup => knownOf(activeWorkspaceId()).setup

/** Reads anew which providers a brand can use. What was known stays visible meanwhile. */
export function refreshAiSetup(brand: string = activeWorkspaceId()): Promise<AiSetup> {
  const known = knownOf(brand)
  const announce = (patch: Partial<AiSetup>) => {
    known.setup = { ...known.setup, ...patch }
    for (const listener of [...listeners]) listener()
  }
  const isNewest = () => known.reading === reading
  const readAgain = () => {
    if (known === newest && !known.reading) void refreshAiSetup(brand)
  }
  const take = async (part: Promise<Partial<AiSetup> | null>): Promise<boolean> => {
    const read = await part
    if (read && isNewest()) announce(read)
    return read !== null
  }
  const reading: Promise<AiSetup> = Promise.all([take(readProviders(brand)), take(readKeys(brand))]).then(
    (parts) => {
      if (!isNewest()) return known.reading ?? known.setup
      known.reading = null
      // What a change of brand has ended is read when the brand opens again.
      known.readAt = parts.every(Boolean) ? Date.now() : 0
      if (known.setup.providers === 'timeout') setTimeout(readAgain, AGAIN_MS)
      return known.setup
    },
  )
  known.reading = reading
  announce({
    providers: known.setup.catalog ? 'ready' : 'loading',
    keys: known.setup.credentials ? known.setup.keys : 'loading',
  })
  return reading
}

async function readProviders(brand: string): Promise<Partial<AiSetup> | null> {
  const read = await readJson<ProviderCatalog>('/api/ai/providers', PROVIDERS_TIMEOUT_MS, brand)
  if (!read) return null
  if (read.ok) return { catalog: read.answer, providers: 'ready', providersError: '' }
  return { providers: read.timedOut ? 'timeout' : 'error', providersError: read.message }
}

async function readKeys(brand: string): Promise<Partial<AiSetup> | null> {
  // The computer's door for phones doesn't even know the way to the keys.
  if (runsOnPhone()) return { keys: 'mac-only', keysError: '' }
  const read = await readJson<ProviderCredentials>('/api/ai/credentials', KEYS_TIMEOUT_MS, brand)
  if (!read) return null
  if (!read.ok) {
    const keys = read.status === 403 ? 'mac-only' : read.timedOut ? 'timeout' : 'error'
    return { keys, keysError: read.message }
  }
  const { keychain } = read.answer
  if (keychain?.available === false) {
    return { credentials: read.answer, keys: 'error', keysError: keychain.error ?? '' }
  }
  return { credentials: read.answer, keys: 'ready', keysError: '' }
}

type ReadResult<T> =
  { ok: true; answer: T } | { ok: false; message: string; timedOut: boolean; status?: number }

/** Null when a change of brand ended the request. */
async function readJson<T extends JsonRecord>(
  path: string,
  timeoutMs: number,
  brand: string,
): Promise<ReadResult<T> | null> {
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    const response = await workspaceFetch(path, { signal }, brand)
    const answer: unknown = await response.json().catch((error) => {
      if (signal.aborted) throw error
      return {}
    })
    const record = recordOf(answer)
    if (response.ok) return { ok: true, answer: record as T }
    const message = typeof record.error === 'string' ? record.error : 'request-failed'
    return { ok: false, message, timedOut: false, status: response.status }
  } catch (error) {
    if (signal.aborted) return { ok: false, message: 'timeout', timedOut: true }
    if (error instanceof DOMException && error.name === 'AbortError') return null
    return { ok: false, message: messageOf(error), timedOut: false }
  }
}

/** The providers that the next AI action calls. */
export function activeProviders({ catalog }: AiSetup = currentSetup()): { text: string; image: string } {
  const { textProvider, imageProvider } = catalog?.preferences ?? {}
  return {
    text: textProvider || catalog?.selected?.provider || RECOMMENDED_TEXT_PROVIDER,
    image: imageProvider || RECOMMENDED_TEXT_PROVIDER,
  }
}

function neededProviders(state: AiSetup, images: boolean): string[] {
  const { text, image } = activeProviders(state)
  return images ? [text, image] : [text]
}

/** Whether the next action can run; with `images` it makes images too. */
export function aiKeyStatus(state: AiSetup = currentSetup(), { images = false } = {}): KeyStatus {
  const needed = neededProviders(state, images)
  if (needed.includes(PLAN_PROVIDER)) {
    if (!state.catalog?.chatgpt) return 'unknown'
    if (!state.catalog.chatgpt.signedIn) return 'missing'
  }
  const withKey = needed.filter((provider) => provider !== PLAN_PROVIDER)
  if (withKey.length === 0) return 'ready'
  if (state.keys === 'error' || state.keys === 'timeout') return 'unavailable'
  if (state.keys !== 'ready' || !state.credentials) return 'unknown'
  const { configured = {} } = state.credentials
  return withKey.every((provider) => configured[provider]) ? 'ready' : 'missing'
}

/** `subscription`: covered by the user's plan; `key`: the provider bills each call. Some work looks at pictures. */
export function aiBilling(
  state: AiSetup = currentSetup(),
  { images = false, looks = false } = {},
): 'subscription' | 'key' {
  const needed = neededProviders(state, images)
  const viewer = state.catalog?.preferences?.visionProvider
  if (looks && viewer) needed.push(viewer)
  const covered = needed.every((provider) => provider === PLAN_PROVIDER)
  return covered ? 'subscription' : 'key'
}

/** Undefined while the keys have not been read. */
export function hasAnyAiKey(state: AiSetup = currentSetup()): boolean | undefined {
  if (state.catalog?.chatgpt?.signedIn) return true
  return state.keys === 'ready' ? hasStoredKey(state) : undefined
}

/** It bills each use, and does the tasks once nobody is signed in to the plan. */
export function hasStoredKey({ credentials }: Pick<AiSetup, 'credentials'>): boolean {
  return Object.entries(credentials?.configured ?? {}).some(
    // A voice alone writes no texts.
    ([provider, configured]) => configured && provider !== 'elevenlabs' && provider !== PLAN_PROVIDER,
  )
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** The shared answer to whether AI can be used; screens that change keys call `refreshAiSetup`. */
export function useAiSetup(): AiSetup {
  useEffect(() => {
    const { reading, readAt } = knownOf(activeWorkspaceId())
    if (!reading && Date.now() - readAt > FRESH_MS) void refreshAiSetup()
  }, [])
  return useSyncExternalStore(subscribe, currentSetup)
}
