import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { SlideshowChannelId } from '../../src/models/publishing/channel-capabilities.ts'
import type { PlatformReceipt } from '../../src/models/publishing/desktop-run.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import type {
  AutoConfirmation,
  ChannelState,
  PostVerification,
} from '../../src/models/publishing/publication-types.ts'
import { assertReceiptAccount, validatePostUrl } from './account-binding.ts'

// What counts as proof of a post, and what of it is kept.

export const maxPhase = 180
export const maxError = 600

export const acceptedUnderReview = 'TikTok hat den Beitrag angenommen · Plattformprüfung ausstehend'

/** Proof that a post is live, not merely taken. */
export function isStrongProof(
  signal: unknown,
): signal is Extract<PlatformReceipt['signal'], 'explicit-success' | 'verified-post'> {
  return signal === 'explicit-success' || signal === 'verified-post'
}

const hiddenPrivacy = ['only me', 'friends', 'nur ich', 'freunde', 'private', 'privat']

interface PendingProof {
  url: string
  verification: PostVerification
  underReview: boolean
}

/** TikTok took a post, and the account's own list shows it with the reviewed caption, but not to everybody yet. */
export function validatePendingReceipt(
  publication: StoredPublication,
  channel: SlideshowChannelId,
  receipt: Partial<PlatformReceipt> | null | undefined,
  { requireUnderReview = false }: { requireUnderReview?: boolean } = {},
): PendingProof {
  const isPending = receipt?.signal === 'verified-pending-post' && receipt.contentMatched === true
  if (channel !== 'tiktok' || !isPending) {
    throw new AppError('Die angenommene Plattformprüfung ist nur für TikTok mit passendem Inhalt zulässig.')
  }
  assertReceiptAccount(publication, channel, receipt)
  const url = validatePostUrl(publication, channel, receipt.url, { required: true })
  const verification = receipt.verification ?? {}
  const underReview = receipt.underReview === true || verification.underReview === true
  const privacy = textForm(receipt.privacy ?? verification.privacy).trim()
  const isHidden =
    verification.public === false || receipt.public === false || hiddenPrivacy.includes(privacy.toLowerCase())
  const isRow = verification.source === 'tiktok-studio-row' && verification.captionMatched === true
  if (!isRow || !(underReview || (isHidden && !requireUnderReview))) {
    throw new AppError(
      'Die angenommene TikTok-Prüfung braucht eine exakte Studio-Zeile mit passendem Inhalt und underReview oder nicht öffentlicher Sichtbarkeit.',
    )
  }
  if (verification.url && verification.url !== url) {
    throw new AppError('Die angenommene TikTok-Prüfung gehört nicht zur bestätigten Beitragsadresse.')
  }
  return { url, verification, underReview }
}

/** What is stored for a post that its platform still looks at. */
export function pendingState(
  { url, verification, underReview }: PendingProof,
  receipt: PlatformReceipt,
  now: string,
): Partial<ChannelState> {
  const { privacy, url: rowUrl } = verification
  return {
    status: 'pending-review',
    url,
    confirmation: 'verified-pending-post',
    contentMatched: true,
    completedAt: now,
    music: receipt.music ?? null,
    verification: {
      source: 'tiktok-studio-row',
      captionMatched: true,
      public: verification.public === true,
      underReview,
      ...(privacy ? { privacy } : {}),
      ...(rowUrl ? { url: rowUrl } : {}),
    },
    // It is found: nobody looks for it any more.
    autoConfirm: null,
    error: null,
  }
}

export function pendingPhase(receipt: PlatformReceipt, phase?: unknown): string {
  const { observedPhase, verification } = receipt
  const text = observedPhase || verification?.observedPhase || phase || acceptedUnderReview
  return textForm(text).slice(0, maxPhase)
}

/** The desktop program's search for a post, before its first look. */
export function newConfirmation(now: string, acceptance = 'unconfirmed-after-submit'): AutoConfirmation {
  return { status: 'checking', acceptance, since: now, attempts: 0, nextAt: null, lastCheckedAt: null }
}

/** A step that failed after the post was live. It never changes what is said about the post. */
export function followUpFields(
  { followUp }: PlatformReceipt,
  url: string | null,
  now: string,
): Pick<ChannelState, 'followUp'> {
  if (!url || !isRecord(followUp) || followUp.status !== 'failed') return {}
  const { step, error } = followUp
  const reason = textForm(isRecord(error) ? error.message : error)
  return {
    followUp: {
      status: 'failed',
      step:
        textForm(step)
          .replace(/[^\w-]/g, '')
          .slice(0, 60) || 'follow-up',
      error: reason.slice(0, maxError) || null,
      at: now,
    },
  }
}

const maxDiagnostics = 8000

/** The desktop program's account of its choices; the whole of it lies in the program's own files. */
export function boundedDiagnostics(value: unknown): Pick<ChannelState, 'diagnostics'> {
  if (!isRecord(value)) return {}
  try {
    const text = JSON.stringify(value)
    return {
      diagnostics:
        text.length <= maxDiagnostics
          ? JSON.parse(text)
          : { truncated: true, text: text.slice(0, maxDiagnostics) },
    }
  } catch {
    return {}
  }
}
