import { readFile } from 'node:fs/promises'
import sharp from 'sharp'
import { messageOf } from '../../../src/models/core/app-error.ts'
import { withinTime } from '../../bounded.ts'
import type { ApprovedFile, ApprovedReel } from '../manifest-check.ts'
import type {
  FrameAnswer,
  FrameRequest,
  PhotoCount,
  PicturedFrame,
  ReducedFrame,
} from '../page/page-commands.ts'
import { LABELS } from '../page/page-data.ts'
import { type DecisionLog, FATAL_STEP, FRAME_TIMING, type FrameTiming } from '../publisher-settings.ts'
import type { PageDriver } from './page-driver.ts'
import { checkCancelled, clockMs, pause, until } from './steps.ts'

// Proves before the final click that the platform holds exactly the approved slides. A timeout proves nothing.

const PORTRAIT = 4 / 5
const REEL = 9 / 16
// The second is British English.
const ARROWS = ['Right chevron', 'Right Chevron', 'Chevron rechts']
const CROP_MENU_MS = 5000
const NEXT_WAY_MS = 1000
const PHOTOS_POLL_MS = 500
const UNCONFIRMED_COUNT = 'Die vollständige Slide-Anzahl ist in der Plattform-Vorschau nicht bestätigt.'

export function validPhotoCount(
  reading: Partial<PhotoCount> | undefined,
  expected: number,
  { requireAuthoritative = false }: { requireAuthoritative?: boolean } = {},
): boolean {
  if (!reading || !Number.isInteger(expected) || expected < 1) return false
  const { count, uploadedCount, previewCount, files = 0, populatedInputs = 0, ambiguous } = reading
  if (ambiguous || populatedInputs > 1) return false
  const isComplete = [count, uploadedCount, previewCount].every((known) => known === expected)
  if (requireAuthoritative && !isComplete) return false
  return (files === 0 || files === expected) && count === expected
}

interface CountOptions {
  timeoutMs?: number
  requireAuthoritative?: boolean
}

/** Two equal readings in a row. Fails with what was seen last. */
export async function readStablePhotoCount(
  driver: PageDriver,
  expected: number,
  { timeoutMs = 10_000, requireAuthoritative = false }: CountOptions = {},
): Promise<PhotoCount> {
  let last: PhotoCount | undefined
  let lastKey = ''
  let streak = 0
  const read = async () => {
    last = await driver.page('photo-count')
    const { count, uploadedCount, files, previewCount, names = [], populatedInputs } = last
    const key = JSON.stringify({ count, uploadedCount, files, previewCount, names, populatedInputs })
    const isValid = validPhotoCount(last, expected, { requireAuthoritative })
    streak = isValid ? (key === lastKey ? streak + 1 : 1) : 0
    lastKey = isValid ? key : ''
    return last
  }
  try {
    return await until(read, () => streak >= 2, UNCONFIRMED_COUNT, timeoutMs)
  } catch (cause) {
    // Whoever cancelled, or has to sign in, is told just that.
    if (FATAL_STEP.test(messageOf(cause))) throw cause
    throw new Error(photoCountSummary(last, expected), { cause })
  }
}

/**
 * TikTok shows photos before it has them. Once it does, its form is built anew, without what was typed until then. Only
 * its last button tells. Should that wait for something else, nothing is lost by going on.
 */
export async function waitForPhotos(driver: PageDriver, timeoutMs: number): Promise<void> {
  const deadline = clockMs() + timeoutMs
  while (clockMs() < deadline && (await driver.page('held-back', { labels: LABELS.submit.tiktok }))) {
    checkCancelled()
    await driver.check()
    await pause(PHOTOS_POLL_MS)
  }
  // A session that has ended has no such button.
  await driver.check()
}

export function photoCountSummary(last: Partial<PhotoCount> | undefined, expectedCount: number): string {
  const { count, explicitCounts, uploadedCount, previewCount, files, populatedInputs, ambiguous } = last ?? {}
  const evidence = {
    expectedCount,
    count: count ?? null,
    explicitCounts: explicitCounts ?? [],
    uploadedCount: uploadedCount ?? null,
    previewCount: previewCount ?? null,
    selectedFiles: files ?? 0,
    populatedInputs: populatedInputs ?? null,
    ambiguous: ambiguous ?? false,
  }
  return `${UNCONFIRMED_COUNT} ${JSON.stringify(evidence)}`
}

const isNear = (value: number | null | undefined, wanted: number, tolerance: number) =>
  typeof value === 'number' && Math.abs(value - wanted) < tolerance
const isPortrait = (width: number, height: number) =>
  width >= 200 && height >= 200 && isNear(width / height, PORTRAIT, 0.015)

/** By what costs the page nothing. */
export function validInstagramGeometry(frame: PicturedFrame): boolean {
  const { ratio, visibleFraction, width, height } = frame
  if (!isNear(ratio, PORTRAIT, 0.015) || visibleFraction < 0.98) return false
  if (width === null && height === null) return true
  return isPortrait(width ?? 0, height ?? 0)
}

export function validInstagramFrame({ width, height, ratio, visibleFraction = 0 }: FrameAnswer): boolean {
  return isPortrait(width ?? 0, height ?? 0) && isNear(ratio, PORTRAIT, 0.015) && visibleFraction >= 0.98
}

export function validInstagramReelFrame(frame: FrameAnswer | null): boolean {
  if (!frame) return false
  const { width, height, sourceRatio, ratio, visibleFraction = 0, objectFit } = frame
  return (
    width === 1080 &&
    height === 1920 &&
    isNear(sourceRatio, REEL, 0.008) &&
    visibleFraction >= 0.995 &&
    (isNear(ratio, REEL, 0.008) || objectFit === 'contain')
  )
}

export interface PixelDifference {
  valid: boolean
  meanMaxDelta?: number
  changedFraction?: number
}

/** Of two samples with four bytes per pixel, the last of them opacity. */
export function pixelDifference(actual: Uint8Array, expected: Uint8Array): PixelDifference {
  if (actual.length === 0 || actual.length !== expected.length || actual.length % 4 !== 0)
    return { valid: false }
  const pixels = actual.length / 4
  const at = (bytes: Uint8Array, index: number) => bytes[index] ?? 0
  let sum = 0
  let changed = 0
  let valid = true
  for (let index = 0; index < actual.length; index += 4) {
    let delta = 0
    for (let channel = 0; channel < 3; channel++) {
      delta = Math.max(delta, Math.abs(at(actual, index + channel) - at(expected, index + channel)))
    }
    sum += delta
    if (delta > 32) changed++
    if (at(actual, index + 3) < 250 || at(expected, index + 3) < 250) valid = false
  }
  return { valid, meanMaxDelta: sum / pixels, changedFraction: changed / pixels }
}

export function isSamePicture({ valid, meanMaxDelta = 0, changedFraction = 0 }: PixelDifference): boolean {
  return valid && meanMaxDelta <= 1.5 && changedFraction <= 0.005
}

type Decode = (dataAddress: string) => Promise<Uint8Array | undefined>

const decodeSample: Decode = async (dataAddress) => {
  const bytes = Buffer.from(dataAddress.split(',')[1] ?? '', 'base64')
  return sharp(bytes)
    .ensureAlpha()
    .raw()
    .toBuffer()
    .catch(() => undefined)
}

/** What one channel has learnt about its slides. Ends with the driver. */
interface FrameCache {
  base64: Map<string, string>
  reference: Map<string, Uint8Array>
  /** Proven right after the crop was chosen. */
  confirmed: Set<string>
}
const frameCaches = new WeakMap<PageDriver, FrameCache>()

function cacheOf(driver: PageDriver): FrameCache {
  const known = frameCaches.get(driver) ?? { base64: new Map(), reference: new Map(), confirmed: new Set() }
  frameCaches.set(driver, known)
  return known
}

const frameKey = ({ sha256, fullPath }: ApprovedFile) => sha256 || fullPath

export interface FrameProbe {
  slide: number
  phase: 'crop' | 'caption'
  evidence: 'sha256' | 'pixels' | 'crop-confirmed'
  matchedSlide?: number
  [detail: string]: unknown
}

interface FrameOptions {
  /** Any of these may be the one shown. */
  files?: readonly ApprovedFile[]
  log?: DecisionLog
  timing?: Partial<FrameTiming>
  decode?: Decode
  phase?: 'crop' | 'caption'
}

/** Proves that the one picture which Instagram shows is a whole 4:5 slide with approved content. */
export async function verifyInstagramFrame(
  driver: PageDriver,
  expected: ApprovedFile,
  {
    files = [expected],
    log = () => {},
    timing: changes = {},
    decode = decodeSample,
    phase = 'crop',
  }: FrameOptions = {},
): Promise<FrameProbe> {
  const timing = { ...FRAME_TIMING, ...changes }
  const accepted = [expected, ...files.filter((file) => frameKey(file) !== frameKey(expected))]
  const cache = cacheOf(driver)
  const startedAt = clockMs()
  const leftMs = () => startedAt + timing.budgetMs - clockMs()
  const hashes = new Map<string, string | null>()
  const tries = new Map<string, number>()
  const samples = new Map<string, Uint8Array>()
  const seen = { calls: 0, timeouts: 0, slowestMs: 0, stage: '', error: null as string | null }
  let geometry: FrameAnswer | undefined
  let decoded: ReducedFrame | undefined
  let difference: PixelDifference | null = null
  let wasShown = false

  const countTry = (key: string) => {
    const count = (tries.get(key) ?? 0) + 1
    tries.set(key, count)
    return count
  }

  async function ask(request: FrameRequest & { stage: string }): Promise<FrameAnswer | undefined> {
    const { stage } = request
    const calledAt = clockMs()
    seen.stage = stage
    seen.calls++
    try {
      const limitMs = Math.max(1, Math.min(timing.callMs, leftMs()))
      const message = `Plattform-Schritt instagram-frame (${stage}): Zeitüberschreitung`
      const answer = await withinTime(driver.page('instagram-frame', request), limitMs, message)
      if (answer?.timedOut) {
        seen.timeouts++
        seen.error = `${stage}: page timeout${answer.step ? ` (${answer.step})` : ''}`
        return undefined
      }
      if (answer?.error) seen.error = `${stage}: ${answer.error.slice(0, 60)}`
      return answer ?? undefined
    } catch (error) {
      const message = messageOf(error)
      if (FATAL_STEP.test(message)) throw error
      if (/Zeitüberschreitung|timed out/i.test(message)) seen.timeouts++
      seen.error = message.slice(0, 120)
      return undefined
    } finally {
      seen.slowestMs = Math.max(seen.slowestMs, clockMs() - calledAt)
    }
  }

  function confirm(evidence: 'sha256' | 'pixels', file: ApprovedFile): FrameProbe {
    if (phase === 'crop') cache.confirmed.add(frameKey(file))
    const { calls, timeouts, slowestMs } = seen
    const probe: FrameProbe = {
      slide: expected.slide,
      phase,
      evidence,
      ...(file.slide === expected.slide ? {} : { matchedSlide: file.slide }),
      ms: clockMs() - startedAt,
      calls,
      ...(timeouts ? { timeouts } : {}),
      slowestMs,
    }
    log({ rule: 'instagram-frame', outcome: 'confirmed', probe })
    return probe
  }

  async function proveByHash(source: string): Promise<ApprovedFile | undefined> {
    if (source.startsWith('blob:') && !hashes.has(source)) {
      const count = countTry(source)
      const answer = await ask({ stage: 'hash', source })
      if (answer && !answer.missing && !answer.error) hashes.set(source, answer.sha256 ?? null)
      else if (count >= timing.maxHashTries) hashes.set(source, null)
    }
    const hash = hashes.get(source)
    return hash ? accepted.find(({ sha256 }) => sha256 === hash) : undefined
  }

  async function proveByPixels(source: string): Promise<ApprovedFile | undefined> {
    for (const file of accepted) {
      if (leftMs() <= 0) return undefined
      const key = frameKey(file)
      const pair = `${source}\n${key}`
      if ((tries.get(pair) ?? 0) >= timing.maxPixelTries) continue
      if (!cache.reference.has(key) || !samples.has(source)) {
        countTry(pair)
        let referenceBase64: string | undefined
        if (!cache.reference.has(key)) {
          referenceBase64 = cache.base64.get(key) ?? (await readFile(file.fullPath, 'base64'))
          cache.base64.set(key, referenceBase64)
        }
        const answer = await ask({ stage: 'pixels', source, referenceBase64 })
        if (!answer || answer.missing || answer.error) return undefined
        const { width = null, height = null, ratio = 0, visibleFraction = 0, kind = '' } = answer
        decoded = { width, height, ratio, visibleFraction, kind }
        if (!validInstagramFrame(answer)) return undefined
        const [actual, reference] = await Promise.all([
          answer.pixels ? decode(answer.pixels) : undefined,
          answer.referencePixels ? decode(answer.referencePixels) : undefined,
        ])
        if (actual) samples.set(source, actual)
        if (reference) {
          cache.reference.set(key, reference)
          cache.base64.delete(key)
        }
      }
      const [actual, reference] = [samples.get(source), cache.reference.get(key)]
      if (!actual || !reference) continue
      tries.set(pair, timing.maxPixelTries)
      difference = pixelDifference(actual, reference)
      if (isSamePicture(difference)) return file
    }
    return undefined
  }

  const isProvenBefore = phase === 'caption' && accepted.every((file) => cache.confirmed.has(frameKey(file)))
  while (leftMs() > 0) {
    checkCancelled()
    const answer = await ask({ stage: 'geometry' })
    if (answer && !answer.error) geometry = answer
    wasShown ||= (answer?.shownCount ?? 0) > 0
    const elapsedMs = clockMs() - startedAt
    // Only where no picture at all is shown may the earlier proof count.
    if (isProvenBefore && !wasShown && elapsedMs >= timing.captionHiddenMs) {
      const { calls, timeouts } = seen
      const probe: FrameProbe = {
        slide: expected.slide,
        phase,
        evidence: 'crop-confirmed',
        slides: accepted.length,
        ms: elapsedMs,
        calls,
        ...(timeouts ? { timeouts } : {}),
        candidates: geometry?.candidates?.length ?? null,
      }
      log({ rule: 'instagram-frame', outcome: 'not-shown', probe })
      return probe
    }
    const shown = answer?.shown
    if (shown?.source && validInstagramGeometry(shown)) {
      const { source } = shown
      const byHash = await proveByHash(source)
      if (byHash) return confirm('sha256', byHash)
      if (!source.startsWith('blob:') || hashes.has(source)) {
        const byPixels = await proveByPixels(source)
        if (byPixels) return confirm('pixels', byPixels)
      }
    }
    await pause(Math.min(timing.pollMs, leftMs()))
  }
  const { stage, calls, timeouts, slowestMs, error } = seen
  const evidence = {
    stage,
    calls,
    timeouts,
    slowestMs,
    lastGeometry: geometry ? geometrySummary(geometry) : null,
    ...(decoded ? { decoded } : {}),
    difference,
    error,
  }
  const { slide } = expected
  log({ rule: 'instagram-frame', outcome: 'unconfirmed', probe: { slide, phase, ...evidence } })
  throw new Error(
    `Instagram bestätigt Format und Bildinhalt von Slide ${slide} nicht. Versand gestoppt. ${JSON.stringify(evidence)}`,
  )
}

function geometrySummary({ shownCount, shown, candidates }: FrameAnswer): object {
  if (!shown) return { shownCount, candidates: candidates?.slice(0, 4) }
  const { width, height, ratio, visibleFraction, kind } = shown
  return { shownCount, width, height, ratio, visibleFraction, kind }
}

/** Waits until a page that crops its uploads answers quickly again. Whatever comes of it, the proof follows. */
export async function instagramRendererGate(
  driver: PageDriver,
  timing: FrameTiming = FRAME_TIMING,
): Promise<{ ready: boolean; calls: number; slowestMs: number; ms: number }> {
  const startedAt = clockMs()
  const leftMs = () => startedAt + timing.gateMs - clockMs()
  let calls = 0
  let slowestMs = 0
  const result = (ready: boolean) => ({ ready, calls, slowestMs, ms: clockMs() - startedAt })
  await pause(Math.min(timing.pollMs, timing.gateMs))
  while (leftMs() > 0) {
    checkCancelled()
    const calledAt = clockMs()
    calls++
    const state = await withinTime(
      driver.page('state'),
      Math.max(1, leftMs()),
      'The page is still busy.',
    ).catch((error) => {
      if (FATAL_STEP.test(messageOf(error))) throw error
      return undefined
    })
    const tookMs = clockMs() - calledAt
    slowestMs = Math.max(slowestMs, tookMs)
    if (state && tookMs < timing.gateFastMs) return result(true)
    await pause(Math.min(timing.pollMs, leftMs()))
  }
  return result(false)
}

/**
 * Some accounts have the shapes in sight, and others behind a button. That may answer to scripts, or to a mouse alone:
 * to its click, or as soon as it is over it.
 */
async function chooseShape(
  driver: PageDriver,
  names: readonly string[],
  refusals: { menu: string; shape: string },
): Promise<void> {
  const choose = () => driver.page('instagram-choice', { names })
  for (const way of [undefined, driver.hover, driver.clickAt]) {
    const open = async () =>
      (await choose()) || (await driver.page('instagram-crop-menu', { press: way === undefined }))
    const button = await until(open, Boolean, refusals.menu)
    if (button === true || !button) return
    if (button.hit) await way?.(button.x, button.y)
    const isLast = way === driver.clickAt
    const chosen = until(choose, Boolean, refusals.shape, isLast ? CROP_MENU_MS : NEXT_WAY_MS)
    const isChosen = await chosen.catch((error) => {
      if (isLast || messageOf(error) !== refusals.shape) throw error
      return false
    })
    if (isChosen) return
  }
}

/** Chooses the 4:5 crop and proves every slide of a carousel. Returns their number. */
export async function instagramFraming(
  driver: PageDriver,
  files: readonly ApprovedFile[],
  { log = () => {}, timing = {}, decode }: Pick<FrameOptions, 'log' | 'timing' | 'decode'> = {},
): Promise<number> {
  if (files.some(({ width, height }) => width !== 1080 || height !== 1350)) {
    throw new Error('Instagram benötigt die freigegebenen 4:5-Bilder. Bitte die App aktualisieren.')
  }
  await chooseShape(driver, ['4:5'], {
    menu: 'Die Instagram-Zuschnitt-Auswahl ist nicht eindeutig verfügbar. Es wird nichts zugeschnitten oder gesendet.',
    shape:
      'Das Instagram-Hochformat 4:5 ist nicht verfügbar. Es wird nicht mit quadratischem Zuschnitt fortgefahren.',
  })
  const gate = await instagramRendererGate(driver, { ...FRAME_TIMING, ...timing })
  log({ rule: 'instagram-frame', outcome: gate.ready ? 'renderer-ready' : 'renderer-busy', probe: gate })

  let arrow: { names?: readonly string[] } = { names: ARROWS }
  const turn = async () => (await driver.page('next-slide', arrow)).clicked
  for (const file of files) {
    await verifyInstagramFrame(driver, file, { log, timing, ...(decode ? { decode } : {}) })
    if (file === files.at(-1)) break
    if (await turn()) continue
    arrow = {}
    if (await turn()) continue
    log({ rule: 'instagram-carousel-arrow', outcome: 'missing', probe: { slide: file.slide } })
    throw new Error('Nicht alle Instagram-Slides sind in der Vorschau erreichbar.')
  }
  const rest = await driver.page('next-slide', { ...arrow, probe: true })
  if ('count' in rest && rest.count > 0) throw new Error('Instagram zeigt mehr Slides als freigegeben.')
  return files.length
}

/** Keeps a reel's own shape, and proves that the preview is the approved video. */
export async function instagramReelFraming(driver: PageDriver, file: ApprovedReel): Promise<FrameAnswer> {
  await chooseShape(driver, ['Original', 'Original size', 'Original format', 'Originales Format'], {
    menu: 'Die Instagram-Zuschnitt-Auswahl für das Reel ist nicht eindeutig verfügbar.',
    shape: 'Instagram hat die Originalausrichtung des Reels nicht eindeutig bestätigt.',
  })
  let last: FrameAnswer | null = null
  const read = async () => {
    // This closes a notice that came late, and covers the preview.
    await driver.page('instagram-readiness')
    last = await driver.page('instagram-frame', { reel: true, skipHash: true })
    return last
  }
  const refusal = () =>
    `Instagram-Reel-Vorschau bestätigt weder 9:16 noch die freigegebene Videodatei. ${JSON.stringify(last ?? {})}`
  try {
    await until(read, validInstagramReelFrame, 'The preview has not been built yet.', 8000)
    const proof = await driver.page('instagram-frame', { reel: true })
    if (proof && validInstagramReelFrame(proof) && proof.sha256 === file.sha256) return proof
  } catch (cause) {
    if (FATAL_STEP.test(messageOf(cause))) throw cause
    throw new Error(refusal(), { cause })
  }
  throw new Error(refusal())
}
