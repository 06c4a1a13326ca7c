/*
 * Answers POST requests for chat turns, rewrites and slide pictures, and declines everything else.
 * The body has to be read first, because it helps to decide the workspace, and the workspace is
 * then bound into the model calls and the picture order. Pictures for a draft also pass through a
 * map of running orders, the one state that requests share. An image limit becomes a 429 reply,
 * while other errors reach the caller.
 */
import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Locale } from '../../src/locales/translate.ts'
import { imageLimitResponse, isImageLimitError } from '../../src/models/ai/image-limit.ts'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { recordOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import type { SlideWords } from '../../src/models/creator/picture-scene.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { whenClientLeaves } from '../core/client-gone.ts'
import { newIdFor } from '../core/new-id.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import { handleAgentTurn } from './assistant-turn.ts'
import { handleAgentRewrite } from './editor-rewrite.ts'
import type { SlidePhotoRequest } from './slide-photo.ts'

export interface AssistantBrands {
  workspaceFor(id: unknown): Workspace
  contentLanguageFor(workspace: Workspace, requested: unknown, request: IncomingMessage): ContentLanguage
  requestUiLocale(request: IncomingMessage): Locale
}

export interface SlidePhoto {
  url: string
  assetId: string
}

export interface AssistantRoutesOptions {
  brands: AssistantBrands
  generate: GenerateSelected
  makePhoto: (request: SlidePhotoRequest) => Promise<SlidePhoto>
  /** Photos that are being made for slides, by what was wished for. */
  underWay?: Map<string, Promise<SlidePhoto>>
  /** Whether a slide is about to get its picture from its creation. */
  isMadeElsewhere: (draftId: string, slide: number) => boolean
  /** The words to order a picture with, for a slide that says this by now. */
  orderOf: (idea: string, now: SlideWords) => string
}

/** The most that each request may carry, in bytes. */
const LIMITS: Readonly<Record<string, number>> = {
  '/api/agent/turn': 120_000,
  '/api/agent/rewrite': 60_000,
  '/api/agent/slide-image': 16_000,
}

export function createAssistantRoutes(options: AssistantRoutesOptions): RouteHandler {
  const { brands, generate, makePhoto, isMadeElsewhere, orderOf } = options
  // Created once per handler, so it has to live outside the request function for two requests to
  // meet in it.
  const { underWay = new Map<string, Promise<SlidePhoto>>() } = options

  /** Two devices may order the same picture for one slide at once: both get it, and it is paid for once. */
  async function makeOnce(wish: string, make: () => Promise<SlidePhoto>): Promise<SlidePhoto> {
    // A failed attempt counts as none: the waiting request then goes on to make its own, under its
    // own signal.
    const made = await underWay.get(wish)?.catch(() => null)
    if (made) return made
    const photo = make()
    // The promise itself is stored, before it settles, so that a later request has something to
    // wait for.
    underWay.set(wish, photo)
    try {
      // Without this await, the entry would be deleted while the picture is still being made.
      return await photo
    } finally {
      underWay.delete(wish)
    }
  }

  return async (request, response, { path }) => {
    const limit = LIMITS[path]
    // False is returned before the body is touched, so another handler can still read it.
    if (!limit || request.method !== 'POST') return false
    const signal = whenClientLeaves(response)
    const input = await body(request, limit)
    const workspace = brands.workspaceFor(workspaceFromRequest(request, input))
    // The workspace and signal are spread last, so neither a task nor its options can replace
    // them.
    const generateForBrand: GenerateSelected = (task, options) =>
      generate({ ...task, workspaceId: workspace.id }, { ...options, signal })

    if (path === '/api/agent/turn') {
      // An empty string also falls back to the locale of the request.
      const uiLanguage = input.uiLanguage || brands.requestUiLocale(request)
      json(response, 200, await handleAgentTurn({ ...input, uiLanguage }, { generate: generateForBrand }))
    } else if (path === '/api/agent/rewrite') {
      const language = brands.contentLanguageFor(workspace, input.language, request)
      const brand = input.brand || workspace.brand || ''
      json(
        response,
        200,
        await handleAgentRewrite({ ...input, brand, language }, { generate: generateForBrand }),
      )
    } else {
      // As long as a slide describes its picture. The scene comes last.
      const idea = oneLine(input.prompt).slice(0, 3000)
      if (!idea) throw new AppError('Beschreib das Bild.')
      // From here on, body is the text of the slide and hides the imported reader, which has done
      // its work by now.
      const { title, body } = recordOf(input.says)
      const prompt = orderOf(idea, { title: textForm(title), body: textForm(body) })
      const id = newIdFor({ requestId: request.headers['x-radarez-request'] })
      try {
        const { draftId, slide } = input
        if (isMadeElsewhere(textForm(draftId), Number(slide))) {
          throw new AppError('Das Bild dieser Slide entsteht gerade.', { status: 409 })
        }
        // The prompt is part of the key: once the slide's words change the order, it counts as a
        // new wish.
        const wish = JSON.stringify([workspace.id, draftId, slide, prompt])
        // The same wish hashes to the same order id, even after its map entry is gone. Without a
        // draft there is none.
        const orderId = draftId ? createHash('sha256').update(wish).digest('hex') : undefined
        const place = { draftId: textForm(draftId), slide: Number(slide) }
        const make = () => makePhoto({ prompt, workspaceId: workspace.id, id, orderId, place, signal })
        // Without a draft, two equal requests each make their own picture.
        json(response, 200, await (draftId ? makeOnce(wish, make) : make()))
      } catch (error) {
        const limit = isImageLimitError(error)
        if (!limit.limited) throw error
        json(response, 429, imageLimitResponse(limit))
      }
    }
    // True also after the 429, since the reply has been written.
    return true
  }
}
