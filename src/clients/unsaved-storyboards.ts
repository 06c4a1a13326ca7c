import { isTurnedDown } from '../models/core/app-error.ts'
import { isRecord, recordsOf } from '../models/core/json.ts'
import { areSameCards, cardEdits, joinCards } from '../models/storyboard/join-cards.ts'
import { isSameBrief, type StoryboardBrief, untypedIn } from '../models/storyboard/storyboard-brief.ts'
import type { PublicCard, PublicStoryboard } from '../models/storyboard/storyboard-cards.ts'
import { openWindows, THIS_WINDOW } from './open-windows.ts'
import { shownStoryboard } from './shown-storyboard.ts'
import { readStoryboard, saveStoryboard } from './storyboard-client.ts'
import { type ScopedStorage, scopedStorage } from './workspace-scope.ts'

/** What was typed into a storyboard and isn't stored yet. */
export interface StoryboardEdits {
  id: string
  /** The cards that the edit began from. */
  base: PublicCard[]
  cards: PublicCard[]
  /** As it was left, planned or not. */
  brief: StoryboardBrief
}

interface KeptEdits extends StoryboardEdits {
  at: string
  keptBy: string
}

const KEY = 'radarez:unsaved-storyboards:v1'
const MOST = 20

export function keepStoryboard(workspaceId: string, edits: StoryboardEdits): void {
  const kept = { ...edits, at: new Date().toISOString(), keptBy: THIS_WINDOW }
  write(workspaceId, [kept, ...read(workspaceId).filter((other) => !isSameEntry(other, kept))])
}

/** With what was left of it, by this window or one that has gone. */
export function keptStoryboard(workspaceId: string, { id }: PublicStoryboard): KeptEdits | null {
  const kept = read(workspaceId).filter((edits) => edits.id === id)
  return kept.find(({ keptBy }) => keptBy === THIS_WINDOW) ?? kept[0] ?? null
}

/** Once saved: what this window has kept, and what it took over from another one. */
export function dropStoryboard(workspaceId: string, id: string, takenFrom = THIS_WINDOW): void {
  const isSaved = ({ keptBy }: KeptEdits) => keptBy === THIS_WINDOW || keptBy === takenFrom
  write(
    workspaceId,
    read(workspaceId).filter((edits) => edits.id !== id || !isSaved(edits)),
  )
}

/** The stored cards with kept edits. Whoever wrote last on the same line stays. */
export function joinKept({ slides, updatedAt }: PublicStoryboard, kept: KeptEdits): PublicCard[] {
  const { base, cards, at } = kept
  return updatedAt > at
    ? joinCards({ base, mine: slides, theirs: cards })
    : joinCards({ base, mine: cards, theirs: slides })
}

/** Saves what was typed into storyboards by windows that show them no more. */
export async function saveKeptStoryboards(workspaceId: string): Promise<void> {
  const isOnScreen = ({ id, keptBy }: KeptEdits) => id === shownStoryboard() && keptBy === THIS_WINDOW
  // Where only the brief is left, it waits for whoever plans with it.
  const waiting = read(workspaceId).filter(
    (edits) => !isOnScreen(edits) && !areSameCards(edits.base, edits.cards),
  )
  if (waiting.length === 0) return
  const windows = await openWindows()
  for (const edits of waiting) {
    if (edits.keptBy !== THIS_WINDOW && windows.has(edits.keptBy)) continue
    let left: KeptEdits[] = []
    try {
      const stored = await readStoryboard(edits.id, { workspaceId })
      const cards = stored && joinKept(stored, edits)
      const saved =
        cards && (await saveStoryboard(edits.id, cardEdits(stored.slides, cards), { workspaceId }))
      const brief = saved && { ...edits.brief, ...untypedIn(saved.brief) }
      if (brief && !isSameBrief(saved.brief, brief)) {
        left = [{ ...edits, brief, base: saved.slides, cards: saved.slides }]
      }
    } catch (error) {
      // What was built or discarded since can take no words any more.
      if (!isTurnedDown(error)) return
    }
    // What was written there meanwhile waits for a save of its own.
    const isSaved = (other: KeptEdits) => isSameEntry(other, edits) && other.at === edits.at
    const kept = read(workspaceId).flatMap((other) => (isSaved(other) ? left : [other]))
    write(workspaceId, kept)
  }
}

const isSameEntry = (one: KeptEdits, other: KeptEdits) => one.id === other.id && one.keptBy === other.keptBy

function storageOf(workspaceId: string): ScopedStorage | null {
  return typeof localStorage === 'undefined' ? null : scopedStorage(localStorage, workspaceId)
}

function read(workspaceId: string): KeptEdits[] {
  try {
    const kept = recordsOf(JSON.parse(storageOf(workspaceId)?.getItem(KEY) ?? '[]'))
    const isWhole = ({ base, cards, brief }: (typeof kept)[number]) =>
      Array.isArray(base) && Array.isArray(cards) && isRecord(brief)
    // Only this file writes them.
    return kept.filter(isWhole) as unknown as KeptEdits[]
  } catch {
    return []
  }
}

function write(workspaceId: string, kept: KeptEdits[]): void {
  try {
    const storage = storageOf(workspaceId)
    if (kept.length > 0) storage?.setItem(KEY, JSON.stringify(kept.slice(0, MOST)))
    else storage?.removeItem(KEY)
  } catch {
    // A browser that keeps nothing still shows them.
  }
}
