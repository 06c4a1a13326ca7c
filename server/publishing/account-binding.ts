import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import type { PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import type { AccountTargets, StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { AccountTarget } from '../../src/models/publishing/publication-types.ts'
import { channelAdapter, isSlideshowChannel } from './channels/registry.ts'

// A publication names, for each channel, the one account it may go to. Whatever happens later is held against it.

type Bound = Pick<StoredPublication, 'accountTargets' | 'targets'>

/** Reads the accounts that a request names for these channels. */
export function normalizeAccountTargets(
  value: unknown,
  channels: readonly SlideshowChannelId[],
  { allowMissing = true }: { allowMissing?: boolean } = {},
): AccountTargets | undefined {
  if (value === undefined || value === null) {
    if (allowMissing) return undefined
    throw new AppError('Für jeden ausgewählten Kanal muss ein Kontoprofil gewählt werden.')
  }
  if (!isRecord(value)) throw new AppError('Die ausgewählten Kontoprofile sind ungültig.')
  const targets: AccountTargets = {}
  for (const channel of channels) {
    const entry = value[channel]
    if (entry === undefined || entry === null) {
      if (allowMissing) continue
      throw new AppError(`Für ${channel} muss ein Kontoprofil gewählt werden.`)
    }
    targets[channel] = readAccountTarget(entry, channel)
  }
  if (!Object.keys(value).every(isSlideshowChannel)) {
    throw new AppError('Unbekannte Plattform im Kontoprofil.')
  }
  return Object.keys(targets).length ? targets : undefined
}

function readAccountTarget(entry: unknown, channel: SlideshowChannelId): AccountTarget {
  const { profileId, expectedHandle } = isRecord(entry) ? entry : {}
  const id = typeof profileId === 'string' ? profileId.trim() : ''
  if (!/^[-\w]{1,200}$/.test(id)) throw new AppError(`Das ${channel}-Kontoprofil ist ungültig.`)
  const handle = channelAdapter(channel)?.identity(expectedHandle)
  if (!handle) throw new AppError(`Das erwartete ${channel}-Konto ist ungültig.`)
  return { profileId: id, expectedHandle: handle }
}

export function sameAccountTargets(a: AccountTargets | undefined, b: AccountTargets | undefined): boolean {
  if (!a || !b) return !a && !b
  const channels = Object.keys(a) as SlideshowChannelId[]
  return (
    channels.length === Object.keys(b).length &&
    channels.every(
      (channel) =>
        a[channel]?.profileId === b[channel]?.profileId &&
        a[channel]?.expectedHandle === b[channel]?.expectedHandle,
    )
  )
}

/** The handle that a channel must show; empty for a record of the time before account profiles. */
export function boundHandle({ accountTargets, targets }: Bound, channel: SlideshowChannelId): string {
  return accountHandle(accountTargets?.[channel]?.expectedHandle ?? targets?.[channel])
}

/** Names account and login together: what a republish must repeat, or name as changed. */
export function accountIdentity(publication: Bound, channel: SlideshowChannelId): string {
  const target = publication.accountTargets?.[channel]
  return target
    ? `profile:${target.profileId}:${target.expectedHandle}`
    : `legacy:${boundHandle(publication, channel)}`
}

/** One handle is one account, however often somebody signs in to it anew. */
export function sameChannelAccount(a: Bound, b: Bound, channel: SlideshowChannelId): boolean {
  return boundHandle(a, channel) === boundHandle(b, channel)
}

/** Refuses proof from any account but the approved one. */
export function assertReceiptAccount(
  publication: Bound,
  channel: SlideshowChannelId,
  receipt: Partial<PlatformReceipt> | null | undefined,
): void {
  const handle = boundHandle(publication, channel)
  if (!handle || accountHandle(receipt?.account) !== handle || receipt?.confirmed !== true) {
    throw new AppError('Konto und Plattformbestätigung stimmen nicht mit der Freigabe überein.')
  }
  const target = publication.accountTargets?.[channel]
  if (target && receipt.profileId !== target.profileId) {
    throw new AppError('Das bestätigte Kontoprofil stimmt nicht mit der Freigabe überein.')
  }
}

/** The canonical address of a post of the approved account; null when none is given and none is needed. */
export function validatePostUrl(
  publication: Bound,
  channel: SlideshowChannelId,
  url: unknown,
  { required }: { required: true },
): string
export function validatePostUrl(
  publication: Bound,
  channel: SlideshowChannelId,
  url: unknown,
  options?: { required?: boolean },
): string | null
export function validatePostUrl(
  publication: Bound,
  channel: SlideshowChannelId,
  url: unknown,
  { required = false }: { required?: boolean } = {},
): string | null {
  if (!url) {
    if (required) throw new AppError('Eine genaue Beitragsadresse ist erforderlich.')
    return null
  }
  const address = channelAdapter(channel)?.postUrl(textForm(url), boundHandle(publication, channel))
  if (!address) throw new AppError('Die Plattform-Bestätigung enthält keine gültige Beitragsadresse.')
  return address
}
