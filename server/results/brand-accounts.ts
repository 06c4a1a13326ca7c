import { oneLine } from '../../src/models/core/text.ts'
import type { PlatformInfo, ResultPlatform } from '../../src/models/results/result-types.ts'
import { PLATFORM_IDS } from '../../src/models/results/result-types.ts'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import type { MetricConnection } from './metric-connections.ts'
import type { ListedPublication } from './published-posts.ts'
import { type MetricObservation, plainHandle, tiktokHandleFromUrl } from './result-records.ts'

// Whose account the numbers come from: a login can belong to another brand.

/** Per channel and brand, every account that the brand has published to. */
type BrandHandles = Record<ResultPlatform, Map<string, Set<string>>>

export function brandHandles(publications: readonly ListedPublication[]): BrandHandles {
  const handles = Object.fromEntries(PLATFORM_IDS.map((id) => [id, new Map()])) as BrandHandles
  const add = (channel: ResultPlatform, brand: string, handle: string) => {
    if (!handle) return
    const known = handles[channel].get(brand)
    if (known) known.add(handle)
    else handles[channel].set(brand, new Set([handle]))
  }
  for (const { workspaceId, accountTargets, channels, youtubeChannelId } of publications) {
    const brand = workspaceId || 'main'
    add('tiktok', brand, plainHandle(accountTargets?.tiktok?.expectedHandle))
    add('instagram', brand, plainHandle(accountTargets?.instagram?.expectedHandle))
    add('tiktok', brand, tiktokHandleFromUrl(channels?.tiktok?.url) ?? '')
    add('youtube', brand, youtubeChannelId?.trim() ?? '')
  }
  return handles
}

interface MatchInput {
  workspaceId: string
  channel: ResultPlatform
  connection: MetricConnection
  handles: BrandHandles
  imported: readonly MetricObservation[]
  brands: ReadonlyMap<string, Workspace>
}

function connectedHandle({ channel, connection, imported }: MatchInput): string {
  if (channel === 'youtube') return connection.accountId?.trim() ?? ''
  const own = plainHandle(connection.handle)
  return own || channel !== 'tiktok' ? own : tiktokHandleOf(imported)
}

/** TikTok's login doesn't name the account, but its posts do. */
export function tiktokHandleOf(imported: readonly MetricObservation[]): string {
  const counts = new Map<string, number>()
  for (const { url } of imported) {
    const handle = tiktokHandleFromUrl(url)
    if (handle) counts.set(handle, (counts.get(handle) ?? 0) + 1)
  }
  return [...counts].sort((a, b) => b[1] - a[1])[0]?.[0] ?? ''
}

/** True for the brand's own account, false for another brand's, null when nobody has published there yet. */
export function brandAccountMatch(input: MatchInput): NonNullable<PlatformInfo['brand']> {
  const { workspaceId, channel, handles, brands } = input
  const handle = connectedHandle(input)
  const known = handles[channel]
  const users = handle ? [...known].filter(([, used]) => used.has(handle)).map(([id]) => id) : []
  const others = users.filter((id) => id !== workspaceId)
  return {
    match: users.includes(workspaceId) ? true : others.length > 0 ? false : null,
    handle: handle || null,
    expected: [...(known.get(workspaceId) ?? [])].slice(0, 5),
    otherBrands: others.map((id) => {
      const brand = brands.get(id)
      return { id, name: oneLine(brand?.brand || brand?.name).slice(0, 80) || id }
    }),
  }
}
