import type { WebContentsView } from 'electron'
import type { AccountProfile } from '../../src/models/bridge/account-types.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, recordOf } from '../../src/models/core/json.ts'
import { tiktokPostTime } from '../../src/models/discover/outlier-score.ts'
import { readJson, saveJson } from '../files/saved-json.ts'
import { livePage } from '../window/page-tools.ts'
import { STUDIO_READ_SOURCE, type StudioPageRow, type StudioReading } from './studio-page.ts'

// TikTok gives its numbers to approved programs only, but shows them to everybody who is signed in. So they are read
// from its own statistics page, once a day, without a click.

/** Its words and dates are only understood in English. */
export const STUDIO_URL = 'https://www.tiktok.com/tiktokstudio/content?lang=en'
const READ_WORLD = 86
const MIN_AGE_MS = 72_000_000
const READ_LIMIT_MS = 30_000
const POLL_MS = 1000
/** What the hidden page shows without scrolling. */
const VISIBLE_ROWS = 30
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
const DAY_MS = 86_400_000

/** A post as the service takes it. */
export interface StudioRow {
  platformId: string
  url: string
  caption: string
  publishedAt: string | null
  views: number
  likes: number
  comments: number
}

export interface StudioPayload {
  workspaceId: string
  handle: string
  profileId: string
  rows: StudioRow[]
}

export type StudioResult = { profileId: string } & (
  | { status: 'ok'; saved: number; matched: number | null }
  | { status: 'fresh' | 'busy' | 'no-handle' | 'login-required' | 'empty' | 'removed' | 'other-account' }
  | { status: 'error'; error: string }
)

/** By account profile. */
type SyncFile = Record<string, { at?: string; status?: string; okAt?: number }>

interface StudioSyncOptions {
  listProfiles(): Promise<readonly AccountProfile[]>
  createView(profile: AccountProfile, address: string): Promise<WebContentsView>
  /** Stores the rows; answers how many. */
  post(payload: StudioPayload): Promise<{ saved?: unknown; matched?: unknown }>
  /** Whether something else needs the accounts' pages. */
  busy(): boolean
  /** Where the last readings are kept. */
  file: string
  onResult?(result: StudioResult): void
  now?: () => number
  minAgeMs?: number
  pollMs?: number
}

/** In the computer's own time zone, as the page shows it. */
export function studioDate(text: string | null, nowMs: number): string | null {
  const form = /^([A-Z][a-z]{2}) (\d{1,2})(?:, (\d{4}))?(?:, (\d{1,2}):(\d{2})\s?([AP]M))?$/
  const [, monthName = '', day, givenYear, hour, minute, half] = form.exec(text ?? '') ?? []
  const month = MONTHS.indexOf(monthName)
  if (month < 0) return null
  const hours = hour === undefined ? 12 : (Number(hour) % 12) + (half === 'PM' ? 12 : 0)
  const inYear = (year: number) => new Date(year, month, Number(day), hours, Number(minute ?? 0))
  const thisYear = new Date(nowMs).getFullYear()
  let date = inYear(Number(givenYear ?? thisYear))
  if (!givenYear && date.getTime() > nowMs + DAY_MS) date = inYear(thisYear - 1)
  // 31 February is no day.
  return date.getDate() === Number(day) ? date.toISOString() : null
}

/** Of older posts, the page shows only the day. Their ids know the hour. */
function postedAt(text: string | null, id: string, nowMs: number): string | null {
  const date = studioDate(text, nowMs)
  const made = tiktokPostTime(id, nowMs)
  if (date === null || made === null || text?.includes(':')) return date
  const isSameDay = new Date(date).toDateString() === new Date(made).toDateString()
  return isSameDay ? new Date(made).toISOString() : date
}

/** Only posts of this very account. */
export function studioRows(rows: readonly StudioPageRow[], handle: string, nowMs: number): StudioRow[] {
  return rows.flatMap(({ url, caption, publishedText, views, likes, comments }) => {
    const [, name = '', platformId] =
      /^https:\/\/www\.tiktok\.com\/@([\w.]+)\/(?:video|photo)\/(\d{8,25})(?!\d)/.exec(url) ?? []
    if (!platformId || name.toLowerCase() !== handle.toLowerCase()) return []
    return {
      platformId,
      url: `https://www.tiktok.com/@${name.toLowerCase()}/video/${platformId}`,
      caption: caption.slice(0, 300),
      publishedAt: postedAt(publishedText, platformId, nowMs),
      views,
      likes,
      comments,
    }
  })
}

interface ReadOptions {
  timeoutMs?: number
  pollMs?: number
}

/** Waits until the list stands still: the page fills it bit by bit. */
export async function readStudio(
  view: WebContentsView,
  { timeoutMs = READ_LIMIT_MS, pollMs = POLL_MS }: ReadOptions = {},
): Promise<{ status: 'ok' | 'login-required' | 'empty'; rows: StudioPageRow[] }> {
  const end = performance.now() + timeoutMs
  let last: StudioPageRow[] = []
  let lastText = ''
  let unchanged = 0
  while (performance.now() < end) {
    const found = await livePage(view)
      ?.executeJavaScriptInIsolatedWorld(READ_WORLD, [{ code: STUDIO_READ_SOURCE }])
      .catch(() => null)
    if (isRecord(found)) {
      const { login, rows, total } = found as unknown as StudioReading
      if (login) return { status: 'login-required', rows: [] }
      if (rows.length > 0) {
        const text = JSON.stringify(rows)
        unchanged = text === lastText ? unchanged + 1 : 0
        last = rows
        lastText = text
        const isWhole = Boolean(total) && rows.length >= Math.min(total ?? 0, VISIBLE_ROWS)
        if (unchanged >= (isWhole ? 1 : 3)) return { status: 'ok', rows }
      }
    }
    await new Promise((resolve) => setTimeout(resolve, pollMs))
  }
  return last.length > 0 ? { status: 'ok', rows: last } : { status: 'empty', rows: [] }
}

export function createStudioMetricsSync(options: StudioSyncOptions) {
  const { listProfiles, createView, post, busy, file, onResult = () => {}, pollMs } = options
  const { now = Date.now, minAgeMs = MIN_AGE_MS } = options
  let running: Promise<StudioResult[]> | undefined
  let known: SyncFile = {}

  async function syncProfile(profile: AccountProfile): Promise<StudioResult> {
    const { id: profileId, workspaceId, expectedHandle: handle } = profile
    if (!handle) return { profileId, status: 'no-handle' }
    let view: WebContentsView | undefined
    try {
      view = await createView(profile, STUDIO_URL)
      const { status, rows: found } = await readStudio(view, { pollMs })
      if (status !== 'ok') return { profileId, status }
      const rows = studioRows(found, handle, now())
      if (rows.length === 0) {
        // The account was renamed, or somebody else has signed in.
        const isOther = found.some(({ url }) => /\/@[\w.]+\//.test(url))
        return { profileId, status: isOther ? 'other-account' : 'empty' }
      }
      // Its numbers would name it as their source again.
      const isKept = (await listProfiles()).some(({ id }) => id === profileId)
      if (!isKept) return { profileId, status: 'removed' }
      const { saved, matched } = await post({ workspaceId: workspaceId || 'main', handle, profileId, rows })
      return {
        profileId,
        status,
        saved: typeof saved === 'number' ? saved : rows.length,
        matched: typeof matched === 'number' ? matched : null,
      }
    } catch (error) {
      return { profileId, status: 'error', error: messageOf(error).slice(0, 200) }
    } finally {
      livePage(view)?.close()
    }
  }

  async function pass(force: boolean, workspaceId?: string): Promise<StudioResult[]> {
    known = await readJson(file).then(
      (stored) => ({ ...(recordOf(stored) as SyncFile) }),
      () => known,
    )
    const results: StudioResult[] = []
    for (const profile of await listProfiles()) {
      const { id: profileId, platform } = profile
      if (platform !== 'tiktok') continue
      if (workspaceId && (profile.workspaceId || 'main') !== workspaceId) continue
      if (busy()) {
        results.push({ profileId, status: 'busy' })
        break
      }
      const earlier = known[profileId]
      if (!force && earlier?.okAt && Math.abs(now() - earlier.okAt) < minAgeMs) {
        results.push({ profileId, status: 'fresh' })
        continue
      }
      const result = await syncProfile(profile)
      const at = now()
      known[profileId] = {
        ...earlier,
        at: new Date(at).toISOString(),
        status: result.status,
        ...(result.status === 'ok' ? { okAt: at } : {}),
      }
      results.push(result)
      onResult(result)
    }
    // Without the file, the next start reads once more than needed.
    await saveJson(file, known).catch(() => {})
    return results
  }

  return {
    /** One pass at a time; who asks meanwhile gets its results. */
    run({ force = false, workspaceId }: { force?: boolean; workspaceId?: string } = {}) {
      running ??= pass(force, workspaceId).finally(() => {
        running = undefined
      })
      return running
    },
  }
}
