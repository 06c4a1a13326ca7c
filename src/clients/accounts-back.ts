import type { AccountPreflight } from '../models/bridge/account-types.ts'
import { accountHandle, isVerifiedAccountStatus } from '../models/publishing/account-handle.ts'
import type { ListedChannel, ListedPublication } from '../models/publishing/listed-publication.ts'
import type { ChannelIssue } from '../models/publishing/publication-types.ts'
import { desktopBridge } from './desktop-bridge.ts'

// The service keeps why a post stopped. Only the desktop program knows that its account is signed in again.

const ACCOUNT_BACK: ChannelIssue = {
  code: 'account-back',
  kind: 'retry-safe',
  message: 'Das Konto ist wieder angemeldet. Der Beitrag kann weitergehen.',
}

/** When each account was last seen signed in. By name: one that was removed and connected again is the same. */
const signedIn = new Map<string, number>()
const keyOf = (...account: string[]) => account.join(' ')

let isFollowing = false

/** Tells when an account is back or gone, also of what was found before this page was there. */
export function followAccountsBack(workspaceId: string, onNews: (workspaceId: string) => void): void {
  const desktop = desktopBridge()
  if (!desktop?.onAccountPreflight) return
  const learn = (news: AccountPreflight) => {
    if (takeNews(news)) onNews(news.workspaceId)
  }
  if (!isFollowing) desktop.onAccountPreflight(learn)
  isFollowing = true
  desktop.getAccountPreflight?.({ workspaceId }).then(learn, () => {})
}

export const lacksAccount = (state: ListedChannel | null | undefined) =>
  state?.status === 'blocked' && state.issue?.kind === 'reconnect'

/** Whether anybody is back or gone. */
export function takeNews({ workspaceId, profiles }: AccountPreflight): boolean {
  let isNews = false
  for (const check of profiles) {
    const key = keyOf(workspaceId, check.platform, accountHandle(check.expectedHandle))
    if (isVerifiedAccountStatus(check)) {
      isNews ||= !signedIn.has(key)
      signedIn.set(key, Date.parse(check.checkedAt))
    } else if (signedIn.delete(key)) isNews = true
  }
  return isNews
}

/** A post that stopped for want of its account no longer asks for it once that is signed in again. */
export function withAccountsBack(post: ListedPublication): ListedPublication {
  const isBack = (channel: string, state: ListedChannel) => {
    const handle = accountHandle(post.accountTargets?.[channel]?.expectedHandle)
    const seenAt = signedIn.get(keyOf(post.workspaceId ?? 'main', channel, handle)) ?? 0
    return seenAt > Date.parse(state.updatedAt ?? '')
  }
  const back = Object.entries(post.channels ?? {}).flatMap(([channel, state]) =>
    state && lacksAccount(state) && isBack(channel, state)
      ? [[channel, { ...state, issue: ACCOUNT_BACK }]]
      : [],
  )
  return back.length > 0 ? { ...post, channels: { ...post.channels, ...Object.fromEntries(back) } } : post
}
