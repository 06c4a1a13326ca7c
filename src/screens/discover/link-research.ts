import type { JobAnswer } from '../../clients/local-jobs.ts'
import { workspaceFetch } from '../../clients/workspace-scope.ts'
import { isRecord, recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'

export type LinkResearchAnswer = JobAnswer & { postId?: string; reused?: boolean }

export type LinkResearchResult =
  | { value: LinkResearchAnswer; error?: undefined }
  | {
      error: string
      code: string
      status?: number
      /** The search that has to end first. */
      inTheWay?: LinkResearchAnswer | undefined
      value?: undefined
    }

const LONGEST_TEXT = 4000

/** Has the post behind a pasted link read. Every failure is a result with a German text. */
export async function requestLinkResearch(
  text: string,
  { fetchImpl = workspaceFetch }: { fetchImpl?: typeof workspaceFetch } = {},
): Promise<LinkResearchResult> {
  try {
    const response = await fetchImpl('/api/research/link', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
      body: JSON.stringify({ url: text.slice(0, LONGEST_TEXT) }),
    })
    const answer = recordOf(await response.json().catch(() => ({})))
    if (response.ok) return { value: answer }
    return {
      error: textForm(answer.error) || 'Der Link konnte gerade nicht gelesen werden.',
      code: textForm(answer.code),
      status: response.status,
      inTheWay: isRecord(answer.job) ? answer : undefined,
    }
  } catch {
    return { error: 'Dein Mac ist gerade nicht erreichbar.', code: 'offline' }
  }
}
