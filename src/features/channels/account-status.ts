import { CLOCK_TIME, getFormattingLocale, t } from '../../locales/translate.ts'
import type { AccountCheck, AccountProfile } from '../../models/bridge/account-types.ts'
import { isVerifiedAccountStatus } from '../../models/publishing/account-handle.ts'
import { makeStatus } from '../../models/status/status.ts'
import type { StatusRecord } from '../../models/status/status-types.ts'

// How the accounts of a brand are spoken of, wherever they show.

export function socialPlatformName(platform: string): string {
  return platform === 'tiktok' ? 'TikTok' : 'Instagram'
}

export function accountHandleLabel({ expectedHandle }: Pick<AccountProfile, 'expectedHandle'>): string {
  return expectedHandle ? `@${expectedHandle.replace(/^@/, '')}` : t('Konto wird beim Login übernommen')
}

export function lastCheckedLabel(time: string | null | undefined): string {
  const checkedAt = Date.parse(time ?? '')
  if (Number.isNaN(checkedAt)) return ''
  const format = new Intl.DateTimeFormat(getFormattingLocale(), {
    day: 'numeric',
    month: 'short',
    ...CLOCK_TIME,
  })
  return t('Zuletzt geprüft: {v0}', { v0: format.format(checkedAt) })
}

export function accountStatusRecord(
  check: AccountCheck | null | undefined,
  isChecking: boolean,
): StatusRecord {
  if (isVerifiedAccountStatus(check)) return makeStatus('succeeded', { label: 'Verbunden' })
  if (isChecking) return makeStatus('running', { label: 'Wird geprüft …' })
  switch (check?.status) {
    case undefined:
      return makeStatus('waiting', { label: 'Noch nicht geprüft' })
    case 'disconnected':
      return makeStatus('waiting', { label: 'Nicht verbunden' })
    case 'wrong-account':
      return makeStatus('needs-you', { label: 'Anderes Konto geöffnet' })
    case 'verification-required':
      return makeStatus('needs-you', { label: 'Prüfung nötig' })
    default:
      return makeStatus('needs-you', { label: 'Erneut anmelden' })
  }
}
