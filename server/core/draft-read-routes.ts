import { AppError } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../../src/models/core/json.ts'
import { foldText } from '../../src/models/core/text.ts'
import { draftSearchText } from '../../src/models/drafts/draft-presentation.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from './document-store.ts'
import { json } from './reply.ts'
import type { RouteHandler } from './request-road.ts'
import type { StateProjection } from './state-projection.ts'

interface DraftReadOptions {
  store: DocumentStore
  projection: StateProjection
}

/** What the cards in the state leave out: whole slideshows, single slides of them, and the words in them. */
export function createDraftReadRoutes({ store, projection }: DraftReadOptions): RouteHandler {
  const searchTexts = new WeakMap<JsonRecord, string>()

  function searchTextOf(draft: JsonRecord): string {
    const known = searchTexts.get(draft)
    if (known !== undefined) return known
    const text = foldText(draftSearchText(draft))
    searchTexts.set(draft, text)
    return text
  }

  function find(words: string, workspaceId: string): unknown[] {
    const wanted = foldText(words.trim())
    return projection
      .refresh(['draft'])
      .drafts.filter(
        (draft) => belongsToWorkspace(draft, workspaceId) && searchTextOf(draft).includes(wanted),
      )
      .map(({ id }) => id)
  }

  return (request, response, { path, url }) => {
    const [, id, part] = /^\/api\/drafts(?:\/([\w-]{1,80})(\/slide)?)?$/.exec(path) ?? []
    const isSearch = path === '/api/drafts' && url.searchParams.has('search')
    if (request.method !== 'GET' || (!id && !isSearch)) return false
    const workspaceId = workspaceFromRequest(request)
    if (!id) {
      json(response, 200, { ids: find(url.searchParams.get('search') ?? '', workspaceId) })
      return true
    }
    const stored = store.get('draft', id)
    const draft = stored && belongsToWorkspace(stored, workspaceId) ? stored : null
    if (part) {
      // A list may show a slideshow for a moment longer than it exists.
      json(response, 200, slideOf(draft ?? {}, Number(url.searchParams.get('index'))))
      return true
    }
    if (!draft) throw new AppError('Entwurf nicht gefunden.', { status: 404 })
    // Earlier versions left some without them.
    json(response, 200, { ...draft, slides: draft.slides ?? [] })
    return true
  }
}

/** One slide with all that decides how it looks. */
function slideOf({ slides, theme, brand, image, language }: JsonRecord, index: number): JsonRecord {
  return { slide: recordsOf(slides)[index] ?? null, theme, brand, image, language }
}
