import { createHash } from 'node:crypto'
import { basename, join } from 'node:path'
import type { GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError } from '../../src/models/core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import {
  isValidBreakdown,
  type StoredBreakdown,
  type TemplateTags,
  templateTagsFrom,
} from '../../src/models/references/breakdown-taxonomy.ts'
import { lacksOriginals, referenceFiles } from '../../src/models/references/reference-files.ts'
import type { ReferencePost } from '../../src/models/references/reference-post.ts'
import type { DocumentStore } from '../core/document-store.ts'
import { breakdownLanguage, repairBreakdown } from './breakdown-repair.ts'
import { contactSheets } from './contact-sheets.ts'
import { createSharedWork } from './shared-work.ts'
import { refuseReading } from './source-analysis.ts'

/** Part of every signature: with another one, every stored explanation is out of date. */
const policy = 'template-breakdown-v1'

export interface FoundBreakdown {
  breakdown: StoredBreakdown | null
  /** Whether it explains the post as it is now. */
  fresh: boolean
  templateTags: TemplateTags | null
}

export interface BreakdownOptions {
  /** The language of the explanation: `en`, or German. */
  language?: unknown
  workspaceId?: string
  /** Explains again what is explained already. */
  force?: boolean
  signal?: AbortSignal
}

export interface TemplateBreakdown {
  /** The stored explanation when it is up to date, else a new one. Everyone who asks meanwhile gets the same. */
  ensure(postId: string, options?: BreakdownOptions): Promise<StoredBreakdown>
  /** Whether a new one is on its way. */
  isExplaining(postId: string): boolean
}

interface TemplateBreakdownOptions {
  store: Pick<DocumentStore, 'get' | 'put'>
  data: string
  readMedia: (path: string) => Promise<Buffer>
  /** Fetches the originals that aren't saved yet. */
  savePostImages: (post: ReferencePost) => Promise<unknown>
  generate: GenerateSelected
  now: () => string
}

/** What is known about why a post works, without asking anyone. */
export function readBreakdown(post: JsonRecord | null): FoundBreakdown {
  const stored = post?.breakdown
  const slideCount = referenceFiles(post).length || null
  // Written by this module; a damaged one counts as missing.
  const breakdown = isValidBreakdown(stored, slideCount) ? (stored as StoredBreakdown) : null
  return {
    breakdown,
    fresh: breakdown !== null && breakdown.signature === breakdownSignature(post),
    templateTags: templateTagsFrom(breakdown),
  }
}

/** Changes with every original and with the caption. */
function breakdownSignature(post: JsonRecord | null): string {
  const files = referenceFiles(post).map(({ index, url }) => `${index}:${url}`)
  return createHash('sha256')
    .update(policy)
    .update(JSON.stringify(files))
    .update(textForm(post?.caption))
    .digest('hex')
    .slice(0, 32)
}

/** The words on all slides, when the template was analysed already. */
function knownSlideTexts(post: ReferencePost, slideCount: number): string[] | null {
  const slides = listOf(recordOf(post.blueprint).slides)
  const texts = slides.map((slide) => {
    const { content } = recordOf(slide)
    const text = isRecord(content) ? content.visibleText : undefined
    return text === null ? '' : text
  })
  const areKnown = texts.length === slideCount && texts.every((text) => typeof text === 'string')
  return areKnown ? texts.map((text) => text.trim()) : null
}

/** Explains why captured posts work: one question per post, asked only when somebody wants to know. */
export function createTemplateBreakdown(options: TemplateBreakdownOptions): TemplateBreakdown {
  const { store, data, readMedia, savePostImages, generate, now } = options
  const cancelled = () => new AppError('Die Analyse wurde abgebrochen.')
  const shared = createSharedWork<StoredBreakdown>(cancelled)
  const find = (postId: string) => store.get<ReferencePost>('post', postId)

  async function explain(
    postId: string,
    { language, workspaceId }: BreakdownOptions,
    signal: AbortSignal,
  ): Promise<StoredBreakdown> {
    const known = find(postId)
    if (known && lacksOriginals(known)) await savePostImages(known)
    const post = find(postId)
    if (!post) throw new AppError('Die Vorlage fehlt auf diesem Mac.')
    const files = referenceFiles(post)
    const slideCount = files.length
    // Who pays for the first slide alone would pay again once all are there. Of the others, one may be gone for good.
    if (slideCount < 2 && lacksOriginals(post)) {
      throw new AppError('Lade zuerst die Originalbilder dieser Vorlage.', { code: 'originals-missing' })
    }
    if (slideCount > MAX_SLIDES) throw new AppError(`Diese Vorlage hat mehr als ${MAX_SLIDES} Slides.`)

    const signature = breakdownSignature(post)
    const slidePaths = files.map(({ url }) => join(data, 'media', basename(url)))
    const texts = knownSlideTexts(post, slideCount)
    const images = texts ? [] : await contactSheets(slidePaths, readMedia)
    if (signal.aborted) throw cancelled()

    const answer = await generate(
      {
        task: 'template-breakdown',
        kind: texts ? 'text' : 'vision',
        images,
        slideCount,
        slideTexts: texts,
        ...(texts ? {} : { slidePaths }),
        caption: textForm(post.caption).slice(0, 600),
        language: breakdownLanguage(language),
        workspaceId,
      },
      { workspaceId, signal },
    ).catch(refuseReading)
    // What this computer read on the slides before it asked.
    const prefilled = listOf(answer.prefilledSlideTexts)
    const readHere = prefilled.length === slideCount ? prefilled : null
    const breakdown = isValidBreakdown(answer.breakdown, slideCount)
      ? answer.breakdown
      : repairBreakdown(answer, { slideCount, slideTexts: texts ?? readHere, language, now })
    const stored: StoredBreakdown = {
      ...breakdown,
      signature,
      input: texts ? 'text' : readHere ? 'on-device-text' : 'images',
      provider: textForm(answer.provider) || null,
      model: textForm(answer.model) || null,
    }

    const current = find(postId)
    if (!current || breakdownSignature(current) !== signature) {
      throw new AppError('Die Originalbilder wurden während der Analyse geändert. Bitte erneut analysieren.')
    }
    store.put('post', { ...current, breakdown: stored, templateTags: templateTagsFrom(stored) })
    return stored
  }

  return {
    isExplaining: shared.isRunning,
    async ensure(postId, request = {}) {
      const { breakdown, fresh } = readBreakdown(find(postId))
      if (breakdown && fresh && request.force !== true) return breakdown
      return shared.join(postId, (signal) => explain(postId, request, signal), request.signal)
    },
  }
}
