import type { JsonRecord } from '../models/core/json.ts'
import { apiRequest } from './json-request.ts'

export type StoryboardKind = 'create' | 'remix'

/** One slide of a plan that has texts and an idea for the image, but no image yet. */
export interface StoryboardCard {
  id: string
  role: 'hook' | 'body' | 'cta'
  title: string
  body: string
  imageIdea: string
  /** The original slide that the card is modelled on. */
  still?: string
  sourceRole?: string
  sourceIndex?: number
  inserted?: boolean
  textPosition?: 'upper' | 'lower' | 'center'
}

export interface Storyboard {
  id: string
  workspaceId: string
  kind: StoryboardKind
  status: 'draft' | 'approved' | 'building' | 'built' | 'discarded'
  brief: JsonRecord
  options: JsonRecord | null
  slides: StoryboardCard[]
  createdAt: string
  updatedAt: string
  approvedAt?: string
  jobId?: string
  draftId?: string
}

interface CriticNote {
  /** 0 to 10. */
  score: number
  note: string
  /** One-based; 0 for the whole post. */
  slide: number
}

export interface CriticReview {
  hook: CriticNote
  variety: CriticNote
  brand: CriticNote
  summary: string
}

interface CallOptions {
  signal?: AbortSignal
}

async function storyboardRequest(path: string, body?: unknown, options: CallOptions = {}) {
  const answer = await apiRequest<{ storyboard?: Storyboard | null }>(path, body, {
    ...options,
    failure: 'Das hat nicht geklappt.',
  })
  return answer.storyboard ?? null
}

const pathOf = (id: string) => `storyboards/${encodeURIComponent(id)}`

export function planStoryboard(
  kind: StoryboardKind,
  brief: JsonRecord,
  { signal, ...options }: JsonRecord & CallOptions = {},
): Promise<Storyboard | null> {
  return storyboardRequest('storyboards', { kind, brief, options }, { signal })
}

/** The brand's newest open storyboard, or the one that a draft was built from. */
export function readLatestStoryboard(
  params: { kind?: StoryboardKind; draftId?: string } = {},
  options?: CallOptions,
): Promise<Storyboard | null> {
  const query = new URLSearchParams(params).toString()
  return storyboardRequest(`storyboards/latest${query && `?${query}`}`, undefined, options)
}

export function saveStoryboard(
  id: string,
  changes: { slides: StoryboardCard[]; brief?: JsonRecord },
): Promise<Storyboard | null> {
  return storyboardRequest(pathOf(id), changes)
}

export function regenerateStoryboardCard(
  id: string,
  index: number,
  options?: CallOptions,
): Promise<Storyboard | null> {
  return storyboardRequest(`${pathOf(id)}/card`, { index }, options)
}

export function approveStoryboard(id: string): Promise<Storyboard | null> {
  return storyboardRequest(`${pathOf(id)}/approve`, {})
}

export function discardStoryboard(id: string): Promise<Storyboard | null> {
  return storyboardRequest(`${pathOf(id)}/discard`, {})
}

export function requestCriticReview(
  body: { slides: { title: string; body: string }[]; brand: string; topic: string; language: string },
  options: CallOptions = {},
): Promise<CriticReview> {
  return apiRequest<CriticReview>('critic/review', body, { ...options, failure: 'Das hat nicht geklappt.' })
}
