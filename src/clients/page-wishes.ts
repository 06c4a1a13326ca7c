import { useEffect, useEffectEvent, useSyncExternalStore } from 'react'
import type { TemplateReference } from '../models/drafts/template-reference.ts'
import type { AutomationChannel } from '../models/planning/automation.ts'
import type { InstagramMediaType } from '../models/publishing/preview-targets.ts'
import type { AccountChoice } from './account-preflight-client.ts'
import { activeWorkspaceId } from './workspace-scope.ts'

/** What a person chooses for a single post. */
export interface PostChoices {
  accounts: AccountChoice
  instagramMediaType: InstagramMediaType
}

/** What a page can be asked to do, by whoever leads there. */
export interface PageWishes {
  discover:
    | {
        search: string
        /** A hook filter of the page. */
        hook?: string | null
        /** Searches the platform, too; else only what is stored. */
        start: boolean
      }
    | {
        /** A search begun elsewhere; empty where the post is known already. */
        follow: string
        /** The post that it reads, when it was begun with a link. */
        postId?: string
        /** That link, to try again with. */
        link?: string
      }
  /** A template opens a new automation with it. */
  plan:
    | { show: 'automations'; template?: TemplateReference }
    /** Opens the posting times of a channel. */
    | { show: 'times'; channel: AutomationChannel }
  studio:
    | {
        /** Opens the publishing panel of that slideshow, for a time slot when there is one. */
        publishDraft: string
        planAt: string | null
        channels?: readonly string[]
        /** The earlier post whose new version it is. */
        renews?: string | undefined
      }
    | {
        /** Shows the stickers beside that slideshow; null for whichever is open. */
        stickersFor: string | null
      }
  /** Chooses channels that the service itself posts to, in the publishing panel of that slideshow. */
  'further-channels': { draftId: string; channels: readonly string[] }
  /** Begins the next post of that slideshow with what was chosen for one that never left. */
  'post-choices': { draftId: string; choices: PostChoices }
  /** Brings one of the posts into view that the service itself has sent. */
  'published-library': { channelPost: string }
  /** The studio in which the open slideshow becomes a video. */
  video: { show: 'music' }
}

type WishingPage = keyof PageWishes

interface Waiting {
  wish: PageWishes[WishingPage]
  workspaceId: string
  at: number
}

/** Whoever asked has long gone on to something else. */
const LONGEST_WAIT_MS = 120_000

const waiting = new Map<WishingPage, Waiting>()
const listeners = new Set<() => void>()

/** Asks a page for something, whether it is open or about to open. A later wish takes the place of an earlier one. */
export function wishFor<Page extends WishingPage>(page: Page, wish: PageWishes[Page]): void {
  waiting.set(page, { wish, workspaceId: activeWorkspaceId(), at: Date.now() })
  for (const listener of [...listeners]) listener()
}

/** Whoever goes to one page wants nothing of the others any more. */
export function dropWishesBut(page: string): void {
  for (const asked of waiting.keys()) if (asked !== page) waiting.delete(asked)
}

function waitingFor(page: WishingPage): Waiting | undefined {
  const asked = waiting.get(page)
  if (!asked) return undefined
  const isOver = asked.workspaceId !== activeWorkspaceId() || Date.now() - asked.at >= LONGEST_WAIT_MS
  if (isOver) waiting.delete(page)
  return isOver ? undefined : asked
}

export function hasWish(page: WishingPage): boolean {
  return waitingFor(page) !== undefined
}

/** Hands the page what it was asked for, once: now, or when it opens. False for "not yet": then the next drawing asks again. */
export function usePageWish<Page extends WishingPage>(
  page: Page,
  take: (wish: PageWishes[Page]) => boolean,
): void {
  useSyncExternalStore(subscribe, () => waiting.get(page))
  const answer = useEffectEvent(() => {
    const asked = waitingFor(page)
    if (!asked) return
    waiting.delete(page)
    if (!take(asked.wish as PageWishes[Page])) waiting.set(page, asked)
  })
  useEffect(() => answer())
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
