/*
 * Keeps slide formats per workspace and serves them under /api/formats. The route handler settles
 * the workspace, then calls the object from createSlideFormats, which reads and writes
 * 'slide-format' records through the given store. A format is derived from a saved draft or from a
 * starter template, and both ways end in add, which checks for a repeated request and for the
 * limit before it writes. Changes to an existing record start from owned, so a deleted format and
 * one of another workspace fail alike. Deleting only sets deletedAt.
 */
import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import {
  applyFormatPatch,
  type FormatContent,
  formatFromSlides,
  lookWithoutLayers,
  MAX_FORMATS,
  type SlideFormat,
  shownPhotos,
  validateFormatPatch,
  WORD_RANGES,
} from '../../src/models/decks/slide-format.ts'
import { withSeenLetters } from '../../src/models/decks/text-styles.ts'
import { draftTopic } from '../../src/models/drafts/draft-presentation.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { isTextRoleVisible } from '../../src/models/slide/text-frames.ts'
import { designedSlides } from '../../src/models/slide/theme-design.ts'
import { starterSlides } from '../../src/models/starter/starter-slides.ts'
import { starterTemplateById } from '../../src/models/starter/starter-templates.ts'
import { starterLanguage } from '../../src/models/starter/starter-texts.ts'
import {
  belongsToWorkspace,
  type Workspace,
  workspaceFromRequest,
} from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { newIdFor } from '../core/new-id.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'

interface SlideFormatsOptions {
  store: Pick<DocumentStore, 'get' | 'put' | 'cachedList'>
  now: () => string
}

export interface SlideFormats {
  state(workspaceId: string): { formats: SlideFormat[]; wordRanges: readonly string[] }
  fromDraft(workspaceId: string, input: JsonRecord): SlideFormat
  fromStarter(workspaceId: string, input: JsonRecord): SlideFormat
  update(id: string, workspaceId: string, edit: JsonRecord): SlideFormat
  /** Keeps the record, so that what was made from it can still name it. */
  remove(id: string, workspaceId: string): SlideFormat
  owned(id: string, workspaceId: string): SlideFormat
}

export function createSlideFormats({ store, now }: SlideFormatsOptions): SlideFormats {
  // The cached list holds the formats of all workspaces, deleted ones included. filter gives a new
  // array, so state can sort it in place without touching the cache.
  const formatsOf = (workspaceId: string) =>
    store
      .cachedList<SlideFormat>('slide-format')
      .filter((format) => !format.deletedAt && belongsToWorkspace(format, workspaceId))

  function add(
    workspaceId: string,
    content: FormatContent & Pick<SlideFormat, 'photos'>,
    input: JsonRecord,
  ): SlideFormat {
    // A repeated request has to arrive at the same id for the lookup below to find the first
    // answer. If that format has been deleted since, owned throws and no second one is made.
    const id = `sf-${newIdFor(input)}`
    // Asked for once more, because the answer was lost.
    if (store.get('slide-format', id)) return owned(id, workspaceId)
    // Stands after the lookup, so that repeating the request that took the last place returns its
    // format instead of this error. Deleted formats don't count, so removing one makes room.
    if (formatsOf(workspaceId).length >= MAX_FORMATS) {
      throw new AppError('Zu viele Formate.', { code: 'too-many-formats' })
    }
    // Read once, so that a new record has the same createdAt and updatedAt.
    const createdAt = now()
    return store.put('slide-format', { id, workspaceId, ...content, createdAt, updatedAt: createdAt })
  }

  // Throws the same error for an unknown id, a deleted format and one of another workspace, so a
  // caller can't tell these apart.
  function owned(id: string, workspaceId: string): SlideFormat {
    const format = store.get<SlideFormat>('slide-format', id)
    if (format && !format.deletedAt && belongsToWorkspace(format, workspaceId)) return format
    throw new AppError('Format nicht gefunden.')
  }

  return {
    owned,

    // Newest first. The times are compared as text, so now has to return strings whose text order
    // is their order in time.
    state: (workspaceId) => ({
      formats: formatsOf(workspaceId).sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1)),
      wordRanges: WORD_RANGES,
    }),

    fromDraft(workspaceId, input) {
      const { draftId, name, ctaLast } = input
      const draft = store.get<Draft>('draft', textForm(draftId))
      if (!draft || draft.trashedAt || !belongsToWorkspace(draft, workspaceId)) {
        throw new AppError('Entwurf nicht gefunden.')
      }
      // Each slide keeps its other fields, while image and design are replaced by the look without
      // layers. The letters are then narrowed to the text roles visible on that very slide; a
      // slide without a design stays without one.
      const slides = designedSlides(draft).map((slide) => {
        const { design, image } = lookWithoutLayers(slide)
        const seen = design && withSeenLetters(design, (role) => isTextRoleVisible(slide, role))
        return { ...slide, image, design: seen }
      })
      // An empty name falls back to the topic of the draft. ctaLast counts only as a real true:
      // the text "true" or a 1 gives false.
      const content = formatFromSlides(slides, {
        name: name || draftTopic({ ...draft }),
        ctaLast: ctaLast === true,
        language: draft.language,
        source: { kind: 'draft', id: draft.id },
      })
      return add(workspaceId, { ...content, photos: shownPhotos(slides) }, input)
    },

    fromStarter(workspaceId, input) {
      const { templateId, name, language: wanted, ctaLast } = input
      const template = starterTemplateById(templateId)
      if (!template) throw new AppError('Diese Startvorlage gibt es nicht.')
      // A language that can't be recognised becomes German instead of failing the request.
      const language = normalizeContentLanguage(wanted) ?? 'de'
      // The frames will hold other texts, and no stickers beside them.
      const slides = starterSlides(template, language, { fitText: false, stickersAvailable: [] })
      // A promo template of three slides gets ctaLast even if the request says false; one of two
      // slides gets it only when the request asks for it.
      const content = formatFromSlides(slides, {
        name: name || template.title[starterLanguage(language)],
        // With two slides, the last one is all that shows the contents.
        ctaLast: ctaLast === true || (template.format === 'promo' && template.slides.length > 2),
        language,
        source: { kind: 'starter', id: template.id },
      })
      // Unlike a format from a draft, this one is stored without photos.
      return add(workspaceId, content, input)
    },

    update(id, workspaceId, edit) {
      // Comes first, so that a foreign or deleted format is refused before the edit is even
      // validated.
      const format = owned(id, workspaceId)
      const changed = applyFormatPatch(format, validateFormatPatch(edit))
      return store.put('slide-format', { ...changed, updatedAt: now() })
    },

    remove(id, workspaceId) {
      // Read directly, because owned throws for a deleted format. A second removal thus returns
      // the record with its first deletedAt; an unknown or foreign id falls through to owned below
      // and fails there.
      const removed = store.get<SlideFormat>('slide-format', id)
      // By another window, or by a request whose answer was lost.
      if (removed?.deletedAt && belongsToWorkspace(removed, workspaceId)) return removed
      const deletedAt = now()
      return store.put('slide-format', { ...owned(id, workspaceId), deletedAt, updatedAt: deletedAt })
    },
  }
}

interface FormatRoutesOptions {
  formats: SlideFormats
  workspaceFor: (id: unknown) => Workspace
}

/**
 * Any other action or a further path segment doesn't match; id and action are then undefined in
 * the handler.
 */
const formatPath = /^\/api\/formats\/([\w-]+)\/(update|delete)$/

export function createFormatRoutes({ formats, workspaceFor }: FormatRoutesOptions): RouteHandler {
  return async (request, response, { path }) => {
    const isList = path === '/api/formats'
    if (isList && request.method === 'GET') {
      json(response, 200, formats.state(workspaceFor(workspaceFromRequest(request)).id))
      return true
    }
    const [, id, action] = formatPath.exec(path) ?? []
    if (request.method !== 'POST' || !(isList || id)) return false
    // The body is read before the workspace is settled, because workspaceFromRequest takes it into
    // account here.
    const input = await body(request, 32_768)
    const workspaceId = workspaceFor(workspaceFromRequest(request, input)).id
    if (!id) {
      // A templateId wins if the request names both sources. The method may be called apart from
      // its object, since the functions in createSlideFormats use their closure and not this.
      const make = input.templateId ? formats.fromStarter : formats.fromDraft
      json(response, 201, make(workspaceId, input))
    } else if (action === 'update') {
      json(response, 200, formats.update(id, workspaceId, input))
    } else {
      formats.remove(id, workspaceId)
      json(response, 200, { deleted: true })
    }
    return true
  }
}
