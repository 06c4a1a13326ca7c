import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { WebContentsView } from 'electron'
import sharp from 'sharp'
import { createAccountController } from '../../desktop/accounts/account-controller.ts'
import { createAccountRegistry } from '../../desktop/accounts/account-registry.ts'
import type { ProfileViews } from '../../desktop/accounts/account-views.ts'
import { createMemoryKeychain } from '../../server/publishing/channels/api-channel-stub.ts'
import { createApiChannelConnections } from '../../server/publishing/channels/channel-connections.ts'
import { createApiChannelPosts } from '../../server/publishing/channels/channel-posts.ts'
import type { AccountPlatform } from '../../src/models/bridge/account-types.ts'
import { API_CHANNELS, type ApiChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import { APP_PASSWORD, startApiPlatforms } from './api-platforms.ts'
import { startYoutube } from './platforms/youtube.ts'
import { openYoutubeRoom } from './youtube-room.ts'

// The six channels of two brands, with the platforms behind them: accounts come, are revoked there, go and come back.

export const CHANNELS = ['tiktok', 'instagram', 'youtube', ...API_CHANNELS] as const
export type WorldChannel = (typeof CHANNELS)[number]
const isSocial = (channel: WorldChannel): channel is AccountPlatform =>
  channel === 'tiktok' || channel === 'instagram'

/** The first request of a post, which a platform refuses once the sign-in is revoked. */
const firstRequests: Readonly<Record<ApiChannelId, string>> = {
  bluesky: 'createSession',
  pinterest: '/user_account',
  linkedin: '/userinfo',
}

export async function openAccountWorld() {
  const youtube = await startYoutube()
  youtube.treatment.channels = [{ id: 'UCkaffee1234', title: 'Kaffee' }]
  const room = await openYoutubeRoom({ youtube })
  const platforms = await startApiPlatforms()
  const keychain = createMemoryKeychain()
  const { fetchImpl } = platforms
  const connections = createApiChannelConnections({ store: room.store, keychain, fetchImpl })
  const posts = createApiChannelPosts({
    store: room.store,
    connections,
    dataRoot: room.data,
    fetchImpl,
    sleep: async () => {},
  })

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
    registry: createAccountRegistry({ filePath: join(room.data, 'account-profiles.json') }),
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
    onPreflight: () => {},
    now: Date.now,
    hydrationTimeoutMs: 0,
  })
  const profilesOf = async (workspaceId: string, channel: string) =>
    (await accounts.listAccountProfiles({ workspaceId })).filter(({ platform }) => platform === channel)

  async function postTo(workspaceId: string, channel: ApiChannelId): Promise<boolean> {
    const slide = async () => {
      const background = { r: Math.random() * 255, g: Math.random() * 255, b: Math.random() * 255 }
      const picture = sharp({ create: { width: 1080, height: 1920, channels: 3, background } })
      return `data:image/jpeg;base64,${(await picture.jpeg().toBuffer()).toString('base64')}`
    }
    const images = await Promise.all([slide(), slide()])
    const consent = { confirm: CONFIRMATIONS.publish, rightsConfirmed: true, requestId: randomUUID() }
    const post = { workspaceId, channel, images, caption: 'Kaffee', ...consent }
    return posts.start(post).then(
      ({ status }) => status === 'published',
      () => false,
    )
  }

  return {
    accounts,
    profilesOf,
    youtubeAccounts: (workspaceId: string) => room.accounts.list({ workspaceId }),
    apiState: (workspaceId: string) => connections.state(workspaceId),

    /** What the one button of a channel leads to, followed to its end. */
    async connect(workspaceId: string, channel: WorldChannel): Promise<void> {
      if (isSocial(channel)) {
        const [known] = await profilesOf(workspaceId, channel)
        const profile = known ?? (await accounts.addAccountProfile({ platform: channel, workspaceId }))
        sessions.set(profile.partition, `${workspaceId}.${channel}`)
        await accounts.openAccount({ profileId: profile.id, workspaceId })
      } else if (channel === 'youtube') room.connect(workspaceId)
      else {
        platforms.disturb(firstRequests[channel], Promise.resolve())
        if (channel === 'bluesky') {
          const login = { identifier: 'anna.bsky.social', appPassword: APP_PASSWORD }
          await connections.connectBluesky({ workspaceId, ...login })
          return
        }
        const credentialId = randomUUID()
        const isPinterest = channel === 'pinterest'
        await keychain(credentialId).set(JSON.stringify({ access_token: isPinterest ? 'pin-1' : 'li-token' }))
        room.store.put('api-channel-connection', {
          id: `${workspaceId}:${channel}`,
          workspaceId,
          channel,
          status: 'connected',
          accountId: isPinterest ? '77' : 'member-1',
          handle: isPinterest ? 'Shop' : '',
          credentialId,
          boardId: '5',
        })
      }
    },

    /** On the platform itself, where nobody tells us. */
    async revoke(workspaceId: string, channel: WorldChannel): Promise<void> {
      if (isSocial(channel)) {
        for (const { partition } of await profilesOf(workspaceId, channel)) sessions.delete(partition)
      } else if (channel === 'youtube') youtube.revoke()
      else platforms.disturb(firstRequests[channel], { status: 401, body: { error: 'invalid_token' } })
    },

    async remove(workspaceId: string, channel: WorldChannel): Promise<void> {
      if (isSocial(channel)) {
        for (const { id } of await profilesOf(workspaceId, channel)) await accounts.removeAccountProfile(id)
      } else if (channel === 'youtube') {
        for (const { channelId } of room.accounts.list({ workspaceId }).accounts) {
          room.accounts.unlink(channelId, { workspaceId })
        }
      } else await connections.disconnect(workspaceId, channel)
    },

    /** Whether a post would get through, found out as posting does. */
    async use(workspaceId: string, channel: WorldChannel): Promise<boolean> {
      if (isSocial(channel)) {
        const [profile] = await profilesOf(workspaceId, channel)
        if (!profile) return false
        return (await accounts.inspectAccount({ profileId: profile.id, workspaceId })).status === 'connected'
      }
      if (channel !== 'youtube') return postTo(workspaceId, channel)
      try {
        await room.signIn.tokenProvider(room.accounts.resolve('', { workspaceId }))
        return true
      } catch {
        return false
      }
    },

    async close(): Promise<void> {
      await Promise.all([room.close(), youtube.stop(), platforms.stop()])
    },
  }
}
