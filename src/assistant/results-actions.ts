import {
  automationInput,
  readAutomations,
  updateAutomation,
  withScheduleTimes,
} from '../clients/automations-client.ts'
import { readResults, syncResults } from '../clients/results-client.ts'
import { readSchedule, type Schedule, saveRhythm } from '../clients/schedule-client.ts'
import { PUBLICATION_UPDATED } from '../features/publications/publication-events.ts'
import { analyzeResults, postKeyForAi } from '../features/results/results-analysis.ts'
import { formatNumber, formatTimes } from '../features/results/results-format.ts'
import type { AssistantAction } from '../models/assistant/assistant-actions.ts'
import type { AppSurface } from '../models/assistant/assistant-surfaces.ts'
import { AppError } from '../models/core/app-error.ts'
import { deepEqual } from '../models/core/deep-values.ts'
import type { JsonRecord } from '../models/core/json.ts'
import { foldText, textForm } from '../models/core/text.ts'
import { AUTOMATION_CHANNELS, type AutomationChannel } from '../models/planning/automation.ts'
import type { ListedAutomation } from '../models/planning/automation-views.ts'
import { hasPlannedPosts } from '../models/planning/planned-posts.ts'
import { DEFAULT_CAPS } from '../models/planning/posting-rhythm.ts'
import { type ScoredPost, withAccountScores } from '../models/results/account-scores.ts'
import { automationProposal, slotTime } from '../models/results/best-times.ts'
import { type DimensionId, makeMoreInput, topPosts } from '../models/results/insights.ts'
import { isResultPlatform, PLATFORM_NAMES, type ResultPost } from '../models/results/result-types.ts'
import {
  isForeignAccount,
  normalizeFilters,
  type ResultsFilters,
  SORT_KEYS,
  usualFilters,
} from '../models/results/results-model.ts'
import type { ResultsState } from '../models/results/results-state.ts'
import { CHANNEL_STATUS, channelStatus, NO_NUMBERS } from '../models/results/sync-status.ts'
import type { ActionDone, ActionUi, Translate } from './action-ui.ts'

// The assistant names only numbers and hours that the results page shows as well.

interface ResultsRun {
  type: AssistantAction['type']
  args: JsonRecord
  ui: ActionUi
  /** Fails while no brand is open. */
  app: () => AppSurface
}

const PATTERNS: Record<DimensionId, string> = {
  template: 'Vorlage',
  format: 'Format',
  hook: 'Hook-Art',
  look: 'Look',
  made: 'Erstellung',
  time: 'Uhrzeit',
  mediaType: 'Beitragsart',
}

/** Without a named period, the same as the page shows by itself. */
function filtersOf(
  { period, platform, source }: JsonRecord,
  posts: readonly ResultPost[],
  nowMs = Date.now(),
): ResultsFilters {
  const scope = { platform, source }
  return period ? normalizeFilters({ ...scope, period }) : usualFilters(posts, nowMs, scope)
}

const periodText = ({ period }: ResultsFilters, t: Translate): string =>
  period === 'all' ? t('Alle Zeiträume') : t('Letzte {days} Tage', { days: period })

/** The results in a few sentences, each on its line. */
export function explainResults(
  state: ResultsState,
  args: JsonRecord,
  t: Translate,
  nowMs = Date.now(),
): string {
  const filters = filtersOf(args, state.posts, nowMs)
  const { hero, bestTime, insights } = analyzeResults(state, { nowMs, filters })
  const { period, platform } = filters
  const scope = [periodText(filters, t), platform !== 'all' && PLATFORM_NAMES[platform]]
    .filter(Boolean)
    .join(' · ')
  if (!hero || hero.views === null) {
    return t('{scope}: Für diese Auswahl liefern die Plattformen noch keine Aufrufe.', { scope })
  }
  const { views, posts, strong, rated, change, previousCoverage } = hero
  const sentences = [
    t('{scope}: {views} Aufrufe aus {n} Beiträgen.', {
      scope,
      views: formatNumber(views),
      n: formatNumber(posts),
    }),
    rated > 0
      ? t('{strong} von {rated} bewerteten Beiträgen lagen bei mindestens 2× deinem typischen Beitrag.', {
          count: strong,
          strong: formatNumber(strong),
          rated: formatNumber(rated),
        })
      : t('Noch kein Beitrag hat einen ×N (zu neu oder zu wenige Vergleichsbeiträge).'),
  ]
  if (change) {
    sentences.push(t('Gegenüber dem Vorzeitraum: {change} %.', { change: Math.round(change.ratio * 100) }))
  } else if (period !== 'all' && previousCoverage && !previousCoverage.covered) {
    sentences.push(t('Der Vorzeitraum ist nicht importiert, deshalb kein Vergleich.'))
  }
  const slot = bestTime?.slots[0]
  if (slot) {
    sentences.push(
      t('Beste Zeit: {platform} um {time} Uhr ({x} typisch, {n} Beiträge).', {
        platform: PLATFORM_NAMES[slot.channel],
        time: slotTime(slot.hour),
        x: formatTimes(slot.medianScore),
        n: slot.n,
      }),
    )
  }
  for (const { id, best, restMedian } of insights.recommendations) {
    sentences.push(
      t('Muster · {kind}: {x} typisch gegenüber {rest} bei den übrigen.', {
        kind: t(PATTERNS[id]),
        x: formatTimes(best.medianScore),
        rest: formatTimes(restMedian),
      }),
    )
  }
  return sentences.join('\n')
}

async function brandPosts(): Promise<ScoredPost[]> {
  const { posts } = await readResults()
  return withAccountScores(posts, Date.now()).filter((post) => !isForeignAccount(post))
}

/** By its key, else by its place among the strongest. */
export function findResultPost(
  posts: readonly ScoredPost[],
  { postKey, rank }: JsonRecord,
): ScoredPost | undefined {
  if (postKey) return posts.find((post) => postKeyForAi(post) === textForm(postKey))
  const place = Number(rank)
  return Number.isInteger(place) && place >= 1 ? topPosts(posts, 'score', place)[place - 1] : undefined
}

/** Fetches the platforms' numbers anew, and says of each account how that went. */
async function refreshNumbers({ ui: { t }, app }: ResultsRun): Promise<ActionDone> {
  await app().navigate('results')
  const { results, state } = await syncResults()
  // The page shows them at once.
  window.dispatchEvent(new Event(PUBLICATION_UPDATED))
  const connected = results.filter(({ status }) => status !== 'not-connected')
  if (connected.length === 0) {
    throw new AppError('Verbinde zuerst TikTok, Instagram oder YouTube unter Einstellungen › Kanäle.')
  }
  const ends = connected.map((result) => {
    const { channel } = result
    if (result.code === NO_NUMBERS) return `${PLATFORM_NAMES[channel]} · ${t('Noch keine Zahlen')}`
    const { status } = channelStatus({ channel, platforms: state?.platforms, live: { [channel]: result } })
    return t(CHANNEL_STATUS[status].label, { platform: PLATFORM_NAMES[channel] })
  })
  const text = ends.join(', ')
  if (connected.every(({ status, code }) => status !== 'ok' && code !== NO_NUMBERS)) throw new AppError(text)
  return { text }
}

async function openResults({ args, ui: { t }, app }: ResultsRun): Promise<ActionDone> {
  const { posts } = args.period ? { posts: [] } : await readResults().catch(() => ({ posts: [] }))
  const filters = filtersOf(args, posts)
  const sort = SORT_KEYS.find((key) => key === args.sort) ?? null
  try {
    // A page that opens only now finds both here.
    sessionStorage.setItem(
      'radarez:results-filters',
      JSON.stringify({ ...filters, ...(sort ? { sort } : {}) }),
    )
  } catch {
    // The event still reaches a page that is open.
  }
  await app().navigate('results')
  window.dispatchEvent(new CustomEvent('radarez:results-open', { detail: { filters, sort } }))
  const { platform } = filters
  return {
    text: `${periodText(filters, t)} · ${platform === 'all' ? t('Alle Konten') : PLATFORM_NAMES[platform]}`,
  }
}

async function makeMore({ args, ui: { t }, app }: ResultsRun): Promise<ActionDone> {
  const post = findResultPost(await brandPosts(), args)
  if (!post) throw new AppError('Diesen Beitrag finde ich unter Ergebnisse nicht.')
  const origin = makeMoreInput(post)
  const replaced = await app().makeMore({ ...origin })
  // Of a post that wasn't made here, only its words are known.
  const text = post.look
    ? 'Creator mit „{title}“ geöffnet – Look, Hook-Art, Format und Slide-Anzahl sind vorbelegt.'
    : 'Creator mit „{title}“ geöffnet.'
  const before = replaced ? ` ${t('Vorher stand dort: {text}', { text: replaced })}` : ''
  return { text: t(text, { title: origin.title.slice(0, 60) }) + before }
}

async function searchLikeWinner({ args, ui: { t }, app }: ResultsRun): Promise<ActionDone> {
  const post = findResultPost(await brandPosts(), { rank: 1, ...args })
  const query = post && (await app().discoverWinner({ ...post }))
  if (!query) throw new AppError('Für diesen Beitrag gibt es kein Thema zum Suchen.')
  return { text: t('„{query}“ in Entdecken gestartet.', { query }) }
}

/** When the automation posts now: at its own times, or at the brand's. */
function presentSchedule({ schedule, slots }: ListedAutomation): {
  times: readonly string[]
  timezone: string
} {
  if (schedule.source !== 'rhythm') return schedule
  return { times: slots?.times ?? [], timezone: slots?.timezone || schedule.timezone }
}

/** At the brand's times, an automation may post in the morning on some days and in the evening on others. */
export function postsPerWeek(
  { slots, channels }: Pick<ListedAutomation, 'slots' | 'channels'>,
  rhythms: Schedule['rhythms'],
): number {
  const followed = rhythms.filter(({ enabled, channel }) => enabled && channels.includes(channel))
  return slots.weekdays.flatMap((day) =>
    slots.times.filter((time) =>
      followed.some(({ times, weekdays }) => weekdays.includes(day) && times.includes(time)),
    ),
  ).length
}

/** Both times on all of its days would be more posts than before. */
function postsPerDay(automation: ListedAutomation, rhythms: Schedule['rhythms']): number {
  const { schedule, slots } = automation
  if (schedule.source !== 'rhythm') return schedule.times.length
  return Math.floor(postsPerWeek(automation, rhythms) / slots.weekdays.length) || 1
}

/** Only one that is listed: an id from a model can be anything. Some give the name in its place. */
export async function automationNamed(wanted: unknown): Promise<ListedAutomation | undefined> {
  const { automations } = await readAutomations()
  const said = foldText(textForm(wanted).trim())
  const [meant, another] = automations.filter(({ name }) => said && foldText(name ?? '') === said)
  const listed = automations.find(({ id }) => id === wanted)
  if (another && !listed)
    throw new AppError('So heißen mehrere Automationen. Benenne unter „Planen“ eine um.')
  return listed ?? meant
}

export async function findAutomation(wanted: unknown): Promise<ListedAutomation> {
  const automation = await automationNamed(wanted)
  if (!automation) throw new AppError('Diese Automation finde ich nicht.')
  return automation
}

/** What its owner has to hear of posts that stay as they are when it changes; empty when there are none. */
export async function postsThatStay(automation: ListedAutomation, t: Translate): Promise<string> {
  const { jobs } = await readSchedule(automation.workspaceId).catch(() => ({ jobs: [] }))
  if (!hasPlannedPosts(automation, jobs)) return ''
  return ` · ${t('Bereits geplante Beiträge gehen noch raus, bis du ihren Termin unter Planen aufhebst.')}`
}

/** A question may wait for hours: what was agreed to must still be what happens. */
export async function findUnchanged(asked: ListedAutomation): Promise<ListedAutomation> {
  const latest = await findAutomation(asked.id)
  const agreed = ({ channels, delivery, schedule, slots }: ListedAutomation) => [
    channels,
    delivery,
    schedule,
    slots,
  ]
  if (deepEqual(agreed(latest), agreed(asked))) return latest
  throw new AppError('Die Automation wurde inzwischen geändert. Versuch es noch einmal.')
}

/** Other automations that post at the brand's times of these channels. */
async function followersOf(channels: readonly AutomationChannel[], id: string): Promise<ListedAutomation[]> {
  const { automations } = await readAutomations()
  return automations
    .filter((other) => other.id !== id && other.schedule.source === 'rhythm')
    .filter((other) => other.channels.some((channel) => channels.includes(channel)))
}

async function applyBestTime({ args, ui }: ResultsRun): Promise<ActionDone> {
  const { t } = ui
  const automation = await findAutomation(args.id)
  const { id, name, schedule } = automation
  const channel = AUTOMATION_CHANNELS.find((each) => each === args.channel)
  if (channel && !automation.channels.includes(channel)) {
    throw new AppError(
      t('Diese Automation postet nicht auf {platform}.', { platform: PLATFORM_NAMES[channel] }),
    )
  }
  const channels = channel ? [channel] : automation.channels.filter(isResultPlatform)
  const present = presentSchedule(automation)
  const { rhythms: staying } = await readSchedule(automation.workspaceId)
  const perDay = postsPerDay(automation, staying)
  const { proposal } = automationProposal({ channels, schedule: present, perDay }, await brandPosts())
  if (!proposal) {
    const text =
      'Für „{name}“ gibt es noch keine beste Zeit: Dafür braucht ein Kanal genug bewertete Beiträge.'
    throw new AppError(t(text, { name }))
  }
  const { times, same } = proposal
  const shown = times.join(', ')
  const pausedText = ({ status }: ListedAutomation) => (status === 'paused' ? ` · ${t('Pausiert')}` : '')
  if (same) {
    const text = t('„{name}“ postet schon zu den besten Zeiten ({times}).', { name, times: shown })
    return { text: text + pausedText(automation) }
  }
  const zone = present.timezone || 'UTC'
  // One that follows the brand posts to all its channels at the times of each: those of one alone would come on top, as
  // would the days of a channel at none of whose times it posts now.
  const followsAll =
    schedule.source === 'rhythm' &&
    channels.length === automation.channels.length &&
    staying
      .filter((rhythm) => channels.includes(rhythm.channel))
      .every((rhythm) => rhythm.times.some((time) => present.times.includes(time)))
  const followers = followsAll ? await followersOf(channels, id) : []
  /** Some of the brand's times were chosen for another one, which would stand still without them. */
  const areNeeded = (others: readonly ListedAutomation[]) =>
    others.some(({ schedule: chosen }) => chosen.times.some((time) => !times.includes(time)))
  const movesBrand = followsAll && !areNeeded(followers)
  /** One with other channels, too, posts at their times beside the new ones. */
  const withItsTimes = ({ name, channels: its, schedule: chosen }: ListedAutomation) => {
    const beside = staying.filter(
      (rhythm) => rhythm.enabled && its.includes(rhythm.channel) && !channels.includes(rhythm.channel),
    )
    const all = [...new Set([...times, ...beside.flatMap((rhythm) => rhythm.times)])].sort()
    return all.length > times.length && chosen.times.length === 0 ? `${name} (${all.join(', ')})` : name
  }
  const others = movesBrand ? followers.map(withItsTimes) : []
  const agreed = await ui.consent({ kind: 'times', name, current: [...present.times], times, zone, others })
  if (!agreed) return { text: t('Zeiten nicht geändert.'), isDeclined: true }
  const latest = await findUnchanged(automation)
  const { workspaceId } = latest
  const { weekdays } = schedule.source === 'rhythm' ? latest.slots : schedule

  if (movesBrand && !areNeeded(await followersOf(channels, id))) {
    const { rhythms } = await readSchedule(workspaceId)
    for (const each of channels) {
      // A channel without posting times adds no day to those of the others.
      const days = weekdays.length > 0 ? weekdays : [0, 1, 2, 3, 4, 5, 6]
      const usual = { weekdays: days, cap: DEFAULT_CAPS[each], enabled: true }
      const known = rhythms.find((rhythm) => rhythm.channel === each)
      await saveRhythm({ ...usual, ...known, channel: each, times }, { timezone: zone, workspaceId })
    }
    // Times of its own would leave out some of the new ones.
    if (schedule.times.length > 0) await updateAutomation(id, withScheduleTimes(latest, []), { workspaceId })
  } else {
    const days = weekdays.length > 0 ? weekdays : schedule.weekdays
    const own = { source: 'own' as const, times, weekdays: days, timezone: zone }
    await updateAutomation(id, { ...automationInput(latest), schedule: own }, { workspaceId })
  }
  const text = t('„{name}“ postet jetzt um {times}.', { name, times: shown })
  const news = text + pausedText(latest) + (await postsThatStay(latest, t))
  return { text: news, id, before: present.times.join(', ') }
}

/** Carries out what has to do with results; undefined for any other action. */
export function runResultsAction(run: ResultsRun): Promise<ActionDone> | undefined {
  switch (run.type) {
    case 'results.explain':
      return readResults().then((state) => ({ text: explainResults(state, run.args, run.ui.t) }))
    case 'results.sync':
      return refreshNumbers(run)
    case 'results.open':
      return openResults(run)
    case 'results.makeMore':
      return makeMore(run)
    case 'discover.fromWinner':
      return searchLikeWinner(run)
    case 'automation.applyBestTime':
      return applyBestTime(run)
    default:
      return undefined
  }
}
