import { creationFailure } from '../../src/models/ai/recovery.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { recordsOf } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { textForm } from '../../src/models/core/text.ts'
import type { CreationJob, PreparedSlide } from '../../src/models/creation/creation-job.ts'
import { prepareCreatorSlides } from '../../src/models/creator/art-direction.ts'
import { normalizeCreatorFormat } from '../../src/models/creator/creator-formats.ts'
import { carouselLexiconMetadata } from '../../src/models/creator/editorial-lexicon.ts'
import { MAX_SLIDES, MIN_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { readyToHyphenate } from '../../src/models/slide/hyphenation.ts'
import { untilStored } from '../core/until-stored.ts'
import type { CreationFields, CreationRecords } from './creation-records.ts'
import type { CreationServices } from './creation-services.ts'

/** One creation while it is being prepared. */
export interface Preparation {
  id: string
  signal: AbortSignal
  /** Stores a step; throws when the creation was stopped. */
  write(text: string, fields?: CreationFields): CreationJob
  read(): CreationJob
  /** Waits until research has handed the browser over. */
  awaitResearch(): Promise<unknown>
}

export interface PreparationQueue {
  /** Also one that was prepared before. */
  enqueue(id: string): void
  pump(): Promise<void>
  cancel(id: string): void
}

interface PreparationQueueOptions {
  services: CreationServices
  records: CreationRecords
  /** Resolves when the pictures are made that this has started. */
  onPrepared: () => Promise<void>
  prepareTemplate: (preparation: Preparation) => Promise<boolean>
}

const stopped = () => new AppError('Die Vorbereitung wurde abgebrochen.')

/** The first half of every creation: texts, looks and what the pictures show, one creation at a time. */
export function createPreparationQueue(options: PreparationQueueOptions): PreparationQueue {
  const { services, records, onPrepared, prepareTemplate } = options
  const taken = new Set<string>()
  let current: { id: string; controller: AbortController } | null = null

  const next = () =>
    records
      .list()
      .filter(({ id, status }) => (status === 'pending' || status === 'preparing') && !taken.has(id))
      .sort((a, b) => (a.createdAt < b.createdAt ? -1 : 1))[0]

  async function prepare({ id }: CreationJob, signal: AbortSignal): Promise<void> {
    const preparation: Preparation = {
      id,
      signal,
      read() {
        const job = records.find(id)
        if (!job || signal.aborted || job.status === 'cancelled') throw stopped()
        return job
      },
      write(text, fields) {
        const job = signal.aborted ? null : records.write(id, text, fields)
        if (!job) throw stopped()
        return job
      },
      awaitResearch: () => services.awaitResearchYield({ adaptationId: id, signal }),
    }
    const { sourceId, idea } = preparation.read()
    const isReady =
      !sourceId && textForm(idea).trim()
        ? await prepareIdea(preparation, services)
        : await prepareTemplate(preparation)
    if (isReady) await onPrepared()
  }

  async function pump(): Promise<void> {
    const job = current ? undefined : next()
    if (!job) return
    const controller = new AbortController()
    current = { id: job.id, controller }
    taken.add(job.id)
    try {
      await prepare(job, controller.signal)
    } catch (error) {
      const failure = creationFailure(error)
      await untilStored(() => {
        const { status, phase } = records.find(job.id) ?? {}
        if (controller.signal.aborted || (status !== 'pending' && status !== 'preparing')) return
        records.write(job.id, `Vorbereitung blockiert: ${failure.errorDetail}`, {
          status: 'blocked',
          phase: phase ?? 'reference',
          error: 'preparation-failed',
          ...failure,
        })
      })
    } finally {
      current = null
      setImmediate(() => void pump())
    }
  }

  return {
    pump,
    enqueue(id) {
      taken.delete(id)
      setImmediate(() => void pump())
    },
    cancel(id) {
      if (current?.id === id) current.controller.abort()
      taken.delete(id)
    },
  }
}

/** From an idea, or from the words of an approved storyboard, to slides that wait for their pictures. */
async function prepareIdea(preparation: Preparation, services: CreationServices): Promise<boolean> {
  const { signal, read, write, awaitResearch } = preparation
  const job = write('Der gewählte KI-Anbieter schreibt eine neue Slideshow aus deiner Idee.', {
    status: 'preparing',
    phase: 'text',
    preparationStage: 'text',
  })
  const { workspaceId, idea, language, approvedPlan, hookStyle, creatorOptions } = job
  const workspace = services.workspaceFor(workspaceId)
  const count = clamp(job.slideCount ?? 6, MIN_SLIDES, MAX_SLIDES)
  await awaitResearch()
  const plan =
    approvedPlan && recordsOf(approvedPlan.slides).length === count
      ? approvedPlan
      : await services.generate(
          {
            task: 'creator-plan',
            ...(hookStyle && { hookStyle }),
            creatorOptions,
            workspaceId,
            slideCount: count,
            brand: job.brand || workspace.brand || 'Eigene Marke',
            benefit: job.benefit ?? workspace.benefit ?? '',
            language: language ?? workspace.language,
            topic: textForm(idea).slice(0, 500),
            format: normalizeCreatorFormat(job.format),
          },
          { workspaceId, signal },
        )
  if (recordsOf(plan.slides).length !== count) {
    throw new AppError(`Der gewählte KI-Anbieter lieferte keine vollständigen ${count} eigenen Text-Slides.`)
  }
  await readyToHyphenate(language)
  read()
  const slides = prepareCreatorSlides(plan, { ...job, isApproved: plan === approvedPlan }).map(
    // A slide of its own has no original.
    ({ sourceIndex: _index, sourceSlide: _slide, ...slide }): PreparedSlide => ({
      ...slide,
      visual: { ...slide.visual },
    }),
  )
  const carouselLexicon = carouselLexiconMetadata(job)
  write(`Texte und Bildbriefs sind bereit. Der Bildanbieter übernimmt jetzt ${count} neue Bilder.`, {
    ...handedOver,
    preparationStage: 'complete',
    imageTotal: count,
    musicMood: textForm(plan.musicMood) || null,
    carouselLexicon,
    preparation: {
      version: 1,
      status: 'pending-native-images',
      sourceIndices: slides.map(() => null),
      slides,
      sourceId: null,
      stylePolicyVersion: 2,
      visualDirection: plan.visualDirection,
      carouselLexicon,
    },
  })
  return true
}

/** What every creation carries that waits for its pictures. */
export const handedOver = Object.freeze({
  status: 'pendingNative',
  phase: 'images',
  nativeImageStatus: 'pending',
  execution: 'native-direct',
  preparationHandoff: null,
  error: null,
  errorDetail: null,
  recovery: null,
} as const satisfies CreationFields)
