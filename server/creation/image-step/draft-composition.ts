import { AppError } from '../../../src/models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../../../src/models/core/json.ts'
import type { CreationJob, PreparedSlide } from '../../../src/models/creation/creation-job.ts'
import type { NativeImage } from '../../../src/models/creation/native-images.ts'
import { isFreeformIdea, unifyDeckTypography } from '../../../src/models/creator/creator-presentation.ts'
import { iconLayerFromSpec } from '../../../src/models/creator/icon-layers.ts'
import { OWN_VERSION } from '../../../src/models/drafts/draft-presentation.ts'
import { pendingImageKey } from '../../../src/models/drafts/pending-images.ts'
import { referenceFiles } from '../../../src/models/references/reference-files.ts'
import { slideWords, withWords } from '../../../src/models/remix/deck-texts.ts'
import { inLanguage, readyToHyphenate } from '../../../src/models/slide/hyphenation.ts'
import type { Slide } from '../../../src/models/slide/slide-types.ts'
import { harmonizeTypography, repairTextFrames } from '../../../src/models/slide/text-frames.ts'
import { fitDesignToSafeArea, withWholeColumns } from '../../../src/models/slide/text-placement.ts'
import type { Workspace } from '../../../src/models/workspace/workspaces.ts'
import type { CreationServices } from '../creation-services.ts'
import type { StickerLane, StickerTools } from '../remix-services.ts'

interface SlideText {
  title: string
  body: string
  icon?: unknown
}

/** The slides with the words that they have by now. Those without any keep what they were prepared with. */
export function withTexts(job: CreationJob): Slide[] {
  const slides = job.preparation?.slides ?? job.preparedSlides ?? []
  const written = recordsOf(job.textVariants?.[job.chosenVariant ?? 0]?.slides ?? job.textSlides)
  return slides.map((slide, index) => {
    const textIndex = slide.textIndex === undefined ? index : slide.textIndex
    const text = textIndex === null ? undefined : readText(written[textIndex])
    if (!text || textIndex === null) {
      if (job.textRequest && job.textGenerationStatus === 'complete') {
        throw new AppError(`Codex lieferte keinen vollständigen Text für Slide ${index + 1}.`)
      }
      return finished(slide, slide)
    }
    const words = slideWords(job, text, { position: index, textIndex })
    return finished(slide, { ...words, layers: withAccent(slide, text.icon, index) })
  })
}

function readText(text: JsonRecord | undefined): SlideText | undefined {
  const { title, body, icon } = text ?? {}
  return typeof title === 'string' && typeof body === 'string' ? { title, body, icon } : undefined
}

function withAccent({ layers }: PreparedSlide, icon: unknown, index: number): Slide['layers'] {
  const accent = iconLayerFromSpec(icon, index)
  if (!accent) return layers
  return [...layers.filter(({ id }) => !id.startsWith('generated-icon-')), accent]
}

/** Without what only its creation needs to know. */
function finished(prepared: PreparedSlide, changes: Partial<Slide>): Slide {
  const { visual: _visual, textIndex: _text, inserted: _inserted, stickerWish: _wish, ...others } = prepared
  const { sceneWords: _words, ...rest } = others
  const slide = { ...rest, ...changes } as Slide
  return withWords(slide, slide)
}

interface Composition {
  job: CreationJob
  images: readonly (NativeImage | undefined)[]
  /** Places whose pictures are still being made. */
  pending: ReadonlySet<number>
  stickers: Pick<StickerLane, 'plan' | 'state'> | null
  legible: CreationServices['legible']
  applyRemixStickers: StickerTools['applyRemixStickers']
}

/** The slides as they are saved: readable on their own photos, in one typography, with their stickers. */
export async function composeSlides(composition: Composition): Promise<Slide[]> {
  const { job, stickers, legible, applyRemixStickers } = composition
  const isIdea = isFreeformIdea(job)
  await readyToHyphenate(job.language)
  const fitted = inLanguage(job.language, () => fittedSlides(composition))
  const readable = harmonizeTypography(await legible(fitted, { darken: isIdea }))
  return applyRemixStickers(readable, { plan: stickers?.plan, results: stickers?.state })
}

function fittedSlides({ job, images, pending }: Composition): Slide[] {
  const illustrated = withTexts(job).map((slide, index): Slide => {
    const image = images[index]?.assetURL ?? ''
    const { design } = slide
    return {
      ...slide,
      image,
      ...(design && { design: repairTextFrames(slide).design }),
      ...(!image && pending.has(index) && { imagePending: pendingImageKey(job.id, index) }),
    }
  })
  const unified = isFreeformIdea(job) ? illustrated : unifyDeckTypography(illustrated)
  return unified.map((slide) => {
    const { design } = slide
    return design ? fitDesignToSafeArea({ ...slide, design: withWholeColumns(design) }, { hug: true }) : slide
  })
}

/** A version never shows a picture of its template. */
export function refuseOriginalImages(slides: readonly Slide[], source: JsonRecord | null): void {
  const originals = new Set(referenceFiles(source).map(({ url }) => url))
  slides.forEach(({ image, layers }, index) => {
    const shown = [image, ...layers.map((layer) => (layer.type === 'image' ? layer.src : ''))]
    if (shown.some((address) => originals.has(address))) {
      throw new AppError(`Slide ${index + 1} enthält ein Originalbild der Vorlage und wird nicht übernommen.`)
    }
  })
}

/** The fields of a creation's slideshow besides its slides. */
export function draftFields(job: CreationJob, workspace: Pick<Workspace, 'brand' | 'benefit'>): JsonRecord {
  const { musicMood, carouselLexicon, creatorOptions, workspaceId, idea } = job
  return {
    creatorOptions,
    workspaceId,
    sourceId: job.sourceId ?? null,
    sourceImageRightsConfirmed: false,
    brand: job.brand || workspace.brand || '',
    benefit: job.benefit || workspace.benefit || '',
    language: job.language || 'de',
    format: job.format || 'Vorlagen-Remix',
    theme: 'photo',
    title: job.title || idea || OWN_VERSION[job.remix?.uiLanguage ?? 'de'],
    ...(idea && { idea }),
    ...(musicMood && { musicMood }),
    ...(carouselLexicon && isFreeformIdea(job) && { carouselLexicon }),
  }
}

/** What the slideshow of an automation is known by from the start: nobody may read it before it goes out. */
export function automationTag({ automation, idea }: CreationJob): JsonRecord {
  if (!automation) return {}
  const { id, runId, name } = automation
  return { automation: { id, runId, name, topic: idea, engine: 'creation' } }
}
