/*
 * Fills a store with made-up posts and accounts, closes it, starts the service on that data and
 * times searches over HTTP. A post is changed before each of the five passes, so that a pass can't
 * live on answers from the one before. Each query is judged by its median over the passes, and the
 * slowest of these medians must stay within 50 ms. The data comes from a generator with a fixed
 * seed, so runs can be compared.
 */
import { join } from 'node:path'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { startService } from '../../tests/support/start-service.ts'
import { atMost, type Benchmark, median } from './compare.ts'
import { inFolder } from './service.ts'

const postCount = 5000
const creatorCount = 400
/**
 * Splitting at runs of whitespace keeps the line breaks and indents from becoming empty words.
 */
const words =
  `morning routine calm habit journal coffee evening sleep desk student budget meal prep travel packing
  skincare workout running yoga garden recipe pasta soup bread camera design colour font client invoice money saving
  minimal wardrobe closet laundry kitchen plants reading novel study exam notes prayer bible faith family baby dog cat
  hiking winter summer gift birthday wedding photo film music guitar language spanish mistake tips guide ideas`.split(
    /\s+/,
  )
const openings = [
  '5 things about',
  'POV: you tried',
  'Stop doing this with',
  'How I changed my',
  'Why nobody talks about',
]

/**
 * Computed as BigInt because a Number can't hold every integer of this size. Index 1 gives
 * 7400004000000000000; accounts and the change before each pass name posts by the same rule.
 */
const idOf = (index: number) => String(7_400_000_000_000_000_000n + BigInt(index) * 4_000_000_000_000n)

/** As years of research leave it: captions of every length, and what 400 creators usually reach. */
function fillResearch(data: string): void {
  const store = openDocumentStore({ file: join(data, 'library.sqlite') })
  let seed = 7
  // Each call moves the shared seed on, so an added or reordered call changes all values after it.
  // The first state is 7 * 48271 = 337897, from which `below(400)` would give 297. The products
  // stay far below 2^53, so they are exact.
  const below = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % limit
  }
  const text = (count: number) => Array.from({ length: count }, () => words[below(words.length)]).join(' ')
  const observedAt = '2026-02-01T00:00:00.000Z'
  store.transaction(() => {
    for (let index = 0; index < postCount; index++) {
      const id = idOf(index)
      const handle = `maker${index % creatorCount}`
      store.put('post', {
        id,
        workspaceIds: ['main'],
        url: `https://www.tiktok.com/@${handle}/photo/${id}`,
        handle,
        type: 'photo',
        caption: `${openings[below(openings.length)]} ${text(20 + below(80))} #${text(1)} #${text(1)}`,
        views: below(4_000_000),
        likes: below(400_000),
        observedAt,
        slides: Array.from(
          { length: 8 },
          (_, slide) => `https://p16-sign.tiktokcdn.com/obj/${id}/${slide}.jpeg`,
        ),
        files: [{ index: 1, url: `/media/${id}-1.jpg` }],
        raw: { viewsMetricKind: 'profile-grid', viewsObservedAt: observedAt, capturedSlides: 8 },
      })
    }
    for (let index = 0; index < creatorCount; index++) {
      // Steps of 400 follow the way posts are dealt to handles: maker3 samples posts 3, 403, 803
      // and so on. From row 13 the index is past the 5,000 posts, so those ids occur in the sample
      // only.
      const baselineSample = Array.from({ length: 60 }, (_, row) => ({
        id: idOf(row * creatorCount + index),
        views: below(200_000),
      }))
      store.put('account', {
        id: `maker${index}`,
        handle: `maker${index}`,
        workspaceIds: ['main'],
        followers: below(300_000),
        observedAt,
        raw: { baselineSample, baselineCapturedAt: observedAt },
      })
    }
  })
  store.close()
}

/** Searches that the service has never answered, one after another. */
function* unseenSearches(): Generator<string> {
  // The order must be the same in each pass, because the medians match queries by position.
  const page = 'radar=1&mix=1&onlyPreview=1&pageSize=24'
  for (const word of words.slice(0, 20)) yield `q=${word}&minPreset=all&${page}`
  for (const word of words.slice(20, 30)) yield `q=${word} ${word}s&includeRelated=1&${page}`
  for (const sort of ['views', 'outlier', 'velocity', 'likes'])
    yield `scope=all&minPreset=all&sort=${sort}&${page}`
  for (const tab of ['breakouts', 'rising', 'gems']) yield `scope=all&minPreset=all&tab=${tab}&${page}`
  for (const hook of ['pov', 'list', 'mistake']) yield `scope=all&minPreset=50k&hook=${hook}&${page}`
  for (const concept of ['tips', 'pov', 'story']) yield `scope=all&minPreset=100k&concept=${concept}&${page}`
}

export async function discoverBenchmark(): Promise<Benchmark[]> {
  return inFolder(async (data) => {
    fillResearch(data)
    const service = await startService({ data })
    const search = async (query: string) => {
      const startedAt = performance.now()
      const response = await fetch(`${service.url}/api/posts?${query}`)
      // `fetch` resolves once the headers are there; reading the body makes the time cover the
      // whole answer.
      await response.arrayBuffer()
      return performance.now() - startedAt
    }
    try {
      const rounds: number[][] = []
      for (let round = 0; round < 5; round++) {
        // After a change of any post, no earlier answer holds.
        await service.request(`/api/posts/${idOf(round)}`, { body: { notes: 'Guter Einstieg' } })
        // Not timed: work that the service does once after a change falls on this search instead
        // of the first measured one.
        await search('q=first')
        const times: number[] = []
        for (const query of unseenSearches()) times.push(await search(query))
        rounds.push(times)
      }
      // Takes one query's times across the passes: 30, 70, 40, 35 and 38 ms count as 38, so a
      // single disturbed pass doesn't decide.
      const usual = rounds[0]!.map((_, index) => median(rounds.map((times) => times[index]!)))
      return [atMost('slowest unseen search among 5,000 posts', 'ms', Math.max(...usual), 50)]
    } finally {
      await service.stop()
    }
  })
}
