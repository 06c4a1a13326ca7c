import { type ExecFileException, execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import { open, readFile, realpath, stat } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import type { AccountPlatform } from '../../src/models/bridge/account-types.ts'
import { isRecord, type JsonRecord, recordOf } from '../../src/models/core/json.ts'
import { FILM_PROBLEMS } from '../../src/models/video/film-problems.ts'
import { installedProgram } from '../../src/models/video/media-programs.ts'

/** The one form of a publication's id that may stand in a path. */
export const SAFE_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,99}$/
/** Publication, folder, platform of an upload, number of the slide, ending. */
export const SAFE_IMAGE =
  /^.+[\\/]publications[\\/]([A-Za-z0-9][A-Za-z0-9_-]{0,99})[\\/](?:(instagram|uploads[\\/](instagram|tiktok))[\\/])?slide-([1-9]\d?)\.(png|jpe?g)$/i

const MAX_PHOTO_SLIDES: Readonly<Record<AccountPlatform, number>> = { instagram: 20, tiktok: 35 }
const MAX_IMAGE_BYTES = 8 * 1024 * 1024
const MAX_REEL_BYTES = 512 * 1024 * 1024
const SHA256 = /^[0-9a-f]{64}$/i
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])

export interface ApprovedPhoto {
  /** With every link resolved. */
  fullPath: string
  sha256: string
  slide: number
  width?: number
  height?: number
  format: 'jpeg' | 'png'
  sourceSha256?: string
  optimizationVersion?: string
}

export interface ApprovedReel {
  fullPath: string
  sha256: string
  slide: 1
  format: 'mp4'
  width: 1080
  height: 1920
  fps: 30
  duration: number
  bytes: number
  hasAudio: true
}

export type ApprovedFile = ApprovedPhoto | ApprovedReel

/** Nothing may be uploaded, for the reason given. */
export interface Blocked {
  status: 'blocked'
  detail: string
}

export const blocked = (detail: string): Blocked => ({ status: 'blocked', detail: detail.slice(0, 500) })

interface Scope {
  publicationId: string
  platform: AccountPlatform
  dataRoot: string
}

/** The files that may go to a platform: exactly those which the publication's own folder may hold. */
export async function validateManifest(
  manifest: unknown,
  publicationId: string,
  platform: AccountPlatform,
  dataRoot: string,
): Promise<{ files: ApprovedFile[] } | Blocked> {
  if (!isRecord(manifest)) return blocked('Das Veröffentlichungsmanifest fehlt.')
  if (manifest.publicationId !== publicationId) return blocked('Die Manifest-ID stimmt nicht überein.')
  if (manifest.platform && manifest.platform !== platform) {
    return blocked('Die Plattform im Manifest stimmt nicht überein.')
  }
  const scope = { publicationId, platform, dataRoot }
  return manifest.mediaType === 'reel' ? checkReel(manifest, scope) : checkPhotos(manifest, scope)
}

async function checkReel(
  manifest: JsonRecord,
  { publicationId, platform, dataRoot }: Scope,
): Promise<{ files: [ApprovedReel] } | Blocked> {
  if (platform !== 'instagram' || !SAFE_ID.test(publicationId)) {
    return blocked('Reels sind nur für die freigegebene Instagram-Veröffentlichung erlaubt.')
  }
  const video = recordOf(manifest.video)
  const { sha256, duration, bytes } = video
  const isApproved =
    SHA256.test(String(sha256)) &&
    video.width === 1080 &&
    video.height === 1920 &&
    video.fps === 30 &&
    video.hasAudio === true &&
    isWithin(duration, 180) &&
    Number.isInteger(bytes) &&
    isWithin(bytes, MAX_REEL_BYTES)
  if (!isApproved) return blocked('Das Reel benötigt eine geprüfte Video- und Tondatei.')
  const given = String(video.path ?? '')
  const [root, path] = await Promise.all([realPath(dataRoot), realPath(given)])
  if (!root || !path) return blocked('Das freigegebene Reel fehlt.')
  const expected = join(root, 'publications', publicationId, 'reel', 'video.mp4')
  const { caption } = manifest
  const isInPlace = path === expected && resolve(given) === expected
  if (!isInPlace || typeof caption !== 'string' || caption.length > 2200) {
    return blocked('Pfad oder Beschreibung des Reels stimmt nicht mit der Freigabe überein.')
  }
  const reel: ApprovedReel = {
    fullPath: path,
    sha256: String(sha256).toLowerCase(),
    slide: 1,
    format: 'mp4',
    width: 1080,
    height: 1920,
    fps: 30,
    duration: Number(duration),
    bytes: Number(bytes),
    hasAudio: true,
  }
  return { files: [reel] }
}

function isWithin(value: unknown, limit: number): boolean {
  return typeof value === 'number' && value > 0 && value <= limit
}

async function checkPhotos(
  manifest: JsonRecord,
  scope: Scope,
): Promise<{ files: ApprovedPhoto[] } | Blocked> {
  const { images, caption, tiktokTitle } = manifest
  const max = MAX_PHOTO_SLIDES[scope.platform]
  if (!Array.isArray(images) || images.length < 2 || images.length > max) {
    const name = scope.platform === 'instagram' ? 'Instagram' : 'TikTok'
    return blocked(`Für ${name} sind 2 bis ${max} Veröffentlichungsbilder erforderlich.`)
  }
  const root = await realPath(scope.dataRoot)
  if (!root) return blocked('Der konfigurierte Datenordner ist nicht verfügbar.')
  const files = new Map<number, ApprovedPhoto>()
  for (const image of images) {
    const file = await checkPhoto(recordOf(image), { ...scope, dataRoot: root }, files)
    if ('status' in file) return file
    files.set(file.slide, file)
  }
  if (images.some((_image, index) => !files.has(index + 1))) {
    return blocked('Die Veröffentlichungsfolien müssen lückenlos bei Slide 1 beginnen.')
  }
  if (typeof caption !== 'string') return blocked('Die Plattform-Beschriftung fehlt.')
  if (typeof tiktokTitle !== 'string') return blocked('Der TikTok-Titel fehlt.')
  return { files: [...files.values()] }
}

async function checkPhoto(
  image: JsonRecord,
  { publicationId, platform, dataRoot }: Scope,
  seen: ReadonlyMap<number, ApprovedPhoto>,
): Promise<ApprovedPhoto | Blocked> {
  const { path, sha256, sourceSha256, optimizationVersion, width, height } = image
  if (typeof path !== 'string' || typeof sha256 !== 'string') {
    return blocked('Jedes Bild benötigt Pfad und SHA-256-Hash.')
  }
  const [matched, id, folder = '', uploadPlatform, number, ending = ''] = SAFE_IMAGE.exec(path) ?? []
  const slide = Number(number)
  const owner = (uploadPlatform ?? folder).toLowerCase()
  if (!matched || id !== publicationId || (owner && owner !== platform) || seen.has(slide)) {
    return blocked(
      'Die Bildpfade müssen fortlaufend nummerierte, absolute Bilder dieser Veröffentlichung sein.',
    )
  }
  const isPng = ending.toLowerCase() === 'png'
  const isBound = SHA256.test(String(sourceSha256)) && typeof optimizationVersion === 'string'
  if (!isPng && !(isBound && optimizationVersion)) {
    return blocked(`Das optimierte Bild ${slide} ist nicht an seine Originalquelle gebunden.`)
  }
  const folders = folder.toLowerCase().split(/[\\/]/).filter(Boolean)
  const name = `slide-${slide}.${isPng ? 'png' : 'jpg'}`
  const expected = join(dataRoot, 'publications', publicationId, ...folders, name)
  const fullPath = await realPath(path)
  if (!fullPath) return blocked(`Das Veröffentlichungsbild ${slide} ist nicht verfügbar.`)
  if (fullPath !== expected) {
    return blocked(
      'Der Bildpfad liegt außerhalb des konfigurierten Veröffentlichungsordners oder ist ein Symlink.',
    )
  }
  return {
    fullPath,
    sha256: sha256.toLowerCase(),
    slide,
    format: isPng ? 'png' : 'jpeg',
    ...(typeof width === 'number' && typeof height === 'number' ? { width, height } : {}),
    ...(isBound ? { sourceSha256: String(sourceSha256), optimizationVersion } : {}),
  }
}

const realPath = (path: string): Promise<string | undefined> => realpath(path).catch(() => undefined)

/** Whether every file still is what was approved. The first that isn't decides. */
export async function verifyFiles(files: readonly ApprovedFile[]): Promise<Blocked | undefined> {
  for (const file of files) {
    const problem = file.format === 'mp4' ? await problemOfReel(file) : await problemOfPhoto(file)
    if (problem) return blocked(problem)
  }
  return undefined
}

async function problemOfPhoto(file: ApprovedPhoto): Promise<string | undefined> {
  const { fullPath, slide, width, height } = file
  let bytes: Buffer
  try {
    const { size, isFile } = await statusOf(fullPath)
    if (!isFile || size > MAX_IMAGE_BYTES) {
      return `Das Veröffentlichungsbild ${slide} fehlt oder überschreitet 8 MB.`
    }
    if ((await realpath(fullPath)) !== fullPath) {
      return `Das Veröffentlichungsbild ${slide} darf kein Symlink sein.`
    }
    bytes = await readFile(fullPath)
  } catch {
    return `Das Veröffentlichungsbild ${slide} ist nicht verfügbar.`
  }
  if (createHash('sha256').update(bytes).digest('hex') !== file.sha256) {
    return `Der Hash des Veröffentlichungsbilds ${slide} stimmt nicht mit dem Manifest überein.`
  }
  const isKnown = width !== undefined && height !== undefined
  if (file.format === 'jpeg') {
    const isWhole =
      bytes.length >= 4 && bytes.readUInt16BE(0) === 0xffd8 && bytes.readUInt16BE(bytes.length - 2) === 0xffd9
    if (!isWhole) return `Das JPEG von Slide ${slide} ist beschädigt.`
    const size = jpegDimensions(bytes)
    if (isKnown && (size?.width !== width || size.height !== height)) {
      return `Das JPEG-Format von Slide ${slide} stimmt nicht.`
    }
    return undefined
  }
  if (bytes.length < 24 || !bytes.subarray(0, 8).equals(PNG_SIGNATURE)) {
    return `Das PNG von Slide ${slide} ist beschädigt.`
  }
  if (isKnown && (bytes.readUInt32BE(16) !== width || bytes.readUInt32BE(20) !== height)) {
    return `Das Plattformformat von Slide ${slide} stimmt nicht.`
  }
  return undefined
}

async function statusOf(path: string): Promise<{ size: number; isFile: boolean }> {
  const status = await stat(path)
  return { size: status.size, isFile: status.isFile() }
}

async function problemOfReel(file: ApprovedReel): Promise<string | undefined> {
  const { fullPath, bytes, slide } = file
  const missing = 'Das freigegebene Reel fehlt oder hat eine andere Größe als freigegeben.'
  let hash: string
  try {
    const { size, isFile } = await statusOf(fullPath)
    if (!isFile || size !== bytes || size > MAX_REEL_BYTES) return missing
    if ((await realpath(fullPath)) !== fullPath)
      return `Das Veröffentlichungsbild ${slide} darf kein Symlink sein.`
    hash = await hashOf(fullPath)
  } catch {
    return `Das Veröffentlichungsbild ${slide} ist nicht verfügbar.`
  }
  if (hash !== file.sha256) {
    return `Der Hash des Veröffentlichungsbilds ${slide} stimmt nicht mit dem Manifest überein.`
  }
  if (!(await isMp4(fullPath))) return 'Die Reel-Datei ist kein vollständiges MP4.'
  return problemOfStreams(file)
}

async function hashOf(path: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of createReadStream(path)) hash.update(chunk)
  return hash.digest('hex')
}

async function isMp4(path: string): Promise<boolean> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(12), 0, 12, 0)
    return bytesRead === 12 && buffer.toString('latin1', 4, 8) === 'ftyp'
  } finally {
    await file.close()
  }
}

async function problemOfStreams({
  fullPath,
  width,
  height,
  duration,
}: ApprovedReel): Promise<string | undefined> {
  // Found where the service finds it, or a film that was made here could never be sent.
  const program = process.env.DIVIDARO_FFPROBE || installedProgram('ffprobe', existsSync)
  const question = ['-v', 'error', '-show_streams', '-show_format', '-of', 'json', fullPath]
  let answer: JsonRecord
  try {
    const { stdout } = await promisify(execFile)(program, question, {
      timeout: 15_000,
      maxBuffer: 1024 * 1024,
    })
    answer = recordOf(JSON.parse(stdout))
  } catch (error) {
    const { code, killed } = error as ExecFileException
    if (killed) return 'Das Reel konnte vor dem Upload nicht überprüft werden.'
    // The reel is as it was approved, so it isn't to blame.
    return code === 'ENOENT' ? FILM_PROBLEMS.noProgram : FILM_PROBLEMS.unfitProgram
  }
  const streams = Array.isArray(answer.streams) ? answer.streams.map(recordOf) : []
  const video = streams.find((stream) => stream.codec_type === 'video')
  const sound = streams.find((stream) => stream.codec_type === 'audio')
  const isAsApproved =
    video?.codec_name === 'h264' &&
    video.width === width &&
    video.height === height &&
    video.avg_frame_rate === '30/1' &&
    sound?.codec_name === 'aac' &&
    Math.abs(Number(recordOf(answer.format).duration) - duration) <= 0.15
  return isAsApproved
    ? undefined
    : 'Das Reel-Format oder seine Tonspur stimmt nicht mit der Freigabe überein.'
}

const isFrameStart = (marker: number) =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)

/** From the first frame header that stands before the picture's data. */
export function jpegDimensions(bytes: Buffer): { width: number; height: number } | undefined {
  if (bytes.length < 2 || bytes.readUInt16BE(0) !== 0xffd8) return undefined
  let at = 2
  while (at + 10 <= bytes.length) {
    if (bytes[at] !== 0xff) {
      at++
      continue
    }
    const marker = bytes[at + 1] ?? 0
    at += 2
    if (marker === 0xd9 || marker === 0xda) return undefined
    const length = bytes.readUInt16BE(at)
    if (length < 2 || at + length > bytes.length) return undefined
    if (isFrameStart(marker)) return { height: bytes.readUInt16BE(at + 3), width: bytes.readUInt16BE(at + 5) }
    at += length
  }
  return undefined
}
