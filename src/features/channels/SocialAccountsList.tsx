import { type JSX, type ReactNode, useId } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import type { MenuItem } from '../../kit/menu-items.ts'
import { LinkButton } from '../../kit/TextLink.tsx'
import type { AccountPlatform, AccountProfile } from '../../models/bridge/account-types.ts'
import { accountHandle, isVerifiedAccountStatus } from '../../models/publishing/account-handle.ts'
import { AccountConnectButton, AccountMenu, AccountPicker, AccountRow } from './AccountRow.tsx'
import { warmupRowStatus } from './account-setup.ts'
import {
  accountHandleLabel,
  accountStatusRecord,
  lastCheckedLabel,
  socialPlatformName,
} from './account-status.ts'
import type { AccountProfiles } from './use-account-profiles.ts'

/** What a host adds to the row of a channel. */
export interface RowExtras {
  stats?: ReactNode
  menuItems?: readonly MenuItem[]
  children?: ReactNode
}

interface SocialAccountsListProps
  extends Pick<AccountProfiles, 'profiles' | 'statuses' | 'checking' | 'loading' | 'error'> {
  /** False in a plain browser: nobody can sign in there. */
  native: boolean
  /** The profile in use, by platform. */
  chosen: Partial<Record<string, string | null>>
  disabled: boolean
  /** The profile or platform that something is being done for. */
  working: string
  extras?: (platform: AccountPlatform) => RowExtras
  onCheck: (profile: AccountProfile) => void
  onOpen: (profile: AccountProfile) => void
  onSelect: (profile: AccountProfile) => void
  /** Missing on the phone, like all that follow. */
  onConnect?: (platform: AccountPlatform) => void
  onAdopt?: (profile: AccountProfile, handle: string) => void
  onRemove?: (profile: AccountProfile) => void
  onCreateTikTok?: () => void
  onWarmup?: (profile: AccountProfile) => void
}

/** The brand's TikTok and Instagram accounts, one row each. */
export function SocialAccountsList(props: SocialAccountsListProps): JSX.Element {
  return (
    <>
      <PlatformRow platform="tiktok" {...props} />
      <PlatformRow platform="instagram" {...props} />
    </>
  )
}

function PlatformRow({
  platform,
  native,
  profiles,
  statuses,
  checking,
  chosen,
  loading,
  error,
  disabled,
  working,
  extras,
  ...on
}: SocialAccountsListProps & { platform: AccountPlatform }): JSX.Element {
  const { t } = useLocale()
  const name = socialPlatformName(platform)
  const own = native ? profiles.filter((profile) => profile.platform === platform) : []
  const profile = own.find(({ id }) => id === chosen[platform]) ?? own[0]
  const check = profile && statuses[profile.id]
  const isChecking = profile !== undefined && checking.includes(profile.id)
  const isTikTok = platform === 'tiktok'
  const { stats, menuItems = [], children } = extras?.(platform) ?? {}

  const action = () => {
    if (!native) return null
    if (!profile) {
      if (!on.onConnect) return null
      return (
        <>
          {isTikTok && on.onCreateTikTok && (
            <Button look="plain" size="compact" disabled={disabled} onClick={on.onCreateTikTok}>
              {t('Neues Konto erstellen')}
            </Button>
          )}
          <AccountConnectButton
            disabled={disabled && working !== platform}
            working={working === platform}
            onClick={() => on.onConnect?.(platform)}
          >
            {t('Verbinden')}
          </AccountConnectButton>
        </>
      )
    }
    const isWorking = working === profile.id
    const handle = check?.status === 'wrong-account' && on.onAdopt && check.handle?.replace(/^@/, '')
    // Whoever has only switched to their other account goes back: taken over, it would be there twice, and this one gone.
    const isOther = own.some(({ expectedHandle }) => accountHandle(expectedHandle) === accountHandle(handle))
    if (handle && !isOther) {
      return (
        <AccountConnectButton
          disabled={disabled && !isWorking}
          working={isWorking}
          onClick={() => on.onAdopt?.(profile, handle)}
        >
          {t('@{handle} verwenden', { handle })}
        </AccountConnectButton>
      )
    }
    if (!check || isChecking || isVerifiedAccountStatus(check)) return null
    return (
      <AccountConnectButton
        disabled={disabled && !isWorking}
        working={isWorking}
        onClick={() => on.onOpen(profile)}
      >
        {t('Anmelden')}
      </AccountConnectButton>
    )
  }

  const items: MenuItem[] = profile
    ? [
        { label: t('Verbindung prüfen'), onSelect: () => on.onCheck(profile) },
        { label: t('{platform} öffnen', { platform: name }), onSelect: () => on.onOpen(profile) },
        on.onConnect && {
          label: t('Weiteres Konto hinzufügen'),
          onSelect: () => on.onConnect?.(platform),
        },
        isTikTok &&
          on.onCreateTikTok && { label: t('Neues TikTok-Konto erstellen'), onSelect: on.onCreateTikTok },
        isTikTok &&
          on.onWarmup &&
          isVerifiedAccountStatus(check) && {
            label: t(warmupRowStatus(profile.warmup) ? 'Aufwärmen fortsetzen' : 'Konto aufwärmen'),
            onSelect: () => on.onWarmup?.(profile),
          },
      ]
    : []
  // Being signed out needs no further words.
  const problem = !isChecking && check?.status !== 'login-required' && check?.error
  const remove = profile &&
    on.onRemove &&
    !profile.legacy && {
      label: t('Konto entfernen'),
      danger: true,
      onSelect: () => on.onRemove?.(profile),
    }
  const sub = () => {
    if (own.length > 1) return t('{count} Konten verbunden', { count: own.length })
    if (native && loading) return t('Konten werden geladen …')
    // Nobody could say whether there are any.
    if (native && !profile && error) return t('Noch nicht geprüft')
    return t(
      native && (profile || on.onConnect) ? 'Noch nicht verbunden' : 'Anmeldung in Radarez auf deinem Mac',
    )
  }
  return (
    <AccountRow
      platform={platform}
      name={name}
      account={own.length === 1 && profile ? accountHandleLabel(profile) : undefined}
      sub={sub()}
      status={profile && accountStatusRecord(check, isChecking)}
      statusTitle={lastCheckedLabel(check?.checkedAt)}
      stats={stats}
      action={action()}
      menu={
        <AccountMenu
          label={t('Weitere Aktionen für {platform}', { platform: name })}
          items={[...items, '-', ...menuItems, '-', remove]}
          disabled={disabled}
          working={profile !== undefined && working === profile.id}
        />
      }
      picker={
        <AccountPicker
          label={t('Konto für {platform}', { platform: name })}
          value={chosen[platform]}
          disabled={disabled}
          options={own.map((option) => {
            const { label, state } = accountStatusRecord(statuses[option.id], checking.includes(option.id))
            return {
              id: option.id,
              label: accountHandleLabel(option),
              hint: t(label),
              needsYou: state === 'needs-you',
            }
          })}
          onChange={(id) => {
            const picked = own.find((option) => option.id === id)
            if (picked) on.onSelect(picked)
          }}
        />
      }
    >
      {problem && <p className="account-problem">{t(problem)}</p>}
      {isTikTok && profile && <WarmupLine profile={profile} onWarmup={on.onWarmup} />}
      {children}
    </AccountRow>
  )
}

function WarmupLine({
  profile,
  onWarmup,
}: {
  profile: AccountProfile
  onWarmup?: (profile: AccountProfile) => void
}): JSX.Element | null {
  const { t } = useLocale()
  const label = useId()
  const warmup = warmupRowStatus(profile.warmup)
  if (!warmup) return null
  const { day, days, done } = warmup
  return (
    <p className="warmup-line">
      {!done && (
        <span className="warmup-days" aria-hidden="true">
          {Array.from({ length: days }, (_, index) => (
            <i key={index} data-state={index + 1 < day ? 'past' : index + 1 === day ? 'today' : undefined} />
          ))}
        </span>
      )}
      <span id={label}>{done ? t('Aufgewärmt') : t('Aufwärmen · Tag {day} von {days}', { day, days })}</span>
      {!done && onWarmup && (
        <LinkButton aria-describedby={label} onClick={() => onWarmup(profile)}>
          {t('Weiter')}
        </LinkButton>
      )}
    </p>
  )
}
