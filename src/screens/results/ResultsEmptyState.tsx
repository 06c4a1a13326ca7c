import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { useAccountProfiles } from '../../features/channels/use-account-profiles.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { Skeleton } from '../../kit/Skeleton.tsx'
import {
  metricOf,
  PLATFORM_NAMES,
  type PlatformInfo,
  type ResultPlatform,
} from '../../models/results/result-types.ts'
import { isForeignAccount, type ResultsFilters } from '../../models/results/results-model.ts'
import type { ResultsState } from '../../models/results/results-state.ts'
import { wayToNumbers } from '../../models/results/sync-status.ts'
import { CHANNEL_SETTINGS } from './ResultsNotes.tsx'

interface Explanation {
  title: string
  text: string
  link: string
  href: string
}

const NOT_OFFERED: Explanation = {
  title: '{platform}-Zahlen sind noch nicht verfügbar',
  text: '{platform} hat den Zugriff auf Kennzahlen für Radarez noch nicht freigeschaltet. Deine {platform}-Beiträge findest du unter Beiträge › Veröffentlicht.',
  link: 'Zu den Veröffentlichungen',
  href: '#published-library',
}
const TEST_MODE: Explanation = {
  title: '{platform}-Zahlen: Testmodus',
  text: 'Die Verbindung läuft im Testmodus. {platform} liefert dort nur Zahlen freigeschalteter Testkonten.',
  link: 'Kanäle verwalten',
  href: CHANNEL_SETTINGS,
}
const EXPIRED: Explanation = {
  title: '{platform} neu verbinden',
  text: 'Die Verbindung ist abgelaufen. Melde dich einmal neu an, dann erscheinen die Zahlen wieder.',
  link: 'Neu verbinden',
  href: CHANNEL_SETTINGS,
}
const NOT_CONNECTED: Explanation = {
  title: '{platform} ist nicht verbunden',
  text: 'Verbinde dein {platform}-Konto, damit Aufrufe und Interaktionen hier erscheinen.',
  link: 'Kanäle verbinden',
  href: CHANNEL_SETTINGS,
}

/** Which accounts there are is enough: the sync finds out whether they are still signed in. */
const NO_CHECKS = { open: true, platforms: [], choice: {} }

/** Why a platform has no numbers, if its connection is the reason. */
function explanationFor(channel: ResultPlatform, info: PlatformInfo | undefined): Explanation | null {
  if (!info) return null
  // TikTok's numbers come with the account that posts.
  if (info.configured === false && channel !== 'tiktok') return NOT_OFFERED
  if (!info.connected) return NOT_CONNECTED
  if (info.sandbox) return TEST_MODE
  return info.status === 'reauth' ? EXPIRED : null
}

export function ResultsEmptyState({
  state,
  filters,
  syncing,
  foundNothing,
  onShowAll,
  onSync,
}: {
  state: ResultsState
  filters: ResultsFilters
  syncing: boolean
  /** The last sync ended without numbers, and without a fault. */
  foundNothing: boolean
  onShowAll: () => void
  onSync: () => void
}): JSX.Element {
  const { t } = useLocale()
  const { platform, period, source } = filters
  /** TikTok's numbers come with the account that posts, and the service hears of it with the first ones. */
  const { profiles } = useAccountProfiles({ ...NO_CHECKS, workspaceId: activeWorkspaceId() })
  const hasAccount = profiles.some((own) => own.platform === 'tiktok' && own.expectedHandle !== '')
  const hasTikTok = hasAccount || state.posts.some(({ channel }) => channel === 'tiktok')
  const explanation =
    platform === 'all' || (platform === 'tiktok' && hasTikTok)
      ? null
      : explanationFor(platform, state.platforms[platform])
  if (explanation && platform !== 'all') {
    const values = { platform: PLATFORM_NAMES[platform] }
    return (
      <EmptyState
        role="status"
        title={t(explanation.title, values)}
        text={t(explanation.text, values)}
        action={
          <>
            <a className="button button-neutral" href={explanation.href}>
              {t(explanation.link)}
            </a>
            <Button look="plain" onClick={onShowAll}>
              {t('Alle Plattformen zeigen')}
            </Button>
          </>
        }
      />
    )
  }
  if (state.posts.some((post) => metricOf(post, 'views') !== undefined)) {
    const isFiltered = period !== 'all' || platform !== 'all' || source !== 'all'
    return (
      <EmptyState
        role="status"
        title={t('Keine gemessenen Beiträge für diese Auswahl')}
        text={
          isFiltered
            ? t('Wähle einen längeren Zeitraum oder eine andere Plattform.')
            : // Those of another brand are told of above.
              !state.posts.every(isForeignAccount) &&
              t('Für diese Beiträge liefern die Plattformen noch keine Aufrufe.')
        }
        action={isFiltered && <Button onClick={onShowAll}>{t('Filter zurücksetzen')}</Button>}
      />
    )
  }
  const way = wayToNumbers(state.platforms, { hasTikTok, foundNothing })
  return (
    <EmptyState
      role="status"
      title={t('Noch keine Zahlen')}
      text={
        !way
          ? t('Für diese Beiträge liefern die Plattformen noch keine Aufrufe.')
          : way === 'sync'
            ? t('Synchronisiere deine Kanäle, um deine Beiträge und ihre Zahlen zu sehen.')
            : t('Verbinde TikTok, Instagram oder YouTube, um deine Beiträge und ihre Zahlen zu sehen.')
      }
      action={
        way === 'sync' ? (
          <Button look="primary" busy={syncing} onClick={onSync}>
            {t('Alle synchronisieren')}
          </Button>
        ) : (
          way && (
            <a className="button button-primary" href={CHANNEL_SETTINGS}>
              {t('Kanäle verbinden')}
            </a>
          )
        )
      }
    />
  )
}

/** The page's own shape while its numbers are on their way. */
export function ResultsLoading(): JSX.Element {
  const { t } = useLocale()
  return (
    <div className="results-loading" role="status" aria-label={t('Ergebnisse werden geladen …')}>
      <Skeleton className="results-loading-hero" />
      <Skeleton />
      <Skeleton />
      <Skeleton />
    </div>
  )
}
