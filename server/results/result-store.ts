/*
 * Filters a workspace's snapshots, daily histories and observations out of one shared document
 * store, and writes new measurements, sync outcomes and refresh records back to it. A measurement
 * can be kept in two ways: as a snapshot, of which a limited number per post stays active, and as
 * a point in a daily history per account and post. Pruning later removes what has aged out of
 * both. Outcomes of imports live in one record per workspace, which is changed through a single
 * read-and-write helper.
 */
import { randomUUID } from 'node:crypto'
import type { PostMetrics, ResultPlatform } from '../../src/models/results/result-types.ts'
import { belongsToWorkspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import {
  DAILY_RETENTION_DAYS,
  type DailyHistory,
  dayOf,
  type MetricObservation,
  type MetricSnapshot,
  metricsOf,
  type RefreshRecord,
  type StoredSync,
  upsertDailyPoint,
} from './result-records.ts'

/**
 * Counts unarchived snapshots only; archived ones wait for prune.
 */
const MAX_SNAPSHOTS_PER_POST = 60
const DAY_MS = 86_400_000
/** Nothing reads an archived snapshot again; it stays long enough to look into a number that surprises. */
const ARCHIVE_DAYS = 30

export interface Measurement {
  publicationId: string
  channel: ResultPlatform
  platformId: string
  metrics: PostMetrics
  source: string
}

interface MeasurementContext {
  workspaceId: string
  accountId: string | null
  at: number
  provenance: MetricSnapshot['provenance']
}

interface DailyMeasurement {
  workspaceId: string
  channel: ResultPlatform
  accountId: string | null
  platformId: string
  metrics: PostMetrics
  reach?: number | null
  at: number
}

export type ResultStore = ReturnType<typeof createResultStore>

/** Every write to the brand's measured numbers. Lists are shared with other readers: never change what is in them. */
export function createResultStore(store: DocumentStore) {
  const snapshots = (workspaceId: string) =>
    store
      .cachedList<MetricSnapshot>('metric-snapshot')
      .filter((snapshot) => !snapshot.archived && belongsToWorkspace(snapshot, workspaceId))
  const histories = (workspaceId: string) =>
    store
      .cachedList<DailyHistory>('metric-daily')
      .filter((history) => belongsToWorkspace(history, workspaceId))

  function refreshRecord(workspaceId: string): RefreshRecord {
    return store.get<RefreshRecord>('metric-refresh', workspaceId) ?? { id: workspaceId, platforms: {} }
  }

  /** Reads and writes in one step, so that channels that end at the same time don't lose each other's entries. */
  function updateRefresh(workspaceId: string, change: (record: RefreshRecord) => Partial<RefreshRecord>) {
    const record = refreshRecord(workspaceId)
    // The merge is shallow: a change that returns sync or platforms replaces that whole field, so
    // it must carry over the entries it wants to keep.
    store.put('metric-refresh', { ...record, ...change(record) })
  }

  return {
    snapshots,
    histories,
    refreshRecord,
    updateRefresh,

    observations: (workspaceId: string) =>
      store
        .cachedList<MetricObservation>('metric-observation')
        .filter((observation) => belongsToWorkspace(observation, workspaceId)),

    /** Keeps the newest measurements of each post in sight. */
    addSnapshots(
      measurements: readonly Measurement[],
      { workspaceId, accountId, at, provenance }: MeasurementContext,
    ): void {
      const active = new Map<string, MetricSnapshot[]>()
      for (const snapshot of snapshots(workspaceId)) {
        const key = `${snapshot.channel}:${snapshot.platformId}`
        const known = active.get(key)
        if (known) known.push(snapshot)
        else active.set(key, [snapshot])
      }
      const observedAt = new Date(at).toISOString()
      for (const measurement of measurements) {
        const earlier = active.get(`${measurement.channel}:${measurement.platformId}`) ?? []
        // With 60 active snapshots, 60 + 1 - 60 = 1, so the oldest is archived to make room for
        // the new one.
        const surplus = earlier.length + 1 - MAX_SNAPSHOTS_PER_POST
        if (surplus > 0) {
          // The array was built in this call, so sorting and cutting it leaves the shared cached
          // list alone.
          earlier.sort((a, b) => (a.observedAt < b.observedAt ? -1 : 1))
          for (const old of earlier.splice(0, surplus))
            store.put('metric-snapshot', { ...old, archived: true })
        }
        const snapshot: MetricSnapshot = {
          id: randomUUID(),
          workspaceId,
          ...measurement,
          metrics: metricsOf(measurement.metrics),
          accountId,
          observedAt,
          provenance,
        }
        store.put('metric-snapshot', snapshot)
        // Counts the new snapshot too, in case the same post comes up again in this batch.
        active.set(`${measurement.channel}:${measurement.platformId}`, [...earlier, snapshot])
      }
    },

    recordDaily({ workspaceId, channel, accountId, platformId, metrics, reach, at }: DailyMeasurement): void {
      // Both ids are part of the history's key; without one of them nothing is recorded.
      if (!accountId || !platformId) return
      const id = `${workspaceId}:${channel}:${accountId}:${platformId}`
      const points = store.get<DailyHistory>('metric-daily', id)?.points ?? []
      store.put<DailyHistory>('metric-daily', {
        id,
        workspaceId,
        channel,
        accountId,
        platformId,
        points: upsertDailyPoint(points, { at, metrics, reach }),
        updatedAt: new Date(at).toISOString(),
      })
    },

    /** Lets go of what is too old to be compared with. */
    prune(workspaceId: string, at: number): void {
      // Points of the cutoff day itself go as well, since only later days are kept.
      const cutoff = dayOf(at - DAILY_RETENTION_DAYS * DAY_MS)
      const archiveEnd = dayOf(at - ARCHIVE_DAYS * DAY_MS)
      store.transaction(() => {
        for (const history of histories(workspaceId)) {
          const points = history.points.filter(({ day }) => day > cutoff)
          if (points.length === 0) store.removeDoc('metric-daily', history.id)
          else if (points.length < history.points.length) store.put('metric-daily', { ...history, points })
        }
        // Reads the raw list because snapshots() leaves out the archived ones that are wanted
        // here.
        for (const snapshot of store.cachedList<MetricSnapshot>('metric-snapshot')) {
          const isOver = snapshot.archived && snapshot.observedAt < archiveEnd
          if (isOver && belongsToWorkspace(snapshot, workspaceId)) {
            store.removeDoc('metric-snapshot', snapshot.id)
          }
        }
      })
    },

    /** What the last import of a channel brought. A failure keeps what is known of the same account. */
    saveSync(workspaceId: string, channel: ResultPlatform, entry: Omit<StoredSync, 'okAt'>): void {
      updateRefresh(workspaceId, ({ sync = {} }) => {
        const previous = sync[channel]
        // Null, undefined and an empty account count as the same, so failures without an account
        // still build on an earlier entry without one.
        const isSame = (previous?.accountId ?? '') === (entry.accountId ?? '')
        const known = isSame ? previous : undefined
        // A success at 10:00 followed by a failure at 11:00 of the same account gives at 11:00 and
        // okAt 10:00; after a change of account, okAt starts at null.
        const next: StoredSync =
          entry.status === 'ok'
            ? { ...entry, okAt: entry.at, partial: entry.partial === true }
            : { ...known, ...entry, okAt: known?.okAt ?? null }
        // Sync is spread first so that the other channels keep their entries; a TikTok success is
        // also stored under tiktokSync, which the results state falls back on when sync has no
        // TikTok entry.
        return {
          sync: { ...sync, [channel]: next },
          ...(channel === 'tiktok' && next.status === 'ok' ? { tiktokSync: next } : {}),
        }
      })
    },
  }
}
