import type { Session, WebContents } from 'electron'
import { parseWebAddress } from '../../src/models/core/web-address.ts'
import { isLoginUrl, isPinterestUrl } from '../../src/models/pinterest/pinterest-address.ts'

// What every embedded platform page shares: who it takes us for, and what it may use.

const STORAGE_ACCESS = ['storage-access', 'top-level-storage-access']
const RECAPTCHA_HOSTS = ['www.recaptcha.net', 'recaptcha.net', 'www.google.com']
const FALLBACK_PLATFORM = '(Macintosh; Intel Mac OS X 10_15_7)'
/** The picture platform's sign-in card, in CSS pixels. */
const LOGIN_MIN = { width: 1060, height: 720 }
const SMALLEST_ZOOM = 0.67

/** The reduced form that desktop Chrome sends, without any name of ours. */
export function chromeUserAgent(defaultAgent: string, chromeVersion?: string): string {
  const platform = /^Mozilla\/5\.0 (\([^)]*\))/.exec(defaultAgent)?.[1] ?? FALLBACK_PLATFORM
  const major = /^\d+/.exec(chromeVersion ?? '')?.[0] ?? /Chrome\/(\d+)/.exec(defaultAgent)?.[1]
  if (!major) throw new Error('Chromium version unknown.')
  return `Mozilla/5.0 ${platform} AppleWebKit/537.36 (KHTML, like Gecko) Chrome/${major}.0.0.0 Safari/537.36`
}

/** The picture platform takes the runtime's own agent for a robot; all others keep seeing it unchanged. */
export function userAgentFor(address: string, defaultAgent: string, chromeAgent: string): string {
  return isPinterestUrl(address) ? chromeAgent : defaultAgent
}

export function isRecaptchaFrame(address: unknown): boolean {
  const url = parseWebAddress(address)
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return false
  return RECAPTCHA_HOSTS.includes(url.hostname) && /^\/recaptcha(?:\/|$)/.test(url.pathname)
}

interface PermissionQuestion {
  permission: string
  /** Address of the frame that asks. */
  requestingUrl: unknown
  topUrl: unknown
}

/** Only the picture platform's captcha gets anything: its own cookies. */
export function permissionAllowed({ permission, requestingUrl, topUrl }: PermissionQuestion): boolean {
  return STORAGE_ACCESS.includes(permission) && isRecaptchaFrame(requestingUrl) && isPinterestUrl(topUrl)
}

/** A partition keeps only the handlers installed last, so every view on it installs these same ones. */
export function installPermissionRule(session: Session): void {
  const topOf = (contents: WebContents | null) => contents?.getURL() || undefined
  session.setPermissionRequestHandler((contents, permission, callback, { requestingUrl }) =>
    callback(permissionAllowed({ permission, requestingUrl, topUrl: topOf(contents) })),
  )
  session.setPermissionCheckHandler((contents, permission, requestingOrigin, details) =>
    permissionAllowed({
      permission,
      requestingUrl: details.requestingUrl ?? requestingOrigin,
      topUrl: topOf(contents) ?? details.embeddingOrigin,
    }),
  )
}

/** Shrinks the picture platform's sign-in card until it fits. */
export function pinterestLoginZoom(
  address: string,
  { width, height }: { width?: number; height?: number },
): number {
  if (!isLoginUrl(address) || !isPinterestUrl(address)) return 1
  const fitting = Math.min(
    1,
    (width || LOGIN_MIN.width) / LOGIN_MIN.width,
    (height || LOGIN_MIN.height) / LOGIN_MIN.height,
  )
  return Math.max(SMALLEST_ZOOM, Math.round(fitting * 100) / 100)
}
