import { isFiniteNumber } from '../core/numbers.ts'
import { median } from '../discover/outlier-score.ts'
import { validTimeZone, zonedParts } from '../planning/time-zones.ts'
import { medianScoreOf } from './account-scores.ts'
import { metricOf, type ResultPlatform, type ResultPost } from './result-types.ts'
import { isForeignAccount } from './results-model.ts'

export const BEST_TIME_MIN_PER_HOUR = 3
export const BEST_TIME_MIN_TOTAL = 8
export const BEST_TIME_SLOTS = 3

/** What a group of posts must reach, and by how much it must beat the rest, before it is called better. */
export const MIN_BEST_SCORE = 1.2
export const MIN_LIFT = 1.25

export interface BestTimeSlot {
  channel: ResultPlatform
  /** Local hour, 0 to 23. */
  hour: number
  n: number
  medianScore: number
  medianViews: number | null
  /** Of the platform's posts in all other hours. */
  restMedian: number | null
  lift: number | null
  /** Whether the hour is a clear recommendation. */
  signal: boolean
  members: string[]
}

export interface BestTimes {
  /** Best first. */
  slots: BestTimeSlot[]
  /** Scored posts of the platform that has the most. */
  measured: number
  needed: number
  perHour: number
  byChannel: Partial<Record<ResultPlatform, number>>
  timeZone: string
}

export function localHour(value: unknown, timeZone = 'UTC'): number | null {
  const ms = typeof value === 'string' ? Date.parse(value) : Number.NaN
  if (Number.isNaN(ms)) return null
  return validTimeZone(timeZone) ? zonedParts(ms, timeZone).hour % 24 : new Date(ms).getUTCHours()
}

export function liftOf(best: number, rest: number | null): number | null {
  return rest !== null && rest > 0 ? best / rest : null
}

export function isClaim(medianScore: number, lift: number | null): boolean {
  return medianScore >= MIN_BEST_SCORE && lift !== null && lift >= MIN_LIFT
}

interface BestTimeOptions {
  timeZone?: string
  channels?: readonly string[] | null
  minPerBucket?: number
  minTotal?: number
  limit?: number
}

/** The hours at which the brand's own posts did best. The posts carry their account score already. */
export function bestPostingTimes(
  posts: readonly ResultPost[] = [],
  {
    timeZone = 'UTC',
    channels = null,
    minPerBucket = BEST_TIME_MIN_PER_HOUR,
    minTotal = BEST_TIME_MIN_TOTAL,
    limit = BEST_TIME_SLOTS,
  }: BestTimeOptions = {},
): BestTimes {
  const byPlatform = new Map<ResultPlatform, { post: ResultPost; hour: number }[]>()
  for (const post of posts) {
    if (!isFiniteNumber(post.score) || isForeignAccount(post)) continue
    if (channels?.length && !channels.includes(post.channel)) continue
    const hour = localHour(post.publishedAt, timeZone)
    if (hour === null) continue
    const rows = byPlatform.get(post.channel)
    if (rows) rows.push({ post, hour })
    else byPlatform.set(post.channel, [{ post, hour }])
  }

  const slots: BestTimeSlot[] = []
  for (const [channel, rows] of byPlatform) {
    if (rows.length < minTotal) continue
    const own: BestTimeSlot[] = []
    for (let hour = 0; hour < 24; hour++) {
      const inHour = rows.filter((row) => row.hour === hour).map(({ post }) => post)
      if (inHour.length < minPerBucket || inHour.length === 0) continue
      const medianScore = medianScoreOf(inHour)
      const restMedian = median(rows.filter((row) => row.hour !== hour).map(({ post }) => post.score))
      const lift = liftOf(medianScore, restMedian)
      own.push({
        channel,
        hour,
        n: inHour.length,
        medianScore,
        medianViews: median(inHour.map((post) => metricOf(post, 'views'))),
        restMedian,
        lift,
        signal: isClaim(medianScore, lift),
        members: inHour.map((post) => post.stableKey).filter(Boolean),
      })
    }
    // The usual hour has the most posts, also where those at all other times did better.
    if (own.some(({ lift }) => lift === null || lift >= 1)) slots.push(...own)
  }
  slots.sort((a, b) => b.medianScore - a.medianScore || b.n - a.n || a.hour - b.hour)

  const counts = [...byPlatform].map(([channel, rows]) => [channel, rows.length] as const)
  return {
    slots: slots.slice(0, limit),
    measured: Math.max(0, ...counts.map(([, count]) => count)),
    needed: minTotal,
    perHour: minPerBucket,
    byChannel: Object.fromEntries(counts),
    timeZone,
  }
}

/** "09:00" */
export function slotTime(hour: number): string {
  return `${String(hour).padStart(2, '0')}:00`
}

export interface ProposedTimes {
  times: string[]
  /** Whether these are the present times already. */
  same: boolean
}

export function proposedAutomationTimes(
  best: Pick<BestTimes, 'slots'> | null,
  {
    channels = [],
    current = [],
    perDay = current.length,
  }: { channels?: readonly string[]; current?: readonly string[]; perDay?: number } = {},
): ProposedTimes | null {
  const fitting = (best?.slots ?? []).filter(
    ({ channel }) => channels.length === 0 || channels.includes(channel),
  )
  const collected = distinctTimes(fitting)
  if (collected.length === 0) return null
  const good = distinctTimes(fitting.filter(({ medianScore }) => medianScore >= 1))
  const hourOf = (time: string) => time.slice(0, 2)
  // Of few hours that are known, the last may be one that did badly. No present time gives way to it.
  const elsewhere = current.filter((time) => !good.some((best) => hourOf(best) === hourOf(time)))
  const times = [...new Set([...good, ...elsewhere, ...current, ...collected])]
    .slice(0, Math.min(Math.max(1, perDay), collected.length))
    .sort()
  return { times, same: times.join() === [...current].sort().join() }
}

function distinctTimes(slots: readonly BestTimeSlot[]): string[] {
  return [...new Set(slots.map(({ hour }) => slotTime(hour)))]
}

export interface AutomationProposal {
  best: BestTimes | null
  proposal: ProposedTimes | null
  /** Every good time, best first. */
  options: string[]
}

interface TimedAutomation {
  channels?: readonly string[]
  schedule?: { timezone?: string; times?: readonly string[] } | null
  /** Its posts on a day, where not all of its times are for each of its days. */
  perDay?: number
}

export function automationProposal(
  { channels = [], schedule, perDay }: TimedAutomation,
  posts: readonly ResultPost[] = [],
): AutomationProposal {
  if (!schedule) return { best: null, proposal: null, options: [] }
  const best = bestPostingTimes(posts, { timeZone: schedule.timezone || 'UTC', channels, limit: 6 })
  return {
    best,
    proposal: proposedAutomationTimes(best, { channels, current: schedule.times ?? [], perDay }),
    options: distinctTimes(best.slots),
  }
}
