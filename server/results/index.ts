import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { Keychain } from '../core/secure-credentials.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { createBreakoutCheck } from './breakouts.ts'
import { createMetricConnectionRoutes } from './metric-connection-routes.ts'
import { createMetricConnections, type YoutubeLogins } from './metric-connections.ts'
import { createMetricProviders } from './metric-providers.ts'
import { createMetricSync } from './metric-sync.ts'
import { readMetricsConfig } from './metrics-config.ts'
import { createPerformance } from './performance.ts'
import { createPerformanceRoutes } from './performance-routes.ts'
import { createPostThumbnails } from './post-thumbnails.ts'
import type { ListedPublication } from './published-posts.ts'
import { createResultStore } from './result-store.ts'
import { createResultsRoutes } from './results-routes.ts'
import { createResultsState } from './results-state.ts'
import { createStudioImport } from './studio-import.ts'

/** What the results are put together from, publications apart. */
const READ_KINDS = [
  'metric-snapshot',
  'metric-observation',
  'metric-daily',
  'metric-refresh',
  'draft',
  'slide-format',
  'workspace',
]

interface ResultsOptions {
  core: Pick<ServiceCore, 'root' | 'store'>
  /** The send history of every brand, each publication with the state of its Short. */
  history: () => readonly Omit<ListedPublication, 'manifest'>[]
  youtube: () => YoutubeLogins | null
  workspaceFor: (id: unknown) => Workspace
  workspaceList: () => readonly Workspace[]
  usageToday: (workspaceId: string, timeZone: string) => readonly { channel: string }[]
  environment?: Readonly<Record<string, string | undefined>>
  fetchImpl?: typeof fetch
  /** Where tokens lie, by credential. */
  keychain?: (account: string) => Keychain
  now?: () => number
}

/** What the brand's own posts achieved. */
export function createResults({
  core: { root, store },
  history,
  youtube,
  workspaceFor,
  workspaceList,
  usageToday,
  environment = process.env,
  fetchImpl = fetch,
  keychain,
  now = Date.now,
}: ResultsOptions) {
  const results = createResultStore(store)
  const config = readMetricsConfig(environment, configurationFile(root))
  const connections = createMetricConnections({ store, config, youtube, fetchImpl, keychain, now })
  const providers = createMetricProviders({ token: connections.token, fetchImpl })

  /** What was posted stands in the snapshot of the draft, which the history leaves out. */
  function publications(): ListedPublication[] {
    const stored = store.cachedList<StoredPublication>('publication')
    const manifests = new Map(stored.map(({ id, manifest }) => [id, manifest]))
    return history().map((publication) => ({ ...publication, manifest: manifests.get(publication.id) }))
  }

  const { state, recentBreakouts } = createResultsState({
    results,
    connections,
    publications,
    removed: () => store.cachedList<ListedPublication>('publication-purge-tombstone'),
    drafts: () => store.rows('draft'),
    formatName: (id) => store.get<JsonRecord & { id: string }>('slide-format', id)?.name,
    brands: workspaceList,
    revision() {
      store.syncExternalWrites()
      // Shorts are kept elsewhere, but count as publications here.
      return [store.revisions().publicationRevision, ...READ_KINDS.map(store.kindRevision)].join()
    },
    now,
  })
  const detectBreakouts = createBreakoutCheck({ results, state, now })
  const sync = createMetricSync({
    store,
    results,
    providers,
    connectionOf: connections.forPlatform,
    needsSignIn: connections.needsSignIn,
    takeName: connections.takeName,
    publications,
    detectBreakouts,
    now,
  })
  const performance = createPerformance({ store, now })
  const routes: RouteHandler[] = [
    createResultsRoutes({
      state,
      sync,
      importStudio: createStudioImport({
        ...{ store, results, publications, detectBreakouts, now },
        usualAccount: (id) => workspaceFor(id).channels?.tiktok,
      }),
      recentBreakouts,
      thumbnail: createPostThumbnails({ store, now, fetchImpl }),
      workspaceFor,
    }),
    createMetricConnectionRoutes({ connections, usageToday, workspaceFor }),
    createPerformanceRoutes({ performance, workspaceFor }),
  ]
  return {
    backgroundSnapshot: (workspaceIds: string[]): Promise<unknown> => sync.backgroundSnapshot(workspaceIds),
    syncTikTok: sync.syncTikTok,
    /** The one change that the brand's measurements suggest to try. */
    nextTest: performance.nextTest,
    routes,
  }
}

/** Which of the platforms' sign-ins this installation offers. Without the file, only the environment tells. */
function configurationFile(root: string): JsonRecord {
  try {
    return recordOf(JSON.parse(readFileSync(join(root, 'desktop/metrics-oauth-config.json'), 'utf8')))
  } catch {
    return {}
  }
}
