import { statSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { AppError } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, listOf } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { body, json } from '../../core/reply.ts'
import type { RouteHandler } from '../../core/request-road.ts'
import { audioFor } from './audio-track.ts'
import { labelPosts, type StoredPost } from './label-posts.ts'
import type { OnDeviceIntel } from './on-device-client.ts'
import { overlayWords } from './on-device-results.ts'

const settingsKind = 'on-device-settings'
const maxSlides = 35
const maxPosts = 48

interface OnDeviceRoutesOptions {
  store: DocumentStore
  data: string
  intel: OnDeviceIntel
  now: () => string
}

/** On until the user switches it off. */
export function onDeviceEnabled(store: Pick<DocumentStore, 'get'>): boolean {
  return store.get(settingsKind, 'main')?.enabled !== false
}

/** What the interface asks of the computer's own recognition. Where there is none, the replies say so. */
export function createOnDeviceRoutes({ store, data, intel, now }: OnDeviceRoutesOptions): RouteHandler {
  function mediaFile(address: unknown): string | null {
    const name = /^\/media\/([\w.-]+)$/.exec(textForm(address))?.[1]
    const path = name ? join(data, 'media', name) : ''
    return path && statSync(path, { throwIfNoEntry: false })?.isFile() ? path : null
  }

  async function saveSettings({ enabled }: JsonRecord): Promise<object> {
    store.put(settingsKind, { id: 'main', enabled: enabled !== false })
    return intel.status()
  }

  async function slideText(input: JsonRecord): Promise<object> {
    const media = listOf(input.media).slice(0, maxSlides)
    const paths = media.map(mediaFile).filter((path) => path !== null)
    if (paths.length === 0 || paths.length < media.length) throw new AppError('Bild nicht gefunden.')
    const read = await intel.ocr(paths, { colors: input.colors === true })
    if (!read) return { available: false, slides: [] }
    const slides = media.map((address, index) => {
      const slide = read.slides[index]
      const { text = '', wordCount = 0, blocks = [], complex = false } = slide?.ok ? slide : {}
      return {
        media: address,
        ok: slide?.ok === true,
        text,
        wordCount,
        overlayWords: slide ? overlayWords(slide) : 0,
        blocks,
        complex,
      }
    })
    return { available: true, ms: read.ms, slides }
  }

  async function radarLabels(request: IncomingMessage, input: JsonRecord): Promise<object> {
    const workspaceId = workspaceFromRequest(request, input)
    const ids = listOf(input.ids).map(textForm)
    const posts = ids
      .filter((id) => /^[\w-]{1,80}$/.test(id))
      .slice(0, maxPosts)
      .map((id) => store.get<StoredPost>('post', id))
      .filter((post) => post !== null)
      .filter((post) => belongsToWorkspace(post, workspaceId))
    const isAvailable = (await intel.can('classify')) || (await intel.can('ocr'))
    if (!isAvailable) return { available: false, labelled: 0 }
    return { available: true, ...(await labelPosts(posts, { store, intel, mediaFile, now })) }
  }

  async function transcribe(input: JsonRecord): Promise<object> {
    const path = mediaFile(input.media)
    if (!path) throw new AppError('Datei nicht gefunden.')
    const audio = await audioFor(path, { data }).catch((cause) => {
      throw new AppError('Audio konnte nicht gelesen werden.', { status: 422, code: 'audio', cause })
    })
    const locale = textForm(input.locale)
    const transcript = await intel.transcribe(audio, {
      locale: /^[a-z]{2}(?:-[A-Z]{2})?$/.test(locale) ? locale : undefined,
      installAssets: input.installAssets === true,
      maxChars: Number(input.maxChars) || undefined,
    })
    if (!('error' in transcript)) return transcript
    const { error: code } = transcript
    throw code === 'assets-missing'
      ? new AppError('Sprachpaket fehlt auf diesem Mac.', { status: 409, code })
      : new AppError('Untertitel konnten nicht erstellt werden.', { status: 422, code })
  }

  return async (request, response, { path }) => {
    if (path === '/api/on-device' && request.method === 'GET') {
      json(response, 200, await intel.status())
      return true
    }
    if (request.method !== 'POST') return false
    if (path === '/api/on-device/settings') {
      json(response, 200, await saveSettings(await body(request, 1000)))
    } else if (path === '/api/on-device/slide-text') {
      json(response, 200, await slideText(await body(request, 8000)))
    } else if (path === '/api/on-device/radar-labels') {
      json(response, 200, await radarLabels(request, await body(request, 8000)))
    } else if (path === '/api/on-device/transcribe') {
      json(response, 200, await transcribe(await body(request, 4000)))
    } else {
      return false
    }
    return true
  }
}
