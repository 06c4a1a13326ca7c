/*
 * Turns one studio request into slide texts and hands them back to the caller. The input is
 * checked and normalised into a single request object, which then goes the offline way or to the
 * model. On both ways a free idea also gets photos or a background, while work on a template or on
 * existing slides returns texts without that step. The checks of topic, template and photo
 * collection come before the model call, so a refusal there costs no generation.
 */
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { assignCollectionPhotos, prepareCreatorSlides } from '../../src/models/creator/art-direction.ts'
import { collectionPhotoOrder, slidePhotos } from '../../src/models/creator/create-form.ts'
import { DEFAULT_CREATOR_FORMAT } from '../../src/models/creator/creation-wishes.ts'
import { normalizeCreatorFormat } from '../../src/models/creator/creator-formats.ts'
import {
  type CreatorOptions,
  creatorStyleHasNoImages,
  normalizeCreatorOptions,
} from '../../src/models/creator/creator-looks.ts'
import { carouselLexiconMetadata } from '../../src/models/creator/editorial-lexicon.ts'
import { offlineDeck } from '../../src/models/creator/offline-deck.ts'
import { outlineOf } from '../../src/models/creator/offline-outline.ts'
import { withPlannedWords } from '../../src/models/creator/picture-scene.ts'
import { onGround } from '../../src/models/creator/preview-deck.ts'
import { normalizeHookStyle } from '../../src/models/creator/series.ts'
import {
  type GenerationSource,
  generationSource,
  MAX_SLIDES,
  MIN_SLIDES,
  slideMapping,
} from '../../src/models/drafts/slide-mapping.ts'
import { type SourceSnapshot, sourceSnapshot } from '../../src/models/drafts/source-snapshot.ts'
import type { ContentLanguage } from '../../src/models/language/content-language.ts'
import { readyToHyphenate } from '../../src/models/slide/hyphenation.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { belongsToWorkspace, type Workspace } from '../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../core/document-store.ts'
import type { KeepStarterPhotos } from './starter-media.ts'

/** The brand's own sets of photos. */
export interface PhotoCollections {
  /** Refuses a collection that isn't there or belongs to another brand. */
  owned(
    collectionId: string,
    workspaceId: string,
  ): {
    items: readonly { url: string }[]
    /**
     * Counts per photo. Here they only order the fallback when drawing from the collection fails.
     */
    usage?: Readonly<Record<string, number>>
  }
  /** One photo per slide, the least used first. */
  draw(collectionId: string, workspaceId: string, count: number): string[]
}

/**
 * The store is narrowed to reading, so nothing here can write a document through it.
 */
interface StudioGenerationOptions {
  store: Pick<DocumentStore, 'get'>
  generate: GenerateSelected
  collections: PhotoCollections
  keepStarterPhotos: KeepStarterPhotos
  /** Makes texts readable on the photos they stand on. */
  legible(slides: readonly Slide[]): Promise<Slide[]>
  /** The one change that the brand's results suggest to try. */
  nextTest?: (workspaceId: string) => unknown
}

export interface StudioRequest {
  /**
   * The raw request body. Its fields are untyped, so each one is converted or checked before use.
   */
  input: JsonRecord
  workspace: Workspace
  language: ContentLanguage
  /**
   * Passed to the model calls only; the offline way doesn't look at it.
   */
  signal: AbortSignal
}

export type WriteSlides = (request: StudioRequest) => Promise<JsonRecord>

/** Writes the texts of a slideshow at once, without a job that would outlive the request. Stores nothing. */
export function createStudioGeneration({
  store,
  generate,
  collections,
  keepStarterPhotos,
  legible,
  nextTest = () => null,
}: StudioGenerationOptions): WriteSlides {
  // Without a sourceId there is no lookup, and the resulting null is what later marks a request as
  // having no template.
  function findSource(sourceId: unknown, workspaceId: string): SourceSnapshot | null {
    const post = sourceId ? store.get('post', textForm(sourceId)) : null
    // Ownership is checked before the snapshot is made, so another brand's post never becomes
    // material for a text.
    if (post && !belongsToWorkspace(post, workspaceId)) {
      throw new AppError('Diese Vorlage gehört zu einer anderen Marke.')
    }
    return sourceSnapshot(post)
  }

  /** Looks before any text is written whether there are photos, and takes them when it is. */
  function photosFor({ photos, style }: CreatorOptions, workspaceId: string): (count: number) => string[] {
    // A note has none, though a collection was chosen before it.
    if (!photos || creatorStyleHasNoImages(style)) return () => []
    // Runs at once, unlike the function returned below. That function keeps items and usage, so
    // photos can still be chosen from them if the collection is gone by then.
    const { items, usage } = collections.owned(photos.collectionId, workspaceId)
    if (items.length === 0) {
      throw new AppError('Die Bildsammlung ist leer. Füge zuerst Bilder hinzu.')
    }
    return (count) => {
      try {
        return collections.draw(photos.collectionId, workspaceId, count)
      } catch {
        // Deleted while the texts were written, which may be paid for.
        return slidePhotos(collectionPhotoOrder(items, usage), count)
      }
    }
  }

  return async ({ input, workspace, language, signal }) => {
    // Trimmed before it is clipped, so leading spaces don't use up the 500 characters. A topic of
    // spaces alone ends up empty and is refused.
    const topic = clipText(textForm(input.topic).trim(), 500)
    if (!topic) throw new AppError('Thema fehlt.')
    const source = findSource(input.sourceId, workspace.id)
    // An array is what marks a rewrite of existing slides, even an empty one.
    const rewrites = Array.isArray(input.currentSlides)
    // New texts from a template build on its analysis. A rewrite already has slides to start from
    // and may go on without it.
    if (source && !rewrites) requireAnalysis(source)
    // A slideshow that is still being written may have a single slide.
    const slideCount = slideCountFor(input.slideCount, source, rewrites ? 1 : MIN_SLIDES)
    // Neither a template nor existing slides. This decides about photos, hyphenation, the
    // normalised format and the kind of model task.
    const isFreeform = !source && !rewrites
    const format = clipText(textForm(input.format) || (source ? 'How-to' : DEFAULT_CREATOR_FORMAT), 100)
    const hookStyle = normalizeHookStyle(input.hookStyle)
    const creatorOptions = normalizeCreatorOptions(input.creatorOptions)
    // The offline and the model way share this object. Brand and benefit from the input win over
    // the workspace's, but an empty string falls back to them. The fields of generationSource are
    // spread last, so they replace any of the same name.
    const request = {
      workspaceId: workspace.id,
      creatorOptions,
      topic,
      format: isFreeform ? normalizeCreatorFormat(format) : format,
      language,
      slideCount,
      brand: clipText(textForm(input.brand) || workspace.brand, 100),
      benefit: clipText(textForm(input.benefit) || workspace.benefit, 1000),
      nextTest: nextTest(workspace.id),
      ...(hookStyle ? { hookStyle } : {}),
      ...generationSource(source as JsonRecord | null, slideCount, input.sourceIndices, input.currentSlides),
    }
    // The collection is checked here, ahead of the model call; photos are drawn only when the
    // returned function is called.
    const takePhotos = isFreeform ? photosFor(creatorOptions, workspace.id) : () => []
    if (isFreeform) await readyToHyphenate(language)
    // Only the boolean true asks the model. A missing flag or the string "true" takes the offline
    // way.
    if (input.ai !== true) {
      if (source) {
        throw new AppError(
          'Für eine Vorlage ist die vollständige KI-Analyse nötig; ein Offline-Entwurf würde Original-Slides auslassen.',
        )
      }
      // Offline, existing slides get outline texts only, with no photos and no legibility step.
      if (!isFreeform) return { slides: outlineOf(request).slides, engine: 'offline' }
      const outline = offlineDeck(request)
      // Photos come first because the later steps work on the slides' final pictures, and legible
      // has to run last. With no collection chosen the list is empty and the outline's own starter
      // photos stay.
      const deck = assignCollectionPhotos(outline.slides, takePhotos(slideCount))
      // A slide of no original says so with null, which is all that sets it apart from a stored one.
      const slides = (await keepStarterPhotos(deck)) as JsonRecord[] as unknown as Slide[]
      return { slides: await legible(slides), language: outline.language, engine: 'offline' }
    }
    // The request goes out without a task name here, and the answer's slides are then matched to
    // their originals.
    if (!isFreeform) return linkedToSource(await generate(request, { signal }), request)
    const plan = await generate({ task: 'creator-plan', ...request }, { signal })
    const planned = prepareCreatorSlides(plan, request).map(withPlannedWords)
    // Photos are drawn only after the plan has arrived, so a failed model call doesn't draw any
    // from the collection.
    const pictured = assignCollectionPhotos(planned, takePhotos(slideCount))
    // Without photos, slides stand on the colour that the preview has shown.
    const slides = pictured.map((slide) =>
      slide.image ? slide : { ...slide, design: onGround(slide.design, creatorOptions) },
    )
    // The plan is spread first so that the finished slides replace its raw ones while its other
    // fields, such as the engine, are kept.
    return { ...plan, slides, carouselLexicon: carouselLexiconMetadata(request) }
  }
}

/**
 * Demands one analysed slide per saved file, and at least MIN_SLIDES of them. Three files with
 * three analysed slides match; three files with an empty or missing list count as 0 against 3 and
 * are refused.
 */
function requireAnalysis({ blueprint, files }: SourceSnapshot): void {
  const analysed = Array.isArray(blueprint?.slides) ? blueprint.slides.length : 0
  if (analysed < MIN_SLIDES || analysed !== files.length) {
    throw new AppError('Bitte zuerst alle Original-Slides sichern und vollständig analysieren.')
  }
}

/**
 * A wish outside the range is replaced, not clamped. A wish of 0, or the string "3", counts as no
 * wish: a template with three analysed slides then gives 3, and no template gives 5.
 */
function slideCountFor(wanted: unknown, source: SourceSnapshot | null, least: number): number {
  if (Number.isInteger(wanted) && Number(wanted) >= least && Number(wanted) <= MAX_SLIDES) {
    return Number(wanted)
  }
  const analysed = Array.isArray(source?.blueprint?.slides) ? source.blueprint.slides.length : 0
  // Zero falls through at each step: analysed slides first, then saved files, then 5.
  const count = analysed || source?.files.length || 5
  // Only the template's own size can get here too large, as a valid wish has already returned. A
  // long template can therefore still be used with an explicit smaller count.
  if (count > MAX_SLIDES) {
    throw new AppError(
      `Diese Vorlage hat mehr als ${MAX_SLIDES} Slides und kann nicht vollständig übernommen werden.`,
    )
  }
  return count
}

/** Remembers which original each new slide stands for. */
function linkedToSource(answer: JsonRecord, { source }: GenerationSource): JsonRecord {
  // Positions are zero-based and run parallel to the answer's slides. With [2, 0] the first new
  // slide gets sourceIndex 2 and sourceSlide 3, the second gets 0 and 1.
  const positions = Array.isArray(source?.sourceIndices) ? source.sourceIndices : []
  if (positions.length === 0 || !Array.isArray(answer.slides)) return answer
  // The mapping is spread last, so it wins over fields of the same name in the model's answer.
  // Entries that aren't objects pass through untouched.
  const slides = answer.slides.map((slide: unknown, index) =>
    isRecord(slide) ? { ...slide, ...slideMapping({ sourceIndex: positions[index] }) } : slide,
  )
  return { ...answer, slides }
}
