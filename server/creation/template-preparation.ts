import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { MAX_SLIDES, mapSlideSource } from '../../src/models/drafts/slide-mapping.ts'
import { sourceSnapshot } from '../../src/models/drafts/source-snapshot.ts'
import { normalizeContentLanguage } from '../../src/models/language/content-language.ts'
import { templateLanguage } from '../../src/models/language/detect-language.ts'
import type { Blueprint } from '../../src/models/references/blueprint.ts'
import type { ReferencePost } from '../../src/models/references/reference-post.ts'
import { needsReferenceReanalysis } from '../../src/models/slide/source-analysis.ts'
import { timed } from '../core/phase-timings.ts'
import type { CreationRecords } from './creation-records.ts'
import type { CreationServices } from './creation-services.ts'
import {
  joinDirections,
  normalizeImageDirection,
  referenceImagePrompt,
  remixImagePrompt,
  sourceRecreationPrompt,
  styledInsertPrompt,
} from './image-prompts.ts'
import type { EarlySlide, EarlyStarts } from './image-step/early-starts.ts'
import type { Originals } from './originals-capture.ts'
import { handedOver, type Preparation } from './preparation-queue.ts'
import { referenceSlideFrames } from './reference-frames.ts'
import { prepareRemix } from './remix-preparation.ts'
import type { RemixServices } from './remix-services.ts'

/** How the ChatGPT plan does a step for a brand, for timing records. */
export type AiRoute = (
  workspaceId: string,
  step: 'read' | 'write',
  options: { kind: 'vision' | 'text'; mode: string },
) => object | null

export interface TemplateTools extends EarlyStarts {
  services: CreationServices
  remix: RemixServices
  records: CreationRecords
  originals: Originals
  aiRoute: AiRoute
}

/** A template once it was read. */
export interface ReadTemplate {
  source: ReferencePost
  blueprint: Blueprint
}

/** From a captured post to slides that wait for their pictures. False when it went no further. */
export async function prepareTemplate(preparation: Preparation, tools: TemplateTools): Promise<boolean> {
  const { services, originals, records } = tools
  const { store } = services.core
  const { id, read, write } = preparation
  const { sourceId } = read()
  const findPost = () => (sourceId ? store.get<ReferencePost>('post', sourceId) : null)
  if (!findPost()) {
    write('Die Vorlage fehlt auf diesem Mac. Der Auftrag ist angehalten.', {
      status: 'blocked',
      phase: 'reference',
      error: 'source-missing',
      errorDetail: 'Die Vorlage fehlt auf diesem Mac. Der Auftrag ist angehalten.',
      recovery: 'template',
    })
    return false
  }
  if (!(await originals.count(findPost())).complete) {
    const isThere = await captureOriginals(preparation, tools)
    if (!isThere) return false
  }
  const count = await originals.count(findPost())
  if (!count.complete) {
    const found =
      count.total > MAX_SLIDES
        ? `Die Vorlage hat mehr als ${MAX_SLIDES} Slides.`
        : `Gesicherte Originale: ${count.completed}/${count.total || 'unbekannt'}.`
    write(
      `${found} Die Chrome-Erweiterung muss die Originale vollständig sichern; danach übernimmt der Bildanbieter.`,
      {
        status: 'pendingNative',
        phase: 'reference',
        preparationHandoff: 'native-worker',
        nativeImageStatus: 'waiting',
        execution: 'native-direct',
      },
    )
    return false
  }
  const { total } = count
  const job = write('Der gewählte KI-Anbieter bereitet Referenzstil und eigene Texte vor.', {
    status: 'preparing',
    phase: 'reference',
    preparationStage: 'reference',
    preparationHandoff: null,
  })
  detectLanguage(preparation, findPost(), job)

  // Pictures that resemble the template's need nothing but the wishes, so they begin before it is read.
  const analysis = readTemplate(preparation, tools)
  analysis.catch(() => {})
  await interpretWishes(preparation, tools, total)
  startPictures(preparation, tools, total)
  const template = await analysis
  const slots = read().remixDeck?.flatMap((slot) => (slot.kind === 'source' ? [slot.sourceIndex] : [])) ?? []
  const indices = slots.length > 0 ? slots : Array.from({ length: total }, (_, index) => index)
  if (isRecord(read().remix)) await prepareRemix(preparation, tools, template, indices)
  else adaptTemplate(preparation, tools, template, indices)
  return records.find(id)?.status === 'pendingNative'
}

async function captureOriginals(
  { id, signal, read, write }: Preparation,
  { originals }: TemplateTools,
): Promise<boolean> {
  const { sourceId, workspaceId } = write('Die fehlenden Originale werden jetzt vollständig gesichert.', {
    phase: 'reference',
    preparationStage: 'capture',
    preparationHandoff: 'native-worker',
  })
  try {
    await originals.capture({
      postId: textForm(sourceId),
      creationId: id,
      workspaceId,
      signal,
      onProgress({ completed, total }, message) {
        const { events, sourceImagesCaptured } = read()
        const fields = { sourceImagesCaptured: completed, sourceImagesTotal: total }
        // It is asked every other second, and mostly nothing has changed.
        const isNews = events?.at(-1)?.text !== message || sourceImagesCaptured !== completed
        if (isNews) write(message, fields)
      },
    })
    return true
  } catch (error) {
    read()
    const errorDetail = messageOf(error)
    write(`Originale konnten nicht vollständig gesichert werden: ${errorDetail}`, {
      status: 'blocked',
      phase: 'reference',
      preparationStage: 'capture',
      preparationHandoff: 'native-worker',
      error: 'original-capture-failed',
      errorDetail,
      recovery: 'template',
    })
    return false
  }
}

/** The language of the template, where the version is to keep it and the template was read before. */
export function detectLanguage(
  { write }: Preparation,
  source: ReferencePost | null,
  { remix, language, languageFixed }: CreationJob,
): void {
  if (!remix?.sourceLanguage || languageFixed) return
  const slides = source?.blueprint?.slides ?? []
  const detected = normalizeContentLanguage(templateLanguage({ slides, caption: source?.caption }))
  if (detected && (detected !== language || slides.length > 0)) {
    write('Die Sprache der Vorlage ist erkannt.', { language: detected, languageFixed: true })
  }
}

async function readTemplate(
  { id, signal, read, write, awaitResearch }: Preparation,
  { remix, records, aiRoute }: TemplateTools,
): Promise<ReadTemplate> {
  await awaitResearch()
  const { sourceId, workspaceId, remix: wishes } = read()
  const labels = { ...aiRoute(workspaceId, 'read', { kind: 'vision', mode: textForm(wishes?.mode) }) }
  const record = (entry: JsonRecord) => records.addTiming(id, entry)
  const source = await timed(
    record,
    'analysis',
    () =>
      remix.analyzePost(textForm(sourceId), {
        workspaceId,
        signal,
        onBatch: (timing) => record({ ...labels, ...timing, phase: 'analysis-batch' }),
        onProgress({ completed, total, done }) {
          if (read().status !== 'preparing') return
          write(
            `${completed} von ${total} Originalen analysiert. Abgeschlossene Bildpaare sind gespeichert.`,
            { analysisCount: completed, analysisTotal: total, analysisDone: [...done] },
          )
        },
      }),
    labels,
  )
  const { blueprint } = source
  if (blueprint && !needsReferenceReanalysis(blueprint)) return { source, blueprint }
  throw new AppError(
    'Die Bild- und Inhaltsanalyse ist unvollständig; native Bilder werden nicht vorzeitig angefordert.',
  )
}

async function interpretWishes(
  { id, signal, read, write }: Preparation,
  { services, remix, records }: TemplateTools,
  slideCount: number,
): Promise<void> {
  const { remix: options, remixInstructions: earlier, textVariants, storyboardId, ...job } = read()
  // An approved storyboard stays as it was approved.
  if (!options?.instructions || storyboardId) return
  // Keywords did while the AI was away. What it has written since follows them.
  if (earlier && (earlier.source === 'ai' || textVariants?.length)) return
  write('Deine Anweisungen werden ausgewertet.', { preparationStage: 'reference' })
  const workspace = services.workspaceFor(job.workspaceId)
  const plan = await timed(
    (entry) => records.addTiming(id, entry),
    'instructions',
    () =>
      remix.interpretRemixInstructions({
        instructions: options.instructions,
        slideCount,
        language: job.language ?? workspace.language,
        workspace,
        generate: services.generate,
        signal,
      }),
  )
  if (!plan) return
  const ownDirection = withoutEnd(textForm(job.imageDirection), earlier?.imageDirection ?? '')
  write(plan.source === 'ai' ? 'Deine Anweisungen sind verstanden.' : '', {
    remixInstructions: plan,
    imageDirection: joinDirections(ownDirection, plan.imageDirection),
    remixDeck: remix.changesDeck(plan) ? remix.remixDeck(plan, slideCount) : null,
  })
}

const withoutEnd = (text: string, end: string) =>
  text.endsWith(end) ? text.slice(0, text.length - end.length) : text

/** Begins the pictures of a version that keeps the photos of its template, in their final order. */
function startPictures({ id, read }: Preparation, { prefetchImages }: TemplateTools, total: number): void {
  const { remix, remixDeck, imageDirection } = read()
  if (!remix || remix.photos === 'mood') return
  const everySlide = Array.from({ length: total }, (_, sourceIndex) => ({
    kind: 'source' as const,
    sourceIndex,
    imageDirection: '',
  }))
  const slides = (remixDeck ?? everySlide).map((slot): EarlySlide => {
    if (slot.kind === 'source') {
      const { sourceIndex } = slot
      const wishes = joinDirections(imageDirection, slot.imageDirection)
      const imagePrompt = sourceRecreationPrompt({ imageDirection: wishes })
      return { sourceIndex, sourceSlide: sourceIndex + 1, imagePrompt }
    }
    const { styleSourceIndex, imageDirection: subject } = slot
    return styleSourceIndex === undefined
      ? {
          imagePrompt: remixImagePrompt({
            subject: subject || 'a calm background that fits the deck',
            imageDirection,
          }),
        }
      : { styleSourceIndex, imagePrompt: styledInsertPrompt({ subject, imageDirection }) }
  })
  prefetchImages({ jobId: id, slides })
}

/** A version without choices: its words are written while its pictures are made. */
function adaptTemplate(
  { write }: Preparation,
  { services }: TemplateTools,
  { source, blueprint }: ReadTemplate,
  indices: readonly number[],
): void {
  const slideCount = indices.length
  const job = write('Referenzstil bestätigt. Bildbriefs und Text werden parallel vorbereitet.', {
    phase: 'images',
    preparationStage: 'images',
  })
  const { workspaceId, sourceId, stylePolicyVersion = 2 } = job
  const workspace = services.workspaceFor(workspaceId)
  const imageDirection = normalizeImageDirection(job.imageDirection)
  const brand = workspace.brand || 'Ruruzavo'
  const slides = referenceSlideFrames({
    count: slideCount,
    indices,
    blueprint,
    promptFor: ({ analyzed, style }) =>
      referenceImagePrompt({ imageBrief: analyzed.imageBrief, imageStyle: style, imageDirection }),
  })
  write(`Bildbriefs sind bereit. Der Bildanbieter erzeugt ${slideCount} Bilder parallel zum Text.`, {
    ...handedOver,
    preparationStage: 'images',
    textGenerationStatus: job.textGenerationStatus === 'complete' ? 'complete' : 'pending',
    imageTotal: slideCount,
    textRequest: {
      task: 'slides',
      workspaceId,
      slideCount,
      brand,
      benefit: workspace.benefit ?? '',
      language: job.language ?? workspace.language,
      topic: textForm(source.caption) || textForm(source.handle) || brand,
      format: 'Vorlagen-Remix',
      source: mapSlideSource({ ...sourceSnapshot({ ...source }), blueprint }, slideCount, indices),
    },
    imageDirection,
    preparation: {
      version: 2,
      status: 'pending-native-images',
      textStatus: 'pending',
      sourceIndices: slides.map(({ sourceSlide }) => sourceSlide ?? null),
      slides,
      sourceId,
      stylePolicyVersion,
      imageDirection,
      sourceReferenceImages: false,
    },
  })
}
