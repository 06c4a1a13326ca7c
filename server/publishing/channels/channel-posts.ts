/*
 * Takes rendered slides to a stored post record, sends them once through the channel's adapter,
 * and later looks up, measures or corrects that record. A start passes the request lookup, the
 * account lock and the duplicate check, then writes the media and ends in either a rehearsal or a
 * real send. The real send stores the record as 'sending' from inside sendOnce, and the outcome is
 * merged over it afterwards. Locks, running sends and outcomes not yet on disk live in memory
 * only, so recover has to settle what an ended process left behind. Reads go through posts() and
 * find(), which prefer the outcomes held in memory to the stored ones.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { AppError, messageOf } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../../src/models/core/json.ts'
import { sha256Hex } from '../../../src/models/core/sha256.ts'
import { storageProblem } from '../../../src/models/core/storage-problem.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { drawnContentHash } from '../../../src/models/drafts/drawn-content.ts'
import { refuseAfterSleep } from '../../../src/models/publishing/asked-hours-ago.ts'
import {
  API_CHANNELS,
  type ApiChannelId,
  CHANNEL_CAPABILITIES,
} from '../../../src/models/publishing/channel-capabilities.ts'
import { CONFIRMATIONS } from '../../../src/models/publishing/confirmations.ts'
import { belongsToWorkspace } from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { untilStored } from '../../core/until-stored.ts'
import type { FetchImpl } from './api-client.ts'
import { adapterOf, type ChannelConnections } from './channel-connections.ts'
import {
  type ChannelAdapter,
  type ChannelRequest,
  type ContractOutcome,
  channelStatusFor,
  classifyError,
  MEASURED_AT_ONCE,
  type SendReceipt,
  sendOnce,
  UNKNOWN_ERROR,
} from './contract.ts'
import { readSlides, writeMedia } from './post-slides.ts'

const POST_KIND = 'channel-post'
/**
 * Inclusive: 35 slides pass, 36 are refused.
 */
const MAX_SLIDES = 35
/** After these, the same slides may already stand in the account. */
const BLOCKING: readonly string[] = ['sending', 'published', 'pending-review', 'uncertain']
/**
 * The shortest gap between two background looks for the same post, so that reading the history
 * often doesn't ask the platform each time. The look in settled() doesn't wait for it.
 */
const LOOK_AGAIN_MS = 30_000
/** So long somebody waits for it. */
const LONGEST_LOOK_MS = 10_000
/**
 * Accepts versions 1 to 5 with the usual variant digit, in either case; a version 7 UUID is
 * refused.
 */
const requestIdForm = /^[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i

/**
 * Fields from status on are filled in as the send proceeds. A start that is refused before
 * rehearse or send leaves no record at all.
 */
interface ChannelPost {
  id: string
  kind: typeof POST_KIND
  workspaceId: string
  channel: ApiChannelId
  format: string
  draftId: string
  /** As it was sent, where it has one: its slideshow may be called something else since. */
  title?: string
  /**
   * Chosen by the caller. Asking again with the same id returns this record instead of sending.
   */
  requestId: string
  accountId: string
  handle: string
  /**
   * In slide order, and compared in that order.
   */
  sourceHashes: string[]
  /** What the draft showed: the same slides drawn elsewhere have other bytes. */
  drawnHash?: string
  files: object[]
  captionHash: string
  createdAt: string
  /** The id that we gave the post, where the platform lets us. */
  ownPostId?: string
  status?: 'sending' | 'published' | 'pending-review' | 'blocked' | 'uncertain' | 'dry-run'
  sendStartedAt?: string
  sent?: boolean
  /**
   * Present only where the platform confirmed the post, at sending or at a later look. A post that
   * is 'published' by the user's word alone may have none, so check() answers 'unknown' for it and
   * metrics() leaves it out.
   */
  receipt?: JsonRecord
  error?: object
  problems?: string[]
  followUp?: object
  plan?: unknown
  finishedAt?: string
  interruptedAt?: string
  /**
   * The status stays as it was. This mark lifts the duplicate block and ends the search for an
   * unclear post.
   */
  deletionReport?: { reportedAt: string; source: 'user' }
  /** The person has seen it there: of its sending there is no proof. */
  foundReport?: { reportedAt: string; source: 'user' }
}

type PostInput = JsonRecord & { workspaceId: string }

interface ChannelPostsOptions {
  store: Pick<DocumentStore, 'get' | 'list' | 'put'>
  connections: Pick<ChannelConnections, 'access' | 'noteSignIn'>
  dataRoot: string
  fetchImpl?: FetchImpl
  now?: () => Date
  sleep?: (ms: number) => Promise<unknown>
}

const invalid = (message: string) => new AppError(message, { code: 'invalid' })

/** Posts to Bluesky, Pinterest and LinkedIn. Each record is sent once at most, and nothing here sends one again. */
export function createApiChannelPosts({
  store,
  connections,
  dataRoot,
  fetchImpl,
  now = () => new Date(),
  sleep,
}: ChannelPostsOptions) {
  /** Accounts that are being posted to, with the brand that asked. */
  const busyAccounts = new Map<string, string>()
  /** What is being sent, by request: whoever asks again hears how it ends. */
  const running = new Map<string, Promise<ChannelPost>>()
  /** When an unclear post was last looked for. */
  const lookedFor = new Map<string, number>()
  /** What became of posts while the disk was full. */
  const unsaved = new Map<string, ChannelPost>()
  // While a write is waiting for room, the store may still say 'sending' where the held copy says
  // 'published'. Reading the store directly would bring back the older state.
  const posts = () => store.list<ChannelPost>(POST_KIND).map((post) => unsaved.get(post.id) ?? post)
  const find = (id: string) => unsaved.get(id) ?? store.get<ChannelPost>(POST_KIND, id)
  const time = () => now().toISOString()

  // The held copy goes only after the write succeeded; if put throws, the outcome stays in memory.
  function save(post: ChannelPost): ChannelPost {
    const saved = store.put<ChannelPost>(POST_KIND, post)
    unsaved.delete(post.id)
    return saved
  }

  /** The post is out, whether there is room to say so or not. */
  function saveOutcome(post: ChannelPost): ChannelPost {
    try {
      return save(post)
    } catch (error) {
      // Only a storage problem is waited out; any other failure reaches the caller.
      if (!storageProblem(error)) throw error
      unsaved.set(post.id, post)
      void untilStored(() => {
        // Read afresh at each try instead of using the post from above: a later save may have
        // stored something newer and removed the entry, and the old outcome must not overwrite it.
        const latest = unsaved.get(post.id)
        if (latest) save(latest)
      }).catch((cause) => console.error('Outcome of a post not stored:', messageOf(cause)))
      return post
    }
  }

  async function start(input: PostInput): Promise<ChannelPost> {
    const { workspaceId } = input
    const channel = API_CHANNELS.find((id) => id === input.channel)
    if (!channel) throw invalid('Unbekannter Kanal.')
    // Both must match strictly, so a truthy value such as 'true' for the rights isn't enough. A
    // dry run needs neither.
    const isConfirmed = input.confirm === CONFIRMATIONS.publish && input.rightsConfirmed === true
    if (input.dryRun !== true && !isConfirmed) {
      throw invalid('Bitte Inhalte, Bildrechte und das Konto bestätigen.')
    }
    const requestId = textForm(input.requestId)
    if (!requestIdForm.test(requestId)) throw invalid('requestId muss eine gültige UUID sein.')
    const key = [workspaceId, channel, requestId].join()
    const known = findRequest(requestId, workspaceId, channel)
    // A request that has ended is answered from its record, before the images are even looked at.
    if (known && known.status !== 'sending') return settled(known)
    // A send in this process comes first, then a record still marked 'sending' that no running
    // promise belongs to, and only then a new send. Nothing is awaited between this lookup and
    // running.set, so two calls at the same moment can't both start one.
    const sending = running.get(key) ?? known ?? startNew(input, channel, requestId)
    // A stored record is handed back as it stands; recover() is what changes its status.
    if (!(sending instanceof Promise)) return sending
    running.set(key, sending)
    try {
      return await sending
    } finally {
      // Also after a failure: if that left no record, the same requestId may be tried again.
      running.delete(key)
    }
  }

  async function startNew(input: PostInput, channel: ApiChannelId, requestId: string): Promise<ChannelPost> {
    const { workspaceId, images } = input
    if (!Array.isArray(images) || images.length === 0 || images.length > MAX_SLIDES) {
      throw invalid('Es fehlen die gerenderten Slides.')
    }
    const access = await connections.access(workspaceId, channel)
    const chosen = textForm(input.accountId)
    // Checked only where the caller named an account; without one, the connected account is used.
    if (chosen && chosen !== access.account.accountId) {
      throw invalid(
        'Inzwischen ist ein anderes Konto verbunden. Es wurde nichts gesendet. Prüfe es und sende dann noch einmal.',
      )
    }
    // The account is locked, not the workspace, so two workspaces connected to the same account
    // shut each other out too.
    const lock = `${channel}:${access.account.accountId}`
    if (busyAccounts.has(lock)) {
      throw new AppError('Für dieses Konto läuft bereits ein Versand. Warte auf das Ergebnis.', {
        code: 'busy',
      })
    }
    // Set with no await since the check above; one in between would let a second send slip
    // through.
    busyAccounts.set(lock, workspaceId)
    try {
      return await attempt(input, { channel, requestId, images, access })
    } finally {
      busyAccounts.delete(lock)
    }
  }

  function findRequest(requestId: string, workspaceId: string, channel: ApiChannelId) {
    const post = posts().find((each) => each.requestId === requestId)
    // The search covers posts of all workspaces and channels, so an id used elsewhere is refused
    // instead of revealing that other post.
    if (post && (post.channel !== channel || post.workspaceId !== workspaceId)) {
      throw invalid('Diese requestId wurde bereits für einen anderen Kanal verwendet.')
    }
    return post
  }

  // Prepares everything that can fail before something leaves: slides are read, duplicates refused
  // and media written first, and only then is the adapter asked to send.
  async function attempt(
    input: PostInput,
    {
      channel,
      requestId,
      images,
      access,
    }: {
      channel: ApiChannelId
      requestId: string
      images: unknown[]
      access: Awaited<ReturnType<ChannelConnections['access']>>
    },
  ): Promise<ChannelPost> {
    const createdAt = time()
    const { workspaceId } = input
    const { account } = access
    const dryRun = input.dryRun === true
    const adapter = adapterOf(channel)
    const { defaultFormat, images: size } = CHANNEL_CAPABILITIES[channel]
    const format = textForm(input.format) || defaultFormat
    const caption = textForm(input.caption).trim()
    const title = textForm(input.title).trim()
    const draftId = textForm(input.draftId)
    const draft = draftId ? store.get('draft', draftId) : null
    const id = randomUUID()

    const slides = await readSlides(images, channel)
    const content = {
      channel,
      accountId: account.accountId,
      draftId,
      sourceHashes: slides.map(({ hash }) => hash),
      // It may have been edited since its pictures were drawn.
      ...(draft && belongsToWorkspace(draft, workspaceId)
        ? { drawnHash: textForm(input.drawnHash) || drawnContentHash(draft) }
        : {}),
    }
    // Comes before the media is written, so a refusal leaves no files. Rehearsals skip it, and as
    // 'dry-run' is not a blocking status, they don't block a later real send either.
    if (!dryRun) refuseDuplicate(content)
    const sources = slides.map(({ bytes }) => bytes)
    const folder = join(dataRoot, 'channel-posts', id)
    const { jpegs, pdf, files } = await writeMedia(folder, sources, { channel, format }).catch(
      async (error) => {
        // On a full disk, half of them would take the last room.
        await rm(folder, { recursive: true, force: true })
        const problem = storageProblem(error)
        // Nothing has left by then, and only a refusal tells so.
        throw problem ? invalid(problem.message) : error
      },
    )

    const altTexts = listOf(input.altTexts).map(textForm)
    // Fixed before sending so that it is stored along with the 'sending' record. With it, a post
    // whose answer got lost can be looked for; channels without newPostId leave it undefined, and
    // their unclear posts are never looked for.
    const ownPostId = adapter.newPostId?.(account.accountId)
    const request: ChannelRequest = {
      ...access,
      postId: ownPostId,
      format,
      media: jpegs.map((bytes, index) => ({
        bytes,
        mime: 'image/jpeg',
        width: size.width,
        height: size.height,
        alt: altTexts[index] ?? '',
      })),
      pdf,
      caption,
      title,
      link: textForm(input.link),
      altText: altTexts[0] ?? '',
      imageCount: jpegs.length,
      fetchImpl,
      dryRun,
      ...(sleep ? { sleep } : {}),
    }
    const post: ChannelPost = {
      id,
      kind: POST_KIND,
      workspaceId,
      format,
      requestId,
      handle: account.handle,
      ...content,
      ...(title ? { title } : {}),
      files,
      captionHash: sha256Hex(caption),
      createdAt,
      ...(ownPostId ? { ownPostId } : {}),
    }
    if (dryRun) return rehearse(adapter, request, post)
    // Bound to the credential used here, so the verdict on the sign-in goes to that one.
    return send(adapter, request, post, (works) => connections.noteSignIn(post, access.credentialId, works))
  }

  function refuseDuplicate({
    channel,
    accountId,
    draftId,
    sourceHashes,
    drawnHash,
  }: Pick<ChannelPost, 'channel' | 'accountId' | 'draftId' | 'sourceHashes' | 'drawnHash'>): void {
    // Either the same files in the same order, or the same draft showing the same content. Hashes
    // a,b against b,a differ as files, but still match if draft and drawnHash agree. Without a
    // drawnHash only the files count.
    const showsTheSame = (post: ChannelPost) =>
      post.sourceHashes.join() === sourceHashes.join() ||
      (drawnHash !== undefined && post.draftId === draftId && post.drawnHash === drawnHash)
    // The workspace plays no part: what counts is whether this account may already show the
    // slides.
    const earlier = posts().find(
      (post) =>
        post.channel === channel &&
        post.accountId === accountId &&
        BLOCKING.includes(post.status ?? '') &&
        !post.deletionReport &&
        showsTheSame(post),
    )
    if (!earlier) return
    const { label } = CHANNEL_CAPABILITIES[channel]
    throw new AppError(
      earlier.status === 'published'
        ? `Diese Slides sind auf ${label} bereits veröffentlicht. Kein doppelter Versand.`
        : `Für diese Slides gibt es auf ${label} schon einen Versuch mit ungeklärtem Ausgang. Prüfe zuerst dein Konto.`,
      { code: 'duplicate', details: { existingId: earlier.id } },
    )
  }

  /** Builds every request and sends none. */
  async function rehearse(
    adapter: ChannelAdapter,
    request: ChannelRequest,
    post: ChannelPost,
  ): Promise<ChannelPost> {
    const keep = (result: Partial<ChannelPost>) =>
      store.put<ChannelPost>(POST_KIND, { ...post, status: 'dry-run', ...result })
    // With problems found, the adapter's send isn't called and the record carries no plan.
    const problems = await adapter.validate(request)
    if (problems.length) return keep({ problems })
    try {
      // In a dry run the adapter is expected to end by throwing an error with code 'dry-run' that
      // carries the plan. A normal return is therefore the odd case and noted as such.
      await adapter.send(request)
      return keep({ plan: [{ error: 'adapter did not stop' }] })
    } catch (error) {
      const { code, plan = [] } = recordOf(error)
      // Any other code is a real failure; the plan gathered up to then is kept beside it.
      return keep(code === 'dry-run' ? { plan } : { plan, error: classifyError(adapter, error) })
    }
  }

  async function send(
    adapter: ChannelAdapter,
    request: ChannelRequest,
    post: ChannelPost,
    noteSignIn: (works: boolean) => void,
  ): Promise<ChannelPost> {
    // A throw out of sendOnce counts as outcome 'unknown' with sent: true, because the post may
    // have left by then. Taking it for unsent would invite a second post.
    const result = await sendOnce({
      adapter,
      request,
      // Stored before the first byte leaves: after a crash, this is the only sign that a post may be out.
      intent: {
        mark() {
          // Runs before the write, so if it throws, no 'sending' record is stored.
          refuseAfterSleep(Date.parse(post.createdAt), now().getTime())
          // Written straight to the store, without saveOutcome: a full disk has to raise an error
          // here instead of being waited out, since the mark is worth nothing in memory.
          store.put<ChannelPost>(POST_KIND, { ...post, status: 'sending', sendStartedAt: time() })
        },
      },
      pollIntervalMs: 0,
      maxChecks: 1,
    }).catch(
      (error): ContractOutcome => ({
        outcome: 'unknown',
        sent: true,
        error: classifyError(adapter, error, { afterSend: true }),
      }),
    )
    const { receipt: proof, error, problems, followUp } = result
    // Acceptance alone isn't enough; the receipt must state the success explicitly.
    const isProven = result.outcome === 'accepted' && proof?.confirmation === 'explicit-success'
    const mustReconnect = error?.kind === 'reconnect'
    // A demand to reconnect reports the sign-in as broken, a proven post reports it as working.
    // Other outcomes say nothing about it, so nothing is noted.
    if (mustReconnect || isProven) noteSignIn(!mustReconnect)
    const status = channelStatusFor(result)
    // The stored record is spread over the prepared one to keep sendStartedAt, and the outcome
    // comes last to replace 'sending'. A 'published' without proof is lowered to 'uncertain',
    // which keeps blocking duplicates.
    return saveOutcome({
      ...post,
      ...store.get<ChannelPost>(POST_KIND, post.id),
      status: status === 'published' && !isProven ? 'uncertain' : status,
      sent: result.sent,
      ...(isProven ? { receipt: storedReceipt(proof) } : {}),
      ...(error ? { error: { code: error.code, kind: error.kind, message: error.message } } : {}),
      ...(problems ? { problems } : {}),
      ...(followUp ? { followUp } : {}),
      finishedAt: time(),
    })
  }

  // Missing ids become null, and receivedAt is the moment of recording, not a time given by the
  // platform.
  const storedReceipt = ({ url, postId = null, account = null }: SendReceipt) => ({
    url,
    postId,
    account,
    confirmation: 'explicit-success',
    receivedAt: time(),
  })

  /** A post whose answer got lost is live as soon as the platform shows it. That it doesn't yet proves nothing. */
  async function lookFor({ id, workspaceId, channel, accountId, ownPostId }: ChannelPost): Promise<void> {
    const adapter = adapterOf(channel)
    const access = await connections.access(workspaceId, channel)
    const { state, receipt } = await adapter.checkStatus({ ...access, fetchImpl }, { postId: ownPostId })
    // Read again after the network call: the user may have reported the post as deleted or found
    // meanwhile, and the older copy would undo that.
    const post = find(id)
    // Needs the state and also an address that the adapter accepts for this account.
    const isFound = state === 'published' && adapter.postUrl(receipt?.url, accountId)
    if (!isFound || !receipt || !post || !canBeLookedFor(post)) return
    // The error spoke of the unclear outcome and no longer holds.
    const { error: _, ...rest } = post
    save({
      ...rest,
      status: 'published',
      sent: true,
      receipt: storedReceipt(receipt),
    })
  }

  /** Whoever asked before the service ended hears what has become of the post. */
  async function settled(post: ChannelPost): Promise<ChannelPost> {
    // A failed look is ignored; the caller then gets the record as it stands, still 'uncertain'.
    if (canBeLookedFor(post)) await lookFor(post).catch(() => {})
    return find(post.id) ?? post
  }

  const canBeLookedFor = ({ status, ownPostId, deletionReport }: ChannelPost) =>
    status === 'uncertain' && Boolean(ownPostId) && !deletionReport

  function lookForUnclear(): void {
    const time = now().getTime()
    for (const post of posts().filter(canBeLookedFor)) {
      // Looked for at 100,000 ms, a post is skipped at 120,000 (100,000 > 90,000) and looked for
      // again at 130,000, where 100,000 is no longer greater.
      if ((lookedFor.get(post.id) ?? 0) > time - LOOK_AGAIN_MS) continue
      // Noted before the look begins, so a second call meanwhile doesn't start another, and a
      // failed look waits its turn too.
      lookedFor.set(post.id, time)
      void lookFor(post).catch(() => {})
    }
  }

  // A post of another workspace gets the same answer as one that doesn't exist.
  function ownPost(id: string, workspaceId: string): ChannelPost {
    const post = find(id)
    if (post?.workspaceId === workspaceId) return post
    throw new AppError('Beitrag nicht gefunden.', { code: 'not-found', status: 404 })
  }

  return {
    start,
    // A workspace appears once for each account it is posting to, so it can be listed twice.
    sendingBrands: () => [...busyAccounts.values()],

    /** An ended process is no proof that nothing was posted. */
    recover(): void {
      // Meant for the time before any start: a send under way in this process is 'sending' too and
      // would be marked as interrupted.
      for (const post of posts()) {
        if (post.status !== 'sending') continue
        const { kind, message } = UNKNOWN_ERROR
        store.put<ChannelPost>(POST_KIND, {
          ...post,
          status: 'uncertain',
          error: { code: 'interrupted', kind, message },
          interruptedAt: time(),
        })
      }
      lookForUnclear()
    },

    /** Looks whether a post still stands; reads only. */
    async check(id: string, workspaceId: string) {
      const { channel, receipt } = ownPost(id, workspaceId)
      // Without a proven id there is nothing to ask for. Failures below give 'unknown' as well, so
      // this answer never means that the post is gone.
      if (!receipt?.postId) return { id, state: 'unknown' }
      try {
        const access = await connections.access(workspaceId, channel)
        const request = { ...access, fetchImpl }
        const { state } = await adapterOf(channel).checkStatus(request, { postId: receipt.postId })
        return { id, state }
      } catch {
        return { id, state: 'unknown' }
      }
    },

    /** Also for a post that never showed up: whoever has looked for it may send the slides anew. */
    async reportDeleted(id: string, { workspaceId, confirm, seen }: PostInput): Promise<ChannelPost> {
      const known = ownPost(id, workspaceId)
      const mayBeOut = known.status === 'published' || known.status === 'uncertain'
      if (confirm !== CONFIRMATIONS.channelPostDeleted || !mayBeOut) {
        throw invalid('Nur veröffentlichte Beiträge können als gelöscht gemeldet werden.')
      }
      // The status the person had on screen counts before the stored one. If they saw 'uncertain'
      // and the record has become 'published' since, their report rests on old knowledge and is
      // not taken over.
      const wasUnclear = (seen ?? known.status) === 'uncertain'
      // Waits ten seconds at most; a slower look goes on and may still save its result. The timer
      // is unreferenced so that it doesn't hold the process open.
      if (wasUnclear) await Promise.race([settled(known), pause(LONGEST_LOOK_MS, undefined, { ref: false })])
      // Read again because the look may have replaced the record.
      const post = ownPost(id, workspaceId)
      // It has shown up since they looked.
      if (wasUnclear && post.status === 'published') return post
      const deletionReport = { reportedAt: time(), source: 'user' } as const
      return save({ ...post, deletionReport })
    },

    /** A post that the person sees in their account: an unclear one, or one that they took for deleted. */
    reportFound(id: string, { workspaceId }: PostInput): ChannelPost {
      // Taking both fields out here is what removes them on saving: the old error and the deletion
      // report no longer fit a post that is visible.
      const { error: _, deletionReport, ...post } = ownPost(id, workspaceId)
      // Written only if there was a deletion report to withdraw; otherwise nothing changes in the
      // store.
      if (post.status === 'published') return deletionReport ? save(post) : post
      if (post.status !== 'uncertain') throw invalid('Der Ausgang dieses Beitrags ist schon geklärt.')
      const foundReport = { reportedAt: time(), source: 'user' } as const
      // No receipt is made up: foundReport marks that the status rests on the person's word.
      return save({ ...post, status: 'published', foundReport })
    },

    async metrics(workspaceId: string, channelId: unknown) {
      const channel = API_CHANNELS.find((id) => id === channelId)
      if (!channel) throw invalid('Unbekannter Kanal.')
      // A channel without metrics is answered before a connection is asked for.
      if (!CHANNEL_CAPABILITIES[channel].metrics.length) {
        return { channel, available: false, posts: {}, account: null }
      }
      const published = posts()
        .filter((post) => post.workspaceId === workspaceId && post.channel === channel)
        .filter(({ status, receipt, deletionReport }) => {
          return status === 'published' && !deletionReport && receipt?.postId
        })
        .map(({ receipt, createdAt }) => ({ postId: receipt?.postId, createdAt }))
      const access = await connections.access(workspaceId, channel)
      // Were MEASURED_AT_ONCE 25, then 60 posts would make groups of 25, 25 and 10. With no posts,
      // the fallback to 1 makes one empty group, so the account's own numbers are still asked for.
      const groups = Array.from({ length: Math.ceil(published.length / MEASURED_AT_ONCE) || 1 }, (_, index) =>
        published.slice(index * MEASURED_AT_ONCE, (index + 1) * MEASURED_AT_ONCE),
      )
      const read = async (group: typeof published) =>
        adapterOf(channel).metrics({ ...access, fetchImpl, posts: group, now })
      // The numbers of some would pass for those of all.
      const answers = await Promise.all(groups.map(read)).catch(() => [])
      // If one group fails, answers is empty, so counts stays empty and account null. With
      // published posts that ends in the error below; without any, the caller gets an empty
      // result.
      const counts: JsonRecord = Object.assign({}, ...answers.map((answer) => answer?.posts))
      const account = answers.find((answer) => answer?.account)?.account ?? null
      // Silence is no count: whoever asked may ask again.
      if (published.length > 0 && !account && Object.keys(counts).length === 0) {
        throw new AppError('Ergebnisse konnten nicht geladen werden.', { status: 502 })
      }
      return { channel, available: true, checkedAt: time(), posts: counts, account }
    },

    history(workspaceId: string): ChannelPost[] {
      // Not awaited: a post found by this look appears in a later call, not in this list.
      lookForUnclear()
      // Newest first. The times are ISO strings in UTC, so comparing them as text follows their
      // order in time.
      return posts()
        .filter((post) => post.workspaceId === workspaceId)
        .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
    },
  }
}
