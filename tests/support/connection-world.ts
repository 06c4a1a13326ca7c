import { randomUUID } from 'node:crypto'
import { mkdtemp, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { WebContentsView } from 'electron'
import type { Page } from 'playwright'
import { expect, vi } from 'vitest'
import { createAccountController } from '../../desktop/accounts/account-controller.ts'
import { createAccountRegistry } from '../../desktop/accounts/account-registry.ts'
import type { ProfileViews } from '../../desktop/accounts/account-views.ts'
import { createYoutubeSignIn } from '../../desktop/bridge/youtube-sign-in.ts'
import type { AccountPlatform, AccountProfile } from '../../src/models/bridge/account-types.ts'
import { API_CHANNELS } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { BRAND_IDEAS, LOST_SIGN_IN } from './ai-answers.ts'
import { startApiPlatforms } from './api-platforms.ts'
import { installFakeCodex } from './fake-codex.ts'
import { FAKE_KEY, startFakeProviders } from './fake-providers.ts'
import { freePort } from './free-port.ts'
import { startYoutube } from './platforms/youtube.ts'
import { aReviewedRequest, aSlidePicture } from './publishing.ts'
import { startService } from './start-service.ts'

// Everything that a person connects: three kinds of AI and the six channels of two brands, with the real service and
// the platforms behind it. Connections come, end on the platform, where nobody tells us, go and come back.

export const CHANNELS = ['tiktok', 'instagram', 'youtube', ...API_CHANNELS] as const
export type WorldChannel = (typeof CHANNELS)[number]
export const KEY_HOSTS = {
  openai: 'api.openai.com',
  anthropic: 'api.anthropic.com',
  gemini: 'generativelanguage.googleapis.com',
} as const
export type KeyProvider = keyof typeof KEY_HOSTS

const isSocial = (channel: WorldChannel): channel is AccountPlatform =>
  channel === 'tiktok' || channel === 'instagram'

const handleOf = ({ workspaceId, platform }: AccountProfile) => `${workspaceId.slice(0, 8)}.${platform}`

export type ConnectionWorld = Awaited<ReturnType<typeof openConnectionWorld>>

export async function openConnectionWorld() {
  const folder = await mkdtemp(join(tmpdir(), 'connections-'))
  const [codex, providers, platforms, youtube] = await Promise.all([
    installFakeCodex(folder),
    startFakeProviders(),
    startApiPlatforms(),
    startYoutube(),
  ])
  platforms.state.readsUntilProcessed = 0
  youtube.treatment.channels = [{ id: 'UCkaffee1234', title: 'Kaffee' }]
  providers.answer = BRAND_IDEAS
  /** How providers treat their keys. */
  const treatments = new Map<string, typeof providers.behave>()
  providers.behave = (request, index) => treatments.get(request.host)?.(request, index) ?? 'good'
  const nonce = randomUUID().padEnd(43, 'n')
  // A platform's sign-in comes back to a fixed port, which another test may need at the same time.
  const ownPorts: Record<string, number> = { 47321: await freePort(), 47322: await freePort() }
  const hosts = (origin: string, names: readonly string[]) => names.map((name) => [name, origin])
  const env = {
    RADAREZ_CODEX_BIN: codex.binary,
    RADAREZ_AI_STUB: '',
    RADAREZ_DESKTOP_NONCE: nonce,
    FAKE_PROVIDERS: youtube.origin,
    FAKE_HOSTS: JSON.stringify(
      Object.fromEntries([
        ...hosts(providers.url, [...Object.values(KEY_HOSTS), 'api.elevenlabs.io']),
        ...hosts(platforms.origin, [
          'bsky.social',
          'api.pinterest.com',
          'api.linkedin.com',
          'www.linkedin.com',
        ]),
      ]),
    ),
    OWN_PORTS: JSON.stringify(ownPorts),
    NODE_OPTIONS: [new URL('./reach-youtube.ts', import.meta.url), new URL('./own-ports.ts', import.meta.url)]
      .map((file) => `--import=${fileURLToPath(file)}`)
      .join(' '),
  }
  const service = await startService({ env })

  async function ask(path: string, body?: object, workspace = 'main') {
    const reply = await service.request(path, { body, workspace })
    if (reply.status >= 400) throw new Error(`${path}: ${reply.body.error}`)
    return reply.body
  }

  // The desktop program, whose pages of TikTok and Instagram only say who is signed in.

  const windows = new Set<Page>()
  const tellWindows = (name: string, news?: object) =>
    Promise.all(
      [...windows].map((page) =>
        page
          .evaluate(
            ([event, detail]) =>
              window.dispatchEvent(new CustomEvent(`desktop:${event}`, { detail: detail ?? undefined })),
            [name, news] as const,
          )
          .catch(() => {}),
      ),
    )
  /** Who is signed in, by login store. */
  const sessions = new Map<string, string>()
  const views = new Map<string, WebContentsView & { partition: string }>()
  const viewOf: ProfileViews['viewOf'] = ({ partition, platform }) => {
    const webContents = { isDestroyed: () => false, getURL: () => `https://www.${platform}.com/` }
    const view = views.get(partition) ?? ({ partition, webContents } as never)
    views.set(partition, view)
    return view
  }
  const accounts = createAccountController({
    registry: createAccountRegistry({ filePath: join(folder, 'account-profiles.json') }),
    views: {
      viewOf,
      closeViewOf: ({ partition }) => void views.delete(partition),
      createPreflightView: viewOf,
      disposePreflightView: () => {},
      scheduleAccountViewRetirement: () => {},
    },
    async inspect(platform, view, expected = '') {
      const handle = sessions.get((view as unknown as { partition: string }).partition) ?? null
      const status = handle === null ? 'login-required' : handle === expected ? 'connected' : 'wrong-account'
      return { platform, status, handle, expectedHandle: expected, checkedAt: new Date().toISOString() }
    },
    load: async () => {},
    hasSession: async ({ partition }) => sessions.has(partition),
    setVisible: () => {},
    onPreflight: (snapshot) => void tellWindows('account-preflight', snapshot),
    now: Date.now,
    hydrationTimeoutMs: 0,
  })
  const profilesOf = async (workspaceId: string, channel: string) =>
    (await accounts.listAccountProfiles({ workspaceId })).filter(({ platform }) => platform === channel)
  const youtubeSignIn = createYoutubeSignIn({
    origin: service.url,
    nonce: () => nonce,
    openExternal: async (address) => void (await fetch(await youtube.consent(address))),
  })

  let browserVisible = false
  const showBrowser = (visible: boolean) => {
    browserVisible = visible
    return tellWindows('browser-state')
  }
  /** The person signs in on the account's page, and closes it. */
  async function openAccount(request: { profileId: string; workspaceId: string }) {
    const check = await accounts.openAccount(request)
    await showBrowser(true)
    const profile = await accounts.getProfile(request)
    sessions.set(profile.partition, handleOf(profile))
    setTimeout(async () => {
      await accounts.recheckOpened()
      await showBrowser(false)
    }, 20)
    return check
  }

  // biome-ignore lint/suspicious/noExplicitAny: the page sends what the bridge's types say
  const bridge: Record<string, (request: any) => unknown> = {
    getState: () => ({ browserVisible, surface: browserVisible ? 'account' : 'app', url: '' }),
    getAccounts: () => accounts.getAccounts({}),
    inspectAccount: (platform) => accounts.inspectAccount(platform),
    getAccountPreflight: accounts.getAccountPreflight,
    preflightAccounts: accounts.preflightAccounts,
    cancelAccountPreflight: accounts.cancelAccountPreflight,
    listAccountProfiles: async (request) => ({ profiles: await accounts.listAccountProfiles(request) }),
    addAccountProfile: accounts.addAccountProfile,
    adoptAccountProfile: accounts.adoptAccountProfile,
    removeAccountProfile: ({ profileId }) => accounts.removeAccountProfile(profileId),
    openAccountProfile: openAccount,
    inspectAccountProfile: accounts.inspectAccount,
    isPublicationActive: () => false,
    publishPublication: () => ({ status: 'refused', code: null, error: 'Not here.' }),
    startYouTubeLogin: youtubeSignIn.start,
    getYouTubeOAuthStatus: (request) => youtubeSignIn.continue('status', request),
    confirmYouTubeOAuth: (request) => youtubeSignIn.continue('confirm', request),
    cancelYouTubeOAuth: (request) => youtubeSignIn.continue('cancel', request),
  }

  /** The person allows what the page of Pinterest or LinkedIn asks, in their own browser. */
  async function allow(address: string): Promise<void> {
    const { searchParams } = new URL(address)
    const answer = new URLSearchParams({ code: 'ok', state: searchParams.get('state') ?? '' })
    const back = new URL(searchParams.get('redirect_uri') ?? '')
    back.port = String(ownPorts[back.port])
    await fetch(`${back}?${answer}`)
  }

  /** The next sign-in will work. */
  const letSignIn = (plan?: string) =>
    codex.behave({ login: 'at-once', plan, appServer: [{ answer: BRAND_IDEAS }] })

  async function signIn(plan?: string): Promise<void> {
    await letSignIn(plan)
    await ask('/api/ai/chatgpt', { action: 'login' })
    // An earlier sign-in, which may be lost already, doesn't count.
    await vi.waitFor(
      async () => expect((await ask('/api/ai/chatgpt')).login.status).toBe('signed-in'),
      30_000,
    )
  }

  async function connect(workspaceId: string, channel: WorldChannel): Promise<void> {
    if (isSocial(channel)) {
      const [known] = await profilesOf(workspaceId, channel)
      const profile = known ?? (await accounts.addAccountProfile({ platform: channel, workspaceId }))
      sessions.set(profile.partition, handleOf(profile))
      await accounts.inspectAccount({ profileId: profile.id, workspaceId })
    } else if (channel === 'youtube') {
      const { id: flowId } = await youtubeSignIn.start({ workspaceId })
      const status = () => youtubeSignIn.continue('status', { workspaceId, flowId })
      await vi.waitFor(async () => expect((await status()).status).toBe('choosing-channel'), 30_000)
      await youtubeSignIn.continue('confirm', { workspaceId, flowId, channelId: 'UCkaffee1234' })
    } else if (channel === 'bluesky') {
      const login = { identifier: 'anna.bsky.social', appPassword: platforms.newAppPassword() }
      await ask('/api/api-channels/bluesky', login, workspaceId)
    } else {
      const app = { clientId: 'app-1234', clientSecret: 'secret-1' }
      const { id, authorizationUrl } = await ask(
        '/api/api-channels/connect',
        { channel, ...app },
        workspaceId,
      )
      await allow(authorizationUrl)
      const flow = () => ask(`/api/api-channels/flow?id=${id}`, undefined, workspaceId)
      await vi.waitFor(async () => expect((await flow()).status).toBe('connected'), 30_000)
      if (channel !== 'pinterest') return
      await ask('/api/api-channels/pinterest/board', { boardId: '5', boardName: 'Rezepte' }, workspaceId)
    }
  }

  // What went out once isn't taken again.
  let pictures = 0
  const newSlides = () => Promise.all([aSlidePicture(pictures++), aSlidePicture(pictures++)])

  async function post(workspace: string, channel: string): Promise<boolean> {
    const consent = { confirm: CONFIRMATIONS.publish, rightsConfirmed: true, requestId: randomUUID() }
    const texts = { caption: `Kaffee ${randomUUID()}`, title: 'Kaffee' }
    const { body } = await service.request('/api/channel-posts', {
      workspace,
      body: { channel, images: await newSlides(), ...texts, ...consent },
    })
    return body.status === 'published'
  }

  /** The slideshow of each brand whose posts stop. */
  const drafts = new Map<string, string>()
  /** Posts that stopped because nobody was signed in, by brand and channel. */
  const stopped = new Map<string, string>()

  /** The desktop program finds an account signed out when it comes to post there. */
  async function stopPost({ id: profileId, expectedHandle, workspaceId, platform }: AccountProfile) {
    const accountTargets = { [platform]: { profileId, expectedHandle } }
    const request = { draftId: drafts.get(workspaceId), workspaceId, channels: [platform], accountTargets }
    const images = await newSlides()
    const reviewed = await aReviewedRequest({ ...request, images, tiktokTitle: `Post for ${platform}` })
    const { id, reviewToken } = await ask('/api/publications', reviewed, workspaceId)
    const claim = { workspaceId, reviewToken, confirm: CONFIRMATIONS.publish, accountTargets }
    const { desktopToken } = await ask(`/api/publications/${id}/desktop-start`, claim, workspaceId)
    const error = 'Anmeldung erforderlich (login-required).'
    const event = { eventId: randomUUID(), workspaceId, desktopToken, platform, status: 'blocked', error }
    await ask(`/api/publications/${id}/desktop-progress`, event, workspaceId)
    stopped.set(`${workspaceId} ${platform}`, id)
  }

  /** What was connected, by channel: the brands of which nobody has ended it since. */
  const intact = new Map<WorldChannel, Set<string>>()

  return {
    service,
    ask,
    allow,
    newAppPassword: platforms.newAppPassword,

    /** One to be published, and one whose posts stop. */
    async saveSlideshows(workspaceId: string): Promise<void> {
      const slides = [{ title: 'Smell it' }, { title: 'Taste it' }]
      const save = (title: string) => ask('/api/drafts', { title, brand: 'Loma', slides }, workspaceId)
      await save('Coffee')
      drafts.set(workspaceId, (await save('Tea')).id)
    },

    /** Everything is connected, however it was before. */
    async begin(brands: readonly string[]): Promise<void> {
      const beginAi = async () => {
        for (const provider of Object.keys(KEY_HOSTS)) {
          await ask('/api/ai/credentials', { provider, action: 'remove' })
        }
        treatments.clear()
        await signIn()
      }
      const connectBrands = async (channel: WorldChannel) => {
        const known = intact.get(channel)
        for (const brand of brands) {
          // The accounts of the desktop program are connected at once, and pages remove them, too.
          if (isSocial(channel) || !known?.has(brand)) await connect(brand, channel)
        }
        intact.set(channel, new Set([...(known ?? []), ...brands]))
      }
      await Promise.all([beginAi(), ...CHANNELS.map(connectBrands)])
    },

    /** Whether a post of the brand stopped there for want of its account. */
    hasStopped: (workspaceId: string, channel: WorldChannel) => stopped.has(`${workspaceId} ${channel}`),
    async trashStopped(workspaceId: string, channel: WorldChannel): Promise<void> {
      const key = `${workspaceId} ${channel}`
      await ask('/api/publications/trash', { ids: [stopped.get(key)], trashed: true }, workspaceId)
      stopped.delete(key)
    },

    /** Lets a page reach the desktop program. */
    async giveDesktop(page: Page): Promise<void> {
      windows.add(page)
      await page.exposeFunction('askDesktop', (name: string, request: unknown) => bridge[name]?.(request))
      await page.exposeFunction('allowOnPlatform', allow)
      await page.addInitScript((names) => {
        const own = window as unknown as {
          askDesktop: (name: string, request: unknown) => Promise<object>
          allowOnPlatform: (address: string) => Promise<void>
        }
        const listen = (name: string) => (tell: (news: unknown) => void) => {
          const hear = (event: Event) => tell((event as CustomEvent).detail)
          window.addEventListener(`desktop:${name}`, hear)
          return () => window.removeEventListener(`desktop:${name}`, hear)
        }
        const methods = names.map((name) => [name, (request: unknown) => own.askDesktop(name, request ?? {})])
        Object.assign(window, {
          vazuvedDesktop: {
            ...Object.fromEntries(methods),
            onAccountPreflight: listen('account-preflight'),
            onBrowserStateChanged: listen('browser-state'),
          },
          open: (address: string) => void own.allowOnPlatform(address),
        })
      }, Object.keys(bridge))
    },

    connect,
    /** Somebody opens the sign-in, and leaves it. */
    async beginToConnect(workspaceId: string, channel: WorldChannel): Promise<void> {
      if (isSocial(channel)) {
        const { id: profileId } = await accounts.addAccountProfile({ platform: channel, workspaceId })
        await accounts.openAccount({ profileId, workspaceId })
      } else if (channel === 'youtube') {
        const { id: flowId } = await youtubeSignIn.start({ workspaceId })
        await youtubeSignIn.continue('cancel', { workspaceId, flowId })
      } else if (channel !== 'bluesky') {
        const app = { channel, clientId: 'app-1234', clientSecret: 'secret-1' }
        const { id } = await ask('/api/api-channels/connect', app, workspaceId)
        await ask('/api/api-channels/cancel', { id }, workspaceId)
      }
    },

    /** On the account's page, somebody signs out and another account in. */
    async signInAs(handle: string, workspaceId: string, channel: AccountPlatform): Promise<void> {
      for (const { id: profileId, partition } of await profilesOf(workspaceId, channel)) {
        sessions.set(partition, handle)
        await accounts.inspectAccount({ profileId, workspaceId })
      }
    },

    async adopt(handle: string, workspaceId: string, channel: AccountPlatform): Promise<void> {
      for (const { id: profileId } of await profilesOf(workspaceId, channel)) {
        await accounts.adoptAccountProfile({ profileId, handle, workspaceId })
      }
    },

    /** On the platform itself, where nobody tells us. */
    async revoke(workspaceId: string, channel: WorldChannel): Promise<void> {
      intact.delete(channel)
      if (isSocial(channel)) {
        for (const { partition } of await profilesOf(workspaceId, channel)) sessions.delete(partition)
      } else if (channel === 'youtube') youtube.revoke()
      else platforms.revoke(channel)
    },

    async remove(workspaceId: string, channel: WorldChannel): Promise<void> {
      intact.delete(channel)
      if (isSocial(channel)) {
        for (const { id } of await profilesOf(workspaceId, channel)) await accounts.removeAccountProfile(id)
      } else if (channel === 'youtube') {
        const { accounts: own } = await ask('/api/youtube-accounts', undefined, workspaceId)
        for (const { channelId } of own) {
          await ask('/api/youtube-accounts', { action: 'unlink', channelId }, workspaceId)
        }
      } else await ask('/api/api-channels/disconnect', { channel }, workspaceId)
    },

    /** What the desktop program last found out about its accounts. */
    checks: async (workspaceId: string) => accounts.getAccountPreflight({ workspaceId }),

    /** Whether a post would get through, found out as posting does. With a slideshow, the one that doesn't is kept. */
    async use(workspaceId: string, channel: WorldChannel): Promise<boolean> {
      if (isSocial(channel)) {
        const [profile] = await profilesOf(workspaceId, channel)
        if (!profile) return false
        const { status } = await accounts.inspectAccount({ profileId: profile.id, workspaceId })
        const isKept = drafts.has(workspaceId) && !stopped.has(`${workspaceId} ${channel}`)
        if (status !== 'connected' && isKept) await stopPost(profile)
        return status === 'connected'
      }
      if (channel !== 'youtube') return post(workspaceId, channel)
      const reply = await service.request('/api/youtube-accounts', {
        workspace: workspaceId,
        body: { action: 'verify' },
      })
      return reply.status === 200
    },

    ai: {
      signIn,
      letSignIn,
      loseProgram: () => rename(codex.binary, `${codex.binary}-gone`),
      findProgram: () => rename(`${codex.binary}-gone`, codex.binary).catch(() => {}),
      signOut: () => ask('/api/ai/chatgpt', { action: 'logout' }),
      endSignIn: () =>
        codex.behave({
          login: 'at-once',
          appServer: [{ error: LOST_SIGN_IN }],
          exec: [{ error: LOST_SIGN_IN }],
        }),
      async saveKey(provider: KeyProvider): Promise<void> {
        treatments.delete(KEY_HOSTS[provider])
        await ask('/api/ai/credentials', { provider, apiKey: FAKE_KEY, validate: true })
      },
      renewKey: (provider: KeyProvider) => treatments.delete(KEY_HOSTS[provider]),
      removeKey: (provider: KeyProvider) => ask('/api/ai/credentials', { provider, action: 'remove' }),
      endKey: (
        provider: KeyProvider,
        treat: typeof providers.behave = () => ({ status: 401, code: 'invalid_api_key' }),
      ) => void treatments.set(KEY_HOSTS[provider], treat),
      /** How often each was asked for texts or pictures. */
      async asked(): Promise<Record<string, number>> {
        const turns = (await codex.calls()).filter(({ kind }) => kind === 'appServer' || kind === 'exec')
        const calls = Object.entries(KEY_HOSTS).map(([name, own]) => [
          name,
          providers.requests.filter(({ method, host }) => method === 'POST' && host === own).length,
        ])
        return { chatgpt: turns.length, ...Object.fromEntries(calls) }
      },
      /** Whether the brand's next AI action comes to an end. */
      async use(workspace: string): Promise<boolean> {
        const body = { brand: 'Brot', benefit: workspace, regenerate: true }
        return (await ask('/api/studio/ideas', body, workspace)).status === 'completed'
      },
    },

    async close(): Promise<void> {
      await service.stop()
      await Promise.all([providers.stop(), platforms.stop(), youtube.stop()])
      await rm(folder, { recursive: true, force: true })
    },
  }
}
