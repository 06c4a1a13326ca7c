import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { Keychain } from '../../server/core/secure-credentials.ts'
import { createResults } from '../../server/results/index.ts'
import type { ListedPublication } from '../../server/results/published-posts.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { createMetricsPlatforms, type MetricsPlatform, RELAY, YOUTUBE_CHANNEL } from './platforms/metrics.ts'
import { serveRoutes } from './serve-routes.ts'

const someBrands = () =>
  [
    { id: 'main', name: 'Loma' },
    { id: 'other', name: 'Other', brand: 'Other brand' },
  ] as [Workspace, Workspace]

/** What a sign-in leaves, in the keychain and in the library. */
export function aMetricConnection(
  platform: Exclude<MetricsPlatform, 'youtube'>,
  access_token: string,
  expires_at = Date.now() + 30 * 86_400_000,
) {
  const isTiktok = platform === 'tiktok'
  return {
    tokens: { access_token, refresh_token: 'renew-1', expires_at, client_key: 'key-1' },
    connection: {
      platform,
      accountId: isTiktok ? 'open-1' : '178414',
      handle: isTiktok ? '' : 'loma',
      displayName: 'Loma',
      scopes: isTiktok
        ? ['user.info.basic', 'video.list']
        : ['instagram_business_basic', 'instagram_business_manage_insights'],
      status: 'connected',
      connectedAt: '2026-10-01T00:00:00.000Z',
    },
  }
}

/** The service's results over a real library, with platforms on this computer and a clock that can be moved. */
export async function openResultsRoom() {
  const folder = mkdtempSync(join(tmpdir(), 'radarez-results-'))
  const store = openDocumentStore({ file: join(folder, 'library.sqlite') })
  const platforms = createMetricsPlatforms()
  const secrets = new Map<string, string>()
  const clock = { now: Date.parse('2026-10-27T12:00:00.000Z') }
  const keychain = (account: string): Keychain => ({
    get: async () => secrets.get(account) ?? '',
    set: async (secret) => Boolean(secrets.set(account, secret)) as true,
    remove: async () => {
      secrets.delete(account)
      return true
    },
  })
  const youtube = { isConnected: false }
  const brands = someBrands()
  const results = createResults({
    core: { root: folder, store },
    history: () => store.list<ListedPublication>('publication'),
    youtube: () => ({
      accounts: async () =>
        youtube.isConnected
          ? [
              { channelId: YOUTUBE_CHANNEL, title: 'Loma', credentialId: 'yt' },
              { channelId: 'UCother', title: 'Loma Garden', credentialId: 'yt-2' },
            ]
          : [],
      token: async () => platforms.tokenOf('youtube'),
      scopes: [],
    }),
    workspaceFor(id) {
      const brand = brands.find((each) => each.id === id)
      if (!brand) throw new AppError('Marke nicht gefunden.')
      return brand
    },
    workspaceList: () => brands,
    usageToday: () => [{ channel: 'tiktok' }],
    environment: {
      RADAREZ_METRICS_RELAY: RELAY,
      RADAREZ_TIKTOK_CLIENT_KEY: 'key-1',
      RADAREZ_INSTAGRAM_APP_ID: 'app-1',
    },
    fetchImpl: platforms.fetchImpl,
    keychain,
    now: () => clock.now,
  })
  const service = await serveRoutes(...results.routes)

  return {
    ...service,
    results,
    brand: brands[0],
    store,
    platforms,
    secrets,
    clock,
    /** As after a sign-in. */
    connect(platform: MetricsPlatform, { workspaceId = 'main', expiresInMs = 30 * 86_400_000 } = {}): void {
      if (platform === 'youtube') {
        youtube.isConnected = true
        return
      }
      const credentialId = `${workspaceId}-${platform}`
      const expiresAt = clock.now + expiresInMs
      const { tokens, connection } = aMetricConnection(platform, platforms.tokenOf(platform), expiresAt)
      secrets.set(credentialId, JSON.stringify(tokens))
      store.put('metric-connection', {
        ...connection,
        id: `${workspaceId}:${platform}`,
        workspaceId,
        credentialId,
      })
    },
    async close(): Promise<void> {
      await service.stop()
      store.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
