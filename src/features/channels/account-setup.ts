import type { AccountCheck, Warmup } from '../../models/bridge/account-types.ts'
import { messageOf } from '../../models/core/app-error.ts'
import { clamp } from '../../models/core/numbers.ts'
import { oneLine } from '../../models/core/text.ts'
import { accountHandle, isVerifiedAccountStatus } from '../../models/publishing/account-handle.ts'

const MAX_KEYWORDS = 5
const MAX_KEYWORD_LENGTH = 60
const TOPICS_AS_KEYWORDS = 3
const LONGEST_SESSION_MIN = 240

/** What the desktop program says to whoever asks for an account that was removed doesn't say what helps. */
const EXPLAINED: Readonly<Record<string, string>> = {
  'Kontoprofil nicht gefunden.':
    'Dieses Konto wurde aus Radarez entfernt. Verbinde es auf deinem Mac wieder, unter Einstellungen → Kanäle.',
}

/** What the desktop program said, without what its bridge puts before it. */
export function setupErrorMessage(error: unknown, fallback = ''): string {
  const message = error === undefined || error === null ? '' : messageOf(error)
  const sentence = message
    .replace(/^Error invoking remote method '[^']*':\s*/, '')
    .replace(/^(?:Type)?Error:\s*/, '')
    .trim()
  // A page that doesn't load, as without internet, has only the browser's own words for it.
  const isPlain = !/\bERR_[A-Z]/.test(sentence)
  return EXPLAINED[sentence] ?? ((isPlain && sentence) || fallback || sentence)
}

/** From a list, or from a text with one keyword per line or comma. */
export function cleanKeywordList(value: unknown): string[] {
  const entries = Array.isArray(value) ? value : String(value ?? '').split(/[\n\r,]/)
  const keywords = new Map<string, string>()
  for (const entry of entries) {
    const keyword = oneLine(entry).slice(0, MAX_KEYWORD_LENGTH)
    const key = keyword.toLocaleLowerCase()
    if (keyword && !keywords.has(key)) keywords.set(key, keyword)
  }
  return [...keywords.values()].slice(0, MAX_KEYWORDS)
}

/** The saved ones, else what the brand posts about. */
export function defaultWarmupKeywords(topics: unknown, saved: unknown = []): string[] {
  const own = cleanKeywordList(saved)
  return own.length > 0 ? own : cleanKeywordList(topics).slice(0, TOPICS_AS_KEYWORDS)
}

/** Null before the plan is begun. */
export function warmupRowStatus(
  warmup: Warmup | null | undefined,
): { day: number; days: number; done: boolean } | null {
  if (!warmup?.startedAt) return null
  const days = warmup.days || 5
  return { day: clamp(warmup.day || 1, 1, days), days, done: warmup.done === true }
}

/** Minutes and seconds. */
export function formatTimer(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  return [Math.floor(seconds / 60), seconds % 60].map((part) => String(part).padStart(2, '0')).join(':')
}

/** What a session adds to its day. */
export function sessionMinutes(ms: number): number {
  return clamp(Math.floor(ms / 60_000), 0, LONGEST_SESSION_MIN)
}

/** Who is signed in, once that is the expected account. */
export function connectedHandle(check: AccountCheck | null | undefined): string {
  return isVerifiedAccountStatus(check) ? accountHandle(check?.handle) : ''
}
