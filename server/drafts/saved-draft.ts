import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { normalizeCreatorOptions } from '../../src/models/creator/creator-looks.ts'
import { changeTime } from '../../src/models/drafts/change-time.ts'
import type { Draft, DraftTheme } from '../../src/models/drafts/draft-types.ts'
import { MAX_SLIDES, slideMapping } from '../../src/models/drafts/slide-mapping.ts'
import { localImage, sourceSnapshot } from '../../src/models/drafts/source-snapshot.ts'
import { type ContentLanguage, normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import {
  normalizeLayers,
  normalizeNativeTypography,
  normalizeReferenceDesign,
} from '../../src/models/slide/design-contract.ts'
import { SLIDE_SCHEMA_VERSION } from '../../src/models/slide/slide-schema.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { storedSlideText } from '../../src/models/slide/stored-slide.ts'
import { normalizeVideoMusicSelection } from '../../src/models/video/music-selection.ts'
import { validateVideoDuration, validateVideoTransition } from '../../src/models/video/slide-timing.ts'

export interface DraftContext {
  id: string
  workspaceId: string
  /** The draft under this id as it is stored. */
  stored: JsonRecord | null
  /** The captured post that the request names. */
  source: JsonRecord | null
  /** The brand's language, for a draft that names none. */
  language: ContentLanguage
  now: string
}

/**
 * Builds the draft that is stored, every field from the request or from what is stored already.
 * Open publications are bound to a digest of the stored text: the order of the fields never changes.
 */
export function buildSavedDraft(
  input: JsonRecord,
  slides: readonly JsonRecord[],
  context: DraftContext,
): Draft {
  const { id, workspaceId, source, now } = context
  const stored = context.stored ?? {}
  const text = (name: string, limit: number, fallback = '') =>
    clipText(givenText(input[name]) || fallback, limit)
  const kept = (name: string) => (stored[name] ? { [name]: stored[name] } : {})
  const snapshot = sourceSnapshot(source)
  const originals = isRecord(source?.blueprint) ? source.blueprint.slides : null
  const originalCount = Array.isArray(originals) ? originals.length : MAX_SLIDES

  return {
    id,
    workspaceId,
    ...(stored.example === true
      ? { example: true, exampleKey: stored.exampleKey as string, ...kept('attribution') }
      : {}),
    creatorOptions: { ...normalizeCreatorOptions(input.creatorOptions ?? stored.creatorOptions) },
    ...kept('archivedAt'),
    ...kept('template'),
    ...kept('automation'),
    ...kept('restoredAt'),
    ...kept('starterTemplate'),
    ...musicSelection(input.videoMusicSelection),
    ...optionalText('musicMood', clipText(textForm(input.musicMood).trim(), 120)),
    ...lexicon(isRecord(input.carouselLexicon) ? input.carouselLexicon : stored.carouselLexicon),
    ...pendingTranslation(input.pendingTranslation, kept('pendingTranslation')),
    ...optionalText('idea', 'idea' in input ? ideaText(input.idea) : textForm(stored.idea)),
    title: text('title', 150, 'Unbenannt'),
    language:
      normalizeContentLanguage(input.language) ??
      normalizeContentLanguage(stored.language) ??
      context.language,
    slides: slides.map((slide, index) => buildSavedSlide(slide, index, originalCount)),
    ...(isRecord(stored.lateImages) ? { lateImages: stored.lateImages as Record<string, string> } : {}),
    ...saves(input.saveName, stored.saves),
    format: text('format', 100, 'How-to'),
    theme: draftTheme(input.theme),
    brand: text('brand', 100),
    image: localImage(input.image),
    caption: text('caption', 3000),
    source: snapshot,
    sourceImageRightsConfirmed: snapshot !== null && input.sourceImageRightsConfirmed === true,
    updatedAt: changeTime(now, stored.updatedAt),
  }
}

function buildSavedSlide(slide: JsonRecord, index: number, originalCount: number): Slide {
  const image = localImage(slide.image)
  const design = normalizeReferenceDesign(slide.design)
  const layers = normalizeLayers(slide.layers)
  const nativeTypography = normalizeNativeTypography(
    slide.nativeTypography,
    `slides[${index}].nativeTypography`,
  )
  const { sourceWords, imagePending } = slide
  const hasWords = Number.isInteger(sourceWords) && Number(sourceWords) >= 1 && Number(sourceWords) <= 400
  const waits = typeof imagePending === 'string' && /^[\w-]{1,80}:\d{1,2}$/.test(imagePending) && !image
  return {
    schemaVersion: SLIDE_SCHEMA_VERSION,
    title: storedSlideText(givenText(slide.title), 'title'),
    body: storedSlideText(givenText(slide.body), 'body'),
    image,
    imagePrompt: clipText(givenText(slide.imagePrompt), 3000),
    design,
    layers,
    ...(nativeTypography ? { nativeTypography } : {}),
    ...('videoDurationSeconds' in slide
      ? { videoDurationSeconds: validateVideoDuration(slide.videoDurationSeconds, index) }
      : {}),
    ...('videoTransition' in slide
      ? { videoTransition: validateVideoTransition(slide.videoTransition, index) }
      : {}),
    ...slideMapping(slide, originalCount),
    ...(hasWords ? { sourceWords: Number(sourceWords) } : {}),
    ...(waits ? { imagePending } : {}),
  }
}

/** Anything with parts of its own is no text: taking it for an empty one would wipe out what is stored. */
function givenText(value: unknown): string {
  if (typeof value === 'object' && value !== null) throw new AppError('Ungültige Slide-Gestaltung.')
  return textForm(value)
}

/** It is taken away with the translation, and comes back with whoever undoes it. */
function pendingTranslation(value: unknown, kept: JsonRecord): JsonRecord {
  if (value === null) return {}
  const [from, to] = [recordOf(value).from, recordOf(value).to].map(normalizeContentLanguage)
  return to ? { pendingTranslation: { ...(from && { from }), to } } : kept
}

/** As many as somebody else makes in a long sitting. */
function saves(name: unknown, earlier: unknown): Pick<Draft, 'saves'> {
  const names = [...listOf(earlier), ...(name ? [clipText(textForm(name), 20)] : [])] as string[]
  return names.length > 0 ? { saves: names.slice(-300) } : {}
}

function draftTheme(value: unknown): DraftTheme {
  return value === 'blue' || value === 'dark' || value === 'photo' ? value : 'paper'
}

function optionalText(name: string, value: string): JsonRecord {
  return value ? { [name]: value } : {}
}

function ideaText(value: unknown): string {
  return typeof value === 'string' ? clipText(value.trim(), 500) : ''
}

function musicSelection(value: unknown): Pick<Draft, 'videoMusicSelection'> {
  if (!isRecord(value) || !value.trackId) return {}
  return { videoMusicSelection: normalizeVideoMusicSelection(value) }
}

function lexicon(value: unknown): Pick<Draft, 'carouselLexicon'> {
  if (!isRecord(value)) return {}
  const sourceIds = Array.isArray(value.sourceIds) ? value.sourceIds : []
  return {
    carouselLexicon: {
      version: clipText(textForm(value.version), 40),
      profileId: clipText(textForm(value.profileId), 120),
      sourceIds: sourceIds.filter((id) => typeof id === 'string' && id.length <= 120).slice(0, 20),
    },
  }
}

/** Slides as they arrive; anything that is no record is refused by name. */
export function readSlides(value: unknown): JsonRecord[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > MAX_SLIDES) {
    throw new AppError('1–35 Slides erforderlich.')
  }
  return value.map((slide) => {
    if (!isRecord(slide)) throw new AppError('Ungültige Slide-Gestaltung.')
    return slide
  })
}
