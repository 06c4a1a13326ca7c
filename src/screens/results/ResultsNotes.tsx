import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { accountLabel } from '../../models/results/insights.ts'
import {
  PLATFORM_IDS,
  PLATFORM_NAMES,
  type PlatformInfos,
  type ResultPlatform,
  type ResultPost,
} from '../../models/results/result-types.ts'
import type { ResultsFilters } from '../../models/results/results-model.ts'
import { CHANNEL_STATUS, channelIssues, syncMessageKey } from '../../models/results/sync-status.ts'
import { makeStatus } from '../../models/status/status.ts'
import type { LiveSyncs, SyncNotice } from './use-results.ts'

export const CHANNEL_SETTINGS = '#settings?section=accounts'

const LINK_TITLES: Readonly<Record<string, string>> = {
  'not-connected': '{platform} unter Einstellungen › Kanäle verbinden',
  sandbox: '{platform}: Testmodus – Details unter Einstellungen › Kanäle',
}
const ACCOUNT_CODES: readonly string[] = ['account-mismatch', 'account-unknown']

/** What its accounts lack, each with its way out. */
export function ChannelIssueList({
  platforms,
  live,
  onRetry,
}: {
  platforms: PlatformInfos
  live: LiveSyncs
  onRetry: (channel: ResultPlatform) => void
}): JSX.Element | null {
  const { t } = useLocale()
  const issues = channelIssues(platforms, live)
  if (issues.length === 0) return null
  return (
    <ul className="results-issues" aria-label={t('Konten, die dich brauchen')}>
      {issues.map(({ channel, status, code, saved }) => {
        const { chip, label, action } = CHANNEL_STATUS[status] ?? CHANNEL_STATUS.error
        const platform = PLATFORM_NAMES[channel]
        const detail = code ? syncMessageKey(code) : undefined
        const values = { platform, count: saved ?? 0 }
        const shown = <StatusChip status={makeStatus(chip, { label, detail, values })} />
        return (
          <li key={channel}>
            {action === 'settings' ? (
              <a
                href={CHANNEL_SETTINGS}
                title={t(LINK_TITLES[status] ?? '{platform} unter Einstellungen › Kanäle neu verbinden', {
                  platform,
                })}
              >
                {shown}
              </a>
            ) : action === 'retry' ? (
              <button
                type="button"
                title={t('{platform} erneut synchronisieren', { platform })}
                onClick={() => onRetry(channel)}
              >
                {shown}
              </button>
            ) : (
              shown
            )}
          </li>
        )
      })}
    </ul>
  )
}

/** Says so where posts of another brand's account are left out, or mixed in. */
export function BrandScopeNote({
  posts,
  platforms,
  accounts,
  onAccounts,
}: {
  /** Of accounts that belong to another brand. */
  posts: readonly ResultPost[]
  platforms: PlatformInfos
  accounts: ResultsFilters['accounts']
  onAccounts: (accounts: ResultsFilters['accounts']) => void
}): JSX.Element | null {
  const { t } = useLocale()
  if (posts.length === 0) return null
  const channels = PLATFORM_IDS.filter((id) => posts.some(({ channel }) => channel === id))
  const brands = channels.flatMap((id) => (platforms[id]?.brand?.otherBrands ?? []).map(({ name }) => name))
  const values = {
    n: posts.length,
    accounts: [...new Set(channels.map((id) => accountLabel(platforms, id) ?? PLATFORM_NAMES[id]))].join(
      ', ',
    ),
    brands: [...new Set(brands.filter(Boolean))].join(', ') || t('einer anderen Marke'),
  }
  const isMixed = accounts === 'all'
  return (
    <p className="results-note" data-tone={isMixed ? 'warn' : 'info'}>
      {isMixed
        ? t(
            'Diese Auswahl mischt Marken: {n} importierte Beiträge von {accounts} gehören zu {brands}.',
            values,
          )
        : t(
            '{n} importierte Beiträge von {accounts} sind ausgeblendet: Das Konto gehört zu {brands}.',
            values,
          )}
      <Button look="plain" size="compact" onClick={() => onAccounts(isMixed ? 'brand' : 'all')}>
        {isMixed ? t('Nur diese Marke') : t('Trotzdem einbeziehen')}
      </Button>
    </p>
  )
}

/** What the last sync has to say. */
export function SyncNotices({ notices }: { notices: readonly SyncNotice[] }): JSX.Element | null {
  const { t } = useLocale()
  if (notices.length === 0) return null
  const needsSettings = notices.some(
    ({ status, code }) => status === 'reauth' || ACCOUNT_CODES.includes(code),
  )
  const tone = (['err', 'warn'] as const).find((each) => notices.some((notice) => notice.tone === each))
  return (
    <div className="results-note" data-tone={tone ?? 'info'} role="status">
      {[...new Set(notices.map(({ text, channel }) => t(text, { platform: PLATFORM_NAMES[channel] })))].map(
        (text) => (
          <span key={text}>{text}</span>
        ),
      )}
      {needsSettings && <a href={CHANNEL_SETTINGS}>{t('Einstellungen › Kanäle öffnen')}</a>}
    </div>
  )
}

/** No results, and a way to try again; or, beside them, what is wrong with an account. */
export function ResultsError({ text, onRetry }: { text: string; onRetry?: () => void }): JSX.Element | null {
  const { t } = useLocale()
  if (!text) return null
  const action = onRetry ? (
    <Button size="compact" onClick={onRetry}>
      {t('Erneut versuchen')}
    </Button>
  ) : (
    <a className="button button-neutral button-compact" href={CHANNEL_SETTINGS}>
      {t('Einstellungen › Kanäle öffnen')}
    </a>
  )
  return <ErrorBanner title={text} action={action} />
}
