/*
 * Reduces a creation job and its template to what a screen may show of an own version. publicRemix
 * gathers the result, fills gaps in older or unfinished jobs with defaults, and leaves texts,
 * similarity and pictures to helpers that copy chosen fields and cap lengths. The stage isn't
 * stored but worked out from the job's status, phase and counts each time.
 */
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, type JsonRecord, recordsOf } from '../../src/models/core/json.ts'
import type { CreationJob } from '../../src/models/creation/creation-job.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { isValidBreakdown } from '../../src/models/references/breakdown-taxonomy.ts'
import { referenceFiles } from '../../src/models/references/reference-files.ts'
import { textIndexAt } from '../../src/models/remix/deck-texts.ts'
import type {
  PublicSimilarity,
  RemixDetails,
  RemixStage,
  SlideCopy,
} from '../../src/models/remix/remix-details.ts'
import type { SimilaritySummary, TextVariant } from '../../src/models/remix/remix-text.ts'

/** What a screen is told about an own version in the making; null for every other creation. */
export function publicRemix(job: CreationJob, source: JsonRecord | null): RemixDetails | null {
  const { remix, textVariants = [], similarity, remixRequest } = job
  if (!isRecord(remix)) return null
  // A breakdown that fails the check is treated as missing, so the fields read from it below can
  // be relied on.
  const breakdown = isValidBreakdown(source?.breakdown) ? source.breakdown : null
  // Only an explicit false turns keepHook off, and any variant count other than 2 is shown as 1.
  return {
    mode: remix.mode,
    highlight: remix.highlight ?? '',
    variantCount: remix.variants === 2 ? 2 : 1,
    textStatus: job.textGenerationStatus ?? 'pending',
    variants: publicVariants(textVariants),
    similarity: similarity ? publicSimilarity(similarity) : null,
    keepHook: remix.keepHook !== false,
    stage: remixStage(job),
    breakdown: breakdown && {
      hookType: breakdown.hookType,
      format: breakdown.format,
      ctaType: breakdown.ctaType,
      roles: breakdown.slides.map(({ role }) => role),
    },
    roles: remixRequest?.structure.map(({ role }) => role) ?? [],
    sources: sourcesOf(job).slice(0, MAX_SLIDES),
    keptStructure: Boolean(job.breakdownUsed),
    chosenVariant: job.chosenVariant ?? 0,
    sourceFiles: referenceFiles(source).map(({ index, url }) => ({ index, url })),
    images: finishedImages(job),
  }
}

/** Wishes and storyboards leave originals out, or take them in another order. */
function sourcesOf({ remixRequest, remixDeck }: CreationJob): number[] {
  // The request for the texts has precedence over the deck. A deck of source 2, an insert and
  // source 0 gives [2, 0]; with neither, the list is empty.
  const written = remixRequest?.structure ?? remixDeck?.filter((slot) => slot.kind === 'source') ?? []
  return written.map(({ sourceIndex }) => sourceIndex)
}

export function publicVariants(variants: readonly TextVariant[]): { slides: SlideCopy[] }[] {
  // Copies title and body alone, so further fields of a slide, such as imageSubject, don't reach
  // the screen.
  return variants.map(({ slides }) => ({
    slides: slides.map(({ title, body }) => ({ title: clipText(title, 150), body: clipText(body, 600) })),
  }))
}

export function publicSimilarity(summary: SimilaritySummary): PublicSimilarity {
  const { threshold, retried, rewritten, flagged } = summary
  return { threshold, retried, rewritten, flagged: flagged.slice(0, 2 * MAX_SLIDES) }
}

function remixStage(job: CreationJob): RemixStage {
  const { status, phase, draftId, imageTotal = 0, imageCount = 0 } = job
  // The order of these checks matters: a completed job is done whatever its phase still says.
  if (status === 'completed') return 'done'
  // A text status of "running" counts only before the pictures; in the phase "images" it would
  // otherwise throw the stage back to writing.
  if (phase === 'text' || (phase !== 'images' && job.textGenerationStatus === 'running')) return 'write'
  if (phase !== 'images' && phase !== 'review') return 'read'
  // A total of 0 means no count is known yet; without the first check, 0 of 0 would pass as
  // finished.
  const hasAllImages = imageTotal > 0 && imageCount >= imageTotal
  return phase === 'review' || draftId || hasAllImages ? 'check' : 'build'
}

/** Finished pictures by the text that goes with them; inserted slides have none to compare. */
function finishedImages(job: CreationJob): RemixDetails['images'] {
  const isFinished = ({ index, assetURL }: JsonRecord) =>
    Number.isInteger(index) && typeof assetURL === 'string' && /^\/media\/[\w.-]+$/.test(assetURL)
  // The cap comes before inserted slides are dropped, so their pictures count towards it.
  return recordsOf(job.nativeImages)
    .filter(isFinished)
    .slice(0, MAX_SLIDES)
    .flatMap(({ index, assetURL }) => {
      // A picture's index is its place in the deck, which inserts shift against the texts: with an
      // insert at place 1, picture 2 goes with text 1.
      const textIndex = textIndexAt(job, Number(index))
      return textIndex === null ? [] : [{ index: textIndex, url: String(assetURL) }]
    })
}
