import { createHash } from 'node:crypto'
import { createReadStream, existsSync, rmSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { textForm } from '../../src/models/core/text.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { LEGACY_WORKSPACE_ID } from '../../src/models/workspace/workspaces.ts'
import { writeFileAtomically } from '../core/atomic-file.ts'
import { KeychainError } from '../core/secure-credentials.ts'
import { createWorkQueue } from '../core/work-queue.ts'
import { assertChunkSize, UPLOAD_CHUNK_BYTES, uploadVideo } from './resumable-upload.ts'
import { isMarked, withPublicationMarker } from './short-metadata.ts'
import { verifyVideo } from './short-verdict.ts'
import { openStateFile } from './state-file.ts'
import type { FetchImpl } from './token-requests.ts'
import type { YoutubeAccount } from './youtube-accounts.ts'
import { askYoutube, refusal, YOUTUBE_API } from './youtube-api.ts'

type ClaimStatus = 'claimed' | 'uploaded' | 'processing' | 'published' | 'failed' | 'upload-ambiguous'

/** Stands on the disk before YouTube hears of a video, and stays for good. */
export interface UploadClaim {
  publicationId: string
  channelId: string
  workspaceId: string
  accountId: string
  videoHash: string
  /** Names the slides that it shows, whoever drew them. Missing where the film is one of its own. */
  slidesKey?: string
  source: 'dividaro'
  videoPath: string
  title: string
  description: string
  tags: string[]
  categoryId: string
  language: string
  containsSyntheticMedia: boolean
  privacyStatus: string
  createdAt: string
  updatedAt: string
  status: ClaimStatus
  /** True from right before the upload session is asked for. Claims of earlier versions don't tell. */
  uploadBegun?: boolean
  providerVideoId?: string
  /** When its channel showed the video, whose upload had broken off before YouTube named it. */
  foundAt?: string
  /** The video as YouTube described it last. */
  provider?: JsonRecord
  error?: string | null
  retry?: boolean
  reconcileRequired?: boolean
  failurePhase?: 'before-upload' | 'during-upload'
  authFailure?: boolean
}

export interface PublishResult extends JsonRecord {
  publicationId: string
  status: ClaimStatus
  youtubeChannelId?: string | null
  youtubeAccountId?: string | null
  providerVideoId?: string | null
  provider?: JsonRecord
  error?: string | null
  retry: boolean
  reconcileRequired: boolean
  failurePhase?: UploadClaim['failurePhase'] | null
  authFailure?: boolean
}

export interface PublishInput {
  publicationId: string
  videoPath: string
  slidesKey?: string | undefined
  source?: string
  youtubeChannelId?: string | null
  channelId?: string | null
  workspaceId?: string
  title?: string
  description?: string
  tags?: readonly unknown[]
  categoryId?: string
  language?: string
  containsSyntheticMedia?: boolean
  privacyStatus?: string
  /** Both name a repetition that the person asked for. */
  republishOf?: string
  republishRequestId?: string
  /** When they asked. */
  repeatedAt?: string
}

interface PublisherOptions {
  /** The user's data directory. */
  data: string
  accountResolver: (channelId: unknown, brand: { workspaceId: string }) => YoutubeAccount
  /** Missing where this installation has no sign-in. */
  credentialTokenProvider?: (account: YoutubeAccount) => Promise<string>
  /** Whether the person reported the Short of this publication deleted. */
  isDeletionReported?: (publicationId: string) => boolean
  /** Whether the person has stopped the Short of this publication. */
  isStopped?: (publicationId: string) => boolean
  /** YouTube has had this video, and doesn't know it any more. */
  onGone?: (providerVideoId: string) => void
  fetchImpl?: FetchImpl
  now?: () => string
  sleep?: (ms: number) => Promise<unknown>
  uploadChunkBytes?: number
  apiRequestTimeoutMs?: number
}

interface ClaimFile {
  version: 1
  records: UploadClaim[]
}

type ChannelQuery = Pick<PublishInput, 'youtubeChannelId' | 'channelId' | 'workspaceId'>

const activeStatuses: readonly ClaimStatus[] = ['uploaded', 'processing']
/** So long YouTube may not list a video that it has just taken. */
const listingPatienceMs = 10 * 60_000
const openStatuses: readonly ClaimStatus[] = ['upload-ambiguous', 'uploaded', 'processing']

export type ShortPublisher = ReturnType<typeof createYoutubeShortPublisher>

/**
 * The only one that sends videos to YouTube: each publication at most once, and the same video to the same channel
 * at most once. What can't be proven is settled by reading, never by a second upload.
 */
export function createYoutubeShortPublisher({
  data,
  accountResolver,
  credentialTokenProvider,
  isDeletionReported = () => false,
  isStopped = () => false,
  onGone = () => {},
  fetchImpl = fetch,
  now = () => new Date().toISOString(),
  sleep,
  uploadChunkBytes = UPLOAD_CHUNK_BYTES,
  apiRequestTimeoutMs = 30_000,
}: PublisherOptions) {
  assertChunkSize(uploadChunkBytes)
  const inTurn = createWorkQueue()
  const file = openStateFile<ClaimFile>({
    file: join(data, 'dividaro-youtube-shorts.json'),
    parse: (value) => ({
      version: 1,
      records: recordsOf(recordOf(value).records) as unknown as UploadClaim[],
    }),
  })

  /** Beside the slides, where a backup or a cloud folder that brings older claims back has nothing older to bring. */
  const beginningOf = (publicationId: string) => join(data, 'publications', publicationId, 'short-begun')

  const isOwn = (publicationId: string) => (claim: UploadClaim) => claim.publicationId === publicationId
  const claimOf = (publicationId: string) => file.read().records.find(isOwn(publicationId))

  /** Whether YouTube has heard of it, though nothing else here knows. */
  const isForgotten = (publicationId: string) =>
    !file.lastKnown().records.some(isOwn(publicationId)) && existsSync(beginningOf(publicationId))

  /** Once its owner gives it another time. What may have left stays claimed for good. */
  function forgetUnsent(publicationId: string): void {
    const claim = claimOf(publicationId)
    if (!claim || !isSafeToRepeat(claim)) return
    // Where the service ended right before the upload, or an earlier version was refused, it still says begun.
    rmSync(beginningOf(publicationId), { force: true })
    file.change(({ records }) => records.splice(records.findIndex(isOwn(publicationId)), 1))
  }

  const claimOfVideo = (videoId?: string | null) =>
    file.read().records.find(({ providerVideoId }) => videoId && providerVideoId === videoId)

  /** Judged when YouTube doesn't list the video: it was deleted, or isn't listed yet. */
  function isGone({ status, updatedAt }: UploadClaim): boolean {
    const lastSeen = Date.parse(updatedAt)
    return !activeStatuses.includes(status) || !(Date.parse(now()) - lastSeen < listingPatienceMs)
  }

  /** With `expected`, a claim that has moved on stays as it is. */
  function update(publicationId: string, fields: Partial<UploadClaim>, expected?: ClaimStatus): void {
    file.change(({ records }) => {
      const claim = records.find(isOwn(publicationId))
      if (!claim || (expected && claim.status !== expected)) return
      Object.assign(claim, fields, { updatedAt: now() })
    })
  }

  function accountFor({ youtubeChannelId, channelId, workspaceId }: ChannelQuery): YoutubeAccount {
    const account = accountResolver(youtubeChannelId || channelId || '', {
      workspaceId: workspaceId || LEGACY_WORKSPACE_ID,
    })
    if (!account?.channelId) throw new AppError('YouTube-Kanal für diesen Kunden fehlt.')
    if (account.connectionState === 'pending-oauth') {
      throw new AppError(
        'Für diesen YouTube-Kanal fehlt eine bestätigte OAuth-Verbindung. Kein Upload wurde gestartet.',
      )
    }
    return account
  }

  function freshToken(account: YoutubeAccount): Promise<string> {
    if (account.credentialId && credentialTokenProvider) return credentialTokenProvider(account)
    throw new AppError('YouTube OAuth-Verbindung für diesen Kanal fehlt.')
  }

  async function read(path: string, accessToken: string): Promise<JsonRecord> {
    const url = `${YOUTUBE_API}/${path}`
    const init = { headers: { Authorization: `Bearer ${accessToken}` } }
    const answer = await askYoutube(url, init, { fetchImpl, timeoutMs: apiRequestTimeoutMs })
    if (answer.status < 200 || answer.status > 299) throw refusal(url, answer)
    return recordOf(JSON.parse(answer.text))
  }

  /** Reads with a fresh token, and once more with another one when YouTube refuses it. Uploads never do that. */
  async function readAs(account: YoutubeAccount, path: string, given?: string) {
    const token = given ?? (await freshToken(account))
    try {
      return { token, answer: await read(path, token) }
    } catch (error) {
      if ((error as { code?: unknown }).code !== 'YOUTUBE_AUTH') throw error
      const next = await freshToken(account)
      return { token: next, answer: await read(path, next) }
    }
  }

  /** Proves that the credential still belongs to the channel. */
  async function checkChannel(account: YoutubeAccount) {
    const { token, answer } = await readAs(account, 'channels?part=id,snippet,contentDetails&mine=true')
    const [channel] = recordsOf(answer.items)
    const id = textForm(channel?.id)
    if (id !== account.channelId) {
      throw new AppError(
        `Authenticated YouTube channel mismatch: expected ${account.channelId}, received ${id || 'none'}.`,
      )
    }
    const uploads = textForm(recordOf(recordOf(channel?.contentDetails).relatedPlaylists).uploads)
    return { id, title: textForm(recordOf(channel?.snippet).title) || null, uploads, token }
  }

  /** Another computer with a copy of this library may have sent it: each Short names its post. */
  async function findUploaded(publicationId: string, uploads: string, token: string): Promise<string> {
    const query = new URLSearchParams({
      part: 'snippet,contentDetails',
      playlistId: uploads,
      maxResults: '50',
    })
    const { items } = await read(`playlistItems?${query}`, token)
    const found = recordsOf(items).find(({ snippet }) =>
      isMarked(recordOf(snippet).description, publicationId),
    )
    return textForm(recordOf(found?.contentDetails).videoId)
  }

  /** Its upload broke off before YouTube named the video, which may be there all the same. */
  async function findUnheard({ publicationId, channelId, workspaceId }: UploadClaim) {
    const { token, uploads } = await checkChannel(accountResolver(channelId, { workspaceId }))
    const videoId = await findUploaded(publicationId, uploads, token)
    if (videoId) update(publicationId, { foundAt: now() })
    return videoId ? { videoId, token } : null
  }

  async function readBack(
    publicationId: string,
    given: { providerVideoId?: string | null; accessToken?: string } = {},
  ): Promise<PublishResult> {
    if (!publicationId) throw new AppError('publicationId is required.')
    // A post that took over the upload of another one has no claim of its own.
    const claim = claimOf(publicationId) ?? claimOfVideo(given.providerVideoId)
    if (!claim) throw new AppError(`Unknown publication claim: ${publicationId}`)
    const videoId = given.providerVideoId || claim.providerVideoId
    if (!videoId) {
      const found = claim.status !== 'failed' && (await findUnheard(claim))
      return found
        ? afterUpload(claim, found.videoId, found.token)
        : { publicationId, status: 'upload-ambiguous', retry: false, reconcileRequired: true }
    }
    const { channelId, workspaceId, privacyStatus } = claim
    const account = accountResolver(channelId, { workspaceId })
    const path = `videos?part=snippet,status,processingDetails&id=${encodeURIComponent(videoId)}`
    const { answer } = await readAs(account, path, given.accessToken)
    const [provider] = recordsOf(answer.items)
    if (!provider && !isGone(claim)) {
      throw new AppError(`YouTube video ${videoId} was not found during reconciliation.`)
    }
    const { status, error } = provider ? verifyVideo(provider, channelId, privacyStatus) : goneVideo
    // Where nothing is left, the same video may go out again.
    const seen = { providerVideoId: videoId, status, provider, error, retry: !provider }
    // Of two looks at once, the older answer may come last.
    update(claim.publicationId, seen, claim.status)
    if (!provider) onGone(videoId)
    return {
      publicationId,
      youtubeChannelId: channelId,
      youtubeAccountId: claim.accountId ?? null,
      providerVideoId: videoId,
      status,
      retry: false,
      reconcileRequired: status === 'processing',
      provider,
      error,
    }
  }

  /** What an earlier run of the service had under way when it ended. */
  function settleInterrupted(): void {
    if (!file.read().records.some(({ status }) => status === 'claimed')) return
    file.change(({ records }) => {
      for (const claim of records.filter(({ status }) => status === 'claimed')) {
        Object.assign(claim, interruptedOutcome(claim), { updatedAt: now() })
      }
    })
  }

  /** An upload of this publication, or of the same video to the same channel. */
  function earlierClaim(input: PublishInput, claim: UploadClaim): UploadClaim | undefined {
    const isRepetition = Boolean(input.republishOf && input.republishRequestId)
    const counts = (other: UploadClaim) =>
      isRepetition
        ? activeStatuses.includes(other.status)
        : !isSafeToRepeat(other) && !(other.status === 'published' && isDeletionReported(other.publicationId))
    // A phone and the computer make other videos of the same slides. After a refusal, other music may help.
    const showsTheSame = (other: UploadClaim) =>
      other.videoHash === claim.videoHash ||
      (!isRepetition &&
        claim.slidesKey !== undefined &&
        other.slidesKey === claim.slidesKey &&
        other.status !== 'failed')
    const own = claimOf(claim.publicationId)
    const found =
      own ??
      file
        .read()
        .records.find(
          (other) =>
            other.channelId === claim.channelId &&
            showsTheSame(other) &&
            (other.workspaceId ?? LEGACY_WORKSPACE_ID) === claim.workspaceId &&
            counts(other),
        )
    if (isRepetition && found && found !== own) {
      throw new AppError(
        'Ein aktiver YouTube-Auftrag verwendet bereits diese Quelle. Bitte zuerst seinen Status prüfen.',
      )
    }
    return found
  }

  /** What became of an earlier upload answers for this one, as long as YouTube still has it. */
  async function earlierOutcome(input: PublishInput, claim: UploadClaim): Promise<PublishResult | null> {
    const earlier = earlierClaim(input, claim)
    if (!earlier) return null
    const { publicationId, providerVideoId } = earlier
    const mayBeThere = Boolean(providerVideoId) || isUnheard(earlier)
    if (publicationId === claim.publicationId || !mayBeThere) return resultOf(earlier)
    const current = await readBack(publicationId).catch(() => resultOf(earlier))
    if (!current.providerVideoId) return resultOf(earlier)
    const isLeft = !isSafeToRepeat(claimOf(publicationId) ?? earlier)
    return isLeft ? current : earlierOutcome(input, claim)
  }

  /** Whoever sends an unclear Short again found none on YouTube, which may show it only since. */
  async function foundSince(input: PublishInput, claim: UploadClaim) {
    const { republishOf, republishRequestId, repeatedAt } = input
    if (!republishOf || !republishRequestId || claimOf(claim.publicationId)) return null
    // The next look may have found it while its repetition waited or was made.
    const wasUnheard = (other: UploadClaim) =>
      isUnheard(other) || Boolean(repeatedAt && other.foundAt && other.foundAt > repeatedAt)
    // What took over the outcome of another upload has no claim of its own.
    const isRepeated = claimOf(republishOf)
      ? isOwn(republishOf)
      : ({ videoHash }: UploadClaim) => videoHash === claim.videoHash
    const unclear = file
      .read()
      .records.find(
        (other) =>
          wasUnheard(other) &&
          isRepeated(other) &&
          other.channelId === claim.channelId &&
          other.workspaceId === claim.workspaceId,
      )
    const found = unclear && (await readBack(unclear.publicationId).catch(() => null))
    return found?.providerVideoId && found.status !== 'failed' ? found : null
  }

  async function newClaim(input: PublishInput): Promise<[UploadClaim, YoutubeAccount, fileSize: number]> {
    const publicationId = textForm(input.publicationId).trim()
    if (!publicationId) throw new AppError('publicationId is required for an idempotent YouTube Short.')
    const { videoPath, source = 'dividaro', workspaceId = LEGACY_WORKSPACE_ID } = input
    if (!videoPath) throw new AppError('videoPath is required.')
    if (source !== 'dividaro') throw new AppError('Only dividaro may publish YouTube Shorts.')
    const info = await stat(videoPath)
    if (!info.isFile() || info.size === 0) throw new AppError('videoPath must point to a non-empty file.')
    const hash = createHash('sha256')
    for await (const chunk of createReadStream(videoPath)) hash.update(chunk as Buffer)
    const account = accountFor({ ...input, workspaceId })
    const claim: UploadClaim = {
      publicationId,
      channelId: account.channelId,
      workspaceId,
      accountId: account.id || `youtube-${account.channelId}`,
      videoHash: hash.digest('hex'),
      ...(input.slidesKey ? { slidesKey: input.slidesKey } : {}),
      source: 'dividaro',
      videoPath,
      title: clipText(input.title || 'My post', 100),
      description: withPublicationMarker(input.description ?? '', publicationId),
      tags: (input.tags ?? []).map(String).slice(0, 500),
      categoryId: input.categoryId || '22',
      language: normalizeContentLanguage(input.language) ?? 'de',
      containsSyntheticMedia: input.containsSyntheticMedia === true,
      privacyStatus: input.privacyStatus || 'public',
      createdAt: now(),
      updatedAt: now(),
      status: 'claimed',
      uploadBegun: false,
    }
    return [claim, account, info.size]
  }

  async function publish(input: PublishInput): Promise<PublishResult> {
    const [claim, account, fileSize] = await newClaim(input)
    settleInterrupted()
    const earlier = (await foundSince(input, claim)) ?? (await earlierOutcome(input, claim))
    if (earlier) return earlier
    const { publicationId } = claim
    if (isForgotten(publicationId)) Object.assign(claim, interruptedOutcome({ uploadBegun: true }))
    file.change(({ records }) => records.push(claim))
    if (claim.status !== 'claimed') return resultOf(claim)

    let accessToken: string | undefined
    let mayHaveBegun = false
    try {
      const { token, uploads } = await checkChannel(account)
      accessToken = token
      // A channel without videos has no such list, and nothing else that keeps it away holds up a Short.
      const known = await findUploaded(publicationId, uploads, token).catch(() => '')
      if (known) return await afterUpload(claim, known, token)
      await writeFileAtomically(beginningOf(publicationId), claim.createdAt)
      update(publicationId, { uploadBegun: true })
      mayHaveBegun = true
      const providerVideoId = await uploadVideo({
        accessToken,
        metadata: metadataOf(claim),
        videoPath: claim.videoPath,
        fileSize,
        fetchImpl,
        apiTimeoutMs: apiRequestTimeoutMs,
        chunkBytes: uploadChunkBytes,
        sleep,
        isCancelled: () => isStopped(publicationId),
      })
      return await afterUpload(claim, providerVideoId, accessToken)
    } catch (error) {
      if (accessToken === undefined && error instanceof KeychainError) {
        // YouTube has heard of nothing: the next try is the first one.
        file.change(({ records }) => records.splice(records.findIndex(isOwn(publicationId)), 1))
        throw error
      }
      // Its owner is sent to the settings, which must know by then whether the sign-in is gone.
      if ((error as { code?: unknown }).code === 'YOUTUBE_AUTH') await freshToken(account).catch(() => {})
      return recordFailure(publicationId, storageProblem(error) ?? error, !mayHaveBegun)
    }
  }

  /** The video is there, whatever goes wrong from now on: it can be read back later. */
  async function afterUpload(
    claim: UploadClaim,
    providerVideoId: string,
    accessToken: string,
  ): Promise<PublishResult> {
    const { publicationId } = claim
    const uploaded = { providerVideoId, status: 'uploaded' } as const
    try {
      update(publicationId, uploaded)
      return await readBack(publicationId, { accessToken })
    } catch {
      return readBack(publicationId, { providerVideoId, accessToken }).catch((error: unknown) => ({
        ...resultOf({ ...claim, ...uploaded }),
        error: messageOf(error),
      }))
    }
  }

  function recordFailure(publicationId: string, error: unknown, hasNotBegun: boolean): PublishResult {
    const { code, preUpload, uploadStarted } = error as Partial<
      Record<'code' | 'preUpload' | 'uploadStarted', unknown>
    >
    const authFailure = code === 'YOUTUBE_AUTH' || code === 'YOUTUBE_RECONNECT_REQUIRED'
    // Without a session, nothing can have been uploaded.
    const isUnsent = hasNotBegun || preUpload === true || (authFailure && uploadStarted !== true)
    const outcome = {
      status: isUnsent ? 'failed' : 'upload-ambiguous',
      retry: isUnsent,
      reconcileRequired: !isUnsent,
      failurePhase: isUnsent ? 'before-upload' : 'during-upload',
      authFailure,
      error: messageOf(error),
    } as const
    try {
      if (isUnsent) rmSync(beginningOf(publicationId), { force: true })
      update(publicationId, outcome)
    } catch (cause) {
      // The next upload settles its claim, which says whether it had begun.
      if (!storageProblem(cause)) throw cause
    }
    return { publicationId, ...outcome }
  }

  return {
    publish: (input: PublishInput): Promise<PublishResult> => inTurn(() => publish(input)),

    /** Reads an uploaded video back. Looks never wait for an upload, which may take long. */
    reconcile: ({
      publicationId,
      ...given
    }: {
      publicationId: string
      providerVideoId?: string | null
      accessToken?: string
    }): Promise<PublishResult> => readBack(publicationId, given),

    /** Asks YouTube itself: a stored credential may have been revoked. */
    async verifyAccount(query: ChannelQuery): Promise<{ id: string; title: string | null }> {
      const { id, title } = await checkChannel(accountFor(query))
      return { id, title }
    },

    isForgotten,
    forgetUnsent,
    readState: () => file.read(),
    toldClaims: () => file.told()?.records ?? null,
    replaceDamaged: (anew: () => UploadClaim[]) =>
      file.replaceDamaged(() => ({ version: 1, records: anew() })),
  }
}

const goneVideo = {
  status: 'failed',
  error: 'Der Short ist auf YouTube nicht mehr vorhanden.',
} as const

/** Nothing of it is on YouTube. */
const isSafeToRepeat = ({ status, retry }: UploadClaim) => status === 'failed' && retry === true

/** Its upload broke off before YouTube named the video. */
const isUnheard = ({ status, providerVideoId }: UploadClaim) =>
  status === 'upload-ambiguous' && !providerVideoId

/** Without a session, nothing was uploaded. Later, nobody knows how far it came. */
export function interruptedOutcome({ uploadBegun }: Pick<UploadClaim, 'uploadBegun'>) {
  const isUnsent = uploadBegun === false
  return {
    status: isUnsent ? 'failed' : 'upload-ambiguous',
    retry: isUnsent,
    reconcileRequired: !isUnsent,
    failurePhase: isUnsent ? 'before-upload' : 'during-upload',
  } as const
}

function metadataOf(claim: UploadClaim): JsonRecord {
  const { title, description, tags, categoryId, language, privacyStatus, containsSyntheticMedia } = claim
  return {
    snippet: { title, description, tags, categoryId, defaultLanguage: language },
    status: { privacyStatus, selfDeclaredMadeForKids: false, containsSyntheticMedia },
  }
}

function resultOf(claim: UploadClaim): PublishResult {
  const { publicationId, channelId, accountId, providerVideoId, status, failurePhase, authFailure } = claim
  return {
    publicationId,
    youtubeChannelId: channelId ?? null,
    youtubeAccountId: accountId ?? null,
    providerVideoId: providerVideoId ?? null,
    status,
    error: claim.error ?? null,
    retry: isSafeToRepeat(claim),
    reconcileRequired: openStatuses.includes(status),
    failurePhase: failurePhase ?? null,
    authFailure: authFailure === true,
  }
}
