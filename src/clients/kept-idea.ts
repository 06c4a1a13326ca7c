import { isRecord, type JsonRecord, listOf } from '../models/core/json.ts'
import { textForm } from '../models/core/text.ts'
import { isSameIdea } from '../models/creator/same-idea.ts'
import { openWindows, THIS_WINDOW } from './open-windows.ts'
import { activeWorkspaceId, scopedStorage } from './workspace-scope.ts'

const KEY = 'radarez:kept-idea:v1'
/** More than anybody leaves. */
const MOST = 50

/** An idea with what was chosen for it. */
export interface KeptIdea extends JsonRecord {
  topic: string
  /** The window in which it is being typed. For as long as that is open, it waits for nobody else. */
  keptBy?: string
}

/** Remembers an idea that was typed but not used, for the brand's next new slideshow. */
export function keepIdea(idea: KeptIdea, workspaceId?: string): void {
  const { topic } = idea
  if (topic.trim()) change((ideas) => [idea, ...without(ideas, topic)].slice(0, MOST), workspaceId)
}

/** Also one that is being typed. */
export function isIdeaKept(topic: string, workspaceId: string): boolean {
  let isThere = false
  change((ideas) => {
    isThere = ideas.some((idea) => isSameIdea(idea.topic, topic))
    return ideas
  }, workspaceId)
  return isThere
}

/**
 * Keeps what is typed in this window at this moment, since a window may end without a word; null once it is used or
 * given up. False when the browser refuses to keep it.
 */
export function keepTypedIdea(idea: KeptIdea | null, workspaceId: string): boolean {
  return change((ideas) => {
    const others = ideas.filter(({ keptBy }) => keptBy !== THIS_WINDOW)
    return idea?.topic ? [{ ...idea, keptBy: THIS_WINDOW }, ...others] : others
  }, workspaceId)
}

/** What was typed in windows that have gone waits for the next new slideshow, too. */
export async function releaseTypedIdeas(workspaceId: string): Promise<void> {
  const windows = await openWindows()
  change(
    (ideas) =>
      ideas.map(({ keptBy, ...idea }) => (keptBy && windows.has(keptBy) ? { ...idea, keptBy } : idea)),
    workspaceId,
  )
}

/** The one that was left last, or one with its choices for whoever types it again. */
export function takeKeptIdea(typed = ''): KeptIdea | null {
  let newest: KeptIdea | null = null
  change((ideas) => {
    newest = ideas.find(({ keptBy, topic }) => !keptBy && (!typed || topic.trim() === typed.trim())) ?? null
    return ideas.filter((idea) => idea !== newest)
  })
  return newest
}

/** It is on the screen again, or made in the way that `isIt` tells: it may wait to be made in another one. */
export function dropKeptIdea(
  topic: string,
  workspaceId?: string,
  isIt: (idea: KeptIdea) => boolean = () => true,
): void {
  const stays = (idea: KeptIdea) =>
    !isSameIdea(idea.topic, topic) || idea.keptBy === THIS_WINDOW || !isIt(idea)
  change((ideas) => ideas.filter(stays), workspaceId)
}

const without = (ideas: KeptIdea[], topic: string) =>
  ideas.filter((idea) => idea.topic.trim() !== topic.trim())

/** False when it can't be kept. A lost idea is no reason to hold the user back. */
function change(edit: (ideas: KeptIdea[]) => KeptIdea[], workspaceId = activeWorkspaceId()): boolean {
  try {
    const storage = scopedStorage(localStorage, workspaceId)
    const stored = storage.getItem(KEY) ?? ''
    const ideas = edit(parse(stored))
    const text = ideas.length > 0 ? JSON.stringify(ideas) : ''
    if (text === stored) return true
    if (text) storage.setItem(KEY, text)
    else storage.removeItem(KEY)
    return true
  } catch {
    return false
  }
}

function parse(stored: string): KeptIdea[] {
  try {
    // Earlier versions kept the words alone.
    return listOf(JSON.parse(stored)).map((idea) =>
      isRecord(idea) ? { ...idea, topic: textForm(idea.topic) } : { topic: textForm(idea) },
    )
  } catch {
    return stored ? [{ topic: stored }] : []
  }
}
