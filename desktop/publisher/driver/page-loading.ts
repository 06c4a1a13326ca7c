import type { WebContentsView } from 'electron'
import type { AccountPlatform } from '../../../src/models/bridge/account-types.ts'
import { messageOf } from '../../../src/models/core/app-error.ts'
import { parseWebAddress } from '../../../src/models/core/web-address.ts'
import { accountOrigin } from '../../accounts/account-platforms.ts'
import { withinTime } from '../../bounded.ts'
import { addressOf, livePage } from '../../window/page-tools.ts'
import type { LoadPage } from '../channel-run.ts'
import { TRANSIENT_NAVIGATION } from '../publisher-settings.ts'
import { checkCancelled, pause, unlessCancelled } from './steps.ts'

const uploadPath = /^\/tiktokstudio\/upload\/?$/i
const postPath = /^\/@[\w.]+\/(?:photo|video)\/\d+\/?$/i
const detour = /\/(?:login|challenge|verify)(?:\/|$)/i

function isSamePath(a: string, b: string): boolean {
  const [path, other] = [a, b].map((address) => parseWebAddress(address)?.pathname.replace(/\/$/, ''))
  return path !== undefined && path === other
}

/** Whether the page that is there counts as the one that was asked for. */
export function reachedPlatformPage(platform: AccountPlatform, target: string, current: string): boolean {
  const [wanted, there] = [parseWebAddress(target), parseWebAddress(current)]
  if (!wanted || !there || !accountOrigin(platform, current) || wanted.origin !== there.origin) return false
  if (uploadPath.test(wanted.pathname)) return uploadPath.test(there.pathname)
  if (postPath.test(wanted.pathname)) return isSamePath(target, current)
  return !detour.test(there.pathname)
}

interface PageLoad {
  view: WebContentsView
  platform: AccountPlatform
  url: string
  load: LoadPage
  attempts?: number
  retryDelayMs?: number
  settleChecks?: number
  timeoutMs?: number
}

/** Loads a page of the platform, again when the network or the platform got in the way. */
export async function loadPlatformPage({
  view,
  platform,
  url,
  load,
  attempts = 3,
  retryDelayMs = 700,
  settleChecks = 4,
  timeoutMs = 25_000,
}: PageLoad): Promise<{ recovered: boolean; url: string; attempts: number }> {
  let failure: unknown
  const before = addressOf(view)
  for (let attempt = 1; attempt <= attempts; attempt++) {
    try {
      await unlessCancelled(withinTime(load(view, url), timeoutMs, 'Platform navigation timed out'))
      return { recovered: attempt > 1, url: addressOf(view) || url, attempts: attempt }
    } catch (error) {
      failure = error
      const message = messageOf(error)
      const isTransient = TRANSIENT_NAVIGATION.test(message)
      if (!isTransient || /timed out/i.test(message)) livePage(view)?.stop()
      if (!isTransient) throw error
    }
    // The page may have arrived all the same. The one before, which a hanging load leaves there, is another.
    for (let check = 0; check < settleChecks; check++) {
      const current = addressOf(view)
      const isLeft = current !== before || isSamePath(url, current)
      if (isLeft && reachedPlatformPage(platform, url, current)) {
        return { recovered: true, url: current, attempts: attempt }
      }
      checkCancelled()
      await pause(retryDelayMs)
    }
  }
  const name = platform === 'tiktok' ? 'TikTok' : 'Instagram'
  const reason = messageOf(failure)
  throw new Error(
    `${name} konnte nach ${attempts} sicheren Navigationsversuchen nicht geladen werden: ${reason}`,
    { cause: failure },
  )
}
