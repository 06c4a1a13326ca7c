import type { JsonRecord } from '../models/core/json.ts'
import type { CriticReview } from '../models/storyboard/critic-review.ts'
import type { cardEdits } from '../models/storyboard/join-cards.ts'
import type { StoryboardKind } from '../models/storyboard/storyboard-brief.ts'
import type { PublicStoryboard } from '../models/storyboard/storyboard-cards.ts'
import { askOnce, PATIENT_TRIES, wishesLeftAlone } from './ask-once.ts'
import { apiRequest } from './json-request.ts'
import type { lastingFetch } from './workspace-scope.ts'

interface CallOptions {
  signal?: AbortSignal
  /** Goes out even when the page closes. */
  keepalive?: boolean
  /** The active brand when absent. */
  workspaceId?: string
  fetchImpl?: typeof lastingFetch
  /** Begins nothing that wasn't asked for before. */
  takesUp?: boolean
  mostTries?: number
}

async function storyboardRequest(
  path: string,
  body?: unknown,
  options: CallOptions = {},
  request: typeof askOnce = apiRequest,
) {
  const answer = await request<{ storyboard?: PublicStoryboard | null }>(path, body, {
    ...options,
    failure: 'Das hat nicht geklappt.',
  })
  return answer.storyboard ?? null
}

const pathOf = (id: string) => `storyboards/${encodeURIComponent(id)}`

export function planStoryboard(
  wish: { kind: StoryboardKind; brief: JsonRecord; options: JsonRecord },
  options?: CallOptions,
): Promise<PublicStoryboard | null> {
  return storyboardRequest('storyboards', wish, { ...options, mostTries: PATIENT_TRIES }, askOnce)
}

/** The brand's newest open storyboard, of those with the same `choices` (JSON), or the one that a draft was built from. */
export function readLatestStoryboard(
  params: {
    kind?: StoryboardKind
    sourceId?: string
    choices?: string
    draftId?: string
    /** None that is being built. */
    waits?: 'yes'
    /** The id of one: what was worked on before it. */
    before?: string
  } = {},
  options?: CallOptions,
): Promise<PublicStoryboard | null> {
  const query = new URLSearchParams(params).toString()
  return storyboardRequest(`storyboards/latest${query && `?${query}`}`, undefined, options)
}

export function readStoryboard(id: string, options?: CallOptions): Promise<PublicStoryboard | null> {
  return storyboardRequest(pathOf(id), undefined, options)
}

/** Joins an edit, by its cards, with what was stored since it began. */
export function saveStoryboard(
  id: string,
  changes: ReturnType<typeof cardEdits>,
  options?: CallOptions,
): Promise<PublicStoryboard | null> {
  return storyboardRequest(pathOf(id), changes, options)
}

export function regenerateStoryboardCard(
  id: string,
  index: number,
  options?: CallOptions,
): Promise<PublicStoryboard | null> {
  return storyboardRequest(`${pathOf(id)}/card`, { index }, options, askOnce)
}

/** The card that was being written anew when the page was loaded anew. */
export const cardLeftAlone = (id: string): number | undefined =>
  wishesLeftAlone<{ index: number }>(`${pathOf(id)}/card`)[0]?.index

/** Refused when it is no longer the one that the person looks at. */
export function approveStoryboard(
  { id, updatedAt }: PublicStoryboard,
  options?: CallOptions,
): Promise<PublicStoryboard | null> {
  return storyboardRequest(`${pathOf(id)}/approve`, { basedOn: updatedAt }, options)
}

export function discardStoryboard(id: string, options?: CallOptions): Promise<PublicStoryboard | null> {
  return storyboardRequest(`${pathOf(id)}/discard`, {}, options)
}

export function takeBackDiscard(id: string, options?: CallOptions): Promise<PublicStoryboard | null> {
  return storyboardRequest(`${pathOf(id)}/discard`, { takeBack: true }, options)
}

export function requestCriticReview(
  body: { slides: { title: string; body: string }[]; topic: string; language: string },
  options: CallOptions = {},
): Promise<CriticReview> {
  return askOnce<CriticReview>('critic/review', body, { ...options, failure: 'Das hat nicht geklappt.' })
}
