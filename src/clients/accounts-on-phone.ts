import type { ListedPublication } from '../models/publishing/listed-publication.ts'
import { lacksAccount, takeNews, withAccountsBack } from './accounts-back.ts'
import { desktopBridge } from './desktop-bridge.ts'

const ASK_AGAIN_MS = 30_000
const lastAsked = new Map<string, number>()

/** A phone hears nothing by itself. It asks the computer while a post seems to lack its account. */
export function askForAccounts(
  workspaceId: string,
  posts: readonly ListedPublication[],
  onNews: (workspaceId: string) => void,
): void {
  const isWanted = posts.some(({ channels }) => Object.values(channels ?? {}).some(lacksAccount))
  if (!isWanted || Date.now() - (lastAsked.get(workspaceId) ?? 0) < ASK_AGAIN_MS) return
  lastAsked.set(workspaceId, Date.now())
  desktopBridge()
    ?.getAccountPreflight?.({ workspaceId })
    .then(
      (news) => {
        takeNews(news)
        if (posts.some((post) => withAccountsBack(post) !== post)) onNews(workspaceId)
      },
      () => {},
    )
}
