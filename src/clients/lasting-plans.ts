import { AppError } from '../models/core/app-error.ts'
import type { JsonRecord } from '../models/core/json.ts'
import { sortedJson } from '../models/core/sorted-json.ts'
import { wholeIdea } from '../models/creator/same-idea.ts'
import { choicesOf } from '../models/storyboard/same-choices.ts'
import type { StoryboardBrief, StoryboardKind } from '../models/storyboard/storyboard-brief.ts'
import type { PublicStoryboard } from '../models/storyboard/storyboard-cards.ts'
import { dropKeptIdea, isIdeaKept, type KeptIdea, keepIdea } from './kept-idea.ts'
import { discardStoryboard, planStoryboard, readStoryboard } from './storyboard-client.ts'
import { planOrigin } from './unplanned-versions.ts'
import { activeWorkspaceId, lastingFetch } from './workspace-scope.ts'

export interface PlanWish {
  kind: StoryboardKind
  brief: StoryboardBrief
  options: JsonRecord
  /** What its screen opened with, before its person changed the brief there. The same as the wish when absent. */
  opened?: Omit<PlanWish, 'kind' | 'opened'>
}

export interface Plan {
  wish: PlanWish
  storyboard: Promise<PublicStoryboard | null>
  /** The id of the storyboard, once it is written. */
  written?: string
  /** The storyboard that it is to replace. */
  replaces?: string
  hasFailed?: boolean
  /** It failed, and its person has read why. */
  isTold?: boolean
  /** Its idea, where the next one was typed in its place before it failed. */
  left?: KeptIdea
  end: () => void
}

/**
 * By brand, origin and choices: of one idea or post, its person may want several versions. Each goes on while they look
 * elsewhere, and waits here until somebody takes it.
 */
const plans = new Map<string, Plan>()

function placeOf(wish: PlanWish, workspaceId: string): string {
  const { brief, options } = wish.opened ?? wish
  return `${workspaceId} ${planOrigin(brief)} ${sortedJson(choicesOf(options))}`
}
const wordsOf = ({ kind, brief, options }: PlanWish) => sortedJson([kind, brief, options])

export function isPlanned(wish: PlanWish, workspaceId = activeWorkspaceId()): boolean {
  const plan = plans.get(placeOf(wish, workspaceId))
  return plan !== undefined && wordsOf(plan.wish) === wordsOf(wish)
}

/**
 * What was begun on a screen that opened like this one, whatever its person has added to the brief since, and whatever
 * has been found out about its origin. Once it is written, the service finds it by the same choices.
 */
export const begunPlan = (screen: PlanWish, workspaceId: string): PlanWish | undefined =>
  plans.get(placeOf(screen, workspaceId))?.wish

/** What was begun to replace a storyboard before its person left. */
export const begunReplacement = (id: string): PlanWish | undefined =>
  [...plans.values()].find(({ replaces, isTold }) => replaces === id && !isTold)?.wish

/** The last one that is still written for a brand, or has failed without its person having read why. */
export function planUnderWay(workspaceId: string): Plan | undefined {
  const own = [...plans].filter(([place]) => place.startsWith(`${workspaceId} `)).map(([, plan]) => plan)
  return own.findLast(({ written, isTold }) => !written && !isTold)
}

/**
 * Begins a plan, or joins the one that was begun before its person left. Another one in its place ends. What
 * another window has built or discarded meanwhile is shown as that, unless it was to replace an earlier one. With
 * `takesUp`, nothing new is asked for.
 */
export async function joinPlan(
  wish: PlanWish,
  workspaceId = activeWorkspaceId(),
  { takesUp, replaces }: { takesUp?: boolean; replaces?: string } = {},
): Promise<PublicStoryboard | null> {
  if (!isPlanned(wish, workspaceId)) return begin(wish, workspaceId, { takesUp, replaces })
  const planned = await plans.get(placeOf(wish, workspaceId))?.storyboard
  // It may have been opened another way since.
  const stored = planned && (await readStoryboard(planned.id, { workspaceId }).catch(notFound))
  const isOpen = stored?.status === 'draft' || stored?.status === 'approved'
  if (stored && (isOpen || !replaces)) return stored
  return takesUp ? null : begin(wish, workspaceId, { replaces })
}

/** Its storyboard is on the screen, or why there is none. */
export const takePlan = (wish: PlanWish, workspaceId = activeWorkspaceId()): void =>
  void (isPlanned(wish, workspaceId) && plans.delete(placeOf(wish, workspaceId)))

/** Why there is none stays said to whoever looks elsewhere and comes back: another try may cost anew. */
export function tellFailure(wish: PlanWish, workspaceId: string): void {
  const plan = plans.get(placeOf(wish, workspaceId))
  if (!plan || plan.isTold || !isPlanned(wish, workspaceId)) return
  plan.isTold = true
  // From here on, nothing else leads back to it.
  if (plan.left) keepIdea(plan.left, workspaceId)
}

/** Its person asks for another try. */
export function dropFailure(wish: PlanWish, workspaceId: string): void {
  const place = placeOf(wish, workspaceId)
  const { isTold, left } = plans.get(place) ?? {}
  if (!isTold) return
  plans.delete(place)
  if (left) dropKeptIdea(left.topic, workspaceId)
}

/** Nobody wants it any more. */
export function endPlan(wish: PlanWish, workspaceId: string): void {
  if (!isPlanned(wish, workspaceId)) return
  const { end, written } = plans.get(placeOf(wish, workspaceId)) ?? {}
  end?.()
  if (written) discardStoryboard(written, { workspaceId, fetchImpl: lastingFetch }).catch(() => {})
  takePlan(wish, workspaceId)
}

/** The id of what was written while its person looked elsewhere. */
export const writtenPlan = (screen: PlanWish, workspaceId: string): string | undefined =>
  plans.get(placeOf(screen, workspaceId))?.written

/**
 * From here on it is a storyboard like any other. Whoever opens an earlier one of the same origin leaves it waiting.
 */
export function takeWritten(id: string): void {
  for (const [place, { written }] of plans) if (written === id) plans.delete(place)
}

function begin(
  wish: PlanWish,
  workspaceId: string,
  { takesUp, replaces }: { takesUp?: boolean; replaces?: string },
): Promise<PublicStoryboard | null> {
  const place = placeOf(wish, workspaceId)
  plans.get(place)?.end()
  const ended = new AbortController()
  const { kind, brief, options } = wish
  const road = { signal: ended.signal, workspaceId, fetchImpl: lastingFetch, takesUp }
  const storyboard = planStoryboard({ kind, brief, options }, road)
  const begun: Plan = { wish, storyboard, replaces, end: () => ended.abort() }
  plans.set(place, begun)
  // A failure waits here, too: nobody pays for another try that they didn't ask for.
  storyboard.then(
    (record) => {
      begun.written = record?.id
    },
    () => {
      begun.hasFailed = true
      const topic = wholeIdea(brief, options)
      // It is still in its brief, unless the next one was typed in its place.
      if (kind !== 'create' || replaces || isIdeaKept(topic, workspaceId)) return
      const { format, creatorOptions, hookStyle } = options
      const { slideCount, language: runLanguage } = brief
      const idea = { topic, format, creatorOptions, hookStyle, slideCount, runLanguage }
      begun.left = idea
      // A page that is loaded anew knows nothing of this plan. Until then, its person may correct or discard it.
      const keep = () => {
        if (plans.get(place) === begun && !begun.isTold) keepIdea(idea, workspaceId)
      }
      globalThis.window?.addEventListener('pagehide', keep, { once: true })
    },
  )
  return storyboard
}

function notFound(error: unknown): null {
  if (error instanceof AppError && error.status === 404) return null
  throw error
}
