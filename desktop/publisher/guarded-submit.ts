import type { AccountPlatform } from '../../src/models/bridge/account-types.ts'
import { messageOf } from '../../src/models/core/app-error.ts'
import { accountHandle } from '../../src/models/publishing/account-handle.ts'
import { t } from '../ui-locale.ts'
import type { ReportProgress } from './channel-run.ts'
import type { PageDriver } from './driver/page-driver.ts'
import { clockMs, pause, until } from './driver/steps.ts'
import type { ReceiptReading, ReceiptRequest } from './page/page-commands.ts'
import { LONGEST_SHARE_MS, RECEIPT_TIMEOUT_MS } from './publisher-settings.ts'

const LEFT_COMPOSER_GRACE_MS = 8000
const PERSISTENT_FAILURE_MS = 6000
/** TikTok passes some of its checks by itself. One that stands so long waits for a person. */
const CHECK_STANDS_MS = 3000
/** So long after the upload, Instagram may take to say that it has the post. */
const SAYS_SO_MS = 30_000

export interface Disclosure {
  mode: string
  control: 'on' | 'off' | 'not-exposed'
}

/** Sets the platform's own label for content made with AI. */
export async function disclosure(driver: PageDriver, mode: string): Promise<Disclosure> {
  await driver.page('expand-options')
  const desired = mode === 'label'
  const { found } = await until(
    () => driver.page('ai-control', { desired }),
    // Its list of options may take a moment to open.
    (control) => control.found || !desired,
    'Der erforderliche KI-Schalter ist auf dieser Plattform nicht verfügbar.',
    5000,
  )
  if (!found) return { mode, control: 'not-exposed' }
  await until(
    async () => {
      // New accounts are asked whether the label is meant, a moment after the switch.
      if (desired) await driver.page('confirm-ai-label')
      return driver.page('ai-control', {})
    },
    (control) => control.found && control.checked === desired,
    'Die KI-Einstellung wurde nicht bestätigt.',
    5000,
  )
  return { mode, control: desired ? 'on' : 'off' }
}

interface FinalControl {
  driver: PageDriver
  labels: readonly string[]
  dialog?: boolean
  timeoutMs?: number
}

export async function waitForFinalControl({
  driver,
  labels,
  dialog = false,
  timeoutMs = 10_000,
}: FinalControl): Promise<void> {
  await until(
    () => driver.probe(labels, dialog),
    (count) => count === 1,
    'Der abschließende Veröffentlichungs-Button ist nicht eindeutig bereit. Es wird nichts gesendet.',
    timeoutMs,
  )
}

/** The one final click. It comes only after the intent to send has been written down and accepted. */
export async function submitAfterReadiness({
  progress,
  ...control
}: FinalControl & { progress: ReportProgress }): Promise<void> {
  const { driver, labels, dialog = false } = control
  await waitForFinalControl(control)
  await progress('submitting', 'Beitrag wird gesendet')
  // The page may have replaced its button meanwhile. One that was pressed is never pressed again.
  await until(
    () => driver.click(labels, dialog),
    ({ clicked }) => clicked,
    'Der abschließende Veröffentlichungs-Button ist nicht eindeutig verfügbar. Bitte im Konto prüfen; kein automatischer Neuversuch.',
  )
}

/** One look at what the platform says, with what it said since the last one. */
export async function readReceipt(driver: PageDriver, request: ReceiptRequest): Promise<ReceiptReading> {
  const reading = await driver.page('submit-receipt', request)
  const seen = await driver.page('submit-observer')
  if (!seen?.latched) return ownLinks(reading, request)
  return ownLinks(
    {
      ...reading,
      explicitSuccess: reading.explicitSuccess || seen.explicitSuccess,
      texts: [...reading.texts, ...seen.texts],
      newLinks: [...new Set([...reading.newLinks, ...seen.newLinks])],
    },
    request,
  )
}

/** A notice can name anybody's post. TikTok's addresses say whose it is. */
function ownLinks(reading: ReceiptReading, { expectedAccount }: ReceiptRequest): ReceiptReading {
  if (!expectedAccount) return reading
  const isOwn = (link: string) => {
    const handle = /tiktok\.com\/@([\w.]+)\//i.exec(link)?.[1]
    return handle === undefined || accountHandle(handle) === accountHandle(expectedAccount)
  }
  return { ...reading, newLinks: reading.newLinks.filter(isOwn) }
}

function isAccepted({ explicitSuccess, newLinks, acceptedUnderReview }: ReceiptReading): boolean {
  return explicitSuccess || newLinks.length === 1 || acceptedUnderReview === true
}

export interface SubmitOutcome {
  receipt: ReceiptReading
  /** Labels of the questions that were answered after the click. */
  confirmed: string[]
}

/** The platform gave no sign that proves the post. */
export class UnclearOutcome extends Error {
  readonly lastReceipt: ReceiptReading | undefined
  readonly leftComposer: boolean
  readonly tail: string

  constructor(
    message: string,
    { lastReceipt, leftComposer = false, tail }: Omit<UnclearOutcome, keyof Error>,
  ) {
    super(message)
    this.lastReceipt = lastReceipt
    this.leftComposer = leftComposer
    this.tail = tail
  }
}

interface WatchOptions {
  driver: PageDriver
  platform: AccountPlatform
  args: ReceiptRequest
  timeoutMs: number
  confirmLimit?: number
  pollMs?: number
  leftComposerGraceMs?: number | undefined
  /** TikTok holds the post back until its owner has passed a check in its composer. */
  onCheck?: () => void
}

function hasLeftUpload(address: string): boolean {
  return /^https:\/\/www\.tiktok\.com\//.test(address) && !address.includes('/tiktokstudio/upload')
}

/** Watches the composer after the click, without ever leaving it: a page that still uploads would cancel the post. */
export async function awaitSubmitOutcome({
  driver,
  platform,
  args,
  timeoutMs,
  confirmLimit = platform === 'tiktok' ? 2 : 0,
  pollMs = 750,
  leftComposerGraceMs = platform === 'tiktok' ? LEFT_COMPOSER_GRACE_MS : undefined,
  onCheck,
}: WatchOptions): Promise<SubmitOutcome> {
  const startedAt = clockMs()
  let deadline = startedAt + timeoutMs
  const confirmed: string[] = []
  let lastReceipt: ReceiptReading | undefined
  let failingSince: number | undefined
  let leftSince: number | undefined
  let checkSince: number | undefined
  let isCheckTold = false

  /** A question that opened after the click and completes the same post. */
  async function answerQuestion(): Promise<boolean> {
    if (platform === 'instagram') return driver.page('close-question').catch(() => false)
    if (confirmed.length >= confirmLimit) return false
    const question = await driver.page('post-confirm').catch(() => null)
    if (question?.count !== 1 || !question.label) return false
    const isAnswered = await driver.answer(question.label)
    if (isAnswered) confirmed.push(question.label)
    return isAnswered
  }

  async function lookForCheck(): Promise<void> {
    if (platform !== 'tiktok' || isCheckTold) return
    const isShown = await driver.page('state').then(
      ({ url, showsCaptcha }) => showsCaptcha && !hasLeftUpload(url),
      () => false,
    )
    checkSince = isShown ? (checkSince ?? clockMs()) : undefined
    if (checkSince === undefined || clockMs() - checkSince < CHECK_STANDS_MS) return
    isCheckTold = true
    onCheck?.()
  }

  while (clockMs() < deadline) {
    await lookForCheck()
    const receipt = await readReceipt(driver, args).catch((error) => {
      if (/verlassen|Sicherheitsprüfung/.test(messageOf(error))) throw error
      return undefined
    })
    if (platform === 'instagram' && receipt?.diagnostics.inProgress) {
      const longest = Math.min(clockMs() + Math.min(SAYS_SO_MS, timeoutMs), startedAt + LONGEST_SHARE_MS)
      deadline = Math.max(deadline, longest)
    }
    if (receipt) {
      lastReceipt = receipt
      if (isAccepted(receipt) || receipt.pending) return { receipt, confirmed }
      if (await answerQuestion()) {
        await pause(1000)
        continue
      }
      const { failures, inProgress, url } = receipt.diagnostics
      failingSince = failures.length > 0 && !inProgress ? (failingSince ?? clockMs()) : undefined
      if (failingSince !== undefined && clockMs() - failingSince >= PERSISTENT_FAILURE_MS) break
      if (leftComposerGraceMs !== undefined) {
        leftSince = hasLeftUpload(url) ? (leftSince ?? clockMs()) : undefined
        if (leftSince !== undefined && clockMs() - leftSince >= leftComposerGraceMs) {
          const tail = describeOutcome(receipt.diagnostics, { confirmed })
          throw new UnclearOutcome(`TikTok hat die Upload-Seite nach dem Senden verlassen.${tail}`, {
            lastReceipt,
            leftComposer: true,
            tail,
          })
        }
      }
    }
    await pause(Math.min(pollMs, deadline - clockMs()))
  }
  const tail = describeOutcome(lastReceipt?.diagnostics, { confirmed })
  throw new UnclearOutcome(
    `Keine eindeutige neue Plattform-Bestätigung erhalten.${tail} Bitte das Konto prüfen; nicht erneut posten.`,
    { lastReceipt, leftComposer: false, tail },
  )
}

/** What was last seen, for whoever has to look for themselves. */
export function describeOutcome(
  diagnostics: ReceiptReading['diagnostics'] | undefined,
  { confirmed = [] }: { confirmed?: readonly string[] } = {},
): string {
  if (!diagnostics) return ''
  const { url, inProgress, failures, texts } = diagnostics
  const [failure] = failures
  const [text] = texts
  const parts = [
    URL.canParse(url) ? t('Seite {path}', { path: new URL(url).pathname }) : '',
    inProgress ? t('Plattform verarbeitet noch') : '',
    failure ? t('Hinweis „{text}“', { text: failure }) : text ? t('Anzeige „{text}“', { text }) : '',
    confirmed.length > 0 ? t('bestätigt: {list}', { list: confirmed.join(', ') }) : '',
  ].filter(Boolean)
  return parts.length > 0 ? t(' Letzter Stand: {parts}.', { parts: parts.join(' · ').slice(0, 360) }) : ''
}

/** How long the platform may take, by what is posted. */
export function receiptTimeout(platform: AccountPlatform, isReel: boolean): number {
  return RECEIPT_TIMEOUT_MS[isReel ? 'instagramReel' : platform]
}
