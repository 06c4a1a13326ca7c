/*
 * Answers the requests under /api/youtube-music: ranked tracks for a draft in the body or in the
 * store, and the sound of one track. Both lists end in the same helper, which passes on the
 * publications of that workspace alone as history. Sound goes through a small cache that remembers
 * the size and time of a checked file, so an unchanged one is not hashed again. The handler gives
 * false for a request it leaves to others and true once it has answered.
 */
import type { Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { clipTextSpans } from '../../src/models/slide/text-spans.ts'
import { validateVideoDuration } from '../../src/models/video/slide-timing.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { CoreStore } from '../core/document-store.ts'
import { fileEtag, streamFile } from '../core/http-cache.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { MusicFile, MusicLibrary } from './music-library.ts'

interface MusicRoutesOptions {
  store: CoreStore
  music: MusicLibrary
  workspaceFor: (id: string) => unknown
}

const audioPath = /^\/api\/youtube-music\/([a-z0-9-]+)\/audio$/

/** Music for a slideshow, and its sound. */
export function createMusicRoutes({ store, music, workspaceFor }: MusicRoutesOptions): RouteHandler {
  const verifiedMusicAsset = createVerifiedMusic(music)

  async function listFor(draft: JsonRecord, workspaceId: string) {
    const history = store.cachedList('publication').filter((item) => belongsToWorkspace(item, workspaceId))
    return music.list({ draft, history })
  }

  return async (request, response, { path, url }) => {
    if (!path.startsWith('/api/youtube-music')) return false
    const { method } = request
    if (method === 'POST' && path === '/api/youtube-music/recommend') {
      const input = await body(request)
      const workspaceId = workspaceFromRequest(request, input)
      // Called for its effect alone: if it throws, nothing is ranked.
      workspaceFor(workspaceId)
      json(response, 200, await listFor(describedDraft(input), workspaceId))
      return true
    }
    if (method === 'GET' && path === '/api/youtube-music') {
      const workspaceId = workspaceFromRequest(request)
      const draftId = url.searchParams.get('draftId')
      // Without a draftId, an empty draft is ranked, which has the mood "peaceful".
      const draft = draftId ? store.get('draft', draftId) : {}
      // A draft of another workspace gets the same 404 as a missing one, so the answer does not
      // tell that it exists.
      if (!draft || (draftId && !belongsToWorkspace(draft, workspaceId))) {
        throw new AppError('Dieser Entwurf wurde nicht gefunden.', { status: 404 })
      }
      json(response, 200, await listFor(draft, workspaceId))
      return true
    }
    // Other paths and methods under the prefix give false here, before any file is touched.
    const trackId = audioPath.exec(path)?.[1]
    if (!trackId || (method !== 'GET' && method !== 'HEAD')) return false
    await sendAudio(request, response, await verifiedMusicAsset(trackId))
    return true
  }
}

/** What a request tells of its draft, as far as the choice of music needs it. */
function describedDraft({ id, title, musicMood, slides }: JsonRecord): JsonRecord {
  if (!Array.isArray(slides) || slides.length < 1 || slides.length > 35) {
    throw new AppError('1–35 Slides erforderlich.')
  }
  // Built field by field, so other fields of the request do not reach the ranking. Too long an id,
  // title or wish is cut, not refused.
  return {
    id: textForm(id).slice(0, 80),
    title: textForm(title).slice(0, 150),
    musicMood: textForm(musicMood).trim().slice(0, 120),
    slides: listOf(slides).map((slide, index) => {
      const fields = recordOf(slide)
      // A slide without a length of its own keeps the field absent instead of getting undefined.
      return {
        title: clipTextSpans(fields.title, 150),
        body: clipTextSpans(fields.body, 600),
        ...(Object.hasOwn(fields, 'videoDurationSeconds')
          ? { videoDurationSeconds: validateVideoDuration(fields.videoDurationSeconds, index) }
          : {}),
      }
    }),
  }
}

interface VerifiedMusic {
  assetPath: string
  info: Stats
  /** Only when the file was checked just now. */
  bytes?: Buffer
}

/** A file whose digest was right once is served as it lies there, until its size or its time change. */
export function createVerifiedMusic(
  music: Pick<MusicLibrary, 'audio'>,
): (trackId: string) => Promise<VerifiedMusic> {
  const verified = new Map<string, { assetPath: string; version: string }>()
  const running = new Map<string, Promise<VerifiedMusic>>()
  const versionOf = ({ size, mtimeMs }: Stats) => `${size}:${mtimeMs}`

  async function verify(trackId: string): Promise<VerifiedMusic> {
    const { bytes, assetPath }: MusicFile = await music.audio(trackId)
    const info = await stat(assetPath)
    // A size that differs from the checked bytes means the file changed in between. It is then not
    // remembered, and the next request checks again; this one still gets the checked bytes.
    if (info.size === bytes.length) verified.set(trackId, { assetPath, version: versionOf(info) })
    return { assetPath, info, bytes }
  }

  return async (trackId) => {
    const known = verified.get(trackId)
    // A file that is gone gives null and leads to a new check, as does a changed size or time. An
    // unchanged one costs a stat and no hashing.
    const info = known && (await stat(known.assetPath).catch(() => null))
    if (info?.isFile() && versionOf(info) === known?.version) return { assetPath: known.assetPath, info }
    const already = running.get(trackId)
    // Requests that come during a check wait for it. Its entry goes away even on failure, so a
    // failed check can be repeated.
    if (already) return already
    const verification = verify(trackId).finally(() => running.delete(trackId))
    running.set(trackId, verification)
    return verification
  }
}

function sendAudio(
  request: IncomingMessage,
  response: ServerResponse,
  { assetPath: file, info, bytes }: VerifiedMusic,
): Promise<void> {
  // The length follows the checked bytes where there are some, else the stat.
  return streamFile(request, response, {
    file,
    size: bytes?.length ?? info.size,
    bytes,
    headers: {
      'Content-Type': /\.og[ga]$/i.test(file) ? 'audio/ogg' : 'audio/mpeg',
      'Accept-Ranges': 'bytes',
      'Cache-Control': 'private, max-age=3600',
      ETag: fileEtag(info),
      'Last-Modified': info.mtime.toUTCString(),
    },
  })
}
