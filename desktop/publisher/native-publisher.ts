import { join } from 'node:path'
import type { WebContentsView } from 'electron'
import type { AccountPlatform, AccountProfile } from '../../src/models/bridge/account-types.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import { refuseAfterSleep } from '../../src/models/publishing/asked-hours-ago.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import {
  type DesktopClaim,
  type DesktopManifest,
  IS_PUBLISHING,
  type PhotoManifest,
  type PlatformReceipt,
  type ProgressEvent,
  type ReelManifest,
} from '../../src/models/publishing/desktop-run.ts'
import { withinTime } from '../bounded.ts'
import type { AccountViews, NativePublisher } from '../parts.ts'
import { livePage } from '../window/page-tools.ts'
import {
  type ChannelRun,
  type HiddenPage,
  type LoadPage,
  type ReportProgress,
  type RunChannel,
  stopDetails,
} from './channel-run.ts'
import { checkCancelled, clockMs, pause, withCancelCheck } from './driver/steps.ts'
import { validateManifest, verifyFiles } from './manifest-check.ts'
import { createOutbox, type DurableList, openDurableList } from './outbox.ts'
import { createDiagnosticsLog, createMusicHistory } from './publisher-records.ts'
import {
  ACCOUNT_RESOLVE_TIMEOUT_MS,
  CANCELLED,
  CLOCK_TOLERANCE_MS,
  compactTrail,
  type Decision,
  isReel,
  logMusicDecision,
  MANUAL_MUSIC_TIMEOUT_MS,
  MAX_MANUAL_MUSIC_TIMEOUT_MS,
} from './publisher-settings.ts'
import { type AskService, RefusedRequest } from './run-requests.ts'

const RECOVERY_MS = 10_000
const REEL_LIMIT_MS = 900_000
const REEL_REPORT_MS = 5000
const NEEDS_PERSON = /Anmeldung|Sicherheitsprüfung|login-required|verification-required/i

interface SentPost {
  publicationId: string
  workspaceId: string
  profileId: string | null
  account: string
  caption: string
}

/** A post that TikTok has taken but not shown yet. */
export interface PendingReview extends SentPost {
  platform: 'tiktok'
  url: string
}

/** A post that may be out, to be looked for on its platform. */
export interface ReadBack extends SentPost {
  platform: AccountPlatform
  /** Milliseconds; older posts are others. */
  createdAfter: number
  isReel: boolean
  expectedUrl: string | null
}

export interface IdleReport {
  publicationId: string
  /** Every channel was published or taken. */
  completed: boolean
  pendingReviews: PendingReview[]
  readBacks: ReadBack[]
}

interface ChannelNews {
  view: WebContentsView | undefined
  profileId: string | null
  platform: AccountPlatform
}

export interface NativePublisherOptions {
  views: AccountViews
  dataRoot: string
  ask: AskService
  run: RunChannel
  load: LoadPage
  inspectAccount(target: unknown): ReturnType<ChannelRun['inspectAccount']>
  /** What its person has made by hand of the composer that an earlier run had filled. */
  findPostedByHand?(
    post: Pick<SentPost, 'publicationId' | 'workspaceId'>,
    platform: AccountPlatform,
  ): Promise<PlatformReceipt | undefined>
  /** Makes sure that the profile's view exists. */
  resolveAccount(target: JsonRecord): Promise<Pick<AccountProfile, 'id' | 'expectedHandle'>>
  withHiddenPage?: <Result>(
    profile: { profileId: string; workspaceId: string; platform: AccountPlatform },
    step: (page: HiddenPage) => Promise<Result>,
  ) => Promise<Result>
  setVisible?(view: WebContentsView, key: string): void
  keepInBackground?(view: WebContentsView): void
  wasInFront?(view: WebContentsView): boolean
  onIdle?(report: IdleReport): void
  onAttention?(news: ChannelNews & { error: string }): void
  onAttentionResolved?(news: ChannelNews): void
  onChannelSettled?(
    news: ChannelNews & {
      publicationId: string
      status: ProgressEvent['status']
      /** The filled composer is still there, and may be sent by its person. */
      isFilled?: boolean
    },
  ): void
  showChannelDuringPublication?: boolean
  resolveAccountTimeoutMs?: number
  musicHandoffTimeoutMs?: number
  terminalRecoveryAttempts?: number
  terminalRecoveryDelayMs?: number
  terminalRecoveryTimeoutMs?: number
}

/** The claim ends at once: what became of the channel could not be saved or told. */
class UnsavedResult extends Error {}

/** What is known of the running channel, as far as it has come. */
interface Channel {
  key: string
  platform: AccountPlatform
  startedAt: number
  trail: Decision[]
  profile?: Pick<AccountProfile, 'id' | 'expectedHandle'>
  /** The profile that the post was approved for. Its account may have been connected anew since. */
  approvedId?: string | undefined
  manifest?: PhotoManifest | ReelManifest
  view?: WebContentsView
}

const channelKey = (publicationId: string, platform: string) => `${publicationId}:${platform}`
/** Listeners never change what became of a channel. */
function tell(listener: (() => unknown) | undefined): void {
  try {
    listener?.()
  } catch {
    // It had its chance.
  }
}

/**
 * Sends reviewed publications, channel after channel, each at most once: whatever happens after the intent to send has
 * been written down, that channel is never sent again.
 */
export function createNativePublisher(options: NativePublisherOptions): NativePublisher {
  const { views, dataRoot, ask, run, inspectAccount, resolveAccount } = options
  const {
    resolveAccountTimeoutMs = ACCOUNT_RESOLVE_TIMEOUT_MS,
    musicHandoffTimeoutMs: usualHandoffMs = MANUAL_MUSIC_TIMEOUT_MS,
    terminalRecoveryAttempts = 24,
    terminalRecoveryDelayMs = 500,
    terminalRecoveryTimeoutMs = 120_000,
  } = options
  let active: string | undefined
  let begunAt = 0
  let activeBrand = 'main'
  let cancelRequested: string | undefined
  let currentKey: string | undefined
  let isLastChannel = false
  let tellOfCancel: (() => Promise<unknown>) | undefined
  /** Channels whose final click may have happened, as the disk knows them. */
  let attempts: DurableList<string> = { items: [], replace: async () => {} }
  const finalIntent = new Set<string>()
  const completed = new Set<string>()
  const outbox = createOutbox({ dataRoot, ask, isRunning: () => active !== undefined })
  const noteDiagnostics = createDiagnosticsLog(dataRoot)
  const music = createMusicHistory(dataRoot)

  const ready = Promise.all([
    outbox.ready,
    openDurableList<string>(join(dataRoot, 'native-publication-attempts.json'), 'Sendeversuchstatus').then(
      (stored) => {
        attempts = stored
        for (const key of stored.items) finalIntent.add(key)
      },
    ),
  ])
  ready.catch(() => {})
  const flushWhenIdle = () => {
    if (active === undefined) ready.then(outbox.flush).catch(() => {})
  }
  flushWhenIdle()
  setInterval(flushWhenIdle, RECOVERY_MS).unref()

  function refuseCancelled(publicationId: string, key: string): void {
    if (finalIntent.has(key) || completed.has(key)) return
    if (cancelRequested === publicationId) throw new Error(CANCELLED)
    refuseAfterSleep(begunAt)
  }

  /** From the first line on, the post counts as possibly sent. A cancel that was accepted before it wins. */
  async function markAttempt(publicationId: string, key: string, mayBeSent = false): Promise<void> {
    if (!mayBeSent) refuseCancelled(publicationId, key)
    if (finalIntent.has(key)) return
    finalIntent.add(key)
    try {
      await attempts.replace([...attempts.items, key])
    } catch (error) {
      // What isn't written down isn't sent.
      if (!mayBeSent) await clearAttempt(key)
      throw error
    }
  }

  /** A full disk still knows of it, and the next start takes it for sent. */
  async function clearAttempt(key: string): Promise<void> {
    finalIntent.delete(key)
    await attempts.replace(attempts.items.filter((known) => known !== key)).catch(() => {})
  }

  /** Written down first, then told until the service has taken it. Returns as what it was taken. */
  async function terminal(
    publicationId: string,
    event: Omit<ProgressEvent, 'eventId'>,
  ): Promise<ProgressEvent['status'] | undefined> {
    const deadline = clockMs() + terminalRecoveryTimeoutMs
    try {
      const eventId = await outbox.add(publicationId, event)
      for (let tries = 1; ; tries++) {
        try {
          await outbox.flush()
          return outbox.outcomeOf(eventId)
        } catch (error) {
          if (tries >= terminalRecoveryAttempts || clockMs() >= deadline) throw error
          await pause(terminalRecoveryDelayMs)
        }
      }
    } catch (cause) {
      throw new UnsavedResult(messageOf(cause), { cause })
    }
  }

  async function claim(request: JsonRecord): Promise<DesktopClaim> {
    const { publicationId, reviewToken, confirm, isBeforeItsTime, accountTargets, accountProfiles } = request
    const workspaceId = textForm(request.workspaceId) || 'main'
    const targets = accountTargets ?? accountProfiles
    const body = {
      workspaceId,
      reviewToken,
      confirm,
      isBeforeItsTime,
      ...(targets ? { accountTargets: targets } : {}),
    }
    const answer = await ask('desktop-start', String(publicationId), body).catch((error) => {
      if (error instanceof RefusedRequest) throw error
      // The claim may stand although its answer was lost, and nobody would ever end it.
      ask('desktop-abandon', String(publicationId), { workspaceId, isUnclaimed: true }).catch(() => {})
      throw new AppError(messageOf(error), { code: 'service-unavailable', cause: error })
    })
    return { ...answer, workspaceId: textForm(answer.workspaceId) || workspaceId } as DesktopClaim
  }

  /** The service may offer a channel that only this program knows to have been sent. */
  async function refuseRepetition(held: DesktopClaim): Promise<void> {
    const { publicationId, workspaceId, desktopToken, channels } = held
    const isTried = (platform: string) => {
      const key = channelKey(publicationId, platform)
      return completed.has(key) || finalIntent.has(key)
    }
    if (!channels.some(isTried)) return
    const error =
      'Für den gewählten Kanal wurde bereits ein Sendeversuch gestartet. Bitte den Plattformstatus prüfen; kein erneuter Versand.'
    for (const platform of channels) {
      const status = isTried(platform) ? 'uncertain' : 'blocked'
      await terminal(publicationId, { workspaceId, desktopToken, platform, status, error })
    }
    throw new Error(error)
  }

  async function publishPublication(request: JsonRecord) {
    await ready
    if (active !== undefined) {
      throw new AppError(IS_PUBLISHING, { code: 'publisher-busy' })
    }
    if (!outbox.isEmpty()) {
      throw new AppError(
        'Ein Plattform-Ergebnis wird noch sicher gespeichert. Bitte kurz warten; es wird nicht erneut gesendet.',
        { code: 'publisher-busy' },
      )
    }
    const { publicationId, confirm, musicHandoffTimeoutMs: handoffMs } = request
    const isNamed = typeof publicationId === 'string' && /^[\w-]{1,100}$/.test(publicationId)
    if (!isNamed || confirm !== CONFIRMATIONS.publish) {
      throw new Error('Eine ausdrückliche Veröffentlichungsfreigabe ist erforderlich.')
    }
    active = publicationId
    begunAt = Date.now()
    activeBrand = textForm(request.workspaceId) || 'main'
    try {
      const held = await claim(request)
      await refuseRepetition(held)
      const isChosen = typeof handoffMs === 'number' && Number.isFinite(handoffMs)
      const musicHandoffTimeoutMs = isChosen
        ? Math.min(MAX_MANUAL_MUSIC_TIMEOUT_MS, Math.max(0, handoffMs))
        : usualHandoffMs
      void execute(held, musicHandoffTimeoutMs)
      return { status: 'publishing' as const, publicationId: held.publicationId }
    } catch (error) {
      active = undefined
      cancelRequested = undefined
      throw error
    }
  }

  async function execute(held: DesktopClaim, musicHandoffTimeoutMs: number): Promise<void> {
    const { publicationId, channels } = held
    const report: IdleReport = { publicationId, completed: false, pendingReviews: [], readBacks: [] }
    try {
      for (const platform of channels) {
        const key = channelKey(publicationId, platform)
        currentKey = key
        isLastChannel = platform === channels.at(-1)
        tellOfCancel = () => {
          const event = { workspaceId: held.workspaceId, desktopToken: held.desktopToken, platform }
          const phase = 'Von dir abgebrochen'
          const stopped = { status: 'preparing', phase, cancelled: true } as const
          return ask('desktop-progress', publicationId, {
            eventId: crypto.randomUUID(),
            ...event,
            ...stopped,
          })
        }
        const channel: Channel = { key, platform, startedAt: Date.now() - CLOCK_TOLERANCE_MS, trail: [] }
        const check = () => refuseCancelled(publicationId, key)
        try {
          await withCancelCheck(check, () => send(held, channel, musicHandoffTimeoutMs, report))
        } catch (error) {
          if (error instanceof UnsavedResult) throw error
          await stop(held, channel, error, report)
        }
      }
    } catch {
      await releaseUnsent(held)
    }
    report.completed =
      channels.length > 0 && channels.every((platform) => completed.has(channelKey(publicationId, platform)))
    cancelRequested = undefined
    currentKey = undefined
    tellOfCancel = undefined
    active = undefined
    tell(() => options.onIdle?.(report))
  }

  /** The result of a channel still waits to be told; those behind it must not hold the claim open. */
  async function releaseUnsent(held: DesktopClaim): Promise<void> {
    const { publicationId, workspaceId, desktopToken, channels } = held
    const reached = channels.findIndex((platform) => channelKey(publicationId, platform) === currentKey)
    for (const platform of channels.slice(reached + 1)) {
      const error =
        'Das Ergebnis des vorigen Kanals ließ sich noch nicht speichern. Für diesen Kanal wurde nichts gesendet.'
      const event = { workspaceId, desktopToken, platform, status: 'blocked', error } as const
      await outbox.add(publicationId, event).catch(() => {})
    }
  }

  function newsOf({ view, profile, platform }: Channel): ChannelNews {
    return { view, profileId: profile?.id ?? null, platform }
  }

  async function send(
    held: DesktopClaim,
    channel: Channel,
    musicHandoffTimeoutMs: number,
    report: IdleReport,
  ): Promise<void> {
    const { publicationId, workspaceId, desktopToken } = held
    const { key, platform, trail } = channel
    const log = (decision: Decision) => {
      trail.push({ at: new Date().toISOString(), ...decision })
      logMusicDecision(decision)
    }
    const progress: ReportProgress = async (status, phase, { mayBeSent, ...details } = {}) => {
      const isFirstIntent = status === 'submitting' && !finalIntent.has(key)
      if (status === 'submitting') await markAttempt(publicationId, key, mayBeSent)
      const event = { workspaceId, desktopToken, platform, status, phase, ...details }
      const told = ask('desktop-progress', publicationId, { eventId: crypto.randomUUID(), ...event })
      return told.catch(async (error) => {
        // Without the service's consent there is no click.
        if (error instanceof RefusedRequest && isFirstIntent && !mayBeSent) await clearAttempt(key)
        throw error
      })
    }
    await progress('preparing', 'Konto und Freigabe werden geprüft')

    const target = targetOf(held, platform)
    const profile = await withinTime(
      resolveAccount(target),
      resolveAccountTimeoutMs,
      'Das Zielkonto konnte innerhalb des Zeitlimits nicht sicher aufgelöst werden.',
    )
    channel.profile = profile
    const profileId = profile.id ?? textForm(target.profileId) ?? null
    channel.approvedId = textForm(target.profileId) || profile.id
    const request = { workspaceId, desktopToken, platform, accountProfileId: channel.approvedId || null }
    const manifest = await readyManifest(() => ask('desktop-manifest', publicationId, request), progress)
    channel.manifest = manifest
    // An account that can't be read holds nothing up.
    const handmade = await options
      .findPostedByHand?.({ publicationId, workspaceId }, platform)
      .catch(() => undefined)
    if (handmade) {
      await progress('submitting', 'Beitrag wird geprüft, kein erneutes Senden', { mayBeSent: true })
      return settle(held, channel, handmade, report)
    }
    const approved = await validateManifest(manifest, publicationId, platform, dataRoot)
    if ('status' in approved) throw new Error(approved.detail)
    const problem = await verifyFiles(approved.files)
    if (problem) throw new Error(problem.detail)

    const view = views.get(profileId) ?? views.get(platform)
    if (!view || !livePage(view)) throw new Error('Das Kontofenster ist nicht verfügbar.')
    channel.view = view
    const viewKey = profileId || platform
    const { showChannelDuringPublication, setVisible, keepInBackground } = options
    tell(() => (showChannelDuringPublication ? setVisible?.(view, viewKey) : keepInBackground?.(view)))
    if (profile.expectedHandle && accountHandle(profile.expectedHandle) !== accountHandle(manifest.target)) {
      throw new Error('Das Manifest-Zielkonto stimmt nicht mit dem gewählten Kontoprofil überein.')
    }

    const musicKey = profileId || accountHandle(manifest.target) || 'tiktok'
    const receipt = await run({
      view,
      platform,
      manifest,
      files: approved.files.sort((a, b) => a.slide - b.slide),
      inspectAccount: () => inspectAccount(profileId ? { profileId, workspaceId } : platform),
      load: options.load,
      progress,
      async withHiddenPage(step) {
        if (!options.withHiddenPage) throw new Error('Kontoprofil ist nicht verfügbar.')
        return options.withHiddenPage({ profileId, workspaceId, platform }, step)
      },
      wasInFront: () => options.wasInFront?.(view) ?? false,
      attention: () => tell(() => setVisible?.(view, viewKey)),
      attentionResolved: () => tell(() => options.onAttentionResolved?.(newsOf(channel))),
      musicHandoffTimeoutMs,
      log,
      musicVariety: platform === 'tiktok' ? await music.variety(musicKey) : null,
    })
    const heard = recordOf(receipt.music)
    if (platform === 'tiktok') await music.record(musicKey, heard.title)
    await settle(held, channel, receipt, report)
  }

  async function settle(
    held: DesktopClaim,
    channel: Channel,
    receipt: PlatformReceipt,
    report: IdleReport,
  ): Promise<void> {
    const { publicationId, workspaceId, desktopToken } = held
    const { key, platform, profile, approvedId, manifest, trail } = channel
    const isPending = receipt.signal === 'verified-pending-post'
    const status = isPending ? 'pending-review' : 'published'
    if (receipt.profileId && profile?.id && receipt.profileId !== profile.id) {
      throw new Error('Der bestätigte Plattformbeitrag gehört nicht zum gewählten Kontoprofil.')
    }
    if (isPending && !profile?.id) {
      throw new Error('Das Kontoprofil für den angenommenen TikTok-Beitrag ist nicht eindeutig gespeichert.')
    }
    const taken = await terminal(publicationId, {
      workspaceId,
      desktopToken,
      platform,
      status,
      phase: isPending ? 'Von TikTok angenommen · Content under review' : 'Auf der Plattform bestätigt',
      receipt: { ...receipt, ...(approvedId ? { profileId: approvedId } : {}) },
      diagnostics: { trail: compactTrail(trail) },
    })
    const { title = null, match = null } = recordOf(receipt.music)
    await noteDiagnostics({
      publicationId,
      platform,
      status,
      music: receipt.music ? { title, match } : null,
      trail: compactTrail(trail),
    })
    tell(() => options.onChannelSettled?.({ ...newsOf(channel), publicationId, status }))
    if (taken === 'uncertain') {
      // The service did not believe the proof, so the post is looked for.
      if (manifest) report.readBacks.push(readBackOf(held, channel, manifest, receipt.url))
      return
    }
    completed.add(key)
    if (isPending && manifest) {
      report.pendingReviews.push({
        publicationId,
        workspaceId,
        platform: 'tiktok',
        profileId: approvedId ?? null,
        account: receipt.account,
        caption: manifest.caption,
        url: receipt.url ?? '',
      })
    }
    // One under review keeps its intent: TikTok may still refuse it.
    if (!isPending) await clearAttempt(key)
  }

  function readBackOf(
    { publicationId, workspaceId }: DesktopClaim,
    { platform, approvedId, startedAt }: Channel,
    manifest: PhotoManifest | ReelManifest,
    expectedUrl: string | null = null,
  ): ReadBack {
    return {
      publicationId,
      workspaceId,
      platform,
      profileId: approvedId ?? null,
      account: manifest.target,
      caption: manifest.caption,
      createdAfter: startedAt,
      isReel: isReel(platform, manifest),
      expectedUrl,
    }
  }

  async function stop(
    held: DesktopClaim,
    channel: Channel,
    error: unknown,
    report: IdleReport,
  ): Promise<void> {
    const { publicationId, workspaceId, desktopToken } = held
    const { key, platform, manifest } = channel
    const message = messageOf(error)
    const details = stopDetails(error)
    const { autoConfirm, acceptance, expectedUrl, phase, composerOpen, musicDecisions } = details
    const wasTried = finalIntent.has(key)
    const status = wasTried ? 'uncertain' : 'blocked'
    const isLookedFor = wasTried && autoConfirm !== false && manifest?.target && manifest.caption
    const trail = compactTrail(withDecisions(channel.trail, musicDecisions))
    await noteDiagnostics({ publicationId, platform, status, error: message.slice(0, 300), trail })
    if (isLookedFor) report.readBacks.push(readBackOf(held, channel, manifest, expectedUrl))
    await terminal(publicationId, {
      workspaceId,
      desktopToken,
      platform,
      status,
      error: message,
      ...(phase ? { phase } : {}),
      ...(details.earlierPosts ? { earlierPosts: details.earlierPosts } : {}),
      ...(message === CANCELLED && !wasTried ? { cancelled: true } : {}),
      ...(isLookedFor ? { autoConfirm: true, acceptance: acceptance ?? 'unconfirmed-after-submit' } : {}),
      diagnostics: { trail },
    })
    const news = newsOf(channel)
    // Instagram uploads only after its last button. TikTok's, which may have been pressed, shouldn't be found again.
    const isFilled = composerOpen === true && (!wasTried || platform === 'instagram')
    tell(() => options.onChannelSettled?.({ ...news, publicationId, status, isFilled }))
    if (wasTried ? composerOpen : NEEDS_PERSON.test(message)) {
      tell(() => options.onAttention?.({ ...news, error: message }))
    }
  }

  return {
    isActive: () => active !== undefined,
    brand: () => (active === undefined ? undefined : activeBrand),
    publishPublication,
    async cancelPublication(publicationId) {
      if (active === undefined || active !== publicationId) {
        return { cancelling: false, reason: 'not-running' }
      }
      // A final click is never interrupted, but nothing comes after it.
      cancelRequested = publicationId
      const isSent = currentKey !== undefined && (finalIntent.has(currentKey) || completed.has(currentKey))
      // The step that runs may take a while to end, and a Short is uploaded beside it.
      const told = tellOfCancel?.()
      if (!isSent) {
        told?.catch(() => {})
        return { cancelling: true }
      }
      const { holdsShort } = recordOf(await told)
      if (holdsShort === true || !isLastChannel) return { cancelling: true }
      return { cancelling: false, reason: completed.has(currentKey ?? '') ? 'not-running' : 'sending' }
    },
  }
}

/** The account that the publication names for a platform, in any form that was ever stored. */
function targetOf(held: DesktopClaim, platform: AccountPlatform): JsonRecord {
  const { workspaceId, accountTargets } = held
  const older = recordOf((held as unknown as JsonRecord).accountProfiles)
  const target: unknown = accountTargets?.[platform] ?? older[platform]
  if (isRecord(target)) return { ...target, platform, workspaceId }
  return { platform, ...(target ? { profileId: target } : {}), workspaceId }
}

/** Waits for the reel that the service still renders. */
async function readyManifest(
  read: () => Promise<unknown>,
  progress: ReportProgress,
): Promise<PhotoManifest | ReelManifest> {
  const startedAt = clockMs()
  let reported = { phase: '', at: 0 }
  for (;;) {
    checkCancelled()
    const manifest = (await read()) as DesktopManifest
    if (manifest.status !== 'video-preparing') return manifest
    if (clockMs() - startedAt >= REEL_LIMIT_MS) {
      throw new Error('Das Instagram-Reel wurde innerhalb von 15 Minuten nicht fertig vorbereitet.')
    }
    const phase = manifest.phase || 'Video wird vorbereitet'
    if (phase !== reported.phase || clockMs() - reported.at >= REEL_REPORT_MS) {
      reported = { phase, at: clockMs() }
      await progress('preparing', phase)
    }
    await pause(1000)
  }
}

/** A failed choice of sound brings its decisions along; some stand in the trail already. */
function withDecisions(trail: readonly Decision[], decisions: readonly unknown[] = []): Decision[] {
  const identify = ({ rule, outcome, query }: Decision) => JSON.stringify([rule, outcome, query])
  const known = new Set(trail.map(identify))
  return [...trail, ...(decisions as Decision[]).filter((decision) => !known.has(identify(decision)))]
}
