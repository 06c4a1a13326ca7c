import { type JsonRecord, recordOf } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'
import { type LinkProblem, parseSocialLink, type SocialLink } from '../models/navigation/start-intent.ts'
import { wishFor } from './page-wishes.ts'
import type { workspaceFetch } from './workspace-scope.ts'

export type LinkFlowResult =
  | { kind: 'existing'; post: JsonRecord; link: SocialLink }
  | { kind: 'capture'; job: unknown; link: SocialLink }
  | { kind: 'unsupported'; reason: LinkProblem; link?: SocialLink }
  | { kind: 'error'; message: string; link?: SocialLink }

export interface LinkFlowOptions {
  fetchImpl: typeof workspaceFetch
  onInspect: (post: JsonRecord) => void
  onNavigate: (page: string) => void
  runPendingResearch?: () => unknown
}

const NOT_CAPTURED = 'Die Erfassung konnte nicht starten.'

/** Opens the post behind a pasted link, or has it captured first. Every failure is a result, never an exception. */
export async function openLinkFlow(
  input: SocialLink | string,
  { fetchImpl, onInspect, onNavigate, runPendingResearch }: LinkFlowOptions,
): Promise<LinkFlowResult> {
  const link = typeof input === 'string' ? parseSocialLink(input) : input
  if (!link) return { kind: 'unsupported', reason: 'unsupported-site' }
  if (!link.supported) return { kind: 'unsupported', reason: link.reason ?? 'unsupported-site', link }
  try {
    const known = await fetchImpl(`/api/posts/${encodeURIComponent(link.postId ?? '')}`)
    if (known.ok) {
      const post = (await known.json()) as JsonRecord
      onInspect(post)
      return { kind: 'existing', post, link }
    }
    if (known.status !== 404) {
      const message = await refusalText(known, 'Die Vorlage konnte nicht geladen werden.')
      return { kind: 'error', message, link }
    }
    const capture = await fetchImpl('/api/jobs', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ keyword: link.handle || 'TikTok', target: 1, postUrls: [link.url] }),
    })
    if (!capture.ok) {
      const { error, job } = recordOf(await capture.json().catch(() => null))
      // One that waits for its person never ends by itself. Discover shows it, with its “Continue” and “Stop”.
      if (recordOf(job).status === 'paused') {
        wishFor('discover', { search: link.url, start: true })
        onNavigate('discover')
      }
      return { kind: 'error', message: textForm(error) || NOT_CAPTURED, link }
    }
    const job: unknown = await capture.json()
    // The queue also starts the job on its own, only later.
    void Promise.resolve()
      .then(runPendingResearch)
      .catch(() => {})
    const follow = textForm(recordOf(job).id)
    wishFor('discover', { follow, postId: textForm(link.postId), link: link.url })
    onNavigate('discover')
    return { kind: 'capture', job, link }
  } catch (error) {
    return { kind: 'error', message: (error instanceof Error && error.message) || NOT_CAPTURED, link }
  }
}

async function refusalText(response: Response, fallback: string): Promise<string> {
  const answer = (await response.json().catch(() => null)) as { error?: string } | null
  return answer?.error || fallback
}
