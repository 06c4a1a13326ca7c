import { createHash } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { FakeInstagram } from '../../tests/support/platforms/instagram.ts'
import { createMetricsPlatforms, type MetricsMood, RELAY } from '../../tests/support/platforms/metrics.ts'
import type { FakeTikTok } from '../../tests/support/platforms/tiktok.ts'
import type { FakeYoutube } from '../../tests/support/platforms/youtube.ts'

const DAY_MS = 86_400_000
/** Beside YouTube's sign-in, which another fake answers. */
const OWN_RELAY = RELAY.replace('radarez', 'numbers')

/** How often people have seen the posts: Instagram and YouTube tell when they are asked, TikTok on its own page. */
export async function startNumbers(instagram: FakeInstagram, tiktok: FakeTikTok, youtube: FakeYoutube) {
  const numbers = {
    relay: OWN_RELAY,
    origin: '',
    /** Who signs in to Instagram's numbers next. */
    handle: 'my.shop',
    /** What accounts on Instagram are called now, by the name under which they signed in. */
    renamed: {} as Record<string, string>,
    /** Of Instagram. */
    mood: undefined as MetricsMood,
    /** Codes of Instagram posts that were deleted there. */
    deleted: new Set<string>(),
    /** Of a post that begins with these words, after so many days. */
    views: (words: string, days: number): number => {
      const most = createHash('md5').update(words).digest().readUInt16BE() / 20
      return Math.round(200 + most * (1 - Math.exp(-days / 3)))
    },
  }
  const viewsOf = (words: string, at: number) =>
    numbers.views(words.split('\n')[0]!, Math.max(0, Date.now() - at) / DAY_MS)

  const server = createServer(async (request, response) => {
    const url = new URL(`https:/${request.url}`.replace(OWN_RELAY, RELAY))
    const { searchParams } = url
    const body = (await text(request)) || undefined
    if (numbers.mood === 'silent') return
    // Each account has a token of its own.
    const handle = searchParams.get('access_token')?.replace('ig-1-', '') ?? numbers.handle
    if (searchParams.has('access_token')) searchParams.set('access_token', 'ig-1')
    const name = numbers.renamed[handle] ?? handle
    const platform = createMetricsPlatforms()
    platform.moods.instagram = numbers.mood
    for (const { code: id, caption: title, at, ...post } of instagram.posts) {
      if (![handle, name].includes(post.handle) || numbers.deleted.has(id)) continue
      const views = viewsOf(title, Date.parse(at))
      const [reach, likes, comments, shares, saves] = [1.2, 12, 200, 90, 40].map((n) => Math.round(views / n))
      const publishedAt = at.replace(/\.\d+Z/, '.000Z')
      platform.posts.push({
        ...{ id, platform: 'instagram', title, publishedAt },
        ...{ views, reach, likes, comments, shares, saves },
      })
    }
    const answer = await platform.fetchImpl(url, { method: request.method, body })
    const told = (await answer.text())
      .replace('"ig-1"', `"ig-1-${handle}"`)
      .replace(
        '"178414","username":"loma"',
        `"178414${Buffer.from(handle).readUInt16BE()}","username":"${name}"`,
      )
    response.writeHead(answer.status, { 'Content-Type': 'application/json' }).end(told)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  numbers.origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  youtube.treatment.views = ({ snippet }) => viewsOf(snippet.title, Date.parse(snippet.publishedAt))
  const { page } = tiktok
  tiktok.page = (path, handle) => {
    for (const post of tiktok.posts) {
      const at = Number(BigInt(post.id) >> 32n) * 1000
      const views = viewsOf(post.title || post.caption, at)
      const [likes = '', comments = ''] = [10, 150].map((n) => String(Math.round(views / n)))
      const time = { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const
      const date = new Date(at).toLocaleString('en-US', time)
      post.numbers = { date, views: String(views), likes, comments }
    }
    return page(path, handle)
  }
  return numbers
}
