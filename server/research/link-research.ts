import { AppError } from '../../src/models/core/app-error.ts'
import { recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { type PostLink, parsePostLink, resolvedTikTokPost } from '../../src/models/discover/post-link.ts'
import { isActiveResearch, LINK_JOB_KIND, type ResearchJob } from '../../src/models/research/research-job.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { ServiceCore } from '../core/service-core.ts'
import { publicJob } from './public-projections.ts'
import { newSearch, postIdIn, willBeStarted } from './research-jobs.ts'
import type { ResearchWorkers } from './research-workers.ts'
import type { WakeBrowser } from './wake-browser.ts'

const readLength = 4000
const maxHops = 3
const hopTimeoutMs = 5000

type TikTokPost = Extract<PostLink, { kind: 'post'; platform: 'tiktok' }>

interface LinkRouteOptions {
  core: Pick<ServiceCore, 'store' | 'maintenance' | 'now'>
  workspaceFor: (id: string) => Workspace
  workers: ResearchWorkers
  wakeBrowser: WakeBrowser
  resolve?: typeof resolveShortLink
}

/** `POST /api/research/link`: has one pasted post read, with what its creator usually reaches. */
export function createLinkRoute(options: LinkRouteOptions): RouteHandler {
  const { core, workspaceFor, workers, wakeBrowser, resolve = resolveShortLink } = options
  const { store, maintenance, now } = core

  function admit(post: TikTokPost, workspaceId: string): { job: ResearchJob; reused: boolean } {
    const active = store
      .cachedList<ResearchJob>('job')
      // What a creation has read can't be seen here, nor stopped.
      .filter((job) => isActiveResearch(job) && willBeStarted(job) && !job.adaptationId)
      .filter((job) => belongsToWorkspace(job, workspaceId))
    const same = active.find((job) => job.jobKind === LINK_JOB_KIND && job.linkPostId === post.id)
    if (same) return { job: same, reused: true }
    const [inTheWay] = active
    if (inTheWay) {
      const text = 'Gerade läuft schon eine Suche. Stoppe sie oder warte kurz.'
      // Whoever asked may not see it anywhere.
      const details = { job: publicJob(inTheWay), postId: postIdIn(inTheWay) }
      throw new AppError(text, { status: 409, code: 'research-busy', details })
    }
    return { job: store.put('job', linkJob(post, workspaceId, now())), reused: false }
  }

  return async (request, response, { path }) => {
    if (path !== '/api/research/link' || request.method !== 'POST') return false
    if (maintenance.active()) {
      throw new AppError('Radarez wird gerade aktualisiert. Bitte gleich erneut versuchen.', { status: 503 })
    }
    const input = await body(request)
    const { id: workspaceId } = workspaceFor(workspaceFromRequest(request, input))
    const post = await findPost(textForm(input.url).slice(0, readLength), resolve)
    // From here on without waiting: of two links at once, the second finds the first.
    const { job, reused } = admit(post, workspaceId)
    if (!workers.heardLately()) wakeBrowser()
    json(response, reused ? 200 : 201, {
      job: publicJob(job),
      postId: post.id,
      ...(reused && { reused }),
    })
    return true
  }
}

async function findPost(text: string, resolve: typeof resolveShortLink): Promise<TikTokPost> {
  const link = parsePostLink(text)
  if (!link) throw refusal(400, 'invalid-link', 'Das ist kein TikTok-Link zu einem Beitrag.')
  if (link.platform === 'instagram') {
    throw refusal(
      422,
      'instagram-unsupported',
      'Instagram-Links kann Radarez noch nicht lesen. Nutze einen TikTok-Link.',
    )
  }
  const post = link.kind === 'post' ? link : await resolve(link.url).catch(() => null)
  if (!post) {
    throw refusal(
      422,
      'unresolved',
      'Dieser Kurzlink führt zu keinem TikTok-Beitrag. Öffne ihn und kopiere den vollständigen Link.',
    )
  }
  if (post.mediaType === 'video') {
    throw refusal(422, 'video-unsupported', 'Das ist ein Video. Radarez liest Foto-Slideshows.')
  }
  return post
}

function refusal(status: number, code: string, text: string): AppError {
  return new AppError(text, { status, code })
}

function linkJob({ handle, id, canonicalUrl }: TikTokPost, workspaceId: string, at: string): ResearchJob {
  return newSearch(
    {
      workspaceId,
      keyword: `@${handle}`,
      jobKind: LINK_JOB_KIND,
      linkPostId: id,
      linkUrl: canonicalUrl,
      postUrls: [canonicalUrl],
      target: 1,
      publicSite: true,
    },
    { at, text: 'Link wird gelesen.' },
  )
}

/** Follows a short link a few steps, on the platform's own addresses only. Null when it leads to no post. */
export async function resolveShortLink(
  shortLink: string,
  fetchImpl: typeof fetch = fetch,
): Promise<TikTokPost | null> {
  const ask = (address: string, type: string) =>
    fetchImpl(address, {
      redirect: 'manual',
      headers: { Accept: type },
      signal: AbortSignal.timeout(hopTimeoutMs),
    })
  let link = parsePostLink(shortLink)
  for (let hop = 0; hop < maxHops && link?.kind === 'short'; hop++) {
    const answer = await ask(link.url, 'text/html')
    await answer.body?.cancel()
    const location = answer.headers.get('Location')
    link =
      location && URL.canParse(location, link.url) ? parsePostLink(new URL(location, link.url).href) : null
  }
  let address = link?.url
  if (link?.kind === 'nameless') {
    const { id, mediaType } = link
    // It knows slideshows, too, but only by this address.
    const post = encodeURIComponent(`https://www.tiktok.com/@/video/${id}`)
    const answer = await ask(`https://www.tiktok.com/oembed?url=${post}`, 'application/json')
    const creator = textForm(recordOf(await answer.json()).author_unique_id)
    address = `https://www.tiktok.com/@${creator}/${mediaType}/${id}`
  }
  return resolvedTikTokPost(address) as TikTokPost | null
}
