import type { AbortSignalLike, GenerateSelected } from '../../src/models/ai/structured-task.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { type JsonRecord, recordsOf } from '../../src/models/core/json.ts'
import type {
  RemixSlideText,
  RemixTextRequest,
  SimilarityFlag,
  SimilaritySummary,
  TextVariant,
} from '../../src/models/remix/remix-text.ts'
import { budgetDeckText, GENERATED_TEXT_BUDGET } from '../../src/models/slide/text-budget.ts'
import {
  countComparedWords,
  type LengthRule,
  SIMILARITY_THRESHOLD,
  type SlideReport,
  similarityReport,
  slideText,
} from './remix-similarity.ts'
import type { RewriteItem, RewriteRequest } from './remix-tasks.ts'

// An own version never says what its template says. Whatever comes out too close is written again, once; what is
// too close after that stays and is named.

interface TextOptions {
  request: RemixTextRequest
  /** Every structured task goes through it. */
  generate: GenerateSelected | null | undefined
  signal?: AbortSignalLike
}

export interface GuardedText {
  /** Those of the first variant. */
  slides: RemixSlideText[]
  variants: TextVariant[]
  musicMood: string | null
  similarity: SimilaritySummary
}

export type Offender = SlideReport & { variant: number }

/** A first pass. With offenders, `guardRemixText` has something to do. */
export interface DraftedText extends GuardedText {
  offenders: Offender[]
}

interface FirstPass {
  variants: readonly TextVariant[]
  musicMood?: string | null
}

/** Never asks for more words than the budget of a slide lets through. */
const maxRequiredWords = GENERATED_TEXT_BUDGET.prompt.slideWords - 2

function lengthRule({ mode, language }: RemixTextRequest): LengthRule {
  // Written without blanks, every text would count as one word and as too short.
  if (language === 'ja') return { minRatio: 0, maxRequired: 0 }
  return mode === 'faithful'
    ? { minRatio: 0.7, maxRequired: Number.POSITIVE_INFINITY }
    : { minRatio: 0.45, maxRequired: maxRequiredWords }
}

/** Writes the texts, and has those slides written again that come too close to the template. */
export async function generateRemixText(options: TextOptions): Promise<GuardedText> {
  const { offenders, ...drafted } = await draftRemixText(options)
  return offenders.length > 0 ? guardRemixText({ ...options, ...drafted }) : drafted
}

/** Writes the texts with one question. Pictures can begin with the answer: what they show stays. */
export async function draftRemixText({ request, generate, signal }: TextOptions): Promise<DraftedText> {
  const ask = writerOf(generate)
  if (request.task !== 'remix-slides') throw new AppError('Ungültiger Remix-Auftrag.')
  // The words of the template stay here.
  const { sourceTexts: _kept, ...question } = request
  const answer = await ask(question, { workspaceId: request.workspaceId, signal })
  if (signal?.aborted) throw cancelled()
  const given = recordsOf(answer.variants).length > 0 ? recordsOf(answer.variants) : [answer]
  // Checked by the task, or written by this computer.
  const variants = withinBudget(given as unknown as TextVariant[], request)
  const reports = reportVariants(variants, request)
  return {
    ...textsOf(variants, answer.musicMood),
    offenders: offendersOf(reports),
    similarity: summarize(reports),
  }
}

/** Has all slides of a first pass that are too close or too short written again, with one question. */
export async function guardRemixText(options: TextOptions & FirstPass): Promise<GuardedText> {
  const { request, generate, signal, musicMood } = options
  const ask = writerOf(generate)
  const offenders = offendersOf(reportVariants(options.variants, request))
  const { variants, rewriteError } = await writeDistinctly(options.variants, offenders, request, ask, signal)
  return {
    ...textsOf(variants, musicMood),
    similarity: summarize(reportVariants(variants, request), {
      retried: offenders.length > 0,
      rewritten: offenders.length,
      rewriteError,
    }),
  }
}

/** Names what says the same as the template. How long it is, whoever approved it has decided. */
export function checkRemixText(
  sourceTexts: readonly string[],
  variants: readonly TextVariant[],
): SimilaritySummary {
  const options = { threshold: SIMILARITY_THRESHOLD, positions: [], minRatio: 0, maxRequired: 0 }
  return summarize(variants.map(({ slides }) => similarityReport(slides, sourceTexts, options)))
}

export interface RewriteResult {
  index: number
  /** Whether it is free of the template now. */
  ok: boolean
  score: number
  reason: SimilarityFlag['reason'] | null
  text: string
}

interface RewriteOptions extends TextOptions {
  variants: readonly TextVariant[]
  variant?: number
  /** Positions of the slides to write again; all others stay as they are. */
  slides: readonly unknown[]
}

/** Writes chosen slides of a variant anew. */
export async function rewriteRemixSlides(
  options: RewriteOptions,
): Promise<{ variants: TextVariant[]; results: RewriteResult[]; similarity: SimilaritySummary }> {
  const { request, generate, signal, variant = 0 } = options
  const ask = writerOf(generate)
  const count = options.variants[variant]?.slides.length ?? 0
  if (count === 0) throw new AppError('Diese Variante gibt es nicht.')
  const isSlide = (index: number) => Number.isInteger(index) && index >= 0 && index < count
  const chosen = [...new Set(options.slides.map(Number).filter(isSlide))].sort((a, b) => a - b)
  if (chosen.length === 0) throw new AppError('Wähle mindestens eine freie Slide.')

  const reportChosen = (variants: readonly TextVariant[]): Offender[] => {
    const report = reportVariants(variants, request)[variant] ?? []
    return chosen.map((index) => ({ ...report[index]!, variant }))
  }
  const before = reportChosen(options.variants)
  const answer = await askAgain('fresh', options.variants, before, request, ask, signal)
  if (signal?.aborted) throw cancelled()
  if (recordsOf(answer.slides).length === 0) {
    throw new AppError('Die Slides konnten nicht neu geschrieben werden.')
  }
  const fresh = withRewritten(options.variants, answer, before, request)

  const offenders = reportChosen(fresh).filter(({ reason }) => reason)
  const { variants, rewriteError } = await writeDistinctly(fresh, offenders, request, ask, signal)
  const results = reportChosen(variants).map(({ index, score, reason }) => ({
    index,
    ok: reason === null,
    score,
    reason,
    text: slideText(variants[variant]!.slides[index]!),
  }))
  const similarity = summarize(reportVariants(variants, request), {
    retried: offenders.length > 0,
    rewritten: chosen.length,
    rewriteError,
  })
  return { variants, results, similarity }
}

function writerOf(generate: TextOptions['generate']): GenerateSelected {
  if (generate) return generate
  throw new AppError('Für den Remix ist kein Textgenerator angeschlossen.')
}

function cancelled(): AppError {
  return new AppError('Die Textgenerierung wurde abgebrochen.')
}

function textsOf(variants: TextVariant[], musicMood: unknown): Omit<GuardedText, 'similarity'> {
  return {
    slides: variants[0]?.slides ?? [],
    variants,
    musicMood: typeof musicMood === 'string' ? musicMood : null,
  }
}

/** Cuts what is too long to be read. */
function withinBudget(variants: readonly TextVariant[], request: RemixTextRequest): TextVariant[] {
  const { language, textBudgets } = request
  return variants.map(({ slides }) => ({
    slides: budgetDeckText([...slides], { language, base: (_slide, index) => textBudgets?.[index] }),
  }))
}

function reportVariants(variants: readonly TextVariant[], request: RemixTextRequest): SlideReport[][] {
  const { sourceTexts, structure } = request
  const options = {
    ...lengthRule(request),
    threshold: SIMILARITY_THRESHOLD,
    positions: structure.map(({ sourceIndex }) => sourceIndex),
  }
  return variants.map(({ slides }) => similarityReport(slides, sourceTexts, options))
}

function offendersOf(reports: readonly SlideReport[][]): Offender[] {
  return reports.flatMap((report, variant) =>
    report.filter(({ reason }) => reason).map((slide) => ({ ...slide, variant })),
  )
}

function summarize(
  reports: readonly SlideReport[][],
  { retried = false, rewritten = 0, rewriteError = null }: Partial<SimilaritySummary> = {},
): SimilaritySummary {
  return {
    threshold: SIMILARITY_THRESHOLD,
    retried,
    rewritten,
    flagged: offendersOf(reports).map(({ variant, index, score, reason }) => ({
      variant,
      index,
      score,
      reason: reason ?? 'similar',
    })),
    rewriteError,
    scores: reports.map((report) => report.map(({ score }) => score)),
  }
}

/** Asks for other words. When nobody answers, the texts stay as they are. */
async function writeDistinctly(
  variants: readonly TextVariant[],
  offenders: readonly Offender[],
  request: RemixTextRequest,
  ask: GenerateSelected,
  signal: AbortSignalLike | undefined,
): Promise<{ variants: TextVariant[]; rewriteError: string | null }> {
  if (offenders.length === 0) return { variants: [...variants], rewriteError: null }
  try {
    const answer = await askAgain('distinct', variants, offenders, request, ask, signal)
    return { variants: withRewritten(variants, answer, offenders, request), rewriteError: null }
  } catch (error) {
    if (signal?.aborted) throw error
    return { variants: [...variants], rewriteError: messageOf(error).slice(0, 300) }
  }
}

function askAgain(
  purpose: RewriteRequest['purpose'],
  variants: readonly TextVariant[],
  reports: readonly Offender[],
  request: RemixTextRequest,
  ask: GenerateSelected,
  signal: AbortSignalLike | undefined,
): Promise<JsonRecord> {
  const { workspaceId, language, brand, brief, highlight, instructions, mode } = request
  const slides = reports.map((report) => rewriteItem(report, variants, request))
  const question: RewriteRequest = {
    task: 'remix-rewrite',
    purpose,
    workspaceId,
    language,
    brand,
    brief,
    highlight,
    instructions,
    mode,
    slides,
  }
  return ask(question, { workspaceId, signal })
}

function keyOf({ variant, index }: Pick<Offender, 'variant' | 'index'>): string {
  return `${variant}:${index}`
}

function rewriteItem(
  report: Offender,
  variants: readonly TextVariant[],
  { mode, sourceTexts, structure }: RemixTextRequest,
): RewriteItem {
  const { variant, index, sourceIndex, reason } = report
  const { title = '', body = '' } = variants[variant]?.slides[index] ?? {}
  const entry = structure[index]
  const own = sourceTexts[entry?.sourceIndex ?? index] ?? ''
  const words = countComparedWords(own)
  const enough =
    mode === 'faithful' ? Math.ceil(0.85 * words) : Math.min(Math.ceil(0.6 * words), maxRequiredWords)
  return {
    key: keyOf(report),
    role: entry?.role ?? null,
    job: entry?.job ?? '',
    current: { title, body },
    avoid: (sourceIndex === null ? own : (sourceTexts[sourceIndex] ?? own)).slice(0, 600),
    minWords: reason === 'short' ? enough : null,
  }
}

/** The variants with the slides that were asked for and answered; whatever else an answer holds is left out. */
function withRewritten(
  variants: readonly TextVariant[],
  answer: JsonRecord,
  asked: readonly Offender[],
  request: RemixTextRequest,
): TextVariant[] {
  const answers = new Map(recordsOf(answer.slides).map((slide) => [slide.key, slide]))
  const keys = new Set(asked.map(keyOf))
  const replaced = variants.map(({ slides }, variant) => ({
    slides: slides.map((slide, index) => {
      const key = keyOf({ variant, index })
      const written = keys.has(key) ? answers.get(key) : undefined
      if (!written?.title && !written?.body) return slide
      return { ...slide, title: String(written.title ?? ''), body: String(written.body ?? '') }
    }),
  }))
  const short = withinBudget(replaced, request)
  return variants.map(({ slides }, variant) => ({
    slides: slides.map((slide, index) =>
      keys.has(keyOf({ variant, index })) ? short[variant]!.slides[index]! : slide,
    ),
  }))
}
