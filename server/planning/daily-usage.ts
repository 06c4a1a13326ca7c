import type { JsonRecord } from '../../src/models/core/json.ts'
import type { AutomationChannel } from '../../src/models/planning/automation.ts'
import { DEFAULT_CAPS, type PostingRhythm } from '../../src/models/planning/posting-rhythm.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import { dayKey } from '../../src/models/planning/time-zones.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import { isBeforeUpload } from '../../src/models/publishing/publication-evidence.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'

/** Channel states of a post that was made, or may have been. */
const ATTEMPTED: readonly unknown[] = [
  'published',
  'pending-review',
  'submitting',
  'uncertain',
  'reported',
  'inbox-draft',
]
const SHORTS_UNDER_WAY: readonly unknown[] = ['published', 'uploading', 'processing']

/** What one account gets on one local day. */
export interface UsageRow {
  channel: AutomationChannel
  accountKey: string
  /** Its name on TikTok or Instagram, where one that was connected again has a new key, or the YouTube channel. */
  account: string
  day: string
  /** Posts that were made. */
  attempted: number
  /** Posts that wait for their time. */
  planned: number
  used: number
  cap: number
}

/** The channels that a publication goes to, YouTube last. */
export function plannedChannels(publication: StoredPublication | null | undefined): AutomationChannel[] {
  if (!publication) return []
  const social = (Object.keys(publication.channels ?? {}) as AutomationChannel[]).filter(
    (channel) => channel === 'tiktok' || channel === 'instagram',
  )
  return publication.youtubeEnabled === true ? [...social, 'youtube'] : social
}

/** Those to which it goes at its time: not where it is already, and a Short that its owner stopped waits for their word. */
export function timedChannels(
  publication: StoredPublication | null,
  short: JsonRecord | null | undefined,
): AutomationChannel[] {
  const isStopped =
    short?.cancelled === true || (Boolean(publication?.cancelledAt) && short?.status === 'waiting-social')
  return plannedChannels(publication).filter((channel) =>
    channel === 'youtube'
      ? !isStopped && !SHORTS_UNDER_WAY.includes(short?.status)
      : !ATTEMPTED.includes(publication?.channels?.[channel]?.status),
  )
}

/** Those to which it has yet to go. */
export function unsentChannels(
  publication: StoredPublication | null,
  short: JsonRecord | null | undefined,
): AutomationChannel[] {
  const { channels, resumeChannels, startedAt } = publication ?? {}
  return plannedChannels(publication).filter((channel) =>
    channel === 'youtube'
      ? // It goes with the first start, and may be out since, or wait for the others once more.
        !startedAt || (short != null && isBeforeUpload(short))
      : channels?.[channel]?.status === 'ready' &&
        (!resumeChannels?.length || resumeChannels.includes(channel)),
  )
}

/** The same for all posts to one account. */
export function accountKey(publication: StoredPublication, channel: AutomationChannel): string {
  if (channel === 'youtube') return `youtube:${publication.youtubeChannelId || 'default'}`
  return `${channel}:${publication.accountTargets?.[channel]?.profileId || 'legacy'}`
}

/** As its page names it. */
export const accountOf = (
  { accountTargets, youtubeChannelId }: StoredPublication,
  channel: AutomationChannel,
): string =>
  channel === 'youtube' ? (youtubeChannelId ?? '') : accountHandle(accountTargets?.[channel]?.expectedHandle)

/** Brands may share an account, and one that is connected again gets a new key. */
export function isSameAccount(
  one: StoredPublication,
  other: StoredPublication,
  channel: AutomationChannel,
): boolean {
  const [account, otherAccount] = [one, other].map((post) => accountOf(post, channel))
  if (account && account === otherAccount) return true
  const isOwn = belongsToWorkspace(one, other.workspaceId)
  return isOwn && accountKey(one, channel) === accountKey(other, channel)
}

export interface DailyUsageOptions {
  store: DocumentStore
  /** The state of a publication's Short. */
  shortOf: (publicationId: string) => JsonRecord | null | undefined
}

interface Day {
  workspaceId: string
  at: number
  zone: string
  /** Jobs whose own place doesn't count. */
  without?: readonly string[]
}

export function createDailyUsage({ store, shortOf }: DailyUsageOptions) {
  const capFor = (workspaceId: string, channel: AutomationChannel): number =>
    store.get<PostingRhythm>('posting-rhythm', `${workspaceId}:${channel}`)?.cap ?? DEFAULT_CAPS[channel]

  /** When a publication was posted there, if it was. */
  function attemptedAt(publication: StoredPublication, channel: AutomationChannel): string | null {
    if (channel === 'youtube') {
      const short = publication.youtubeEnabled === true ? shortOf(publication.id) : null
      if (!SHORTS_UNDER_WAY.includes(short?.status)) return null
      return (short?.updatedAt as string | undefined) ?? publication.startedAt ?? null
    }
    const state = publication.channels?.[channel]
    if (!state || !ATTEMPTED.includes(state.status)) return null
    return state.completedAt ?? publication.startedAt ?? publication.completedAt ?? null
  }

  /** What the account of a publication gets, from whichever brand. */
  function usage(
    publication: StoredPublication,
    channel: AutomationChannel,
    { workspaceId, at, zone, without = [] }: Day,
  ): UsageRow {
    const day = dayKey(at, zone)
    const isToday = (time: string | null) => {
      const instant = Date.parse(time ?? '')
      return !Number.isNaN(instant) && dayKey(instant, zone) === day
    }
    const posts = store
      .cachedList<StoredPublication>('publication')
      .filter((other) => plannedChannels(other).includes(channel))
      .filter((other) => isSameAccount(publication, other, channel))
    const attempted = posts.filter((post) => isToday(attemptedAt(post, channel))).length
    const ids = new Set(posts.map(({ id }) => id))
    const planned = store
      .cachedList<ScheduleJob>('schedule-job')
      .filter(({ id, state }) => !without.includes(id) && (state === 'scheduled' || state === 'missed'))
      .filter((job) => job.channels.includes(channel) && ids.has(job.publicationId))
      .filter(({ slotAt }) => isToday(slotAt)).length
    const cap = capFor(workspaceId, channel)
    const used = attempted + planned
    const ofAccount = {
      accountKey: accountKey(publication, channel),
      account: accountOf(publication, channel),
    }
    return { channel, ...ofAccount, day, attempted, planned, used, cap }
  }

  return {
    capFor,
    usage,
    /** Whether one more post fits into the day of every account that it goes to. */
    capCheck(
      publication: StoredPublication,
      day: Day,
      { countPlanned = true } = {},
    ): { rows: UsageRow[]; over: UsageRow | null; hint: 'over-cap' | 'near-cap' | null } {
      const rows = timedChannels(publication, shortOf(publication.id)).map((channel) =>
        usage(publication, channel, day),
      )
      const over = rows.find((row) => (countPlanned ? row.used : row.attempted) >= row.cap) ?? null
      const isNear = rows.some(({ channel, used, cap }) => channel === 'tiktok' && used >= cap - 2)
      return { rows, over, hint: over ? 'over-cap' : isNear ? 'near-cap' : null }
    },
  }
}
