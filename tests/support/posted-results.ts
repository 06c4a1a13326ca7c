import type { CoreStore } from '../../server/core/document-store.ts'

// What a year of posting leaves in the library, always the same for the same wish.

const DAY_MS = 86_400_000

interface PostedWish {
  posts: number
  /** Of these, how many have a measurement for each of the last 90 days. */
  histories?: number
  /** Hours between two posts. */
  everyHours?: number
  now?: number
  /** Addresses of pictures to show as covers. */
  covers?: readonly string[]
}

const hooks = [
  'Why water tastes better at 7?',
  'I read ten pages a night for a month',
  'One line a day: what a year looks like',
  'A slow Sunday in eight pictures',
  '5 things I stopped buying',
  'Is your morning too loud?',
  'How to leave work at work',
  'The quiet shelf',
]

/** Numbers between 0 and 1 that look like chance. */
function seeded(seed: number): () => number {
  let state = seed
  return () => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648
    return state / 2_147_483_648
  }
}

/** Posts to TikTok and Instagram, published through Radarez and measured since. */
export function fillWithResults(
  store: CoreStore,
  { posts, histories = posts, everyHours = 14, now = Date.now(), covers = [] }: PostedWish,
): void {
  const random = seeded(7)
  const iso = (ms: number) => new Date(ms).toISOString()
  const measured = (views: number) => ({
    views,
    likes: Math.round(views * 0.07),
    comments: Math.round(views * 0.004),
    shares: Math.round(views * 0.006),
  })
  const at = now - 240_000
  const accounts = { tiktok: 'studio:loma.mornings', instagram: '17841400000000001' }

  store.transaction(() => {
    for (let index = 0; index < posts; index++) {
      const channel = index % 5 < 3 ? 'tiktok' : 'instagram'
      const publishedAt = now - (index + 1) * everyHours * 3_600_000
      const hook = hooks[index % hooks.length]!
      const boost = hook.endsWith('?') ? 2.6 : 1
      const views = Math.round(8000 * boost * Math.exp((random() + random() + random() - 1.5) * 1.7))
      const platformId = channel === 'tiktok' ? `73${String(index).padStart(17, '0')}` : `C${index}abc`
      const url =
        channel === 'tiktok'
          ? `https://www.tiktok.com/@loma.mornings/photo/${platformId}`
          : `https://www.instagram.com/p/${platformId}/`
      const id = `posted-${index}`
      const cover = covers[index % Math.max(1, covers.length)]
      const completedAt = iso(publishedAt)
      store.put('publication', {
        id,
        workspaceId: 'main',
        draftId: `posted-draft-${index}`,
        title: hook,
        createdAt: completedAt,
        completedAt,
        status: 'published',
        captions: {},
        images: cover ? [cover] : [],
        ...(channel === 'instagram' ? { instagramMediaType: 'reel' } : {}),
        imageHashes: [],
        imagePaths: [],
        accountTargets: { [channel]: { profileId: 'p1', expectedHandle: 'loma.mornings' } },
        channels: { [channel]: { status: 'published', confirmation: 'verified-post', url, completedAt } },
        manifest: { format: index % 3 ? 'Liste' : 'How-to', slides: [{ title: hook }] },
      })
      const accountId = accounts[channel]
      const saves = channel === 'instagram' ? Math.round(views * 0.04) : null
      const key = `main:${channel}:${accountId}:${platformId}`
      const place = { id: key, workspaceId: 'main', channel, accountId, platformId }
      store.put('metric-observation', {
        ...place,
        handle: 'loma.mornings',
        title: hook,
        publishedAt: completedAt,
        url,
        thumbnailUrl: null,
        metrics: { ...measured(views), saves },
        source: channel === 'tiktok' ? 'tiktok-studio' : 'instagram-media-list',
        observedAt: iso(at),
        ...(channel === 'instagram' ? { mediaType: 'VIDEO', reach: Math.round(views * 0.8) } : {}),
      })
      if (index >= histories) continue
      const days = Math.min(90, Math.ceil((now - publishedAt) / DAY_MS))
      const points = Array.from({ length: days }, (_, back) => {
        const time = at - (days - 1 - back) * DAY_MS
        const share = 1 - Math.exp(-(time - publishedAt) / (2 * DAY_MS))
        const reached = measured(Math.round(views * Math.max(0, share)))
        return { day: iso(time).slice(0, 10), at: iso(time), ...reached, saves, reach: null }
      })
      store.put('metric-daily', { ...place, points, updatedAt: iso(at) })
    }
    const connection = { workspaceId: 'main', status: 'connected', handle: 'loma.mornings' }
    const connectedAt = iso(now - 15 * DAY_MS)
    store.put('metric-studio', {
      ...connection,
      id: 'main:tiktok',
      platform: 'tiktok',
      source: 'tiktok-studio',
      accountId: accounts.tiktok,
      displayName: '@loma.mornings',
      profileId: 'p1',
      connectedAt,
      lastImportAt: iso(at),
    })
    store.put('metric-connection', {
      ...connection,
      id: 'main:instagram',
      platform: 'instagram',
      accountId: accounts.instagram,
      displayName: 'Loma',
      avatarUrl: '',
      scopes: ['instagram_business_basic', 'instagram_business_manage_insights'],
      credentialId: 'instagram-demo',
      connectedAt,
    })
    const sync = (accountId: string) => ({
      status: 'ok',
      code: null,
      at: iso(at),
      okAt: iso(at),
      complete: true,
      accountId,
    })
    store.put('metric-refresh', {
      id: 'main',
      platforms: { instagram: { at: iso(at), status: 'ok', saved: posts } },
      sync: { tiktok: sync(accounts.tiktok), instagram: sync(accounts.instagram) },
    })
  })
}
