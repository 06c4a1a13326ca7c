import { messageOf } from '../../../src/models/core/app-error.ts'
import { oneLine } from '../../../src/models/core/text.ts'
import type { PhotoManifest } from '../../../src/models/publishing/desktop-run.ts'
import { ChannelStop, type MusicVariety } from '../channel-run.ts'
import type { PageDriver } from '../driver/page-driver.ts'
import { checkCancelled, clockMs, pause } from '../driver/steps.ts'
import type { SoundCandidate } from '../page/page-commands.ts'
import { OWN_TABS, RECOMMENDED_TABS, SOUND_SEARCH } from '../page/page-data.ts'
import {
  type Decision,
  type DecisionLog,
  FATAL_STEP,
  listKey,
  MUSIC_TIMING,
  type MusicTiming,
  soundTitle,
} from '../publisher-settings.ts'
import {
  type AppliedSound,
  applySoundRow,
  openSoundPicker,
  orElse,
  type SettledRows,
  searchSounds,
  settleSoundRows,
} from './sound-picker-steps.ts'
import {
  parseSoundLabel,
  pickSoundRow,
  planSoundQueries,
  preferUnused,
  rotateQueries,
  type SoundPlan,
  scoreSoundRow,
} from './tiktok-sound-plan.ts'

export type MusicMatch = 'source' | 'default' | 'mood' | 'recommended' | 'manual'

/** The sound of a post, as it travels in its receipt. */
export interface MusicRecord {
  title: string | null
  match: MusicMatch | 'requested-search' | 'topic-mood'
  query?: string
  evidence?: string
  chip?: string
  decisions?: Decision[]
  observedAt: string
  preSubmitVisible?: boolean
}

/** How a channel asks its user for a sound, and goes on with the one chosen. */
export interface MusicHandoff {
  timeoutMs: number
  begin(decisions: readonly Decision[]): Promise<unknown>
  end(music: MusicRecord): Promise<unknown>
}

export interface MusicOptions {
  handoff: MusicHandoff | null
  log?: DecisionLog
  timing?: Partial<MusicTiming>
  variety?: MusicVariety | null
}

interface MusicPlan {
  source?: { trackId: string | null; query: string | null }
  defaults: { query: string }[]
  moods: string[]
  sound: SoundPlan
}

const UNNAMED_SOUND = /^(?:som original|original sound|originalton)(?!\p{L})/iu

/** The rules by which a post gets its sound, strictest first. */
export function musicFallbackPlan(manifest: PhotoManifest, { maxMoodQueries } = MUSIC_TIMING): MusicPlan {
  const { caption, tiktokTitle, postTitle, slideTexts, musicMood, musicPreference, nativeOptions } = manifest
  const track = musicPreference?.sourceTrack as { trackId?: unknown; title?: unknown } | null | undefined
  const title = oneLine(track?.title)
  const query = title.length > 4 && !UNNAMED_SOUND.test(title) ? title : null
  const trackId = track?.trackId ? String(track.trackId) : null
  const wanted = oneLine(nativeOptions?.musicQuery)
  const sound = planSoundQueries({
    caption,
    tiktokTitle,
    title: postTitle ?? '',
    slideTexts: slideTexts ?? [],
    musicMood: musicMood ?? null,
  })
  return {
    ...(trackId || query ? { source: { trackId, query } } : {}),
    defaults: wanted ? [{ query: wanted }] : [],
    moods: [...new Set(sound.queries.map((text) => text.toLowerCase()))].slice(0, maxMoodQueries),
    sound,
  }
}

function hasWords(label: string, query: string): boolean {
  const words = query
    .toLowerCase()
    .split(/\s+/)
    .filter((word) => word.length > 2)
  const text = oneLine(label).toLowerCase()
  return words.length > 0 && words.every((word) => text.includes(word))
}

/** The row that links to the wanted track, else the first that names the search. Two links prove nothing. */
export function rankSounds(
  rows: readonly SoundCandidate[],
  _source: { trackId?: string | null } | null | undefined,
  query: string,
): (SoundCandidate & { score: number }) | null {
  const scored = rows
    .map((row) => ({ ...row, score: row.hasSourceLink ? 100 : hasWords(row.label, query) ? 40 : 0 }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
  const [best, next] = scored
  return best && !(best.score === 100 && next?.score === 100) ? best : null
}

export const pickDefault = (rows: readonly SoundCandidate[], { query }: { query: string }) =>
  rows.find((row) => row.selectable !== false && hasWords(row.label, query)) ?? null

const seenRows = (rows: readonly SoundCandidate[]) => ({
  rowCount: rows.length,
  seen: rows.slice(0, 4).map((row) => {
    const title = (row.title ?? parseSoundLabel(row.label).title).slice(0, 40)
    return `${title}${row.selectable ? '' : ' (gesperrt)'}${row.needsHover ? ' (hover)' : ''}`
  }),
})
const trailOf = (decisions: readonly Decision[], length: number) =>
  decisions
    .map(({ rule, outcome }) => `${rule}:${outcome}`)
    .join(', ')
    .slice(0, length)

export async function chooseTikTokMusic(
  driver: PageDriver,
  manifest: PhotoManifest,
  { handoff, log = () => {}, timing: changes = {}, variety }: MusicOptions,
): Promise<MusicRecord> {
  const timing = { ...MUSIC_TIMING, ...changes }
  const plan = musicFallbackPlan(manifest, timing)
  const { recent = [], turn = 0 } = variety ?? {}
  const exclude = [manifest.caption, manifest.tiktokTitle].map(oneLine).filter(Boolean)
  const decisions: Decision[] = []
  let picks = 0
  let hasSearched = false

  function note(rule: string, outcome: string, details: object = {}): void {
    const decision = { rule, outcome, ...details }
    decisions.push(decision)
    try {
      log(decision)
    } catch {
      // The trail is a help, not a condition.
    }
  }

  function recordOf(match: MusicMatch, sound: AppliedSound & { applied: true }, query?: string): MusicRecord {
    const { title, evidence, chip } = sound
    return {
      title,
      match,
      ...(query ? { query } : {}),
      evidence,
      ...(chip ? { chip } : {}),
      decisions: decisions.slice(-12),
      observedAt: new Date().toISOString(),
    }
  }

  async function apply(
    rule: MusicMatch,
    row: SoundCandidate,
    details: object,
  ): Promise<MusicRecord | undefined> {
    if (picks >= timing.maxPicks) {
      note(rule, 'pick-budget-exhausted')
      return undefined
    }
    picks++
    const sound = await applySoundRow(driver, row, { exclude, timing })
    note(rule, sound.applied ? 'applied' : sound.reason, { title: sound.title ?? row.title, ...details })
    const { query } = details as { query?: string }
    return sound.applied ? recordOf(rule, sound, query) : undefined
  }

  /** What goes wrong within a rule leaves the next one its chance. */
  async function guarded(rule: MusicMatch, work: () => Promise<MusicRecord | undefined>) {
    try {
      return await work()
    } catch (error) {
      const detail = messageOf(error)
      if (FATAL_STEP.test(detail)) throw error
      note(rule, 'error', { detail: detail.slice(0, 120) })
      return undefined
    }
  }

  async function reopen(): Promise<void> {
    const state = await orElse(driver.page('sound-state'), null)
    if (state && !state.pickerOpen) await orElse(openSoundPicker(driver), false)
  }

  async function search(
    query: string,
    options: Omit<Parameters<typeof searchSounds>[2], 'timing'>,
    limitMs?: number,
  ) {
    hasSearched = true
    const searchTimeoutMs = Math.min(timing.searchTimeoutMs, limitMs ?? timing.searchTimeoutMs)
    return searchSounds(driver, query, { ...options, timing: { ...timing, searchTimeoutMs } })
  }

  async function bySource(canSearch: boolean): Promise<MusicRecord | undefined> {
    if (!plan.source) {
      note('source', 'not-configured')
      return undefined
    }
    const { query, trackId } = plan.source
    if (!canSearch || !query) {
      note('source', 'not-searchable')
      return undefined
    }
    const linked = (rows: SoundCandidate[]) => {
      const best = rankSounds(rows, plan.source, '')
      return best?.score === 100 ? best : null
    }
    const { rows, changed } = await search(query, { trackId, accept: linked })
    const row = changed ? linked(rows) : null
    if (row) return apply('source', row, { query })
    note('source', 'no-exact-match', { query, ...seenRows(rows) })
    return undefined
  }

  async function byRequest(canSearch: boolean): Promise<MusicRecord | undefined> {
    const [wanted] = plan.defaults
    if (!wanted) {
      note('default', 'not-configured')
      return undefined
    }
    if (!canSearch) {
      note('default', 'not-searchable', wanted)
      return undefined
    }
    await reopen()
    const { rows, changed } = await search(wanted.query, { accept: (found) => pickDefault(found, wanted) })
    const row = changed ? pickDefault(rows, wanted) : null
    if (row) return apply('default', row, wanted)
    note('default', 'no-match', { ...wanted, ...seenRows(rows) })
    return undefined
  }

  async function byMood(): Promise<MusicRecord | undefined> {
    const queries = rotateQueries(plan.moods, turn)
    const { topics, mood } = plan.sound
    note('plan', 'queries', {
      queries,
      topics,
      mood,
      ...(recent.length ? { recent: recent.length, turn } : {}),
    })
    const deadline = clockMs() + timing.moodBudgetMs
    for (const query of queries) {
      const leftMs = deadline - clockMs()
      if (leftMs < timing.minSearchMs) {
        note('mood', 'budget-exhausted', { query, budgetMs: timing.moodBudgetMs })
        return undefined
      }
      const music = await guarded('mood', () => tryMood(query, leftMs))
      if (music) return music
    }
    return undefined
  }

  async function tryMood(query: string, leftMs: number): Promise<MusicRecord | undefined> {
    const pick = (rows: SoundCandidate[]) => pickSoundRow(rows, plan.sound, { query, recent, turn })
    await reopen()
    const { rows, changed, suggestion } = await search(
      query,
      { accept: (found) => pick(found)?.lexical },
      leftMs,
    )
    if (!changed) {
      note('mood', 'results-unchanged', { query, ...seenRows(rows), ...(suggestion ? { suggestion } : {}) })
      return undefined
    }
    const best = pick(rows)
    if (!best) {
      note('mood', 'no-fitting-result', { query, ...seenRows(rows) })
      return undefined
    }
    return apply('mood', best.row, {
      query,
      rank: best.lexical ? 'title' : 'genre',
      score: Math.round(best.score),
      durationSeconds: best.durationSeconds,
      why: best.reasons.slice(0, 3).join(','),
    })
  }

  /** A few rows of one of the platform's own lists. */
  async function tryList(
    list: string,
    rows: readonly SoundCandidate[],
  ): Promise<MusicRecord | undefined | null> {
    const fitting = rows
      .filter(({ selectable }) => selectable)
      .map((row, index) => ({ row, ...scoreSoundRow(row, plan.sound, { index }) }))
      .filter(({ fits, score }) => fits && Number.isFinite(score))
      .sort((a, b) => b.score - a.score)
    if (fitting.length === 0) return null
    for (const { row, score, reasons } of preferUnused(fitting, recent).slice(0, 3)) {
      const why = reasons.slice(0, 3).join(',')
      const music = await apply('recommended', row, { list, score: Math.round(score), why })
      if (music) return music
      await reopen()
    }
    return undefined
  }

  async function byRecommendation(canSearch: boolean, openingKey: string | undefined) {
    await reopen()
    let isCleared = true
    if (hasSearched && canSearch) {
      try {
        await driver.clearField(SOUND_SEARCH)
      } catch (error) {
        const detail = messageOf(error)
        if (FATAL_STEP.test(detail)) throw error
        note('recommended', 'search-not-cleared', { detail })
        isCleared = false
      }
    }
    let list: SettledRows = await settleSoundRows(driver, { timing })
    let tab = false
    if (!isCleared || !list.rows.some(({ selectable }) => selectable)) {
      tab = (await orElse(driver.click(RECOMMENDED_TABS, true), undefined))?.clicked === true
      if (tab)
        list = await settleSoundRows(driver, isCleared ? { timing } : { timing, baselineKey: list.key })
    }
    // Results that could not be cleared away must not pass for the platform's own list.
    const isOwnList = isCleared || (tab && list.changed) || list.key === openingKey
    if (!isOwnList || !list.rows.some(({ selectable }) => selectable)) {
      note('recommended', isOwnList ? 'none-selectable' : 'stale-search-list', {
        tab,
        ...seenRows(list.rows),
      })
      return undefined
    }
    const found = await tryList(hasSearched ? 'after-search' : 'initial', list.rows)
    if (found) return found
    if (found === null) note('recommended', 'none-fitting', { tab, ...seenRows(list.rows) })
    for (const [name, labels] of OWN_TABS) {
      const answer = await orElse(driver.click(labels, true), undefined)
      if (!answer?.clicked) {
        note('recommended', `${name}-tab-missing`)
        continue
      }
      const { rows } = await settleSoundRows(driver, { timing, baselineKey: list.key })
      const own = await tryList(name, rows)
      if (own) return own
      if (own === null) note('recommended', `${name}-none-fitting`, seenRows(rows))
    }
    return undefined
  }

  async function automatically(): Promise<MusicRecord | undefined> {
    const settled = { ...timing, settleMs: 600 }
    await orElse(settleSoundRows(driver, { timing: settled }), null)
    const probe = await orElse(driver.page('sound-probe'), null)
    if (probe) note('picker', 'opened', { probe })
    const opening = await orElse(driver.page('sound-candidates', {}), [])
    const openingKey = opening.length > 0 ? listKey(opening) : undefined
    const canSearch = (await driver.page('field', { selector: SOUND_SEARCH })) !== null
    if (!canSearch) note('search', 'unavailable')
    return (
      (await guarded('source', () => bySource(canSearch))) ??
      (await guarded('default', () => byRequest(canSearch))) ??
      (canSearch ? await guarded('mood', byMood) : undefined) ??
      (await guarded('recommended', () => byRecommendation(canSearch, openingKey)))
    )
  }

  if (await openSoundPicker(driver)) {
    const music = await automatically()
    if (music) return music
  } else {
    note('picker', 'missing')
    if (!handoff) {
      throw new Error(
        'Die Plattform bietet in diesem Foto-Composer keine Musikauswahl an. Es wird nicht ohne Musik veröffentlicht.',
      )
    }
  }
  const probe = await orElse(driver.page('sound-probe'), null)
  if (probe) note('picker', 'before-handoff', { probe })
  if (!handoff) {
    const trail = trailOf(decisions, 220)
    throw new ChannelStop(
      `Kein für dieses TikTok-Konto auswählbarer Sound gefunden (${trail}). Die Bilder bleiben vorbereitet.`,
      { musicDecisions: decisions.slice(-20) },
    )
  }
  note('manual', 'waiting')
  const chosen = await waitForManualSound(driver, manifest, { handoff, exclude, decisions, timing })
  note('manual', 'applied', { title: chosen.title })
  const music: MusicRecord = {
    title: chosen.title,
    match: 'manual',
    evidence: chosen.evidence,
    ...(chosen.chip ? { chip: chosen.chip } : {}),
    decisions: decisions.slice(-12),
    observedAt: new Date().toISOString(),
  }
  await handoff.end(music).catch(() => {})
  return music
}

interface ManualChoice {
  handoff: MusicHandoff
  exclude: readonly string[]
  decisions: readonly Decision[]
  timing: MusicTiming
}

/** The person chooses in the platform's own window. Whoever leaves that page may have posted there. */
export async function waitForManualSound(
  driver: PageDriver,
  manifest: PhotoManifest,
  { handoff, exclude, decisions, timing }: ManualChoice,
): Promise<{ title: string; evidence: string; chip?: string | null }> {
  const startedAt = clockMs()
  let chosenTitle: string | null = null
  const left = (reason: string) =>
    new ChannelStop(
      `Die TikTok-Upload-Seite wurde während der manuellen Soundauswahl verlassen (${reason}). Möglicherweise wurde dort gepostet – bitte im TikTok-Konto prüfen; Radarez sendet nicht erneut.`,
      { composerLeft: true, chosenTitle },
    )
  const { links: beforeLinks } = await driver.check()
  const readReceipt = () =>
    driver.page('submit-receipt', { beforeLinks, expectedCaption: manifest.caption }).catch(() => null)
  const baseline = await readReceipt()
  const baselineChip = (await driver.page('sound-state').catch(() => null))?.chip ?? null
  await driver.page('install-sound-watch').catch(() => {})
  try {
    await handoff.begin(decisions)
    while (clockMs() - startedAt < handoff.timeoutMs) {
      checkCancelled()
      const state = await driver.check().catch((error) => {
        const message = messageOf(error)
        if (/Zeitüberschreitung|timed out/i.test(message)) return null
        throw left(message.slice(0, 90))
      })
      if (state) {
        if (!state.url.includes('/tiktokstudio/upload')) throw left('Seite gewechselt')
        const receipt = await readReceipt()
        const isNewSuccess = receipt?.explicitSuccess && !baseline?.explicitSuccess
        if (receipt?.newLinks.length || isNewSuccess) throw left('Erfolgsanzeige sichtbar')
        const choice = (await driver.page('sound-watch').catch(() => null))?.choices.at(-1)
        if (choice) {
          chosenTitle = soundTitle(choice.label) || chosenTitle
          const proof = chosenTitle
            ? await driver.page('sound-applied', { title: chosenTitle, exclude }).catch(() => null)
            : null
          if (chosenTitle && proof?.applied) {
            return { title: chosenTitle, evidence: 'user-pick-in-composer', chip: proof.chipText }
          }
        }
        const sound = await driver.page('sound-state').catch(() => null)
        if (sound?.chip && sound.chip !== baselineChip && !sound.pickerOpen && !sound.addSoundVisible) {
          return { title: chosenTitle ?? sound.chip, evidence: 'new-composer-chip', chip: sound.chip }
        }
      }
      await pause(Math.min(timing.manualPollMs, handoff.timeoutMs - (clockMs() - startedAt)))
    }
  } catch (error) {
    if (error instanceof ChannelStop) throw error
    throw new ChannelStop(messageOf(error), { cause: error, mayHavePosted: true, chosenTitle })
  } finally {
    await driver.page('cleanup-sound-watch').catch(() => {})
  }
  const minutes = Math.max(1, Math.round(handoff.timeoutMs / 60_000))
  const trail = trailOf(decisions, 200)
  throw new ChannelStop(
    `Kein TikTok-Sound gewählt: Es war kein Sound automatisch auswählbar, und innerhalb von ${minutes} Min. wurde keiner im TikTok-Fenster gewählt. Nichts wurde gesendet; der Kanal kann erneut gestartet werden. (${trail})`,
    { mayHavePosted: true, chosenTitle },
  )
}
