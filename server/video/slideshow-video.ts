import { createHash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, recordOf } from '../../src/models/core/json.ts'
import type { PublishingVideo, SlideshowRender } from '../../src/models/video/publishing-video.ts'
import {
  slideshowTiming,
  type TimedSlide,
  totalSlideshowDuration,
  type VideoTransition,
} from '../../src/models/video/slide-timing.ts'
import { makeFolder } from '../core/library-place.ts'
import { readApproved } from './approved-file.ts'
import { fileDigest } from './export-renderer.ts'
import { ffmpegPath, type RunTool } from './media-tools.ts'
import { type MusicExcerpt, normalizedMusic, type ReviewedMusic } from './music-excerpt.ts'
import { originalMusic, writeOriginalMusic } from './original-music.ts'
import {
  BIT_EXACT,
  buildPassArgs,
  MAX_SHOTS_PER_PASS,
  type PicturePass,
  type PictureShot,
  partName,
  partsList,
  QUIETLY,
} from './picture-pass.ts'
import { intactRender, keepRender, renderInto, signatureOf } from './render-cache.ts'
import { inspectSlideshowVideo, NORMALIZE_MUSIC, runPublishingTool } from './video-check.ts'

const version = 'dividaro-music-slideshow-v3'
/** Their finished videos are still good. */
const earlierVersions = ['dividaro-music-slideshow-v2']
const fps = 30
/** 0.3 seconds, at the end of the slide that they leave. */
const transitionFrames = 9

export interface SlideshowRenderOptions extends SlideshowRender {
  runImpl?: RunTool
  inspectImpl?: typeof inspectSlideshowVideo
}

/** A slide as it was reviewed. */
interface ReviewedImage {
  bytes: Buffer
  extension: string
}

/** The video of a slideshow: every slide for as long as it takes to read, with music. Made once. */
export async function renderSlideshowVideo(request: SlideshowRenderOptions): Promise<PublishingVideo> {
  const { imageFormats, imageHashes, outputRoot, slides } = request
  const timeline = slideshowTiming(slides)
  const images = await readReviewedImages(request)
  const music = await chooseMusic(request.music)
  const transitions = explicitTransitions(timeline)
  const musicKey = music && {
    id: music.id,
    sha256: music.sha256,
    excerptStart: music.excerptStart,
  }
  const signatureFor = (renderVersion: string) =>
    signatureOf({
      version: renderVersion,
      imageHashes,
      ...(imageFormats ? { imageFormats: imageFormats.map((format) => format.toLowerCase()) } : {}),
      timeline,
      ...(transitions ? { videoTransitions: transitions } : {}),
      ...(musicKey ? { music: musicKey } : {}),
    })
  const signature = signatureFor(version)
  const candidates = [signature, ...earlierVersions.map(signatureFor)]
  // The oldest ones knew neither formats nor where their music began.
  if (request.music && !('excerptStart' in request.music) && !transitions) {
    const { id, sha256 } = music ?? {}
    const inputs = { imageHashes, timeline, music: { id, sha256 } }
    candidates.push(...earlierVersions.map((old) => signatureOf({ version: old, ...inputs })))
  }
  for (const candidate of candidates) {
    const finished = await intactRender(outputRoot, candidate)
    if (finished) return finished
  }
  return renderInto(join(outputRoot, signature), () =>
    renderNew({ ...request, signature, timeline, images, music, transitions }),
  )
}

async function readReviewedImages({
  imagePaths,
  imageHashes,
  imageFormats,
  slides,
}: SlideshowRender): Promise<ReviewedImage[]> {
  if (imagePaths.length !== slides.length || imageHashes.length !== slides.length) {
    throw new AppError('Slide-Reihenfolge oder Bildanzahl stimmt nicht.')
  }
  const images: ReviewedImage[] = []
  for (const [index, path] of imagePaths.entries()) {
    const bytes = await readApproved(path)
    if (digestOf(bytes) !== imageHashes[index]) {
      throw new AppError(`Slide ${index + 1} wurde nach der Freigabe geändert.`)
    }
    const format = (imageFormats?.[index] || extname(path).slice(1) || 'png').toLowerCase()
    images.push({ bytes, extension: format === 'jpeg' ? 'jpg' : format })
  }
  return images
}

async function chooseMusic(music: unknown): Promise<ReviewedMusic | null> {
  if (music === null || music === undefined) return null
  const { assetPath, sha256, excerptStart = 0, duration } = recordOf(music)
  if (!isRecord(music) || typeof assetPath !== 'string' || typeof sha256 !== 'string') {
    throw new AppError('Die freigegebene YouTube-Musik ist unvollständig.')
  }
  if (digestOf(await readApproved(assetPath)) !== sha256) {
    throw new AppError('Das freigegebene Musik-Asset wurde geändert.')
  }
  const isInside =
    typeof excerptStart === 'number' &&
    typeof duration === 'number' &&
    Number.isFinite(duration) &&
    excerptStart >= 0 &&
    excerptStart < duration
  if (!isInside) throw new AppError('Die freigegebene Musikdauer oder der Ausschnitt ist ungültig.')
  return { ...music, id: music.id, assetPath, sha256, excerptStart }
}

type Transitions = Record<number, VideoTransition>

/** Only slides that say something about it; with none of them, the video is an older one, too. */
function explicitTransitions(timeline: readonly TimedSlide[]): Transitions | null {
  const stated = timeline.flatMap(({ index, videoTransition }) =>
    videoTransition ? [[index, videoTransition] as const] : [],
  )
  return stated.length > 0 ? Object.fromEntries(stated) : null
}

interface NewRender extends Omit<SlideshowRenderOptions, 'music'> {
  signature: string
  timeline: TimedSlide[]
  images: ReviewedImage[]
  music: ReviewedMusic | null
  transitions: Transitions | null
}

async function renderNew({
  outputRoot,
  signature,
  timeline,
  images,
  music,
  transitions,
  imageHashes,
  onProgress = () => {},
  runImpl = runPublishingTool,
  inspectImpl = inspectSlideshowVideo,
}: NewRender): Promise<PublishingVideo> {
  const folder = join(outputRoot, signature)
  const total = timeline.length
  const duration = totalSlideshowDuration(timeline)
  await makeFolder(folder)
  onProgress({ phase: 'render', completed: 0, total, reused: false })

  const slideFile = (index: number) => join(folder, `slide-${index + 1}.${images[index]?.extension}`)
  for (const [index, { bytes }] of images.entries()) await writeFile(slideFile(index), bytes, { mode: 0o600 })
  const excerpt = music
    ? await excerptOfTrack(music, { outputRoot, duration, run: runImpl })
    : await excerptOfOriginal({ folder, outputRoot, duration, run: runImpl })

  const passes = slidePasses(timeline, slideFile)
  let completed = 0
  for (const [index, pass] of passes.entries()) {
    await runImpl(
      ffmpegPath(),
      buildPassArgs({ ...pass, encoder: 'libx264', output: join(folder, partName(index)) }),
    )
    completed += pass.shots.length
    if (passes.length > 1) onProgress({ phase: 'render', completed, total, reused: false })
  }
  await writeFile(join(folder, 'parts.txt'), partsList(passes, folder))
  const pending = join(folder, 'slideshow.pending.mp4')
  await runImpl(ffmpegPath(), [
    ...QUIETLY,
    ...['-f', 'concat', '-safe', '0', '-i', join(folder, 'parts.txt'), '-i', excerpt.path],
    ...['-map', '0:v:0', '-map', '1:a:0', '-c:v', 'copy', '-c:a', 'aac', '-b:a', '192k', '-ar', '48000'],
    ...['-ac', '2', '-t', String(duration), '-movflags', '+faststart'],
    ...BIT_EXACT,
    pending,
  ])
  onProgress({ phase: 'music', completed: total, total })
  const qa = await inspectImpl(pending, { duration })
  return keepRender(folder, {
    pending,
    version,
    signature,
    inputs: {
      imageHashes,
      timeline,
      ...(transitions ? { videoTransitions: transitions } : {}),
      music: music ?? originalMusic,
      musicExcerpt: { signature: excerpt.signature, reused: excerpt.reused },
    },
    qa,
  })
}

function slidePasses(timeline: readonly TimedSlide[], still: PicturePass['still']): PicturePass[] {
  const shots = timeline.map(
    ({ index, duration, videoTransition = 'cut' }): PictureShot => ({
      slide: index,
      frames: Math.round(duration * fps),
      tailFrames: videoTransition === 'cut' ? 0 : transitionFrames,
      transition: videoTransition,
    }),
  )
  const passes: PicturePass[] = []
  for (let first = 0; first < shots.length; first += MAX_SHOTS_PER_PASS) {
    const next = first + MAX_SHOTS_PER_PASS
    passes.push({
      shots: shots.slice(first, next),
      nextSlide: next < shots.length ? next : null,
      width: 1080,
      height: 1920,
      fps,
      still,
    })
  }
  return passes
}

interface ExcerptOptions {
  outputRoot: string
  /** Seconds. */
  duration: number
  run: RunTool
}

function excerptOfTrack(music: ReviewedMusic, options: ExcerptOptions): Promise<MusicExcerpt> {
  const { outputRoot, duration, run } = options
  const fade = Math.min(0.5, duration / 4)
  const filter = [
    `atrim=duration=${duration}`,
    'asetpts=N/SR/TB',
    `afade=t=in:st=0:d=${fade}`,
    `afade=t=out:st=${Math.max(0, duration - fade)}:d=${fade}`,
    NORMALIZE_MUSIC,
  ].join(',')
  const inputArgs = ['-stream_loop', '-1', '-ss', String(music.excerptStart)]
  const inputs = { sourceSha256: music.sha256, inputArgs, filter, duration }
  return normalizedMusic({ outputRoot, source: music.assetPath, inputs, run })
}

async function excerptOfOriginal({
  folder,
  outputRoot,
  duration,
  run,
}: ExcerptOptions & { folder: string }): Promise<MusicExcerpt> {
  const source = join(folder, 'original-music.wav')
  await writeOriginalMusic(source, duration)
  const sourceSha256 = await fileDigest(source)
  const inputs = { sourceSha256, inputArgs: [], filter: NORMALIZE_MUSIC, duration }
  return normalizedMusic({ outputRoot, source, inputs, run })
}

const digestOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex')
