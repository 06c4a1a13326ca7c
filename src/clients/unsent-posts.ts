import { recordsOf } from '../models/core/json.ts'
import { randomUuid } from '../models/core/random-uuid.ts'
import { openWindows, THIS_WINDOW } from './open-windows.ts'
import type { PostChoices } from './page-wishes.ts'
import { scopedStorage } from './workspace-scope.ts'

const KEY = 'radarez:unsent-posts:v1'

/** A post that a window still draws, or whose turn has yet to come: nobody else knows of it, and it ends with the window. */
export interface UnsentPost {
  id: string
  /** Empty for one that was never saved. */
  draftId: string
  title: string
  planAt: string | null
  /** Where it was to go, as people call it. */
  names: string
  /** What another try begins with. */
  chosen?: readonly string[]
  choices?: PostChoices
  /** How its slideshow's posts stood when a phone sent this one: the computer may have taken it. */
  before?: readonly string[]
  channels?: readonly string[]
  /** Its owner has discarded what a phone sent under this name, and the computer may not know of that. */
  calledOff?: string
  keptBy: string
}

export type Unsent = Omit<UnsentPost, 'id' | 'keptBy'>

const PAGE_ENDS_MS = 3000

/** Takes back what its owner was told of a lost post. */
const takeBack = new Map<string, () => void>()

/** Until this work is done, a post counts as unsent should this window go. */
export async function whileUnsent<Result>(
  workspaceId: string,
  post: Unsent,
  work: () => Promise<Result>,
): Promise<Result> {
  const own: UnsentPost = { ...post, id: randomUuid(), keptBy: THIS_WINDOW }
  const isEarlierTry = ({ draftId, names, calledOff, keptBy }: UnsentPost) =>
    !calledOff && draftId === own.draftId && names === own.names && keptBy === THIS_WINDOW
  const forget = () =>
    write(
      workspaceId,
      read(workspaceId).filter(({ id }) => id !== own.id),
    )
  const known = read(workspaceId)
  write(workspaceId, [...known.filter((other) => !isEarlierTry(other)), own])
  for (const { id } of known.filter(isEarlierTry)) takeBack.get(id)?.()
  try {
    const result = await work()
    forget()
    return result
  } catch (error) {
    // A page that goes has its requests cut off first. Only one that stays can tell of the failure itself.
    setTimeout(forget, PAGE_ENDS_MS)
    throw error
  }
}

/** Those of windows that have gone, once. */
export async function takeLostPosts(workspaceId: string): Promise<UnsentPost[]> {
  if (read(workspaceId).length === 0) return []
  const windows = await openWindows()
  const isLost = ({ keptBy }: UnsentPost) => keptBy !== THIS_WINDOW && !windows.has(keptBy)
  const posts = read(workspaceId)
  write(
    workspaceId,
    posts.filter((post) => !isLost(post)),
  )
  return posts.filter(isLost)
}

/**
 * Its owner is told, and has yet to see to it: should this window go, the next one tells them again. They may also send
 * it anew without following that word.
 */
export function keepLostPost(workspaceId: string, post: UnsentPost, onSentAnew: () => void): void {
  takeBack.set(post.id, onSentAnew)
  write(workspaceId, [...read(workspaceId), { ...post, keptBy: THIS_WINDOW }])
}

export const forgetLostPost = (workspaceId: string, post: UnsentPost): void =>
  write(
    workspaceId,
    read(workspaceId).filter(({ id }) => id !== post.id),
  )

/** Unless another try has taken its place, whoever opens the brand next hears of it again. */
export const leaveLostPost = (workspaceId: string, post: UnsentPost): void =>
  write(
    workspaceId,
    read(workspaceId).map((other) => (other.id === post.id ? { ...other, keptBy: '' } : other)),
  )

function read(workspaceId: string): UnsentPost[] {
  try {
    // Only this file writes them.
    return recordsOf(
      JSON.parse(scopedStorage(localStorage, workspaceId).getItem(KEY) ?? '[]'),
    ) as unknown as UnsentPost[]
  } catch {
    return []
  }
}

function write(workspaceId: string, posts: UnsentPost[]): void {
  try {
    const storage = scopedStorage(localStorage, workspaceId)
    if (posts.length > 0) storage.setItem(KEY, JSON.stringify(posts))
    else storage.removeItem(KEY)
  } catch {
    // Then nobody hears of it but the send history, which lacks it.
  }
}
