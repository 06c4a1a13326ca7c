import { createHash, randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openDocumentStore } from '../../server/core/document-store.ts'
import type { Keychain } from '../../server/core/secure-credentials.ts'
import { channelIssue } from '../../server/publishing/channels/registry.ts'
import { youtube as youtubeChannel } from '../../server/publishing/channels/youtube.ts'
import { restoreShortNotes } from '../../server/youtube/damaged-notes.ts'
import { createYoutubeShortPublisher } from '../../server/youtube/short-publisher.ts'
import { createYoutubeAccounts } from '../../server/youtube/youtube-accounts.ts'
import { createYoutubeOAuth } from '../../server/youtube/youtube-oauth.ts'
import { createYoutubeWorkflow } from '../../server/youtube/youtube-workflow.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type { PublishingVideo, SlideshowRender } from '../../src/models/video/publishing-video.ts'
import { CLIENT_ID, type FakeYoutube } from './platforms/youtube.ts'
import { aDraft } from './publishing.ts'

/** 256 KiB: the smallest part in which YouTube takes a video. */
export const PART = 256 * 1024

export interface YoutubeRoomOptions {
  youtube: FakeYoutube
  /** Of an earlier room. */
  data?: string
  keychain?: Map<string, string>
  now?: () => string
}

export type YoutubeRoom = Awaited<ReturnType<typeof openYoutubeRoom>>

/** The service's YouTube side over real files, with a fake YouTube and a renderer that only writes bytes. */
export async function openYoutubeRoom({
  youtube,
  data: given,
  keychain = new Map(),
  now = () => new Date().toISOString(),
}: YoutubeRoomOptions) {
  const data = given ?? (await mkdtemp(join(tmpdir(), 'youtube-')))
  const store = openDocumentStore({ file: join(data, 'store.sqlite') })
  const accounts = createYoutubeAccounts({ data, now })
  const keychainFactory = ({ account }: { account: string }): Keychain => ({
    get: async () => keychain.get(account) ?? '',
    set: async (secret) => Boolean(keychain.set(account, secret)) as true,
    remove: async () => {
      keychain.delete(account)
      return true
    },
  })
  let isKilled = false
  /** Whoever was killed hears and writes nothing any more. */
  const fetchImpl = async (address: string, init?: RequestInit): Promise<Response> => {
    const never = new Promise<never>(() => {})
    if (isKilled) return never
    const answer = await youtube.fetchImpl(address, init).catch((error: unknown) => error)
    if (isKilled) return never
    if (answer instanceof Response) return answer
    throw answer
  }
  const signIn = createYoutubeOAuth({ clientId: CLIENT_ID, accounts, fetchImpl, keychainFactory })
  const publisher = createYoutubeShortPublisher({
    data,
    now,
    fetchImpl,
    accountResolver: accounts.resolve,
    credentialTokenProvider: signIn.tokenProvider,
    isDeletionReported: (id) =>
      Boolean(store.get<StoredPublication>('publication', id)?.youtubeDeletionReport),
    isStopped: (id) => workflow.isStopped(id),
    onGone: (id) => workflow.noteGone(id),
    sleep: async () => {},
    uploadChunkBytes: PART,
    apiRequestTimeoutMs: 5000,
  })
  const rendered: string[] = []
  const workflow = createYoutubeWorkflow({
    data,
    store,
    now,
    publisher,
    send: youtubeChannel.send,
    asksForSignIn: (short) => channelIssue('youtube', short)?.kind === 'reconnect',
    accountResolver: accounts.resolve,
    isExchanged: accounts.isExchanged,
    uploadImages: { optimizationVersion: 'v1', verify: async () => true },
    renderProject: () => Promise.reject(new Error('not here')),
    async renderSlideshow(request) {
      const video = await writeVideo(request)
      rendered.push(video.signature)
      return video
    },
  })

  return {
    data,
    store,
    accounts,
    keychain,
    signIn,
    publisher,
    workflow,
    /** Before anything else of a start. */
    restoreNotes: () =>
      restoreShortNotes({
        ...workflow,
        publisher,
        publications: () => store.list<StoredPublication>('publication'),
      }),
    /** The signature of every video that was asked for. */
    rendered,
    /** Connects the brand's channel, as a sign-in would. */
    connect(workspaceId = 'main'): string {
      const channelId = youtube.treatment.channels[0]?.id ?? ''
      const credentialId = `youtube-${randomUUID()}`
      keychain.set(credentialId, JSON.stringify({ refresh_token: youtube.signedIn(), client_id: CLIENT_ID }))
      accounts.connectVerified({ channelId, title: 'Guter Kaffee', credentialId, workspaceId })
      accounts.select(channelId, { workspaceId })
      return channelId
    },
    publication: (fields: Partial<StoredPublication> = {}) => store.put('publication', aShort(fields)),
    isKilled: () => isKilled,
    /** Ends like a process that is killed; the files stay. */
    kill(): void {
      if (!isKilled) store.close()
      isKilled = true
    },
    async close(): Promise<void> {
      if (!isKilled) store.close()
      isKilled = true
      await rm(data, { recursive: true, force: true })
    },
  }
}

/** Two and a half parts: enough for a beginning, a middle and an end. */
const videoBytes = (seed: string) => Buffer.alloc(2.5 * PART, seed)

export async function aVideoFile(folder: string, seed = 'kaffee'): Promise<string> {
  const path = join(folder, `${seed}.mp4`)
  await writeFile(path, videoBytes(seed))
  return path
}

/** Written once under the name of its content, as the real renderer does. */
async function writeVideo({ outputRoot, imageHashes, music }: SlideshowRender): Promise<PublishingVideo> {
  const sha256 = (content: string | Buffer) => createHash('sha256').update(content).digest('hex')
  const signature = sha256(JSON.stringify([imageHashes, music?.id]))
  const folder = join(outputRoot, signature)
  const videoPath = join(folder, 'slideshow.mp4')
  const bytes = videoBytes(signature)
  if (!existsSync(videoPath)) {
    await mkdir(folder, { recursive: true })
    await writeFile(videoPath, bytes)
  }
  return {
    signature,
    videoPath,
    videoSHA256: sha256(bytes),
    bytes: bytes.length,
    music,
    qa: {
      duration: 6,
      video: { codec: 'h264', width: 1080, height: 1920, fps: 30 },
      audio: { codec: 'aac', sampleRate: 48_000, channels: 2 },
      fullDecode: true,
    },
  }
}

let publications = 0

/** A reviewed publication with a Short alone, unless it says otherwise. */
export function aShort(fields: Partial<StoredPublication> = {}): StoredPublication {
  publications += 1
  const { slides, brand, language, format } = aDraft()
  const id = `short-${publications}`
  return {
    id,
    workspaceId: 'main',
    draftId: 'deck',
    draftHash: 'd',
    fingerprint: `fingerprint-${id}`,
    reviewToken: null,
    createdAt: new Date().toISOString(),
    title: 'Guter Kaffee',
    tiktokTitle: 'Guten Kaffee erkennen',
    captions: { tiktok: 'Fünf Dinge über guten Kaffee.' },
    targets: {},
    transport: 'desktop',
    images: [],
    imagePaths: ['1.png', '2.png'],
    imageHashes: [`${id}-1`, `${id}-2`],
    youtubeEnabled: true,
    youtubeOnlyPreparation: true,
    status: 'youtube-only',
    channels: {},
    contentReviewed: true,
    manifest: { workspaceId: 'main', brand, language, format, slides, source: null, aiDisclosure: true },
    ...fields,
  }
}
