import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { type RunningService, startService } from '../../tests/support/start-service.ts'
import { byteRange } from '../core/byte-range.ts'
import { createMusicLibrary } from './music-library.ts'
import { musicMood, rankMusic } from './music-mood.ts'

describe('the mood of a slideshow', () => {
  for (const { draft, mood } of [
    { draft: { musicMood: 'dark piano' }, mood: 'emotional' },
    { draft: { musicMood: 'Epic' }, mood: 'epic' },
    { draft: { title: 'Der beste Kaffee' }, mood: 'chill' },
    { draft: { title: '[[c=#ff0000|Mut]] zum Anfang' }, mood: 'hopeful' },
    { draft: { slides: [{ title: 'Mutter', body: 'Five funds' }] }, mood: 'peaceful' },
    { draft: { musicMood: 'xyz', title: 'My dog' }, mood: 'playful' },
  ]) {
    test(JSON.stringify(draft), () => expect(musicMood(draft)).toBe(mood))
  }
})

test('fitting tracks come first, those of the last three posts last among them', () => {
  const tracks = ['a', 'b', 'c', 'd', 'e'].map((id) => ({ id, moods: id === 'e' ? ['warm'] : ['chill'] }))
  const history = ['a', 'b', 'c', 'd'].map((id, index) => ({
    startedAt: `2026-10-0${index + 1}`,
    youtubeMusic: { id },
  }))
  const order = (id: string) =>
    rankMusic(tracks, { draft: { id, musicMood: 'chill' }, history })
      .map((track) => track.id)
      .join('')
  expect(order('x')).toMatch(/^a[bcd]{3}e$/)
  expect(order('x')).toBe(order('x'))
  expect(new Set(['x', 'y', 'z', 'w', 'v'].map(order)).size).toBeGreaterThan(1)
})

describe('a track from elsewhere', () => {
  const sound = Buffer.from('music')
  const sha256 = createHash('sha256').update(sound).digest('hex')
  const track = {
    id: 'far',
    license: 'CC BY 4.0',
    sha256,
    duration: 60,
    excerptStart: 10,
    moods: ['warm'],
    source: 'media-commons',
    downloadUrl: 'https://upload.wikimedia.org/wikipedia/commons/a/far.ogg',
  }
  let data: string

  beforeEach(async () => {
    data = await mkdtemp(join(tmpdir(), 'radarez-music-'))
  })
  afterEach(() => rm(data, { recursive: true, force: true }))

  async function library(tracks: object[], fetchImpl: typeof fetch, downloadTimeoutMs?: number) {
    const catalogPath = join(data, 'catalog.json')
    await writeFile(catalogPath, JSON.stringify({ version: 2, tracks }))
    return createMusicLibrary({ data, catalogPath, fetchImpl, downloadTimeoutMs })
  }

  test('is fetched once, checked and kept', async () => {
    let requests = 0
    const music = await library([track], async () => {
      requests += 1
      return new Response(sound)
    })
    const [first] = await Promise.all([music.audio('far'), music.prefetch('far')])
    expect(first.assetPath).toBe(join(data, 'music-library/far.ogg'))
    expect(await readFile(first.assetPath)).toEqual(sound)
    expect(await music.resolveSelection({ trackId: 'far' })).toMatchObject({ sha256, excerptStart: 10 })
    expect(requests).toBe(1)
    await expect(music.resolveSelection({ trackId: 'far', excerptStart: 60 })).rejects.toThrow('außerhalb')
    await writeFile(first.assetPath, 'changed')
    await expect(music.audio('far')).rejects.toThrow('Die gespeicherte Musikdatei wurde verändert.')
  })

  test('is refused when it is another one, or never arrives whole', async () => {
    let answer = (): Response => new Response('other')
    const music = await library([track], async () => answer(), 200)
    await expect(music.audio('far')).rejects.toThrow('Die Musikquelle hat sich geändert.')
    const unavailable = { code: 'music-download-failed' }
    answer = () => new Response('gone', { status: 404 })
    await expect(music.audio('far')).rejects.toMatchObject(unavailable)
    const endless = new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(1 << 20)) })
    answer = () => new Response(endless)
    await expect(music.audio('far')).rejects.toThrow('Musikdatei zu groß.')
    answer = () => new Response(sound)
    expect((await music.audio('far')).bytes).toEqual(sound)
  })

  test('only counts with a licence, a digest and a known address', async () => {
    const others = [
      { license: 'CC BY-SA 4.0' },
      { sha256: sha256.toUpperCase() },
      { duration: 0 },
      { downloadUrl: 'https://upload.wikimedia.org/elsewhere/far.ogg' },
      { downloadUrl: 'http://upload.wikimedia.org/wikipedia/commons/far.ogg' },
      { source: 'constructor' },
      { id: '../far' },
    ].map((flaw) => ({ ...track, ...flaw }))
    const retired = { ...track, id: 'old', retired: true, contentIdBlocked: true }
    const music = await library([...others, retired], async () => new Response(sound))
    expect(await music.list({})).toEqual({ tracks: [], recommendedId: null })
    await expect(music.audio('far')).rejects.toThrow('nicht in der geprüften Bibliothek')
    await expect(music.resolveSelection({ trackId: 'old' })).rejects.toThrow('von Rechteinhabern gesperrt')
    expect((await music.audio('old')).bytes).toEqual(sound)
  })
})

test('the part of a file that is asked for', () => {
  for (const [header, range] of [
    [undefined, { start: 0, end: 999, status: 200 }],
    ['bytes=0-', { start: 0, end: 999, status: 206 }],
    ['bytes=-100', { start: 900, end: 999, status: 206 }],
    ['bytes=10-5000', { start: 10, end: 999, status: 206 }],
    ['bytes=2000-', null],
    ['bytes=-0', null],
    ['bytes=5-4', null],
    ['bytes=0-1,5-9', null],
    ['items=0-1', null],
  ] as const) {
    expect(byteRange(header, 1000), header).toEqual(range)
  }
})

describe('the service', () => {
  let service: RunningService
  beforeAll(async () => {
    service = await startService()
    await mkdir(join(service.data, 'music-library'), { recursive: true })
  })
  afterAll(() => service.stop())

  test('offers the music that ships with it for a draft', async () => {
    const slides = ['Ruhe', 'Atmen'].map((title) => ({ title, videoDurationSeconds: 30 }))
    const body = { id: 'd', title: 'Stille', musicMood: 'episch', slides }
    const offer = await service.request('/api/youtube-music/recommend', { body })
    expect(offer.body.tracks).toHaveLength(10)
    expect(offer.body.recommendedId).toBe('northern-ridge')
    const [best] = offer.body.tracks
    expect(best.excerptStart + 60).toBeLessThanOrEqual(best.duration)
    expect((await service.request('/api/youtube-music?draftId=none')).status).toBe(404)
    expect((await service.request('/api/youtube-music')).body.tracks).toHaveLength(10)
    const empty = await service.request('/api/youtube-music/recommend', {
      body: { slides: [] },
      locale: 'de',
    })
    expect(empty).toMatchObject({ status: 400, body: { error: '1–35 Slides erforderlich.' } })
  })

  test('puts the track that ships with it in the place of a damaged copy', async () => {
    const copy = join(service.data, 'music-library/slow-horizon.mp3')
    await writeFile(copy, 'half')
    const reply = await fetch(`${service.url}/api/youtube-music/slow-horizon/audio`)
    expect(reply.status).toBe(200)
    expect(Buffer.from(await reply.arrayBuffer()).equals(await readFile(copy))).toBe(true)
  })

  test('plays any part of a track', async () => {
    const whole = await readFile('resources/music/late-coffee.mp3')
    const ask = (headers: Record<string, string>, method = 'GET') =>
      fetch(`${service.url}/api/youtube-music/late-coffee/audio`, { method, headers })
    // Once checked, then from the file.
    for (const range of ['bytes=-1000', 'bytes=1000-1999']) {
      const reply = await ask({ Range: range })
      const start = range === 'bytes=-1000' ? whole.length - 1000 : 1000
      expect(reply.status).toBe(206)
      expect(reply.headers.get('Content-Range')).toBe(`bytes ${start}-${start + 999}/${whole.length}`)
      expect(Buffer.from(await reply.arrayBuffer()).equals(whole.subarray(start, start + 1000))).toBe(true)
    }
    const head = await ask({}, 'HEAD')
    expect([head.status, head.headers.get('Content-Length')]).toEqual([200, String(whole.length)])
    expect((await ask({ Range: 'bytes=99999999-' })).status).toBe(416)
  })
})
