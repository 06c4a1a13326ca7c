import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { isValidBreakdown, SLIDE_ROLES } from '../../src/models/references/breakdown-taxonomy.ts'
import { referenceFiles } from '../../src/models/references/reference-files.ts'
import { textIndexAt } from '../../src/models/remix/deck-texts.ts'
import type {
  PublicSimilarity,
  RemixDetails,
  RemixStage,
  SlideCopy,
} from '../../src/models/remix/remix-details.ts'
import { REMIX_MODES } from '../../src/models/remix/remix-request.ts'

/** What a screen is told about an own version in the making; null for every other creation. */
export function publicRemix(job: JsonRecord, source: JsonRecord | null): RemixDetails | null {
  const { remix } = job
  if (!isRecord(remix)) return null
  const breakdown = isValidBreakdown(source?.breakdown) ? source.breakdown : null
  const textStatus = (['running', 'complete', 'failed'] as const).find(
    (known) => known === job.textGenerationStatus,
  )
  return {
    mode: REMIX_MODES.find((known) => known === remix.mode) ?? 'format',
    highlight: clipText(textForm(remix.highlight), 300),
    variantCount: remix.variants === 2 ? 2 : 1,
    textStatus: textStatus ?? 'pending',
    variants: publicVariants(job.textVariants),
    similarity: publicSimilarity(job.similarity),
    keepHook: remix.keepHook !== false,
    stage: remixStage(job),
    breakdown: breakdown && {
      hookType: breakdown.hookType,
      format: breakdown.format,
      ctaType: breakdown.ctaType,
      roles: breakdown.slides.map(({ role }) => role),
    },
    roles: listOf(job.remixRoles)
      .flatMap((role) => SLIDE_ROLES.find((known) => known === role) ?? [])
      .slice(0, MAX_SLIDES),
    keptStructure: Boolean(job.breakdownUsed),
    chosenVariant: Number.isInteger(job.chosenVariant) ? Number(job.chosenVariant) : 0,
    sourceFiles: referenceFiles(source).map(({ index, url }) => ({ index, url })),
    images: finishedImages(job),
  }
}

export function publicVariants(variants: unknown): { slides: SlideCopy[] }[] {
  return recordsOf(variants).map(({ slides }) => ({
    slides: recordsOf(slides).map(({ title, body }) => ({
      title: clipText(textForm(title), 150),
      body: clipText(textForm(body), 600),
    })),
  }))
}

export function publicSimilarity(summary: unknown): PublicSimilarity | null {
  if (!isRecord(summary)) return null
  const number = (value: unknown) => Number(value) || 0
  return {
    threshold: number(summary.threshold),
    retried: Boolean(summary.retried),
    rewritten: number(summary.rewritten),
    flagged: recordsOf(summary.flagged)
      .slice(0, 2 * MAX_SLIDES)
      .map(({ variant, index, score, reason }) => ({
        variant: number(variant),
        index: number(index),
        score: number(score),
        reason: reason === 'short' ? 'short' : 'similar',
      })),
  }
}

function remixStage(job: JsonRecord): RemixStage {
  const { status, phase = 'reference', draftId, imageTotal, imageCount } = job
  if (status === 'completed') return 'done'
  const isWriting = phase !== 'images' && job.textGenerationStatus === 'running'
  if (phase === 'text' || isWriting) return 'write'
  if (phase !== 'images' && phase !== 'review') return 'read'
  const total = Number(imageTotal) || 0
  const hasAllImages = total > 0 && Number(imageCount) >= total
  return phase === 'review' || draftId || hasAllImages ? 'check' : 'build'
}

function finishedImages(job: JsonRecord): { index: number; url: string }[] {
  const isFinished = ({ index, assetURL }: JsonRecord) =>
    Number.isInteger(index) && typeof assetURL === 'string' && /^\/media\/[\w.-]+$/.test(assetURL)
  return recordsOf(recordOf(job).nativeImages)
    .filter(isFinished)
    .slice(0, MAX_SLIDES)
    .flatMap(({ index, assetURL }) => {
      const textIndex = textIndexAt(job, Number(index))
      return textIndex === null ? [] : [{ index: textIndex, url: String(assetURL) }]
    })
}
