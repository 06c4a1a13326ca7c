import { isDeepStrictEqual } from 'node:util'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { changeTime } from '../../src/models/drafts/change-time.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { inLanguage, readyToHyphenate } from '../../src/models/slide/hyphenation.ts'
import { openStoredSlides } from '../../src/models/slide/stored-slide.ts'
import {
  isLaidOutAsCover,
  isLaidOutByHand,
  withFittedTexts,
} from '../../src/models/starter/starter-slides.ts'
import { starterTemplateById } from '../../src/models/starter/starter-templates.ts'
import { belongsToWorkspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { DraftBrands } from './draft-routes.ts'
import type { TranslateDraft } from './draft-translation.ts'

interface TranslateRouteOptions {
  store: DocumentStore
  brands: Pick<DraftBrands, 'workspaceFor'>
  translateDraft: TranslateDraft
  onTranslated: (draft: Draft, before: Draft['slides']) => Promise<void>
  now: () => string
}

/** An editor may have saved them as it opened them, which adds what new ones have. */
const showSameSlides = (one: Draft, other: Draft): boolean =>
  isDeepStrictEqual(openStoredSlides(one.slides), openStoredSlides(other.slides))

/** Translates a draft's texts; what somebody changed in the meantime is kept. */
export function createTranslateRoute({
  store,
  brands,
  translateDraft,
  onTranslated,
  now,
}: TranslateRouteOptions): RouteHandler {
  type Request = Parameters<TranslateDraft>[0]
  const running = new Set<{ request: Request; reply: ReturnType<typeof translate> }>()
  /** What came too late for a slideshow that was edited meanwhile, or met a full disk. The next try asks only for what is new. */
  const late = new Map<string, ReadonlyMap<string, string>>()

  /** Whoever asks again, from another window or after a reload, waits for the same answer. */
  function translateOnce(request: Request): ReturnType<typeof translate> {
    const { draft, to } = request
    const isSame = ({ request: other }: { request: Request }) =>
      other.to === to && other.draft.id === draft.id && showSameSlides(other.draft, draft)
    const asked = [...running].find(isSame)
    if (asked) return asked.reply
    const translation = { request, reply: translate(request) }
    running.add(translation)
    return translation.reply.finally(() => running.delete(translation))
  }

  async function translate(request: Request) {
    const { draft, to } = request
    const place = `${to} ${draft.id}`
    const known = late.get(place)
    const { draft: translated, texts, ...report } = await translateDraft({ ...request, known })
    await readyToHyphenate(to)
    late.set(place, texts)
    const current = store.get<Draft>('draft', draft.id)
    if (!current || !showSameSlides(current, draft)) {
      throw new AppError('Der Entwurf wurde inzwischen geändert. Bitte erneut übersetzen.', { status: 409 })
    }
    const { pendingTranslation: _done, ...rest } = current
    const template = starterTemplateById(recordOf(draft.starterTemplate).id)
    const saved = store.put('draft', {
      ...rest,
      title: current.title === draft.title ? translated.title : current.title,
      caption: current.caption === draft.caption ? translated.caption : current.caption,
      language: translated.language,
      // A template's frames were drawn around the text it came with. What its person has placed since stays there.
      slides: isRecord(draft.pendingTranslation)
        ? inLanguage(to, () =>
            translated.slides.map((slide, index) =>
              isLaidOutByHand(slide, template)
                ? slide
                : withFittedTexts(slide, index === 0 && isLaidOutAsCover(slide, template), template),
            ),
          )
        : translated.slides,
      updatedAt: changeTime(now(), current.updatedAt),
    })
    late.delete(place)
    // The translation counts more than the film beside it.
    await onTranslated(saved as Draft, current.slides).catch((error) =>
      console.error('Film not translated:', messageOf(error)),
    )
    return { draft: saved, ...report }
  }

  return async (request, response, { path }) => {
    if (path !== '/api/drafts/translate' || request.method !== 'POST') return false
    const input = await body(request, 4096)
    const workspaceId = brands.workspaceFor(workspaceFromRequest(request, input)).id
    const draft = store.get<Draft>('draft', textForm(input.draftId))
    if (!draft || draft.trashedAt || !belongsToWorkspace(draft, workspaceId)) {
      throw new AppError('Entwurf nicht gefunden.', { status: 404 })
    }
    const pending = isRecord(draft.pendingTranslation) ? draft.pendingTranslation : null
    const to =
      normalizeContentLanguage(input.language) ??
      normalizeContentLanguage(pending?.to) ??
      normalizeContentLanguage(draft.language)
    if (!to) throw new AppError('Diese Sprache wird nicht unterstützt.')
    const from = normalizeContentLanguage(pending?.from) ?? 'en'

    json(response, 200, await translateOnce({ draft, to, from, workspaceId }))
    return true
  }
}
