import { randomUUID } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { vi } from 'vitest'
import { createYoutubeSignIn } from '../../desktop/bridge/youtube-sign-in.ts'
import { openDocumentStore } from '../../server/core/document-store.ts'
import { CUSTOMER_METRICS_SERVICE } from '../../server/core/secure-credentials.ts'
import { createMetricsPlatforms, type MetricsPlatform, RELAY, YOUTUBE_CHANNEL } from './platforms/metrics.ts'
import { startYoutube } from './platforms/youtube.ts'
import { aMetricConnection } from './results-room.ts'
import { startService } from './start-service.ts'

const NONCE = 'n'.repeat(43)

export type ResultsWorld = Awaited<ReturnType<typeof startResultsWorld>>

/** The started service, and the platforms that have the numbers of its posts. */
export async function startResultsWorld() {
  const platforms = createMetricsPlatforms()
  const youtube = await startYoutube()
  youtube.treatment.channels = [{ id: YOUTUBE_CHANNEL, title: 'Loma' }]

  /** Google's sign-in is YouTube's; all else that is asked here concerns numbers. */
  const door = createServer(async (request, response) => {
    const { pathname, search, searchParams } = new URL(request.url ?? '', 'http://x')
    const isSignIn = /^\/(accounts\.google\.com|radarez\.example\/api\/youtube)/.test(pathname)
    const isChannelName = searchParams.get('part') === 'snippet' && pathname.endsWith('/channels')
    const headers = new Headers(request.headers as Record<string, string>)
    for (const name of ['host', 'connection', 'content-length']) headers.delete(name)
    const { method = 'GET' } = request
    const body = method === 'GET' ? undefined : await buffer(request)
    const address = `https:/${pathname}${search}`
    const isOfYoutube = pathname.startsWith('/www.googleapis.com')
    if (isOfYoutube && !isChannelName) headers.set('authorization', `Bearer ${platforms.tokenOf('youtube')}`)
    const ask = isSignIn || isChannelName ? youtube.fetchImpl : platforms.fetchImpl
    const answer = await ask(address, { method, headers, body: body && String(body) })
    response.writeHead(answer.status, { 'Content-Type': answer.headers.get('content-type') ?? '' })
    response.end(Buffer.from(await answer.arrayBuffer()))
  })
  await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve))

  const service = await startService({
    env: {
      FAKE_PROVIDERS: `http://127.0.0.1:${(door.address() as AddressInfo).port}`,
      NODE_OPTIONS: `--import=${fileURLToPath(new URL('./reach-youtube.ts', import.meta.url))}`,
      RADAREZ_DESKTOP_NONCE: NONCE,
      RADAREZ_METRICS_RELAY: RELAY,
      RADAREZ_TIKTOK_CLIENT_KEY: 'key-1',
      RADAREZ_INSTAGRAM_APP_ID: 'app-1',
    },
  })
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })

  async function ask(path: string, body?: object, workspace = 'main') {
    const reply = await service.request(path, { body, workspace })
    if (reply.status >= 400) throw new Error(`${path}: ${reply.body.error}`)
    return reply.body
  }

  return {
    service,
    platforms,
    store,
    ask,
    /** What a sign-in leaves. */
    async connect(platform: MetricsPlatform, workspaceId: string): Promise<void> {
      if (platform === 'youtube') {
        const signIn = createYoutubeSignIn({
          origin: service.url,
          nonce: () => NONCE,
          openExternal: async (address) => void (await fetch(await youtube.consent(address))),
        })
        const { id: flowId } = await signIn.start({ workspaceId })
        const flow = { workspaceId, flowId }
        await vi.waitUntil(async () => (await signIn.continue('status', flow)).status === 'choosing-channel')
        await signIn.continue('confirm', { ...flow, channelId: YOUTUBE_CHANNEL })
        return
      }
      const { tokens, connection } = aMetricConnection(platform, platforms.tokenOf(platform))
      const credentialId = `${platform}-${randomUUID()}`
      const keychain = join(service.data, 'config/keychain')
      await mkdir(keychain, { recursive: true })
      await writeFile(
        join(keychain, `${CUSTOMER_METRICS_SERVICE}:${credentialId}`),
        JSON.stringify(JSON.stringify(tokens)),
      )
      const id = `${workspaceId}:${platform}`
      store.put('metric-connection', { ...connection, id, workspaceId, credentialId })
    },
    async end(): Promise<void> {
      store.close()
      await service.stop()
      door.closeAllConnections()
      door.close()
      await youtube.stop()
    },
  }
}
