/*
 * Turns a built-in template into a draft and saves it. The route checks the request, settles
 * workspace and language and hands them to the builder from createStarterDrafts. The builder
 * copies the pictures into the media store first, because the slides are then made with the
 * addresses of these copies. It leaves the draft itself unsaved; the route stores it once it is
 * complete.
 */
import { randomUUID } from 'node:crypto'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { textForm } from '../../src/models/core/text.ts'
import { normalizeCreatorOptions } from '../../src/models/creator/creator-looks.ts'
import type { Draft } from '../../src/models/drafts/draft-types.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import { normalizeLayers, normalizeReferenceDesign } from '../../src/models/slide/design-contract.ts'
import { readyToHyphenate } from '../../src/models/slide/hyphenation.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { storedSlideText } from '../../src/models/slide/stored-slide.ts'
import {
  starterPhotos,
  starterStickerNames,
  starterStickersReady,
} from '../../src/models/starter/starter-pictures.ts'
import { starterCreatorFormat, starterSlides } from '../../src/models/starter/starter-slides.ts'
import { STARTER_TEMPLATE_VERSION, starterTemplateById } from '../../src/models/starter/starter-templates.ts'
import { starterLanguage } from '../../src/models/starter/starter-texts.ts'
import { workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'
import type { StarterMedia } from './starter-media.ts'
import type { DeckBrands } from './studio-routes.ts'

/** A built-in template as a draft of the brand, with its pictures in the media store. Not saved yet. */
export type BuildStarterDraft = (request: {
  templateId: string
  /**
   * May be a language the templates have no texts in; the draft keeps it and is marked for
   * translation.
   */
  language: ContentLanguage
  workspaceId: string
  /** Fills the places where a template names the product. */
  brand?: string
}) => Promise<Draft>

interface StarterDraftOptions {
  media: StarterMedia
  now: () => string
}

/** The addresses of what could be copied, by name. One picture after the other is held in memory. */
async function copied(
  names: readonly string[],
  copy: (name: string) => Promise<string>,
): Promise<(name: string) => string> {
  const addresses = new Map<string, string>()
  // The Set skips repeated names, so a photo shown on three slides is copied once.
  for (const name of new Set(names)) addresses.set(name, await copy(name))
  // An unknown name gives the same empty address as a picture that couldn't be copied, so building
  // the slides goes on without it.
  return (name) => addresses.get(name) ?? ''
}

export function createStarterDrafts({ media, now }: StarterDraftOptions): BuildStarterDraft {
  return async ({ templateId, language, workspaceId, brand = '' }) => {
    const template = starterTemplateById(templateId)
    // Thrown before any picture is copied.
    if (!template) throw new AppError('Diese Startvorlage gibt es nicht.', { status: 404 })
    // The language the template's own texts are taken from: "de" for German, "en" for French.
    const text = starterLanguage(language)

    // If the stickers aren't ready, none is copied and stickerFor answers with an empty address
    // for every name.
    const stickers = starterStickersReady(template) ? starterStickerNames(template) : []
    const imageFor = await copied(starterPhotos(template), media.photo)
    const stickerFor = await copied(stickers, media.sticker)
    // Awaited here because starterSlides returns its slides directly and can't wait for anything
    // itself.
    await readyToHyphenate(text)
    // For French the texts are English, so fitText is false and pendingTranslation below says from
    // "en" to "fr". For German both languages are equal: the texts are fitted at once and no
    // translation is noted. The texts, design and layers are then normalized, with the index
    // naming the slide in the design's path, such as starter.slides[1].design.
    const slides = starterSlides(template, text, {
      brand,
      imageFor,
      stickerFor,
      // Texts that are still to be translated are fitted afterwards.
      fitText: language === text,
    }).map(
      (slide, index): Slide => ({
        ...slide,
        title: storedSlideText(slide.title, 'title'),
        body: storedSlideText(slide.body, 'body'),
        design: normalizeReferenceDesign(slide.design, `starter.slides[${index}].design`),
        layers: normalizeLayers(slide.layers),
      }),
    )
    // One reading of the clock, so that a new draft has equal createdAt and updatedAt.
    const createdAt = now()
    // title and caption are in the language of the template's texts, while language is the one
    // asked for. The brand field is trimmed and clipped to 100, whereas the slides got the brand
    // as it came in.
    return {
      id: randomUUID(),
      workspaceId,
      title: template.title[text],
      language,
      slides,
      ...(language !== text && { pendingTranslation: { from: text, to: language } }),
      format: starterCreatorFormat(template),
      creatorOptions: { ...normalizeCreatorOptions() },
      theme: 'photo',
      brand: clipText(brand.trim(), 100),
      image: '',
      caption: template.caption[text],
      source: null,
      sourceImageRightsConfirmed: false,
      starterTemplate: { id: template.id, version: STARTER_TEMPLATE_VERSION },
      createdAt,
      updatedAt: createdAt,
    }
  }
}

interface StarterRouteOptions {
  store: Pick<DocumentStore, 'put'>
  brands: DeckBrands
  starterDraft: BuildStarterDraft
}

/** Opens a template as a new draft, without any AI. */
export function createStarterRoute({ store, brands, starterDraft }: StarterRouteOptions): RouteHandler {
  return async (request, response, { path }) => {
    if (path !== '/api/starter-templates/use' || request.method !== 'POST') return false
    const input = await body(request, 4096)
    const workspace = brands.workspaceFor(workspaceFromRequest(request, input))
    const templateId = textForm(input.id)
    // Only the form is checked here: "Money-habits" fails for its capital letter. A well-formed id
    // without a template gets its 404 from the builder.
    if (!/^[a-z0-9-]{1,60}$/.test(templateId)) throw new AppError('Bitte eine Startvorlage auswählen.')
    const language = brands.contentLanguageFor(workspace, input.language, request)
    const draft = await starterDraft({
      templateId,
      language,
      workspaceId: workspace.id,
      brand: workspace.brand,
    })
    // Stored last, so a build that fails leaves no draft behind, though pictures copied by then
    // stay in the media store.
    json(response, 201, store.put('draft', draft))
    return true
  }
}
