import type { AccountPlatform } from '../../src/models/bridge/account-types.ts'
import { HASHTAG, hashtagKey } from '../../src/models/core/hashtags.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import type { DesktopManifest } from '../../src/models/publishing/desktop-run.ts'

// How long the steps of a publication may take, what they tell, and how they compare texts.

export const ACCOUNT_RESOLVE_TIMEOUT_MS = 15_000
/** On slow lines, a platform's scripts take so long to build its page. */
export const PAGE_BUILT_MS = 60_000
/** How long a channel waits for its user to choose a sound. */
export const MANUAL_MUSIC_TIMEOUT_MS = 600_000
export const MAX_MANUAL_MUSIC_TIMEOUT_MS = 1_800_000
/** How long the platform has to confirm a post after the final click. */
export const RECEIPT_TIMEOUT_MS = { tiktok: 150_000, instagram: 120_000, instagramReel: 240_000 } as const
/** Instagram uploads only after that click, on slow lines for longer. Whoever leaves its page then cancels the post. */
export const LONGEST_SHARE_MS = 900_000

/** A post found later counts only when it is at most this much older than the run. */
export const CLOCK_TOLERANCE_MS = 300_000

export const MUSIC_TIMING = {
  settleMs: 2500,
  searchTimeoutMs: 8000,
  suggestionAfterMs: 3500,
  verifyMs: 6000,
  pollMs: 400,
  manualPollMs: 1000,
  maxPicks: 4,
  maxMoodQueries: 5,
  moodBudgetMs: 45_000,
  minSearchMs: 2500,
  hoverMs: 250,
}
export type MusicTiming = typeof MUSIC_TIMING

export const FRAME_TIMING = {
  budgetMs: 45_000,
  pollMs: 500,
  callMs: 8000,
  gateMs: 8000,
  gateFastMs: 1500,
  maxHashTries: 2,
  maxPixelTries: 2,
  captionHiddenMs: 8000,
}
export type FrameTiming = typeof FRAME_TIMING

export const CANCELLED = 'Von dir abgebrochen. Nichts wurde gesendet.'
export const MANUAL_MUSIC_PHASE =
  'Braucht dich: Bitte im geöffneten TikTok-Fenster einen Sound wählen – danach geht es automatisch weiter. Nicht selbst posten.'
export const ACCEPTED_PHASE = 'Angenommen · Prüfung läuft – wird automatisch bestätigt'

/** Loads that may be tried again. A Mac that has just woken, or changes its network, breaks them in many ways. */
export const TRANSIENT_NAVIGATION =
  /\bERR_[A-Z]|navigation (?:was )?aborted|load aborted|navigation timed out/i
/** No step that records a failure and goes on may swallow these. */
export const FATAL_STEP = /Sicherheitsprüfung|Anmeldung|verlassen|Von dir abgebrochen|inzwischen geschlafen/i

/** What a field holds. Editable elements read a blank line back as two. */
export function fieldValue(value: unknown): string {
  return textForm(value)
    .replace(/\r\n?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** TikTok writes hashtags in small letters once they are links. */
export function sameField(a: unknown, b: unknown): boolean {
  const form = (value: unknown) => fieldValue(value).replace(HASHTAG, (tag) => hashtagKey(tag))
  return form(a) === form(b)
}

const useLabel = /\s+(?:Use sound|Sound verwenden|Use|Verwenden|Auswählen|Select)$/i

/** The title in the text of a sound's row. */
export function soundTitle(label: unknown): string {
  return (
    oneLine(label)
      .replace(useLabel, '')
      .split(/ (?=\d{1,2}:\d{2})/)[0]
      ?.trim() ?? ''
  )
}

/** What tells one list of sounds from another. */
export function listKey(rows: readonly { label: string }[]): string {
  return JSON.stringify(rows.map(({ label }) => label))
}

/** The end of a trail of decisions, short enough to travel. */
export function compactTrail<Entry>(list: readonly Entry[] = []): Entry[] {
  const cut = (_key: string, value: unknown) => (typeof value === 'string' ? value.slice(0, 80) : value)
  return JSON.parse(JSON.stringify(list.slice(-24), cut))
}

export function isReel(platform: AccountPlatform, manifest: DesktopManifest): boolean {
  return platform === 'instagram' && 'mediaType' in manifest && manifest.mediaType === 'reel'
}

export type UploadKind = 'photo' | 'video'

export function uploadKindFor(platform: AccountPlatform, manifest: DesktopManifest): UploadKind {
  return isReel(platform, manifest) ? 'video' : 'photo'
}

/** One entry of a channel's trail: which rule decided what. */
export interface Decision {
  rule: string
  outcome: string
  [detail: string]: unknown
}

export type DecisionLog = (decision: Decision) => void

export function logMusicDecision(decision: Decision): void {
  try {
    console.log(`[Radarez] TikTok-Musik ${JSON.stringify(decision)}`)
  } catch {
    // Nobody may be reading any more.
  }
}
