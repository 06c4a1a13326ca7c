import type { JsonRecord } from '../core/json.ts'
import { INNER_POINT } from '../core/sentence-ends.ts'
import { oneLine, textForm } from '../core/text.ts'

/** The longest search that a brand opens Discover with. */
export const TEMPLATE_QUERY_MAX = 60
const SHORTEST_WORDS = 20

const CLAUSE_END = new RegExp(String.raw`(?!${INNER_POINT})[.!?;:,\r\n]|\s[–—-]\s`, 'u')

/** What a brand is about, as a search: the first clause of its topic. */
export function brandTopicQuery(topic: unknown): string {
  const [clause] = textForm(topic).split(CLAUSE_END)
  const query = oneLine(clause)
  if (query.length <= TEMPLATE_QUERY_MAX) return query
  const wordEnd = query.slice(0, TEMPLATE_QUERY_MAX + 1).lastIndexOf(' ')
  return query.slice(0, wordEnd > SHORTEST_WORDS ? wordEnd : TEMPLATE_QUERY_MAX).trim()
}

/** The search that the user kept goes first, then a campaign's, then the brand's own topic. */
export function defaultTemplateQuery({
  saved = '',
  campaign = '',
  benefit = '',
}: {
  saved?: string
  campaign?: string
  benefit?: string
}): string {
  return saved.trim() || campaign.trim() || brandTopicQuery(benefit)
}

/** Whether nobody has searched for this yet, so that a screen explains itself instead of showing nothing. */
export function isPristineTemplateSearch({
  scope = 'search',
  hasJob = false,
  anyResults = false,
  matches = 0,
}: {
  scope?: string
  hasJob?: boolean
  anyResults?: boolean
  matches?: number
}): boolean {
  return scope === 'search' && !hasJob && !anyResults && !(matches > 0)
}

type JobView = Readonly<JsonRecord> | null | undefined
const hasEntries = (list: unknown) => Array.isArray(list) && list.length > 0

/** Whether a job reads given posts: its keyword is then no search of the user's. */
export function isSinglePostCaptureJob(job: JobView): boolean {
  if (!job) return false
  return (
    job.jobKind === 'capture' ||
    Number(job.captureCount) > 0 ||
    hasEntries(job.rawPostUrls) ||
    hasEntries(job.postUrls)
  )
}

export function isTopicResearchJob(job: JobView): boolean {
  return Boolean(job?.id) && !isSinglePostCaptureJob(job)
}
