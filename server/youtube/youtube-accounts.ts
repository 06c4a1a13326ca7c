import { join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { openStateFile } from './state-file.ts'

/** A channel that somebody connected. Its credential lies in the keychain, under the name that is kept here. */
export interface YoutubeAccount {
  id: string
  channelId: string
  title: string | null
  oauthFile: string | null
  credentialId: string | null
  /**
   * `legacy` comes from an installation that knew a single channel. `reconnect-required`: its sign-in was revoked, or
   * is gone from the keychain.
   */
  connectionState: 'pending-oauth' | 'connected' | 'legacy' | 'reconnect-required'
  credentialConfigured: boolean
  /** Brands that may use it. Missing on legacy accounts, which belong to the first brand. */
  workspaceIds?: string[]
  createdAt: string
  updatedAt: string
}

interface Registry {
  version: 1
  /** Of the first brand, for older readers. */
  selectedChannelId: string | null
  selectedByWorkspace: Record<string, string>
  accounts: YoutubeAccount[]
}

interface Brand {
  workspaceId?: string
}

const channelPattern = /^[A-Za-z0-9_-]{10,80}$/
const notOfThisBrand = 'Dieser YouTube-Kanal ist für diese Marke nicht registriert.'
const notRegistered = 'Der YouTube-Kanal ist nicht registriert.'

const idOf = (value: unknown) => textForm(value).trim()
const titleOf = (value: unknown) => textForm(value).trim().slice(0, 200) || null
const brandsOf = ({ workspaceIds }: YoutubeAccount) => workspaceIds ?? [LEGACY_WORKSPACE_ID]
const withBrand = (account: YoutubeAccount, brand: string) =>
  [...new Set([...brandsOf(account), brand])].sort()

/** What leaves the registry: no brands, no files. */
function publicAccount(account: YoutubeAccount, selected = false) {
  const { id, channelId, title, connectionState, credentialConfigured, credentialId } = account
  return {
    id,
    channelId,
    title: title ?? null,
    selected,
    connectionState,
    credentialConfigured: credentialConfigured === true || Boolean(credentialId),
    credentialId: credentialId ?? null,
  }
}

function parseRegistry(value: unknown): Registry {
  const { selectedChannelId, selectedByWorkspace, accounts } = recordOf(value)
  return {
    version: 1,
    selectedChannelId: idOf(selectedChannelId) || null,
    selectedByWorkspace: isRecord(selectedByWorkspace)
      ? (selectedByWorkspace as Registry['selectedByWorkspace'])
      : {},
    accounts: recordsOf(accounts) as unknown as YoutubeAccount[],
  }
}

function selectionOf({ selectedByWorkspace, selectedChannelId }: Registry, brand: string): string {
  const own = Object.hasOwn(selectedByWorkspace, brand) ? selectedByWorkspace[brand] : undefined
  return own ?? (brand === LEGACY_WORKSPACE_ID ? selectedChannelId : null) ?? ''
}

function listOfBrand(registry: Registry, brand: string) {
  const accounts = registry.accounts.filter((account) => brandsOf(account).includes(brand))
  const selection = selectionOf(registry, brand)
  const selected = accounts.find(({ channelId }) => channelId === selection)
  return {
    selectedChannelId: selected?.channelId ?? null,
    accounts: accounts.map((account) => publicAccount(account, account === selected)),
  }
}

interface AccountsOptions {
  /** The user's data directory. */
  data: string
  now?: () => string
  /** Told when a channel came, went, was chosen, or lost its sign-in. */
  onChange?: () => void
  /** Told first of a brand's choice, which isn't made if this fails. */
  onSelect?: (workspaceId: string, channelId: string) => void
}

export type YoutubeAccounts = ReturnType<typeof createYoutubeAccounts>

/** Which YouTube channels are connected, which brands may use them, and which one each brand has chosen. */
export function createYoutubeAccounts({
  data,
  now = () => new Date().toISOString(),
  onChange,
  onSelect,
}: AccountsOptions) {
  const file = openStateFile({ file: join(data, 'youtube-accounts.json'), parse: parseRegistry, onChange })

  function found(registry: Registry, channelId: unknown, failure = notRegistered): YoutubeAccount {
    const account = registry.accounts.find((each) => each.channelId === idOf(channelId))
    if (!account) throw new AppError(failure)
    return account
  }

  function ofBrand(registry: Registry, channelId: unknown, brand: string, failure: string): YoutubeAccount {
    const account = found(registry, channelId, failure)
    if (!brandsOf(account).includes(brand)) throw new AppError(failure)
    return account
  }

  /** Changes the account of a channel, or adds one. */
  function save(registry: Registry, channelId: string, fields: Partial<YoutubeAccount>): YoutubeAccount {
    const index = registry.accounts.findIndex((each) => each.channelId === channelId)
    const known: Partial<YoutubeAccount> = registry.accounts[index] ?? {}
    const account: YoutubeAccount = {
      id: `youtube-${channelId}`,
      channelId,
      title: null,
      oauthFile: null,
      credentialId: null,
      connectionState: 'pending-oauth',
      credentialConfigured: false,
      createdAt: now(),
      ...known,
      ...fields,
      updatedAt: now(),
    }
    registry.accounts.splice(index < 0 ? registry.accounts.length : index, 1, account)
    return account
  }

  return {
    /** For the start: its channels are connected anew then. Which videos went out is written down elsewhere. */
    setAsideDamaged: () =>
      file.replaceDamaged(() => parseRegistry(undefined))
        ? 'The list of YouTube channels was damaged and is set aside.'
        : undefined,

    list: ({ workspaceId = LEGACY_WORKSPACE_ID }: Brand = {}) =>
      listOfBrand(file.read() as Registry, workspaceId),

    /** Known, but not connected: only a sign-in proves that somebody may post there. */
    add({
      channelId: given,
      title,
      workspaceId = LEGACY_WORKSPACE_ID,
    }: Brand & { channelId: unknown; title?: unknown }) {
      const channelId = idOf(given)
      if (!channelPattern.test(channelId))
        throw new AppError('Eine gültige YouTube-Kanal-ID ist erforderlich.')
      return file.change((registry) => {
        const existing = registry.accounts.find((each) => each.channelId === channelId)
        const workspaceIds = existing ? withBrand(existing, workspaceId) : [workspaceId]
        const name = titleOf(title) ?? existing?.title ?? null
        return publicAccount(save(registry, channelId, { title: name, workspaceIds }))
      })
    },

    select(channelId: unknown, { workspaceId = LEGACY_WORKSPACE_ID }: Brand = {}) {
      return file.change((registry) => {
        const account = ofBrand(registry, channelId, workspaceId, notOfThisBrand)
        onSelect?.(workspaceId, account.channelId)
        registry.selectedByWorkspace[workspaceId] = account.channelId
        if (workspaceId === LEGACY_WORKSPACE_ID) registry.selectedChannelId = account.channelId
        return listOfBrand(registry, workspaceId)
      })
    },

    /** Takes the channel from one brand. The account and its credential stay for the others. */
    unlink(channelId: unknown, { workspaceId = LEGACY_WORKSPACE_ID }: Brand = {}) {
      return file.change((registry) => {
        found(registry, channelId)
        const account = ofBrand(registry, channelId, workspaceId, notOfThisBrand)
        save(registry, account.channelId, {
          workspaceIds: brandsOf(account).filter((brand) => brand !== workspaceId),
        })
        if (registry.selectedByWorkspace[workspaceId] === account.channelId) {
          delete registry.selectedByWorkspace[workspaceId]
        }
        if (workspaceId === LEGACY_WORKSPACE_ID && registry.selectedChannelId === account.channelId) {
          registry.selectedChannelId = null
        }
        return listOfBrand(registry, workspaceId)
      })
    },

    /** The stored account of a channel, or of the brand's chosen one. */
    resolve(channelId?: unknown, { workspaceId = LEGACY_WORKSPACE_ID }: Brand = {}): YoutubeAccount {
      const registry = file.read() as Registry
      const id = idOf(channelId) || selectionOf(registry, workspaceId)
      const failure = 'Der gewählte YouTube-Kanal ist für diese Marke nicht registriert.'
      return structuredClone(ofBrand(registry, id, workspaceId, failure))
    },

    /** Called only after YouTube itself named the channel for its credential. */
    markVerified(channelId: unknown, title?: unknown) {
      return file.change((registry) => {
        const account = found(registry, channelId)
        return publicAccount(
          save(registry, account.channelId, {
            title: titleOf(title) ?? account.title,
            connectionState: 'connected',
            credentialConfigured: true,
          }),
        )
      })
    },

    /** The credentials that Google still took when they were last used. */
    signedIn(): string[] {
      const working = (file.read() as Registry).accounts.flatMap(({ connectionState, credentialId }) =>
        credentialId && connectionState !== 'reconnect-required' ? [credentialId] : [],
      )
      return [...new Set(working)]
    },

    /** Also when the channel was removed from the brand. */
    isSignedOut(channelId: string, brand: string): boolean {
      const account = (file.read() as Registry).accounts.find((each) => each.channelId === channelId)
      return (
        !account || !brandsOf(account).includes(brand) || account.connectionState === 'reconnect-required'
      )
    },

    /** Whether it was removed from the brand, which has chosen another channel that is signed in. */
    isExchanged(channelId: string, brand: string): boolean {
      const { selectedChannelId, accounts } = listOfBrand(file.read() as Registry, brand)
      const chosen = accounts.find((account) => account.channelId === selectedChannelId)
      const isThere = accounts.some((account) => account.channelId === channelId)
      return !isThere && ['connected', 'legacy'].includes(chosen?.connectionState ?? '')
    },

    /** Whoever uses a credential says whether Google still takes it. */
    noteSignIn(credentialId: string, works: boolean): void {
      const isNews = ({ connectionState, ...account }: YoutubeAccount) =>
        account.credentialId === credentialId && (connectionState === 'reconnect-required') === works
      const accounts = (file.read() as Registry).accounts.filter(isNews)
      if (accounts.length === 0) return
      file.change((registry) => {
        for (const { channelId } of accounts) {
          save(registry, channelId, { connectionState: works ? 'connected' : 'reconnect-required' })
        }
      })
    },

    /** Takes over a sign-in that was read back from YouTube. */
    connectVerified({
      channelId: given,
      title,
      credentialId,
      workspaceId = LEGACY_WORKSPACE_ID,
    }: Brand & { channelId: unknown; title?: unknown; credentialId: string }) {
      const channelId = idOf(given)
      if (!channelPattern.test(channelId) || !credentialId) {
        throw new AppError('Eine bestätigte YouTube-Verbindung ist erforderlich.')
      }
      return file.change((registry) => {
        const existing = registry.accounts.find((each) => each.channelId === channelId)
        return publicAccount(
          save(registry, channelId, {
            title: titleOf(title) ?? existing?.title ?? null,
            credentialId,
            credentialConfigured: true,
            connectionState: 'connected',
            workspaceIds: existing ? withBrand(existing, workspaceId) : [workspaceId],
          }),
        )
      })
    },
  }
}
