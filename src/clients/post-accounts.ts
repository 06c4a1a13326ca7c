import type { AccountCheck, AccountPreflight } from '../models/bridge/account-types.ts'
import { accountHandle, isVerifiedAccountStatus } from '../models/publishing/account-handle.ts'
import type { ListedChannel, ListedPublication } from '../models/publishing/listed-publication.ts'
import type { ChannelIssue } from '../models/publishing/publication-types.ts'
import { desktopBridge, runsOnPhone } from './desktop-bridge.ts'

// The service knows why a post stopped, and when one is due. Only the desktop program knows who is signed in to TikTok
// and Instagram. The list of posts learns of it here, so that every screen says the same of a post.

type Posts = readonly ListedPublication[]
type OnNews = (workspaceId: string) => void

const ACCOUNT_BACK: ChannelIssue = {
  code: 'account-back',
  kind: 'retry-safe',
  message: 'Das Konto ist wieder angemeldet. Der Beitrag kann weitergehen.',
}

const ACCOUNT_BACK_TO_LOOK: ChannelIssue = {
  code: 'account-back',
  kind: 'unknown',
  message: 'Das Konto ist wieder angemeldet. Sieh nach, ob der Beitrag online ist.',
}

const ACCOUNT_REPLACED: ChannelIssue = {
  code: 'account-replaced',
  kind: 'fix-content',
  message:
    'Verbunden ist jetzt ein anderes Konto als bei der Freigabe. Es wurde nichts gesendet. Wähle „Erneut senden“, dann geht der Beitrag an das jetzige Konto.',
}

/**
 * When each account was last seen signed in. By name, as one that was removed and connected again is the same; and by
 * login, as one that was connected twice has two.
 */
const signedIn = new Map<string, number>()
/** Nobody is signed in to these, or somebody else. */
const signedOut = new Set<string>()
/** All accounts of a brand, where they are known: any other was removed. */
const connected = new Map<string, Set<string>>()
/** When that was. */
const listedAt = new Map<string, number>()
/** Of each brand, the channels that have an account whose name is known. */
const withAccount = new Map<string, Set<string>>()
const keyOf = (workspaceId: string, platform: string, handle: unknown) =>
  [workspaceId, platform, accountHandle(handle)].join(' ')
const loginKey = (key: string, profileId = '') => `${key} ${profileId}`

const isAway = ({ status }: AccountCheck) =>
  status === 'login-required' || status === 'wrong-account' || status === 'disconnected'

function takeNews({ workspaceId, profiles }: AccountPreflight): void {
  for (const check of profiles) {
    const name = keyOf(workspaceId, check.platform, check.expectedHandle)
    for (const key of [name, loginKey(name, check.profileId)]) {
      if (isVerifiedAccountStatus(check)) {
        signedIn.set(key, Date.parse(check.checkedAt))
        signedOut.delete(key)
        connected.get(workspaceId)?.add(key)
      } else {
        signedIn.delete(key)
        if (isAway(check)) signedOut.add(key)
      }
    }
  }
}

async function listConnected(workspaceId: string): Promise<void> {
  const askedAt = Date.now()
  const list = await desktopBridge()
    ?.listAccountProfiles?.({ workspaceId })
    .catch(() => null)
  if (!list) return
  const keys = list.profiles.flatMap((own) => {
    const key = keyOf(workspaceId, own.platform, own.expectedHandle)
    return [key, loginKey(key, own.id)]
  })
  connected.set(workspaceId, new Set(keys))
  listedAt.set(workspaceId, askedAt)
  const named = list.profiles.filter(({ expectedHandle }) => accountHandle(expectedHandle))
  withAccount.set(workspaceId, new Set(named.map(({ platform }) => platform)))
}

async function look(workspaceId: string): Promise<void> {
  const [news] = await Promise.all([
    desktopBridge()
      ?.getAccountPreflight?.({ workspaceId })
      .catch(() => null),
    listConnected(workspaceId),
  ])
  if (news) takeNews(news)
}

/** The brand's logins are read anew: one may have been removed, or belong to another account now. */
async function hear({ workspaceId, profiles, ...news }: AccountPreflight): Promise<void> {
  await listConnected(workspaceId)
  // An account that was connected twice is only gone with its last login.
  const isStill = ({ status, platform, expectedHandle }: AccountCheck) =>
    status === 'disconnected' && connected.get(workspaceId)?.has(keyOf(workspaceId, platform, expectedHandle))
  takeNews({ ...news, workspaceId, profiles: profiles.filter((check) => !isStill(check)) })
}

const lacksAccount = (state: ListedChannel | null | undefined) =>
  (state?.status === 'blocked' || state?.status === 'uncertain') && state.issue?.kind === 'reconnect'
const isAhead = ({ planned }: ListedPublication) => planned?.state === 'scheduled'
/** Whether it has its time or yet gets one. What was approved since the accounts were listed may go to a newer one. */
const isUnsent = ({ planned, status, createdAt, workspaceId = 'main' }: ListedPublication) =>
  (status === 'scheduled' || status === 'ready') &&
  (Boolean(planned) || Date.parse(createdAt ?? '') < (listedAt.get(workspaceId) ?? 0))

/** A post with what is known of its accounts; the very same one where that is nothing new. */
function withAccounts(post: ListedPublication): ListedPublication {
  const brand = post.workspaceId ?? 'main'
  const channels = Object.entries(post.channels ?? {}).flatMap(([channel, state]) => {
    const { profileId, expectedHandle } = post.accountTargets?.[channel] ?? {}
    if (!state || !expectedHandle) return []
    const name = keyOf(brand, channel, expectedHandle)
    const login = loginKey(name, profileId)
    return [{ channel, state, key: connected.get(brand)?.has(login) ? login : name }]
  })
  /** The account of what is still to be sent was renamed, or another one was connected in its place. */
  const isReplaced = ({ channel, state, key }: (typeof channels)[number]) =>
    (state.status === 'ready' || state.status === 'blocked') &&
    connected.get(brand)?.has(key) === false &&
    withAccount.get(brand)?.has(channel) === true
  // One that stopped for want of its account no longer asks for it once that is signed in again.
  const news = channels
    .filter((own) => lacksAccount(own.state) || (own.state.status === 'blocked' && isReplaced(own)))
    .flatMap((own) => {
      const { channel, state, key } = own
      if (isReplaced(own)) return [[channel, { ...state, issue: ACCOUNT_REPLACED }]]
      const isBack = (signedIn.get(key) ?? 0) > Date.parse(state.updatedAt ?? '')
      const issue = state.status === 'blocked' ? ACCOUNT_BACK : ACCOUNT_BACK_TO_LOOK
      return isBack ? [[channel, { ...state, issue }]] : []
    })
  const away = channels
    .filter(({ key }) => isAhead(post) && (signedOut.has(key) || connected.get(brand)?.has(key) === false))
    .map(({ channel }) => channel)
  if (isUnsent(post) && !post.slideshow && channels.some(isReplaced)) return { ...post, slideshow: 'renamed' }
  const told = post.signedOut ?? []
  const isBack = (channel: string) => {
    const key = channels.find((own) => own.channel === channel)?.key ?? ''
    return (signedIn.get(key) ?? 0) > (Date.parse(post.planned?.lastError?.at ?? '') || 0)
  }
  // The service knows it of YouTube, and of an account that was missing when the post was due.
  const all = [...away, ...told.filter((channel) => !away.includes(channel) && !isBack(channel))]
  if (news.length === 0 && all.join() === told.join()) return post
  return { ...post, signedOut: all, channels: { ...post.channels, ...Object.fromEntries(news) } }
}

/** Each brand's last list, as the service has it and as it was told. */
const lists = new Map<string, { posts: Posts; told: Posts }>()

function tellOf(workspaceId: string, posts: Posts): Posts {
  const told = posts.map(withAccounts)
  lists.set(workspaceId, { posts, told })
  return told
}

/** Whether any of them reads otherwise by now. */
function isNews(workspaceId: string): boolean {
  const { posts = [], told = [] } = lists.get(workspaceId) ?? {}
  return posts.some((post, index) => {
    const now = withAccounts(post)
    // Nearly all stay the very same.
    return now !== told[index] && JSON.stringify(now) !== JSON.stringify(told[index])
  })
}

const ASK_AGAIN_MS = 30_000
/** So long the computer itself relies on what it has found. */
const LOOK_AGAIN_MS = 300_000
const lastAsked = new Map<string, number>()

/** A phone hears nothing by itself. It asks the computer while a post seems to lack its account, or is planned. */
function askComputer(workspaceId: string, posts: Posts, onAnswer: () => void): void {
  const seemsGone = (state: ListedChannel | null | undefined) =>
    lacksAccount(state) || state?.issue === ACCOUNT_REPLACED
  const lacksOne = posts.some(
    ({ channels, signedOut, slideshow }) =>
      signedOut?.length || slideshow === 'renamed' || Object.values(channels ?? {}).some(seemsGone),
  )
  if (!lacksOne && !posts.some(isAhead)) return
  const pauseMs = lacksOne ? ASK_AGAIN_MS : LOOK_AGAIN_MS
  if (Date.now() - (lastAsked.get(workspaceId) ?? 0) < pauseMs) return
  lastAsked.set(workspaceId, Date.now())
  void look(workspaceId).then(onAnswer)
}

let isFollowing = false
const firstLooks = new Map<string, Promise<void>>()
const LONGEST_FIRST_LOOK_MS = 2000

/** A desktop program that doesn't answer holds up no list; what it says later is told then. */
function lookAtFirst(workspaceId: string, onNews: OnNews): Promise<void> {
  let isLate = false
  const answer = look(workspaceId).then(() => {
    if (isLate) onNews(workspaceId)
  })
  const limit = new Promise<void>((resolve) => {
    setTimeout(() => {
      isLate = true
      resolve()
    }, LONGEST_FIRST_LOOK_MS)
  })
  return Promise.race([answer, limit])
}

/** Adds to a brand's posts what is known of their accounts, and tells when that changes. */
export async function readPostAccounts(
  workspaceId: string,
  onNews: OnNews,
): Promise<(posts: Posts) => Posts> {
  if (runsOnPhone()) {
    return (list) => {
      const posts = tellOf(workspaceId, list)
      askComputer(workspaceId, posts, () => {
        if (isNews(workspaceId)) onNews(workspaceId)
      })
      return posts
    }
  }
  if (!isFollowing) {
    isFollowing = true
    desktopBridge()?.onAccountPreflight?.(async (news) => {
      await hear(news)
      if (isNews(news.workspaceId)) onNews(news.workspaceId)
    })
  }
  // What was found before this page was there. The first list waits for it, and so needs no correction.
  const firstLook = firstLooks.get(workspaceId) ?? lookAtFirst(workspaceId, onNews)
  firstLooks.set(workspaceId, firstLook)
  await firstLook
  return (posts) => tellOf(workspaceId, posts)
}
