/*
 * Keeps one account per workspace and channel: a record in the document store, and its secret in
 * the keychain under an id that is drawn anew for each sign-in. Bluesky signs in with an app
 * password through `connectBluesky`; the OAuth channels go through `begin` and a flow that ends in
 * `completeSignIn`. Both ways meet in `connect`, which swaps the old credential for the new one.
 * Whoever sends then calls `access`, which renews a token near its end, and reports the outcome
 * through `noteSignIn`. The user may disconnect or connect anew during an await, so `noteSignIn`,
 * `findLost` and `renew` compare `credentialId` before they write to the record.
 */
import { randomBytes } from 'node:crypto'
import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import {
  API_CHANNELS,
  type ApiChannelId,
  CHANNEL_CAPABILITIES,
} from '../../../src/models/publishing/channel-capabilities.ts'
import { CHANNEL_PAGES } from '../../../src/models/publishing/channel-pages.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { CHANNELS_KEYCHAIN_SERVICE, createKeychain, type Keychain } from '../../core/secure-credentials.ts'
import { untilStored } from '../../core/until-stored.ts'
import { ApiError, type FetchImpl } from './api-client.ts'
import { type ChannelAdapter, classifyError, NotSentError } from './contract.ts'
import { type AppKeys, type OwnAppSignIn, requestToken } from './own-app-sign-in.ts'
import { channelAdapter } from './registry.ts'
import { createSignInFlows, isExchanging, redirectUriFor, type SignInFlow } from './sign-in-flows.ts'

const CONNECTION_KIND = 'api-channel-connection'
/** A token this close to its end may not outlive the send. */
const RENEWAL_MARGIN_MS = 60_000
/**
 * Board ids stay text: 30 digits are far more than a JavaScript number holds exactly.
 */
const boardIdForm = /^\d{1,30}$/

/** Never holds a secret: those lie in the keychain, under `credentialId`. */
interface Connection {
  /**
   * Made by `idOf` as `workspaceId:channel`, so a new sign-in replaces the record of the one
   * before.
   */
  id: string
  workspaceId: string
  channel: ApiChannelId
  /**
   * What is stored, which isn't quite what a page sees: `publicState` reports 'disconnected' as
   * 'not-connected', and may turn 'connected' into 'reauth' without writing that down.
   */
  status: 'connected' | 'reauth' | 'disconnected'
  accountId: string
  handle: string
  displayName: string
  scopes: string[]
  missingScopes: string[]
  /**
   * Names the keychain entry and serves as the version of the sign-in: if it is still the same
   * after an await, nobody has connected anew or disconnected. Null once disconnected.
   */
  credentialId: string | null
  connectedAt: string
  clientIdHint?: string
  /**
   * A copy of the secret's `expires_at` in milliseconds, so that `publicState` can judge the time
   * without opening the keychain. Null if the platform named no lifetime.
   */
  expiresAt?: number | null
  refreshable?: boolean
  boardId?: string
  boardName?: string
  service?: string
  disconnectedAt?: string
}

/** What a send needs of a connection. */
export interface SendAccess {
  /**
   * Goes back to `noteSignIn` after the send, which uses it to tell whether the news still
   * concerns the current sign-in.
   */
  credentialId: string
  account: { accountId: string; handle: string }
  /**
   * Filled for a channel without OAuth; the others get `token` instead.
   */
  credentials?: JsonRecord
  token?: { accessToken: string; expiresAt: number | null }
  board?: string
}

interface ConnectionsOptions {
  store: Pick<DocumentStore, 'get' | 'list' | 'put'>
  keychain?: (account: string) => Keychain
  fetchImpl?: FetchImpl
  /** In milliseconds since 1970. */
  now?: () => number
  flowLimitMs?: number
  /** How long a platform may take while somebody waits on a page, which gives up after 30 seconds. */
  answerLimitMs?: number
  ports?: Readonly<Record<string, number>>
}

export type ChannelConnections = ReturnType<typeof createApiChannelConnections>

/** The accounts of Bluesky, Pinterest and LinkedIn that each brand has connected with credentials of its own. */
export function createApiChannelConnections({
  store,
  keychain = (account) => createKeychain({ service: CHANNELS_KEYCHAIN_SERVICE, account }),
  fetchImpl,
  now = Date.now,
  flowLimitMs,
  answerLimitMs = 20_000,
  ports,
}: ConnectionsOptions) {
  const flows = createSignInFlows({ now, limitMs: flowLimitMs, ports, complete: completeSignIn })
  // By `credentialId`, and just for as long as the renewal runs. `access` and `renewOnce` both
  // look here first, so that one refresh token isn't spent twice at the same time.
  const renewals = new Map<string, Promise<JsonRecord>>()
  /** Credentials that this computer lacks. The library doesn't say so: it may go back to the one that has them. */
  const lost = new Set<string | null>()
  const idOf = (workspaceId: string, channel: string) => `${workspaceId}:${channel}`
  // Reads the store on each call. Code that has awaited something calls it again instead of
  // trusting a record from before.
  const find = (workspaceId: string, channel: string) =>
    store.get<Connection>(CONNECTION_KIND, idOf(workspaceId, channel))

  // What pages get to see of a connection: neither the secret nor its `credentialId`. The common
  // part is there without a connection, too, since someone needs the redirect address and the
  // scopes to set one up.
  function publicState(workspaceId: string, channel: ApiChannelId): JsonRecord {
    const { label, auth } = CHANNEL_CAPABILITIES[channel]
    const { oauth } = adapterOf(channel)
    const common = {
      channel,
      label,
      auth,
      developerPortal: CHANNEL_PAGES[channel].portal,
      scopesNeeded: oauth?.scopes ?? [],
      ...(oauth ? { redirectUri: redirectUriFor(channel, ports) } : {}),
    }
    const connection = find(workspaceId, channel)
    if (!connection || connection.status === 'disconnected') return { ...common, status: 'not-connected' }
    const { expiresAt = null, refreshable, status } = connection
    // Worked out on each read. A token that ended a minute ago counts as expired if it can't be
    // refreshed; with `refreshable` it doesn't, because `access` renews it at the next send.
    // Without `expiresAt` nothing expires.
    const hasExpired = Boolean(oauth && expiresAt && expiresAt <= now() && !refreshable)
    const isLost = lost.has(connection.credentialId)
    return {
      ...common,
      status: hasExpired || isLost ? 'reauth' : status,
      accountId: textForm(connection.accountId),
      handle: textForm(connection.handle),
      displayName: textForm(connection.displayName),
      scopes: listOf(connection.scopes),
      missingScopes: listOf(connection.missingScopes),
      expiresAt,
      connectedAt: connection.connectedAt ?? null,
      // The keys of an own app are gone with it, and have to be typed again.
      clientIdHint: isLost ? '' : textForm(connection.clientIdHint),
      ...(channel === 'pinterest'
        ? { boardId: textForm(connection.boardId), boardName: textForm(connection.boardName) }
        : {}),
      ...(channel === 'bluesky' ? { service: textForm(connection.service) } : {}),
    }
  }

  /** Stores the new credential first: whatever fails, the earlier connection still works. */
  async function connect(
    { workspaceId, channel }: { workspaceId: string; channel: ApiChannelId },
    credential: JsonRecord,
    fields: (previous: Connection | null) => Partial<Connection>,
  ): Promise<void> {
    // Twelve random bytes become 16 characters of base64url. As the id is new, writing the secret
    // leaves the one of the earlier sign-in as it was.
    const credentialId = `${channel}-${randomBytes(12).toString('base64url')}`
    await keychain(credentialId).set(JSON.stringify(credential))
    // Read after the keychain has answered, not before: from here to the `put` there is no await,
    // so no other call can change the record in between.
    const previous = find(workspaceId, channel)
    // Starts from scratch: of the previous record nothing survives but what `fields` picks from
    // it. `fields` comes last, so it may also override the defaults above it.
    store.put(CONNECTION_KIND, {
      id: idOf(workspaceId, channel),
      workspaceId,
      channel,
      status: 'connected',
      missingScopes: [],
      credentialId,
      connectedAt: new Date(now()).toISOString(),
      ...fields(previous),
    })
    // Comes last, when the record already points to the new secret.
    if (previous?.credentialId) await forget(previous.credentialId)
  }

  /** Reaches a platform for somebody who waits. */
  function answeredSoon(): FetchImpl {
    // The time runs from this call and not per request. Requests through the same returned
    // function share it: if the exchange of a code takes 15 of the 20 seconds, 5 are left to ask
    // for the account.
    const end = AbortSignal.timeout(answerLimitMs)
    return (address, init) =>
      (fetchImpl ?? fetch)(address, {
        ...init,
        signal: init?.signal ? AbortSignal.any([init.signal, end]) : end,
      })
  }

  // Resolves to false where the entry can't be removed: by then the record has moved on, and a
  // stubborn keychain mustn't make a finished change look failed.
  const forget = (credentialId: string) =>
    keychain(credentialId)
      .remove()
      .catch(() => false)

  // Signs in first and stores afterwards, so a refused password leaves an earlier connection
  // alone. From then on the handle and the service that the adapter answered count, not what was
  // typed.
  async function connectBluesky(input: JsonRecord & { workspaceId: string }): Promise<JsonRecord> {
    const { workspaceId, identifier, appPassword, service } = input
    const adapter = adapterOf('bluesky')
    const account = recordOf(
      await adapter
        .connect({ credentials: { identifier, appPassword, service }, fetchImpl: answeredSoon() })
        .catch((error) => {
          throw signInError(adapter, error)
        }),
    )
    const handle = textForm(account.handle)
    const credential = {
      identifier: handle,
      appPassword: textForm(appPassword).trim(),
      service: account.service,
    }
    await connect({ workspaceId, channel: 'bluesky' }, credential, () => ({
      accountId: textForm(account.accountId),
      handle,
      displayName: handle,
      service: textForm(account.service),
      scopes: listOf(account.scopes).map(textForm),
    }))
    return publicState(workspaceId, 'bluesky')
  }

  // Checks the keys of the user's own app and hands them to the sign-in flow. Nothing is stored
  // yet; that happens in `completeSignIn`.
  async function begin(input: JsonRecord & { workspaceId: string }) {
    const { workspaceId } = input
    const channel = apiChannel(input.channel)
    const { oauth } = adapterOf(channel)
    if (!oauth) throw new AppError('Dieser Kanal nutzt keine App-Anmeldung.', { code: 'no-oauth' })
    let app: AppKeys = {
      clientId: textForm(input.clientId).trim(),
      clientSecret: textForm(input.clientSecret).trim(),
    }
    const credentialId = find(workspaceId, channel)?.credentialId
    // Both fields left blank mean the keys of the present connection. With just one of them filled
    // there is no such fallback, and the checks below refuse the blank one, so that an id and a
    // secret of different apps don't get mixed.
    if (!app.clientId && !app.clientSecret && credentialId) {
      app = keysOf(await readCredential(credentialId))
    }
    if (!/^[\w.-]{4,120}$/.test(app.clientId)) {
      throw new AppError('Die Client-ID fehlt oder ist ungültig.', { code: 'client-id' })
    }
    // Visible ASCII characters without a space, 6 to 200 of them, which catches a secret that was
    // pasted with a line break or a blank inside.
    if (!/^[\x21-\x7e]{6,200}$/.test(app.clientSecret)) {
      throw new AppError('Das Client-Secret fehlt oder ist ungültig.', { code: 'client-secret' })
    }
    return flows.begin({ workspaceId, channel, app, oauth })
  }

  /** Turns the code of a sign-in into a connection, or names the permissions that the user left out. */
  async function completeSignIn(
    flow: SignInFlow,
    app: AppKeys,
    code: string,
  ): Promise<{ missingScopes: string[]; scopes: string[] } | null> {
    const { workspaceId, channel, redirectUri, oauth } = flow
    const adapter = adapterOf(channel)
    // OAuth wants the same redirect address here as at the start of the sign-in, hence the one
    // kept in the flow.
    const grant = { grant_type: 'authorization_code', code, redirect_uri: redirectUri, ...oauth.wishes }
    // One time limit for both requests below, the exchange of the code and the question whose
    // account it is.
    const soon = { fetchImpl: answeredSoon() }
    const answer = await requestToken(oauth, { channel, app, grant, ...soon })
    const accessToken = textForm(answer.access_token)
    if (!accessToken) throw new Error(`${channel} token: no access token`)
    // Whoever grants just what was asked for needn't say so.
    const { ok, missing, granted } = adapter.checkScopes({ granted: answer.scope ?? oauth.scopes })
    // Returns before anything is stored, so an earlier connection outlives a sign-in with too few
    // permissions.
    if (!ok) return { missingScopes: missing, scopes: granted }
    const account = recordOf(await adapter.connect({ accessToken, ...soon }))
    // Cancelled meanwhile: the account before stays.
    if (!isExchanging(flow)) return null
    const accountId = textForm(account.accountId)
    const expiresAt = expiryOf(answer)
    const refreshToken = textForm(answer.refresh_token)
    // The app's keys lie beside the tokens because `renew` needs them for each new token, and
    // `begin` offers them for the next sign-in.
    const credential = {
      ...app,
      access_token: accessToken,
      ...(refreshToken ? { refresh_token: refreshToken } : {}),
      expires_at: expiresAt,
    }
    // The chosen board is carried over just for the same account: board 5 of account 77 means
    // nothing to account 78. The hint shows the last four characters of the client id, so
    // 'app-1234' becomes '…1234'.
    await connect({ workspaceId, channel }, credential, (previous) => ({
      accountId,
      handle: textForm(account.handle),
      displayName: textForm(account.displayName),
      scopes: granted,
      clientIdHint: `…${app.clientId.slice(-4)}`,
      expiresAt,
      refreshable: Boolean(refreshToken) && oauth.refresh !== false,
      ...(previous?.accountId === accountId && previous.boardId
        ? { boardId: previous.boardId, boardName: previous.boardName }
        : {}),
    }))
    return null
  }

  // Turns a lifetime into a point in time: 3600 seconds become now plus 3,600,000 milliseconds. A
  // missing, zero, negative or unreadable lifetime gives null, which `hasEnded` takes as no known
  // end.
  function expiryOf({ expires_in: seconds }: JsonRecord): number | null {
    return Number(seconds) > 0 ? now() + Number(seconds) * 1000 : null
  }

  // An entry that isn't there reads as an empty object and not as an error; broken JSON throws.
  async function readCredential(credentialId: string): Promise<JsonRecord> {
    try {
      return recordOf(JSON.parse((await keychain(credentialId).get()) || '{}'))
    } catch (cause) {
      // A keychain that wants to ask its user something gets the code 'reauth'. Other errors pass
      // through unchanged.
      if (recordOf(cause).code !== 'keychain-interaction-required') throw cause
      throw new AppError(messageOf(cause), { code: 'reauth', cause })
    }
  }

  // Doesn't look at the stored status: a connection marked 'reauth' still gets its access, and if
  // the platform takes it after all, `noteSignIn` can set it back to 'connected'.
  async function access(workspaceId: string, channelId: unknown): Promise<SendAccess> {
    const channel = apiChannel(channelId)
    const { label } = CHANNEL_CAPABILITIES[channel]
    const connection = find(workspaceId, channel)
    if (!connection?.credentialId) {
      throw new AppError(`${label} ist nicht verbunden. Verbinde den Kanal in Einstellungen › Kanäle.`, {
        code: 'not-connected',
      })
    }
    const { credentialId, accountId, handle } = connection
    const account = { accountId, handle }
    const { oauth } = adapterOf(channel)
    // Whoever comes while a token is renewed waits for the new one: the old refresh token may be spent.
    const credential = await (renewals.get(credentialId) ?? readCredential(credentialId))
    if (!oauth) {
      const { identifier, appPassword, service } = credential
      return { credentialId, account, credentials: { identifier, appPassword, service } }
    }
    const tokenOf = ({ access_token: token, expires_at: end }: JsonRecord) => ({
      accessToken: textForm(token),
      expiresAt: Number(end) || null,
    })
    const current = hasEnded(credential) ? await renewOnce(connection, credentialId, oauth) : credential
    // Keeps the token that is handed out. `renewToken` names it as refused, so if the keychain
    // holds another one by then, `renew` returns that without asking the platform.
    const { refresh_token: refreshToken, access_token: token } = current
    return {
      credentialId,
      account,
      token: tokenOf(current),
      ...(refreshToken && oauth.refresh !== false
        ? { renewToken: async () => tokenOf(await renewOnce(connection, credentialId, oauth, token)) }
        : {}),
      ...(channel === 'pinterest' ? { board: textForm(connection.boardId) } : {}),
    }
  }

  /**
   * Whoever posts says whether the platform still takes the sign-in, so that every page knows. A full disk holds up
   * this news, and not what became of the post.
   */
  function noteSignIn(
    { workspaceId, channel }: Pick<Connection, 'workspaceId' | 'channel'>,
    credentialId: string,
    works: boolean,
  ): void {
    const status = works ? 'connected' : 'reauth'
    // Not awaited, so the sender goes on at once. The record is read inside the callback, which
    // lets a late try work on what is stored by then.
    void untilStored(() => {
      const connection = find(workspaceId, channel)
      // Another one may have taken its place since.
      if (connection?.credentialId !== credentialId || connection.status === status) return
      store.put(CONNECTION_KIND, { ...connection, status })
    }).catch((cause) => console.error('State of a sign-in not stored:', messageOf(cause)))
  }

  /** Whoever moves to another computer takes the accounts along, but not what its keychain holds. */
  async function findLost(): Promise<void> {
    for (const { credentialId, workspaceId, channel } of store.list<Connection>(CONNECTION_KIND)) {
      if (!credentialId) continue
      // One that can't be reached doesn't say what it holds.
      const secret = await keychain(credentialId)
        .get()
        .catch(() => null)
      // The list dates from before the wait for the keychain, and the user may have connected anew
      // since.
      const connection = find(workspaceId, channel)
      if (secret !== '' || connection?.credentialId !== credentialId) continue
      // The stored status stays as it is; `publicState` turns it into 'reauth' from this set, for
      // this running service alone.
      lost.add(credentialId)
      // Open pages hear of it.
      store.put(CONNECTION_KIND, connection)
    }
  }

  // With the margin of 60 seconds, a token that ends at 12:00:00 counts as ended from 11:59:00 on.
  const hasEnded = ({ expires_at: end }: JsonRecord) =>
    Boolean(end) && Number(end) <= now() + RENEWAL_MARGIN_MS

  /** `refused`: a token that the platform took no longer, whatever its time. */
  function renewOnce(
    connection: Connection,
    credentialId: string,
    oauth: OwnAppSignIn,
    refused?: unknown,
  ): Promise<JsonRecord> {
    // Between this look and the `set` below there is no await, so two callers can't both start a
    // renewal. The entry goes when the renewal settles, failed or not, and the next caller may try
    // again.
    const running = renewals.get(credentialId)
    if (running) return running
    const renewal = renew(connection, credentialId, oauth, refused).finally(() =>
      renewals.delete(credentialId),
    )
    renewals.set(credentialId, renewal)
    return renewal
  }

  async function renew(
    { workspaceId, channel }: Connection,
    credentialId: string,
    oauth: OwnAppSignIn,
    refused?: unknown,
  ): Promise<JsonRecord> {
    const { label } = CHANNEL_CAPABILITIES[channel]
    /** The user may have connected anew or disconnected in the meantime. */
    const update = (fields: Partial<Connection>) => {
      // Writes nothing and returns false if the record now belongs to another sign-in or to none.
      const latest = find(workspaceId, channel)
      const isSame = latest?.credentialId === credentialId
      if (isSame) store.put(CONNECTION_KIND, { ...latest, ...fields })
      return isSame
    }
    // Read again: another caller may have renewed it since.
    const credential = await readCredential(credentialId)
    if (!hasEnded(credential) && credential.access_token !== refused) return credential
    const refreshToken = textForm(credential.refresh_token)
    // Nothing to renew with: the record is marked, so that pages ask for a new sign-in before the
    // next send fails, too.
    if (!refreshToken || oauth.refresh === false) {
      update({ status: 'reauth' })
      throw new AppError(`Die ${label}-Anmeldung ist abgelaufen. Verbinde ${label} neu.`, { code: 'reauth' })
    }
    const failed = (cause?: unknown) =>
      new AppError(`Die ${label}-Anmeldung ließ sich nicht erneuern. Verbinde ${label} neu.`, {
        code: 'reauth',
        cause,
      })
    const grant = { grant_type: 'refresh_token', refresh_token: refreshToken }
    const answer = await requestToken(oauth, { channel, app: keysOf(credential), grant, fetchImpl }).catch(
      (error) => {
        if (!(error instanceof ApiError)) throw failed(error)
        const { status, code, network } = error
        // These two answers mean that the platform refuses the refresh token or the app, so the
        // record says so. A 403, say, still fails below with 'reauth' but leaves the record alone.
        if (status === 400 || status === 401) update({ status: 'reauth' })
        // Whoever is out of reach, or asked too often, has refused nothing: signing in again wouldn't help.
        if (!network && status < 500 && status !== 429) throw failed(error)
        // A lost line, a 429 or a 503 ends here: the error keeps the platform's code instead of
        // 'reauth', and the connection stays 'connected'.
        throw new AppError(classifyError(adapterOf(channel), error).message, { code, cause: error })
      },
    )
    if (!answer.access_token) throw failed()
    // The spread keeps the app's keys. Some platforms send a new refresh token with each renewal
    // and others none; without the fallback the latter could be renewed just once.
    const renewed = {
      ...credential,
      access_token: answer.access_token,
      refresh_token: textForm(answer.refresh_token) || refreshToken,
      expires_at: expiryOf(answer),
    }
    // The secret goes first, since the old refresh token may be worthless from now on.
    await keychain(credentialId).set(JSON.stringify(renewed))
    // False means that the user disconnected or connected anew during the request. The line above
    // has then written a secret that no record points to, so it is removed again.
    if (!update({ expiresAt: renewed.expires_at })) {
      await forget(credentialId)
      throw failed()
    }
    return renewed
  }

  // Goes through `access`, so a token near its end is renewed before the boards are read.
  async function boards(workspaceId: string): Promise<unknown> {
    const signedIn = await access(workspaceId, 'pinterest')
    const adapter = adapterOf('pinterest')
    const reading = adapter.listBoards?.({ ...signedIn, fetchImpl: answeredSoon() })
    return reading?.catch((error) => {
      throw signInError(adapter, error)
    })
  }

  function setBoard(input: JsonRecord & { workspaceId: string }): JsonRecord {
    const { workspaceId } = input
    const connection = find(workspaceId, 'pinterest')
    // Looks at the stored status, so a connection marked 'reauth' is refused as well.
    if (connection?.status !== 'connected') {
      throw new AppError('Pinterest ist nicht verbunden.', { code: 'not-connected' })
    }
    const boardId = textForm(input.boardId)
    if (!boardIdForm.test(boardId)) throw new AppError('Wähle ein Pinterest-Board.', { code: 'board' })
    store.put(CONNECTION_KIND, {
      ...connection,
      boardId,
      boardName: textForm(input.boardName).slice(0, 120),
    })
    return publicState(workspaceId, 'pinterest')
  }

  async function disconnect(workspaceId: string, channelId: unknown): Promise<JsonRecord> {
    const channel = apiChannel(channelId)
    const connection = find(workspaceId, channel)
    if (connection) {
      // The record loses its `credentialId` before the secret goes. The other way round, a failed
      // write would leave a connection whose secret is gone.
      store.put(CONNECTION_KIND, {
        ...connection,
        status: 'disconnected',
        credentialId: null,
        disconnectedAt: new Date(now()).toISOString(),
      })
      if (connection.credentialId) await forget(connection.credentialId)
    }
    return publicState(workspaceId, channel)
  }

  return {
    state: (workspaceId: string) =>
      Object.fromEntries(API_CHANNELS.map((channel) => [channel, publicState(workspaceId, channel)])),
    connectBluesky,
    begin,
    flowStatus: flows.status,
    cancel: flows.cancel,
    access,
    noteSignIn,
    findLost,
    boards,
    setBoard,
    disconnect,
  }
}

/**
 * Takes whatever a request brings and compares it strictly with the known ids, so past this point
 * the channel can be used as a key.
 */
export function apiChannel(value: unknown): ApiChannelId {
  const channel = API_CHANNELS.find((id) => id === value)
  if (!channel) throw new AppError('Unbekannter Kanal.', { code: 'unknown-channel' })
  return channel
}

export function adapterOf(channel: ApiChannelId): ChannelAdapter {
  const adapter = channelAdapter(channel)
  if (!adapter) throw new AppError('Unbekannter Kanal.', { code: 'unknown-channel' })
  return adapter
}

/**
 * Picks the two keys out of a credential and leaves its tokens behind.
 */
const keysOf = ({ clientId, clientSecret }: JsonRecord): AppKeys => ({
  clientId: textForm(clientId),
  clientSecret: textForm(clientSecret),
})

/** Our own refusals say what to change; the platform's are looked up. */
function signInError(adapter: ChannelAdapter, error: unknown): AppError {
  if (error instanceof NotSentError) return new AppError(error.message, { code: error.code, cause: error })
  const { message, code } = classifyError(adapter, error)
  return new AppError(message, { code, cause: error })
}
