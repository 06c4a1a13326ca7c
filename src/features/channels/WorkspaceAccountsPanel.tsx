/*
 * Shows the TikTok and Instagram accounts of one brand and holds the state behind connecting,
 * checking, choosing, setting up and removing them. Profiles and their statuses come from
 * useAccountProfiles; the choice for each platform comes from the host or else from the remembered
 * defaults, which also follow WORKSPACE_UPDATED events. Actions such as checking, opening and
 * connecting go through one wrapper that marks what is busy and turns a failure into the panel's
 * error. Effects also work without a click: they choose a lone verified account, report the
 * accounts in use and lead a guided sign-in. Removal is a series of steps that can be taken up
 * again after a failure.
 */
import { type JSX, useEffect, useEffectEvent, useRef, useState } from 'react'
import {
  type AccountChoice,
  readSocialAccountDefaults,
  saveSocialAccountDefault,
} from '../../clients/account-preflight-client.ts'
import { forgetChannelAccount, saveWorkspaceChannel } from '../../clients/brand-channels.ts'
import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { activeWorkspaceId, WORKSPACE_UPDATED } from '../../clients/workspace-scope.ts'
import { ConfirmDialog } from '../../kit/ConfirmDialog.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import type { AccountPlatform, AccountProfile } from '../../models/bridge/account-types.ts'
import { recordOf } from '../../models/core/json.ts'
import { accountHandle, isVerifiedAccountStatus } from '../../models/publishing/account-handle.ts'
import { AccountSetupGuide } from './AccountSetupGuide.tsx'
import { setupErrorMessage } from './account-setup.ts'
import { accountHandleLabel, socialPlatformName } from './account-status.ts'
import { beginAccount } from './begin-account.ts'
import { KeptAutomations } from './KeptAutomations.tsx'
import { type RowExtras, SocialAccountsList } from './SocialAccountsList.tsx'
import { useAccountProfiles } from './use-account-profiles.ts'
import { useConfirmedWork } from './use-confirmed-work.ts'
import { WaitingPosts } from './WaitingPosts.tsx'

const PLATFORMS: readonly AccountPlatform[] = ['tiktok', 'instagram']

interface WorkspaceAccountsPanelProps {
  /** Nothing is loaded or checked before. */
  open: boolean
  /** A slideshow is being made: no account is opened or checked meanwhile. */
  busy?: boolean
  workspaceId?: string
  extras?: (platform: AccountPlatform) => RowExtras
  /** The host's own choice; it then saves it, too. */
  selectedProfiles?: AccountChoice
  onSelectProfile?: (platform: AccountPlatform, profileId: string) => void
  /** Leads the user to sign in here. */
  guidedPlatform?: AccountPlatform | null
  /** Another number leads there once more. */
  guidedTurn?: number
  /** Told about the accounts in use whenever they change. */
  onState?: (state: AccountsState) => void
}

/** The account of each platform that the brand posts with, if there is one by now, and whether it is signed in. */
export type AccountsState = Readonly<Partial<Record<AccountPlatform, { name: string; isReady: boolean }>>>

/** The TikTok and Instagram accounts of a brand: connecting, checking, choosing and removing them. */
export function WorkspaceAccountsPanel({
  open,
  busy = false,
  workspaceId = activeWorkspaceId(),
  extras,
  selectedProfiles,
  onSelectProfile,
  guidedPlatform = null,
  guidedTurn = 0,
  onState,
}: WorkspaceAccountsPanelProps): JSX.Element {
  const { t } = useLocale()
  const desktop = desktopBridge()
  const [defaults, setDefaults] = useAccountDefaults(workspaceId)
  // The host's choice replaces the defaults as a whole. They are not merged, so a platform left
  // out of selectedProfiles counts as not chosen, even if a default is remembered for it.
  const choice = selectedProfiles ?? defaults
  const accounts = useAccountProfiles({ workspaceId, open, platforms: PLATFORMS, choice, busy })
  const { profiles, statuses } = accounts
  /** A profile, or the platform that gets a new one. */
  const [working, setWorking] = useState('')
  const [error, setError] = useState('')
  // Holds the profile itself, not its id: the reload during a removal takes it off the list while
  // the dialog still shows it.
  const [removal, setRemoval] = useState<AccountProfile | null>(null)
  const [guide, setGuide] = useState<{ mode: 'create' | 'warmup'; profileId?: string } | null>(null)

  // Runs one action at a time and drops a call made while another one works. A failure ends up in
  // the error state and isn't thrown on, so callers may leave the promise alone. The mark is
  // cleared on either outcome, otherwise the list would stay disabled.
  const act = async (what: string, failure: string, action: () => Promise<unknown>) => {
    if (working || busy) return
    setWorking(what)
    setError('')
    try {
      await action()
    } catch (reason) {
      setError(setupErrorMessage(reason, failure))
    } finally {
      setWorking('')
    }
  }
  // The brand's record comes first. If that fails, the remembered default and the state keep their
  // old value, and the caller gets the rejection.
  const save = async (platform: AccountPlatform, profileId: string) => {
    await saveWorkspaceChannel(platform, profileId, workspaceId)
    setDefaults(saveSocialAccountDefault(platform, profileId, workspaceId))
  }
  // With a host handler nothing is saved or marked as busy here; the host does the saving.
  const select = (platform: AccountPlatform, profileId: string) =>
    onSelectProfile
      ? onSelectProfile(platform, profileId)
      : void act(profileId, 'Deine Auswahl konnte nicht gespeichert werden.', () => save(platform, profileId))
  const openPage = ({ id, platform }: AccountProfile) =>
    act(id, t('{v0} konnte nicht geöffnet werden.', { v0: socialPlatformName(platform) }), () =>
      accounts.openPage(id),
    )
  // The platform serves as the busy mark because there is no profile id yet. The page is opened
  // through accounts.openPage, not through the panel's own openPage, so that the whole sequence
  // shares one mark and one failure text.
  const connect = (platform: AccountPlatform) =>
    act(platform, 'Konto konnte nicht hinzugefügt werden.', async () => {
      const profile = await beginAccount(platform, workspaceId)
      // Without a profile there is nothing to reload or open; the throw sends this text through
      // the same error path as a real failure.
      if (!profile) throw new Error('Anmeldung in Radarez auf deinem Mac')
      await accounts.reload()
      await accounts.openPage(profile.id)
    })

  // A brand's only account is the one it posts with; nobody has to choose it.
  const unchosen = PLATFORMS.flatMap((platform) => {
    // Yields at most one profile for each platform. A choice counts only while its profile is
    // still listed, so the id of an account that is gone is treated like no choice.
    const own = profiles.filter((profile) => profile.platform === platform)
    if (own.some(({ id }) => id === choice[platform])) return []
    // A remembered default wins even among several accounts. Without one, a single account is
    // taken, while two accounts A and B give undefined and wait for the user.
    const only = own.find(({ id }) => id === defaults[platform]) ?? (own.length === 1 ? own[0] : undefined)
    return only && isVerifiedAccountStatus(statuses[only.id]) ? [only] : []
  })
  // As an effect event it sees the newest list without being a dependency. It saves without the
  // action wrapper, so nothing is marked as busy, and a failure is only shown.
  const chooseOnly = useEffectEvent(() => {
    for (const { platform, id } of unchosen) {
      if (onSelectProfile) onSelectProfile(platform, id)
      else void save(platform, id).catch((reason) => setError(setupErrorMessage(reason)))
    }
  })
  // The array is new on each render, but this text changes only with the ids: "a" and "b" give
  // "a,b", none gives an empty text that stops the effect. That keeps a failed save from being
  // repeated on each render.
  const unchosenIds = unchosen.map(({ id }) => id).join()
  useEffect(() => {
    // A phone may not know yet that the computer has just removed it.
    if (open && unchosenIds && !runsOnPhone()) chooseOnly()
  }, [open, unchosenIds])

  // A writable form of AccountsState. A platform without a profile gets no key at all.
  const state: { -readonly [Platform in AccountPlatform]?: { name: string; isReady: boolean } } = {}
  for (const platform of PLATFORMS) {
    const own = profiles.filter((profile) => profile.platform === platform)
    const chosen = own.find(({ id }) => id === choice[platform])
    // If nothing valid is chosen, the first profile supplies the readiness. Two accounts without a
    // choice therefore report an empty name together with the status of the first one.
    const profile = chosen ?? own[0]
    if (!profile) continue
    state[platform] = {
      // Of several, none posts until somebody chooses.
      name: chosen || own.length === 1 ? profile.expectedHandle : '',
      isReady: isVerifiedAccountStatus(statuses[profile.id]),
    }
  }
  // The object is rebuilt on each render, so the effect compares its text instead. The host hears
  // of it once at the start and then only when a name or a readiness differs.
  const stateKey = JSON.stringify(state)
  const tellState = useEffectEvent((key: string) => onState?.(JSON.parse(key)))
  useEffect(() => tellState(stateKey), [stateKey])

  // What the guide has done already: the platform it started with, the profile whose page it dealt
  // with, and the turn both belong to. It is a ref because changing it must not cause a render.
  const guided = useRef({ platform: '', opened: '', turn: 0 })
  // The chosen profile comes first, then the first one of the platform. If there is none, the
  // guide connects a new account.
  const target =
    guidedPlatform &&
    (profiles.find(({ id }) => id === choice[guidedPlatform]) ??
      profiles.find(({ platform }) => platform === guidedPlatform))
  const isTargetReady = target ? isVerifiedAccountStatus(statuses[target.id]) : false
  // Does each guided step once. With no account it starts connecting and notes the platform. When
  // that account then appears as the target, the noted platform keeps its page from being opened
  // twice. An account that was there from the beginning gets its page opened, unless it is
  // verified.
  const guideOn = useEffectEvent((platform: AccountPlatform, isReady: boolean, targetId?: string) => {
    // A new turn forgets the earlier steps, so the same platform can be led through again.
    if (guided.current.turn !== guidedTurn) guided.current = { platform: '', opened: '', turn: guidedTurn }
    const past = guided.current
    if (!target || !targetId) {
      if (past.platform !== platform) void connect(platform)
      past.platform = platform
    } else if (!isReady && past.opened !== targetId) {
      // A new account's page has just been opened with it.
      if (past.platform !== platform) void openPage(target)
      past.opened = targetId
    }
  })
  const targetId = target?.id
  // Runs again when work or loading ends, since a step is only taken while both are idle. Without
  // the loading condition, an account that isn't listed yet would look absent and another one
  // would be begun.
  useEffect(() => {
    if (!guidedPlatform) guided.current = { platform: '', opened: '', turn: guidedTurn }
    else if (open && !busy && !working && !accounts.loading) guideOn(guidedPlatform, isTargetReady, targetId)
  }, [guidedPlatform, guidedTurn, open, busy, working, accounts.loading, targetId, isTargetReady])

  // The setup guide is offered only if the desktop bridge has all three functions.
  const hasGuide = Boolean(desktop?.openTikTokSignup && desktop.openProtonMail && desktop.getAccountWarmup)
  const shownError = error || accounts.error
  // For reloads that nobody waits for; the catch keeps a rejection from going unhandled.
  const reloadQuietly = () => void accounts.reload().catch(() => {})
  return (
    <>
      <SocialAccountsList
        {...accounts}
        native={Boolean(desktop?.listAccountProfiles && desktop.inspectAccountProfile)}
        chosen={choice}
        disabled={busy || working !== ''}
        working={working}
        extras={extras}
        onCheck={({ id, platform }) =>
          act(id, t('{v0} konnte nicht geprüft werden.', { v0: socialPlatformName(platform) }), () =>
            accounts.check(id, { fresh: true }),
          )
        }
        onOpen={openPage}
        onSelect={({ id, platform }) => select(platform, id)}
        onConnect={desktop?.addAccountProfile && connect}
        onAdopt={
          desktop?.adoptAccountProfile &&
          (({ id }, handle) =>
            act(id, 'Konto konnte nicht übernommen werden.', async () => {
              // The list is read anew before the returned profile is handed to takeOver, so the
              // reply is applied after the reload and not overwritten by it.
              const profile = await desktop.adoptAccountProfile?.({ profileId: id, handle, workspaceId })
              await accounts.reload()
              accounts.takeOver({ profile })
            }))
        }
        onRemove={desktop?.removeAccountProfile && setRemoval}
        onCreateTikTok={hasGuide ? () => setGuide({ mode: 'create' }) : undefined}
        onWarmup={hasGuide ? ({ id }) => setGuide({ mode: 'warmup', profileId: id }) : undefined}
      />
      {shownError && <FieldError className="account-error">{t(shownError)}</FieldError>}
      {removal && (
        <RemovalDialog
          profile={removal}
          profiles={profiles}
          workspaceId={workspaceId}
          onGone={accounts.reload}
          onCleared={() => setDefaults(saveSocialAccountDefault(removal.platform, '', workspaceId))}
          isDefault={defaults[removal.platform] === removal.id}
          onClose={() => setRemoval(null)}
          onRemoved={() => setRemoval(null)}
        />
      )}
      {guide && (
        <AccountSetupGuide
          key={`${guide.mode} ${guide.profileId}`}
          {...guide}
          workspaceId={workspaceId}
          onClose={() => {
            setGuide(null)
            reloadQuietly()
          }}
          onProfileCreated={reloadQuietly}
          onWarmupChanged={reloadQuietly}
          onConnected={(profileId, profile) => {
            // A TikTok choice that is still listed stays as it is; the newly connected account is
            // selected only where there is none.
            if (!profiles.some(({ id }) => id === choice.tiktok)) select('tiktok', profileId)
            void accounts.reload().then(
              () => accounts.takeOver({ profile }),
              () => {},
            )
          }}
        />
      )}
    </>
  )
}

/** The remembered choice, with what the brand's record says since. */
function useAccountDefaults(workspaceId: string) {
  // The workspace id is stored beside the defaults, so that after a change of brand the old ones
  // are recognised as foreign.
  const [known, setKnown] = useState({ workspaceId, defaults: readSocialAccountDefaults(workspaceId) })
  const current =
    known.workspaceId === workspaceId
      ? known
      : { workspaceId, defaults: readSocialAccountDefaults(workspaceId) }
  // Setting state during render is allowed here because the next render finds matching ids and
  // stops. The fresh defaults are already used in this render, so the other brand's choice never
  // shows.
  if (current !== known) setKnown(current)
  useEffect(() => {
    const follow = (event: Event) => {
      const saved = recordOf((event as CustomEvent).detail)
      // The event is heard for each workspace; only this brand's record matters.
      if (saved.id !== workspaceId) return
      // The record wins key by key: remembered tiktok "a" and instagram "b" with a record of
      // tiktok "c" give "c" and "b".
      const defaults = { ...readSocialAccountDefaults(workspaceId), ...recordOf(saved.channels) }
      setKnown({ workspaceId, defaults: defaults as AccountChoice })
    }
    window.addEventListener(WORKSPACE_UPDATED, follow)
    return () => window.removeEventListener(WORKSPACE_UPDATED, follow)
  }, [workspaceId])
  const setDefaults = (defaults: AccountChoice) => setKnown({ workspaceId, defaults })
  return [current.defaults, setDefaults] as const
}

/**
 * Asks before removing an account, then removes the login and clears what pointed to it. It also
 * shows the waiting posts that would lose their account.
 */
function RemovalDialog({
  profile,
  profiles,
  workspaceId,
  isDefault,
  onGone,
  onCleared,
  onRemoved,
  onClose,
}: {
  profile: AccountProfile
  /** All of the brand. */
  profiles: readonly AccountProfile[]
  workspaceId: string
  isDefault: boolean
  /** Reads the accounts anew: one that is still listed would be chosen again, as the brand's only one. */
  onGone: () => Promise<void>
  onCleared: () => void
  onRemoved: () => void
  onClose: () => void
}): JSX.Element {
  const { t } = useLocale()
  /** The account can't be removed a second time when only what follows has failed. */
  const isRemoved = useRef(false)
  const { id, platform } = profile
  // Handles are compared in the form accountHandle gives them. A profile without a handle matches
  // no other, or all nameless ones would count as the same account.
  const handle = accountHandle(profile.expectedHandle)
  // A post finds its account by name, in whichever login that is now.
  const isSame = (name: unknown) => handle !== '' && accountHandle(name) === handle
  // If another login of the brand has the same handle, posts can still go out through it, so none
  // is listed as affected.
  const staysConnected = profiles.some(
    (other) => other.id !== id && other.platform === platform && isSame(other.expectedHandle),
  )

  // The order matters. The login goes first, then the list is reloaded before the default is
  // cleared, and the brand's record follows. If a later step fails, confirming again skips the
  // removal and resumes with the reload.
  const work = useConfirmedWork(async () => {
    if (!isRemoved.current) await desktopBridge()?.removeAccountProfile?.({ profileId: id })
    isRemoved.current = true
    await onGone()
    if (isDefault) onCleared()
    await forgetChannelAccount(platform, id, workspaceId)
    onRemoved()
  }, 'Das Konto konnte nicht entfernt werden.')
  return (
    <ConfirmDialog
      title={t('Konto entfernen?')}
      summary={t('Kanal aus dieser Marke entfernen')}
      confirmLabel={t('Entfernen')}
      busyLabel={t('Wird entfernt …')}
      onCancel={isRemoved.current ? onRemoved : onClose}
      {...work}
    >
      <p>
        <strong>{profile.expectedHandle ? accountHandleLabel(profile) : t('Das neue Konto')}</strong>{' '}
        {t('wird aus Radarez entfernt und auf diesem Mac abgemeldet.')}
      </p>
      <p>
        {t('Deine Beiträge auf {platform} bleiben erhalten.', { platform: socialPlatformName(platform) })}
      </p>
      <WaitingPosts
        workspaceId={workspaceId}
        channel={platform}
        isFor={({ accountTargets }) => {
          const target = accountTargets?.[platform]
          // A post is affected if it names this profile's id or its handle. One that stored an
          // older id but the same handle is therefore found too.
          return !staysConnected && (target?.profileId === id || isSame(target?.expectedHandle))
        }}
      />
      <KeptAutomations workspaceId={workspaceId} channel={platform} />
    </ConfirmDialog>
  )
}
