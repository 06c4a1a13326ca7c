import type { JsonRecord } from '../../src/models/core/json.ts'
import type { AutomationChannel } from '../../src/models/planning/automation.ts'
import { DEFAULT_CAPS, type PostingRhythm } from '../../src/models/planning/posting-rhythm.ts'
import type { ScheduleJob } from '../../src/models/planning/schedule-job.ts'
import { dayKey } from '../../src/models/planning/time-zones.ts'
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

/** The same for all posts to one account. */
export function accountKey(publication: StoredPublication, channel: AutomationChannel): string {
  if (channel === 'youtube') return `youtube:${publication.youtubeChannelId || 'default'}`
  return `${channel}:${publication.accountTargets?.[channel]?.profileId || 'legacy'}`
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
  /** A job whose own place doesn't count. */
  without?: string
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

  function usage(channel: AutomationChannel, key: string, { workspaceId, at, zone, without }: Day): UsageRow {
    const day = dayKey(at, zone)
    const isToday = (time: string | null) => {
      const instant = Date.parse(time ?? '')
      return !Number.isNaN(instant) && dayKey(instant, zone) === day
    }
    const attempted = store
      .cachedList<StoredPublication>('publication')
      .filter((publication) => belongsToWorkspace(publication, workspaceId))
      .filter((publication) => accountKey(publication, channel) === key)
      .filter((publication) => isToday(attemptedAt(publication, channel))).length
    const planned = store
      .cachedList<ScheduleJob>('schedule-job')
      .filter((job) => job.workspaceId === workspaceId && job.id !== without)
      .filter(({ state }) => state === 'scheduled' || state === 'missed')
      .filter((job) => job.channels.includes(channel) && job.accountKeys[channel] === key)
      .filter(({ slotAt }) => isToday(slotAt)).length
    const cap = capFor(workspaceId, channel)
    return { channel, accountKey: key, day, attempted, planned, used: attempted + planned, cap }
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
      const rows = plannedChannels(publication).map((channel) =>
        usage(channel, accountKey(publication, channel), day),
      )
      const over = rows.find((row) => (countPlanned ? row.used : row.attempted) >= row.cap) ?? null
      const isNear = rows.some(({ channel, used, cap }) => channel === 'tiktok' && used >= cap - 2)
      return { rows, over, hint: over ? 'over-cap' : isNear ? 'near-cap' : null }
    },
  }
}
