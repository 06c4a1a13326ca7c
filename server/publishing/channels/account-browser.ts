import { textForm } from '../../../src/models/core/text.ts'
import { parseWebAddress } from '../../../src/models/core/web-address.ts'
import { accountHandle } from '../../../src/models/publishing/account-handle.ts'
import type { ChannelCapabilities } from '../../../src/models/publishing/channel-capabilities.ts'
import type { PlatformReceipt } from '../../../src/models/publishing/desktop-run.ts'
import { PICTURES_GONE } from '../../../src/models/publishing/publication-issues.ts'
import type { ChannelId } from '../../../src/models/publishing/publication-types.ts'
import { type ChannelAdapter, type ErrorEntry, NotSentError, type SendResult } from './contract.ts'

// Shared by TikTok and Instagram. The desktop program posts to them in the person's own signed-in window; the
// service checks addresses and reads what is reported.

type PostUrl = ChannelAdapter['postUrl']

/** A post of another account, a profile page or an address with tracking never counts as the post. */
export function postUrlValidator({ postUrl }: ChannelCapabilities): PostUrl {
  return (value, account) => {
    const address = parseWebAddress(textForm(value))
    if (!address) return null
    const handle = accountHandle(account)
    if (postUrl.path.includes('{handle}') && !handle) return null
    const path = new RegExp(postUrl.path.replace('{handle}', () => handle.replace(/[^a-z0-9_]/g, '\\$&')))
    const { origin, pathname, search, hash, username, password } = address
    const hasExtras = Boolean(search || hash || username || password)
    return origin === postUrl.origin && !hasExtras && path.test(pathname) ? address.href : null
  }
}

/** People copy links with mobile hosts, handles and tracking. */
export function pastedUrlNormalizer({ id, postUrl }: ChannelCapabilities, exactPostUrl: PostUrl): PostUrl {
  return (value, handle) => {
    const address = parseWebAddress(textForm(value).trim())
    if (address?.protocol !== 'https:' || address.port) return null
    const host = address.hostname.replace(/^m\./, 'www.')
    if (`https://${host.startsWith('www.') ? host : `www.${host}`}` !== postUrl.origin) return null
    if (id !== 'instagram') {
      return exactPostUrl(`${postUrl.origin}${address.pathname.replace(/\/$/, '')}`, handle)
    }
    const post = /^\/(?:[A-Za-z0-9_.]+\/)?(p|reel)\/([\w-]+)\/?$/.exec(address.pathname)
    return post ? exactPostUrl(`${postUrl.origin}/${post[1]}/${post[2]}/`, handle) : null
  }
}

export function identityFor({ handle }: ChannelCapabilities): ChannelAdapter['identity'] {
  const pattern = new RegExp(handle?.pattern ?? '$.')
  return (value) => {
    const name = accountHandle(value)
    return pattern.test(name) ? name : null
  }
}

export function validateSlideshow(
  { label, formats, images, caption: limits }: ChannelCapabilities,
  { imageCount, caption, format }: { imageCount?: unknown; caption?: unknown; format?: string },
): string[] {
  const problems: string[] = []
  if (format && !formats.includes(format)) problems.push(`${label} unterstützt dieses Format nicht.`)
  const { min = 0, max = 0 } = images ?? {}
  if (!Number.isInteger(imageCount) || Number(imageCount) < min || Number(imageCount) > max) {
    problems.push(`${label} braucht ${min}–${max} Slides.`)
  }
  if (caption !== undefined) {
    const { length } = textForm(caption).trim()
    if (length < (limits.min ?? 0) || length > limits.max) {
      problems.push(`${label}: Beschreibung muss ${limits.min}–${limits.max} Zeichen enthalten.`)
    }
  }
  return problems
}

/** What the desktop program reports of a channel. `sentBefore`: its final click may already have happened. */
export interface DesktopOutcome {
  status: string
  sentBefore?: boolean
  receipt?: PlatformReceipt | null
  error?: unknown
}

export function interpretDesktopEvent({
  status,
  sentBefore,
  receipt = null,
  error = null,
}: DesktopOutcome): SendResult | null {
  const proof = receipt && { ...receipt }
  switch (status) {
    case 'published':
      return {
        outcome: 'accepted',
        sent: true,
        receipt: proof,
        ...(receipt?.followUp ? { followUp: receipt.followUp } : {}),
      }
    case 'pending-review':
      return { outcome: 'pending', sent: true, receipt: proof }
    case 'blocked':
      return sentBefore === true
        ? { outcome: 'unknown', sent: true, error }
        : { outcome: 'rejected', sent: false, error }
    case 'uncertain':
      return { outcome: 'unknown', sent: true, error }
    default:
      return null
  }
}

type TransportStep = (request: Record<string, unknown>) => unknown
interface AccountRequest {
  transport?: Partial<Record<'openAccount' | 'send' | 'readBack' | 'finalize' | 'recentPosts', TransportStep>>
  profileId?: string
  manifest?: unknown
  account?: string
  limit?: number
}

type Forwarding = Pick<
  ChannelAdapter,
  'connect' | 'checkScopes' | 'send' | 'checkStatus' | 'finalize' | 'metrics' | 'recentPosts'
>

/** Hands every step on to whoever holds the account's window; the service itself has none. */
export function accountBrowserOperations(platform: ChannelId): Forwarding {
  async function forward(
    { transport }: AccountRequest,
    step: keyof NonNullable<AccountRequest['transport']>,
    request: Record<string, unknown>,
    // biome-ignore lint/suspicious/noExplicitAny: the transport answers in the form of the operation it stands for.
  ): Promise<any> {
    const run = transport?.[step]
    if (!run) {
      throw new NotSentError(`Der Kanal ${platform} ist nur in der Mac-App verfügbar.`, {
        code: 'no-transport',
      })
    }
    return run({ platform, ...request })
  }
  return {
    connect: (request: AccountRequest) => forward(request, 'openAccount', { profileId: request.profileId }),
    checkScopes: ({ granted }) => ({
      ok: true,
      missing: [],
      granted: Array.isArray(granted) ? granted : [],
    }),
    send: (request: AccountRequest) => forward(request, 'send', { manifest: request.manifest }),
    checkStatus: (request: AccountRequest, state) =>
      forward(request, 'readBack', { manifest: request.manifest, state }),
    finalize: async (request: AccountRequest, state) =>
      request.transport?.finalize
        ? forward(request, 'finalize', { manifest: request.manifest, state })
        : { receipt: state?.receipt ?? null },
    metrics: () => null,
    recentPosts: (request: AccountRequest) =>
      forward(request, 'recentPosts', { account: request.account, limit: request.limit ?? 6 }),
  }
}

// The desktop program's own sentences, which both channels share.

const accountRemoved: ErrorEntry = {
  code: 'account-missing',
  kind: 'reconnect',
  match: /Kontoprofil nicht gefunden/i,
  message:
    'Das Konto dieses Beitrags ist nicht mehr verbunden. Verbinde es wieder und setze den Beitrag dann fort.',
}

/** Signing in again can't help: the login is there, under its new name. */
const accountRenamed: ErrorEntry = {
  code: 'account-renamed',
  kind: 'fix-content',
  match: /Manifest-Zielkonto stimmt nicht mit dem gewählten Kontoprofil/i,
  message:
    'Das Konto heißt jetzt anders als bei der Freigabe. Es wurde nichts gesendet. Wähle „Erneut senden“, dann geht der Beitrag an das jetzige Konto.',
}

/** They are of an earlier computer, or were cleared away by somebody. */
const picturesGone: ErrorEntry = {
  code: 'slides-missing',
  kind: 'fix-content',
  match:
    /Bilder stimmen nicht mehr mit der Freigabe|optimierte Bild stimmt nicht mit der Freigabe|gespeicherten Bilder dieses Beitrags fehlen/i,
  message: PICTURES_GONE,
}

const cancelledByPerson: ErrorEntry = {
  code: 'cancelled',
  kind: 'retry-safe',
  match: /Von dir abgebrochen/i,
  message: 'Von dir abgebrochen. Es wurde nichts gesendet.',
}
const dryRun: ErrorEntry = {
  code: 'dry-run',
  kind: 'retry-safe',
  match: /^Testlauf/i,
  message: 'Testlauf: alles bis vor dem Senden geprüft. Es wurde nichts gesendet.',
}

/** Nobody here knows what a page will ask or call its buttons next: its owner sees it. */
export const pageDiffers: ErrorEntry = {
  code: 'page-differs',
  kind: 'retry-safe',
  match:
    /ist eine Frage offen|Veröffentlichungs-Button ist nicht eindeutig bereit|Eingabefeld fehlt|Beschriftungsfeld konnte nicht|Profilmenü ist nicht bereit|nach dem Upload noch nicht bereit|nach Weiter nicht in den nächsten Schritt|KI-Einstellung wurde nicht bestätigt|nicht als Änderung bestätigt|haben sich vor dem Senden geändert|Plattform-Schritt .*Zeitüberschreitung/,
  message:
    'Im Kontofenster ist etwas anders als sonst. Es wurde nichts gesendet. Öffne das Konto und beantworte, was dort gefragt wird, dann setze den Kanal fort. Hilft das nicht, poste dort von Hand.',
}

/** What keeps a post at home before its channel has a say. */
export const neverSent: readonly ErrorEntry[] = [
  cancelledByPerson,
  dryRun,
  accountRemoved,
  accountRenamed,
  picturesGone,
]
/** Probably not sent, but only the account can tell. */
export const signInAfterSend: ErrorEntry = {
  code: 'sign-in-after-send',
  kind: 'reconnect',
  match: /nach dem letzten Klick eine neue Anmeldung/i,
  message:
    'Beim Senden wurde eine neue Anmeldung verlangt. Melde dich an und sieh im Konto nach, ob der Beitrag online ist, bevor du ihn erneut sendest.',
}
export const SECURITY_CHECK =
  /Anmeldung oder Sicherheitsprüfung|verification-required|captcha|security.?check|login-required/i
export const WRONG_ACCOUNT =
  /Zielkonto nicht bestätigt|Manifest-Zielkonto|gehört nicht zum gewählten Kontoprofil|mismatch|wrong.account/i
export const PAGE_NOT_LOADED =
  /sicheren Navigationsversuchen nicht geladen|^(?:Error: )?(?:net::)?ERR_[A-Z_]+|Kontofenster ist nicht verfügbar|Kontofenster hat die erlaubte Plattform verlassen/i
