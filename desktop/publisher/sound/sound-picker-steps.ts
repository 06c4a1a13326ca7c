/*
 * Drives the sound picker of a post's composer through a PageDriver: opens it, searches it, waits
 * for a steady list and applies one row. Waits for lists and for proof run through pollMusic,
 * whose MusicPollTimeout the callers here turn back into the last list or into a missing proof.
 * searchSounds returns the rows it has read, and applySoundRow takes a single row and reports
 * success only on evidence read from the composer. Time limits come in with MusicTiming, and no
 * state outlives a call.
 */
import { messageOf } from '../../../src/models/core/app-error.ts'
import { oneLine } from '../../../src/models/core/text.ts'
import type { PageDriver } from '../driver/page-driver.ts'
import { checkCancelled, clockMs, pause } from '../driver/steps.ts'
import type { SoundCandidate, SoundReference } from '../page/page-commands.ts'
import { LABELS, SOUND_SEARCH } from '../page/page-data.ts'
import { FATAL_STEP, listKey, type MusicTiming, soundTitle } from '../publisher-settings.ts'

/** A wait for the picker that ran out. Most steps go on with what they have read by then. */
export class MusicPollTimeout extends Error {
  /**
   * Untyped because the class isn't generic; settleSoundRows casts it back to what its own read
   * returned.
   */
  readonly last: unknown

  constructor(last: unknown) {
    super('Musik-Schritt: Zeitfenster abgelaufen.')
    this.last = last
  }
}

/** The value, unless getting it failed in a way that the channel may survive. */
export async function orElse<Value, Other>(work: Promise<Value>, other: Other): Promise<Value | Other> {
  try {
    return await work
  } catch (error) {
    // A fatal failure must pass through even where a substitute is at hand, or callers would carry
    // on with null after it.
    if (FATAL_STEP.test(messageOf(error))) throw error
    return other
  }
}

/**
 * Reads at least once, even with a timeout of zero. With 1000 ms and an interval of 400, instant
 * reads happen at 0, 400 and 800; the last pause is cut to 200, and the value from 800 goes into
 * the error without another read.
 */
export async function pollMusic<Value>(
  read: () => Promise<Value>,
  isAccepted: (value: Value) => unknown,
  { timeoutMs, intervalMs }: { timeoutMs: number; intervalMs: number },
): Promise<Value> {
  const deadline = clockMs() + timeoutMs
  for (;;) {
    checkCancelled()
    const value = await read()
    if (isAccepted(value)) return value
    await pause(Math.min(intervalMs, deadline - clockMs()))
    if (clockMs() >= deadline) throw new MusicPollTimeout(value)
  }
}

export async function openSoundPicker(driver: PageDriver): Promise<boolean> {
  for (const labels of [LABELS.addSound, LABELS.replaceSound]) {
    const answer = await driver.click(labels)
    if (answer.clicked) return true
    // Finding no button just leads on to the next labels, but several at once leave open which one
    // is meant, so the step stops.
    if (answer.count > 1) {
      throw new Error('Mehrere Musikauswahlen sind sichtbar. Es wird nichts gesendet.')
    }
  }
  return false
}

type AcceptRows = (rows: SoundCandidate[]) => unknown

interface SettleOptions {
  timing: MusicTiming
  trackId?: string | null
  /** Of the list that was there before. */
  baselineKey?: string
  accept?: AcceptRows
}

export interface SettledRows {
  rows: SoundCandidate[]
  key: string
  changed: boolean
}

/** Waits until the list stands still, or shows at once what is wanted. */
export async function settleSoundRows(
  driver: PageDriver,
  { timing, trackId = null, baselineKey, accept = () => false }: SettleOptions,
): Promise<SettledRows> {
  const { searchTimeoutMs, settleMs, pollMs } = timing
  const startedAt = clockMs()
  let equalReads = 0
  let lastKey: string | undefined
  const read = async (): Promise<SettledRows> => {
    const rows = (await driver.page('sound-candidates', { trackId })) ?? []
    const key = listKey(rows)
    // Counts repeats, not reads: the first read gives 0, so a count of 2 takes three equal lists
    // in a row.
    equalReads = key === lastKey ? equalReads + 1 : 0
    lastKey = key
    return { rows, key, changed: baselineKey === undefined || key !== baselineKey }
  }
  // An empty list never settles. A changed list that accept approves ends the wait at once;
  // otherwise it takes three equal reads and settleMs since the start, and then even the old list
  // will do.
  const isSettled = ({ rows, changed }: SettledRows) =>
    rows.length > 0 && ((changed && accept(rows)) || (equalReads >= 2 && clockMs() - startedAt >= settleMs))
  try {
    return await pollMusic(read, isSettled, { timeoutMs: searchTimeoutMs, intervalMs: pollMs })
  } catch (error) {
    // The caller gets the last list, which may be empty, unchanged or still moving, so it has to
    // check rows and changed.
    if (error instanceof MusicPollTimeout) return error.last as SettledRows
    throw error
  }
}

type Suggestion =
  { found: false; suggestions: number; uses: number } | { found: true; clicked: 'trusted' | 'page' }

export interface SearchResult extends SettledRows {
  searched: boolean
  suggestion?: Suggestion | null
}

interface SearchOptions {
  timing: MusicTiming
  trackId?: string | null
  accept?: AcceptRows
}

export async function searchSounds(
  driver: PageDriver,
  query: string,
  { timing, trackId = null, accept }: SearchOptions,
): Promise<SearchResult> {
  if (!(await driver.page('field', { selector: SOUND_SEARCH }))) {
    return { searched: false, rows: [], key: '', changed: false }
  }
  // Must be read before typing, or the results themselves could become the baseline and count as
  // unchanged.
  const baselineKey = listKey((await driver.page('sound-candidates', { trackId })) ?? [])
  await driver.typeSearch(SOUND_SEARCH, query)
  const startedAt = clockMs()
  const settle = (searchTimeoutMs: number) =>
    settleSoundRows(driver, {
      timing: { ...timing, searchTimeoutMs },
      trackId,
      baselineKey,
      ...(accept ? { accept } : {}),
    })
  // The first wait ends at suggestionAfterMs at the latest, which leaves time to try the
  // suggestion.
  const first = await settle(Math.min(timing.searchTimeoutMs, timing.suggestionAfterMs))
  if (first.changed && first.rows.length > 0) return { searched: true, ...first }

  // The return key did not start the search; its suggestion does.
  const suggestion = await clickSuggestion(driver, query)
  if (!suggestion?.found) return { searched: true, ...first, suggestion }
  // The second wait gets what the first left over, but at least settleMs: with 9000 in total, 8000
  // gone and a settleMs of 1500, it may take 1500 rather than 1000.
  const leftMs = timing.searchTimeoutMs - (clockMs() - startedAt)
  return { searched: true, ...(await settle(Math.max(timing.settleMs, leftMs))), suggestion }
}

async function clickSuggestion(driver: PageDriver, query: string): Promise<Suggestion | null> {
  const answer = await orElse(driver.page('sound-suggestion', { query }), null)
  if (!answer) return null
  const { found, suggestions, uses, hit, x, y } = answer
  if (!found) return { found: false, suggestions, uses }
  // Clicking at coordinates needs a point that the page reports as hit; otherwise the page is
  // asked to click the suggestion itself.
  if (hit && x !== undefined && y !== undefined) {
    await driver.clickAt(x, y)
    return { found: true, clicked: 'trusted' }
  }
  await driver.page('sound-suggestion', { query, click: true })
  return { found: true, clicked: 'page' }
}

export type AppliedSound =
  | { applied: true; title: string; evidence: 'title-in-composer' | 'new-composer-chip'; chip?: string }
  | { applied: false; reason: string; title?: string }

/** Uses a row's sound. It counts only once the composer itself shows it. */
export async function applySoundRow(
  driver: PageDriver,
  row: SoundCandidate,
  { exclude, timing }: { exclude: readonly string[]; timing: MusicTiming },
): Promise<AppliedSound> {
  const title = oneLine(row.title) || soundTitle(row.label)
  if (!title) return { applied: false, reason: 'unreadable-title' }
  // Taken before anything is clicked, since the chip check at the end compares with it.
  const before = await orElse(driver.page('sound-state'), null)
  const artist = oneLine(row.artist)
  const reference: SoundReference = {
    label: row.label,
    index: row.index,
    ...(row.title ? { title } : {}),
    ...(artist ? { artist } : {}),
  }
  // Looks the point up anew each time, and without one the hover is skipped and the step goes on.
  const hover = async () => {
    const point = await orElse(driver.page('sound-row-point', reference), null)
    if (!point) return
    await driver.hover(point.x, point.y)
    await pause(timing.hoverMs)
  }
  const isProven = async () => {
    const read = () => driver.page('sound-applied', { title, exclude })
    const limits = { timeoutMs: timing.verifyMs, intervalMs: timing.pollMs }
    try {
      return await pollMusic(read, ({ applied }) => applied, limits)
    } catch (error) {
      if (error instanceof MusicPollTimeout) return undefined
      throw error
    }
  }

  if (row.needsHover || row.hidden) await hover()
  if (!(await driver.page('select-sound', reference))) {
    const reason = row.needsHover ? 'no-use-control-after-hover' : 'not-selectable'
    return { applied: false, reason, title }
  }
  let proof = await isProven()
  // The page's own selection brought no proof in time, so the row is hovered again and its control
  // clicked by coordinates, with a second full verifyMs to show the title.
  if (!proof) {
    await hover()
    const point = await orElse(driver.page('sound-use-point', reference), null)
    if (point?.hit) {
      await driver.clickAt(point.x, point.y)
      proof = await isProven()
    }
  }
  if (proof) {
    const chip = proof.chipText ? { chip: proof.chipText } : {}
    return { applied: true, title, evidence: 'title-in-composer', ...chip }
  }
  const after = await orElse(driver.page('sound-state'), null)
  // Weaker evidence than the title: the chip must differ from the one before, and the picker must
  // have closed.
  if (after?.chip && after.chip !== before?.chip && !after.pickerOpen) {
    return { applied: true, title, evidence: 'new-composer-chip', chip: after.chip }
  }
  return { applied: false, reason: 'not-confirmed', title }
}
