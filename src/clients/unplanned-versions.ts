import { type JsonRecord, recordsOf } from '../models/core/json.ts'
import type { RemixDialogOptions } from '../models/remix/remix-dialog.ts'
import type { StoryboardBrief } from '../models/storyboard/storyboard-brief.ts'
import { scopedStorage } from './workspace-scope.ts'

const KEY = 'radarez:unplanned-versions:v1'
/** More than anybody leaves. */
const MOST = 50

/** What was wished for an own version of a captured post. Once it is planned, its storyboard knows. */
export interface UnplannedVersion extends JsonRecord {
  options?: Partial<RemixDialogOptions>
  /** Chosen by hand. */
  language?: string | null
  /** What was added to its brief. */
  brief?: Partial<Pick<StoryboardBrief, 'topic' | 'audience' | 'hook' | 'tone'>>
}

export function unplannedVersion(postId: string): UnplannedVersion {
  return read().find((version) => version.postId === postId) ?? {}
}

/** The captured post of an own version, or the idea as it was typed. */
export const planOrigin = ({ sourceId, topic }: StoryboardBrief): string => sourceId || `idea:${topic}`

/** What the first plan is made from. */
export function unplannedBrief(brief: StoryboardBrief): StoryboardBrief {
  return { ...brief, ...unplannedVersion(planOrigin(brief)).brief }
}

export function keepUnplanned(postId: string, change: UnplannedVersion): void {
  write([{ ...unplannedVersion(postId), ...change, postId }, ...without(postId)].slice(0, MOST))
}

export function dropUnplanned(postId: string): void {
  const others = without(postId)
  if (others.length < read().length) write(others)
}

const without = (postId: string) => read().filter((version) => version.postId !== postId)

function read(): JsonRecord[] {
  try {
    return recordsOf(JSON.parse(scopedStorage(localStorage).getItem(KEY) ?? '[]'))
  } catch {
    return []
  }
}

function write(versions: JsonRecord[]): void {
  try {
    scopedStorage(localStorage).setItem(KEY, JSON.stringify(versions))
  } catch {
    // Without a store, the way back leads to an empty dialog.
  }
}
