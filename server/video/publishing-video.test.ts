import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { FrozenVideo, LicensedMusic } from '../../src/models/publishing/publication-record.ts'
import type { RenderProgress } from '../../src/models/video/publishing-video.ts'
import { drawPicture, probeFilm, readFrames, slideColors, writeSound } from '../../tests/support/film.ts'
import type { ClaimedUpload } from './export-jobs.ts'
import { createMusicLibrary } from './music-library.ts'
import { requiredFiles, validatePlan } from './plan-check.ts'
import { freezeProjectVideo, removeAssets, renderProjectVideo } from './project-video.ts'
import { clearLeftOverParts } from './render-cache.ts'
import { renderSlideshowVideo } from './slideshow-video.ts'

let data: string
let outputRoot: string
let music: LicensedMusic

beforeAll(async () => {
  data = await mkdtemp(join(tmpdir(), 'radarez-posted #1? 100%done -'))
  outputRoot = join(data, 'youtube-videos')
  const library = createMusicLibrary({ data, catalogPath: 'resources/music/catalog.json' })
  music = await library.resolveSelection({ trackId: 'paper-boats', excerptStart: 80 })
})
afterAll(() => rm(data, { recursive: true, force: true }))

describe('the video of a slideshow', () => {
  /** Nine slides: one more than fits into a pass. */
  const slides = slideColors.slice(0, 9).map((_color, index) => ({
    title: 'Ruhe',
    videoDurationSeconds: 2,
    ...(index === 7 ? { videoTransition: 'fade' } : {}),
  }))
  const imagePaths: string[] = []
  const imageHashes: string[] = []

  beforeAll(async () => {
    for (const [index] of slides.entries()) {
      const bytes = await drawPicture(slideColors[index] ?? null)
      const path = join(data, `reviewed-${index}.png`)
      await writeFile(path, bytes)
      imagePaths.push(path)
      imageHashes.push(createHash('sha256').update(bytes).digest('hex'))
    }
  })

  test('shows every slide for its time, and is made once', { timeout: 200_000 }, async () => {
    const reported: RenderProgress[] = []
    const onProgress = (progress: RenderProgress) => reported.push(progress)
    const request = { imagePaths, imageHashes, slides, outputRoot, music, onProgress }
    const [video, same] = await Promise.all([renderSlideshowVideo(request), renderSlideshowVideo(request)])
    expect(same).toBe(video)
    expect(reported.map(({ phase, completed }) => `${phase} ${completed}`)).toEqual([
      'render 0',
      'render 8',
      'render 9',
      'music 9',
    ])
    expect(video.qa).toMatchObject({ duration: 18, video: { width: 1080, height: 1920 }, fullDecode: true })
    expect(video).toMatchObject({ version: 'dividaro-music-slideshow-v3', music: { id: 'paper-boats' } })
    expect((await readdir(dirname(video.videoPath))).sort()).toEqual(['manifest.json', 'slideshow.mp4'])

    const frames = await readFrames(video.videoPath)
    expect(frames.count).toBe(540)
    for (const index of slides.keys()) {
      const [red = 0] = slideColors[index] ?? []
      for (const frame of [index * 60, index * 60 + 50]) {
        expect(Math.abs(frames.colorAt(frame, 500, 900)[0] - red), `frame ${frame}`).toBeLessThan(7)
      }
    }
    // Half way from the eighth slide into the ninth, across the two passes.
    const [red] = frames.colorAt(475, 500, 900)
    expect(red).toBeGreaterThan(100)
    expect(red).toBeLessThan(160)

    // Found again as well after the library was moved.
    const elsewhere = `${outputRoot}-elsewhere`
    await rename(outputRoot, elsewhere)
    expect(await renderSlideshowVideo({ ...request, outputRoot: elsewhere })).toEqual({
      ...video,
      videoPath: video.videoPath.replace(outputRoot, elsewhere),
    })
    await rename(elsewhere, outputRoot)

    // The next start clears what this was made of, and what a kill has left of another one.
    const cutOff = join(outputRoot, 'f'.repeat(64))
    await mkdir(cutOff)
    await writeFile(join(cutOff, 'overlay-1.png'), 'large')
    await clearLeftOverParts(outputRoot)
    const files = await readdir(outputRoot, { recursive: true, withFileTypes: true })
    const left = files.filter((file) => file.isFile()).map(({ parentPath, name }) => join(parentPath, name))
    expect(left.sort()).toEqual([join(dirname(video.videoPath), 'manifest.json'), video.videoPath])
    await writeFile(video.videoPath, 'damaged')
    expect((await renderSlideshowVideo(request)).videoSHA256).toBe(video.videoSHA256)
  })

  test('plays a piece of its own without a track', { timeout: 100_000 }, async () => {
    const two = { imagePaths: imagePaths.slice(0, 2), imageHashes: imageHashes.slice(0, 2) }
    const request = { ...two, slides: slides.slice(0, 2), outputRoot, music: null }
    const video = await renderSlideshowVideo(request)
    expect(video.music).toMatchObject({ kind: 'original-procedural-composition' })
    expect((await probeFilm(video.videoPath)).streams[1]).toMatchObject({ codec_name: 'aac', channels: 2 })

    // A power cut may empty what was noted beside the video and its music.
    const files = await readdir(outputRoot, { recursive: true })
    for (const name of files) if (name.endsWith('.json')) await writeFile(join(outputRoot, name), '')
    expect((await renderSlideshowVideo(request)).videoSHA256).toBe(video.videoSHA256)
  })

  test('refuses what was changed after the review', async () => {
    const request = { imagePaths, imageHashes, slides, outputRoot, music }
    const other = [...imageHashes.slice(0, 8), 'f'.repeat(64)]
    await expect(renderSlideshowVideo({ ...request, imageHashes: other })).rejects.toThrow('Slide 9 wurde')
    await expect(renderSlideshowVideo({ ...request, imagePaths: imagePaths.slice(1) })).rejects.toThrow(
      'Bildanzahl stimmt nicht',
    )
    const changed = { ...music, sha256: 'f'.repeat(64) }
    await expect(renderSlideshowVideo({ ...request, music: changed })).rejects.toThrow(
      'Musik-Asset wurde geändert',
    )
    const gone = { ...music, assetPath: join(data, 'gone.mp3') }
    await expect(renderSlideshowVideo({ ...request, music: gone })).rejects.toThrow('Öffne den Entwurf')
    const late = { ...music, excerptStart: 500 }
    await expect(renderSlideshowVideo({ ...request, music: late })).rejects.toThrow('Ausschnitt ist ungültig')
  })
})

describe('the video of a project', () => {
  let upload: ClaimedUpload
  let frozen: FrozenVideo

  beforeAll(async () => {
    const dir = join(data, 'upload')
    await mkdir(dir, { recursive: true })
    const plan = validatePlan({
      version: 1,
      preset: 'tiktok',
      width: 1080,
      height: 1920,
      fps: 30,
      shots: [0, 1, 0].map((slideIndex) => ({
        slideIndex,
        durationMs: 1010,
        transition: 'blur',
        transitionMs: 300,
      })),
      srt: 'wird nicht mit veröffentlicht',
      audio: { voiceOver: { fileId: 'a' }, mix: { normalize: false } },
    })
    for (const index of [0, 1]) {
      await writeFile(join(dir, `base-${index}.png`), await drawPicture(slideColors[index] ?? null))
    }
    // Short sharp sounds on a soft voice: loud enough only once their peaks are held down.
    const voice = Float32Array.from({ length: 48_000 * 3 }, (_, index) => {
      const hiss = index % 14_400 < 1400 ? 0.08 * Math.sin(index * index * 0.37) : 0
      return 0.02 * Math.sin(index / 40) + hiss
    })
    upload = {
      plan,
      dir,
      files: requiredFiles(plan),
      voiceOverPath: await writeSound(data, 'voice.wav', voice),
    }
    frozen = await freezeProjectVideo({ upload, data, slideCount: 2 })
  })

  test('can be frozen once there is room, also where a full disk took half a file', async () => {
    const full = { upload, data: join(data, 'full'), slideCount: 2 }
    const freeze = `import { freezeProjectVideo } from './server/video/project-video.ts'
      await freezeProjectVideo(${JSON.stringify(full)})`
    // No file may get larger than this, and the recording is.
    const limited = ['-c', 'ulimit -c 0; ulimit -f 100; exec "$0" "$@"', process.execPath]
    const { stderr } = spawnSync('sh', [...limited, '--input-type=module', '-e', freeze])
    expect(String(stderr)).toContain('EFBIG')
    expect(await freezeProjectVideo(full)).toEqual(frozen)

    // Earlier versions left the half under the file's own name.
    const assets = join(full.data, 'video-assets')
    const [name = ''] = await readdir(assets)
    const picture = join(assets, name)
    const whole = await readFile(picture)
    await writeFile(picture, whole.subarray(0, 50))
    await freezeProjectVideo(full)
    expect(await readFile(picture)).toEqual(whole)
  })

  test('leaves nothing once its posts are removed for good, except for what others need or just took over', async () => {
    const own = { upload, data: join(data, 'removed'), slideCount: 2 }
    const film = await freezeProjectVideo(own)
    const assets = join(own.data, 'video-assets')
    const all = (await readdir(assets)).sort()
    const dayAgo = new Date(Date.now() - 86_400_000)
    const grow = () => Promise.all(all.map((name) => utimes(join(assets, name), dayAgo, dayAgo)))
    await grow()
    await freezeProjectVideo(own)
    await removeAssets(own.data, [film], [])
    expect((await readdir(assets)).sort()).toEqual(all)
    await grow()
    const [picture] = Object.entries(film.files as Record<string, string>)
    await removeAssets(
      own.data,
      [film],
      [{ ...film, files: Object.fromEntries([picture!]), voiceOver: null }],
    )
    expect(await readdir(assets)).toEqual([`${picture?.[1]}.png`])
  })

  test('is made from what was frozen, whatever became of the upload', { timeout: 100_000 }, async () => {
    await rm(upload.dir, { recursive: true })
    const stored = JSON.parse(JSON.stringify(frozen))
    const video = await renderProjectVideo({ video: stored, data, outputRoot, music: null })
    expect(video).toMatchObject({ planHash: frozen.planHash, music: null, qa: { fullDecode: true } })
    expect(video.qa.duration).toBeCloseTo(3.03, 1)
    expect(Number(video.qa.audio.truePeakDBTP)).toBeLessThanOrEqual(-1)
    expect(await renderProjectVideo({ video: stored, data, outputRoot, music: null })).toEqual(video)
    const withMusic = await renderProjectVideo({ video: stored, data, outputRoot, music })
    expect(withMusic.signature).not.toBe(video.signature)
    expect(withMusic.music).toMatchObject({ id: 'paper-boats', excerptStart: 80 })
  })

  test('refuses a plan or a file that was touched', async () => {
    const render = (video: FrozenVideo) =>
      renderProjectVideo({ video, data, outputRoot: join(data, 'x'), music: null })
    const plan = structuredClone(frozen.plan) as { shots: { durationMs: number }[] }
    for (const shot of plan.shots) shot.durationMs = 2000
    await expect(render({ ...frozen, plan })).rejects.toThrow(
      'Das Video-Projekt der Freigabe wurde verändert.',
    )
    await expect(render({ ...frozen, files: {} })).rejects.toThrow('unvollständig')
    await expect(render({ ...frozen, voiceOver: null })).rejects.toThrow('Das Voice-over der Freigabe fehlt.')

    const assets = join(data, 'video-assets')
    const [picture = ''] = (await readdir(assets)).filter((name) => name.endsWith('.png'))
    const bytes = await readFile(join(assets, picture))
    bytes[60] = (bytes[60] ?? 0) ^ 1
    await writeFile(join(assets, picture), bytes)
    await expect(render(frozen)).rejects.toThrow('Die Bilder des Video-Projekts wurden verändert.')
    // On a full disk, what a failed film leaves would keep everybody else from saving.
    expect(await readdir(join(data, 'x'))).toEqual([])
    await rm(assets, { recursive: true })
    await expect(render(frozen)).rejects.toThrow('Bilder dieses Beitrags fehlen')
  })

  test('can only be frozen for its own slides', async () => {
    await expect(freezeProjectVideo({ upload, data, slideCount: 1 })).rejects.toThrow('passt nicht mehr')
    const wide = { ...upload, plan: { ...upload.plan, preset: 'instagram' as const, height: 1350 } }
    await expect(freezeProjectVideo({ upload: wide, data, slideCount: 2 })).rejects.toThrow('9:16 mit 30 fps')
  })
})
