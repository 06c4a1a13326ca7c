import { roundTo } from '../../src/models/core/numbers.ts'
import type { SimilarityFlag } from '../../src/models/remix/remix-text.ts'

export const SIMILARITY_THRESHOLD = 0.5
const shingleSize = 5
/** Shorter texts of a template, a teaser or "Follow!", say nothing about how long a slide should be. */
const fewestSourceWords = 5

export interface LengthRule {
  /** Of the words of the template's slide. */
  minRatio: number
  /** The most words that may be demanded. */
  maxRequired: number
}

export interface SlideReport {
  index: number
  /** From 0, nothing in common, to 1. */
  score: number
  /** The slide of the template that it resembles most. */
  sourceIndex: number | null
  reason: SimilarityFlag['reason'] | null
}

interface WrittenSlide {
  title: string
  body: string
}

function comparable(text: string): string {
  return text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/\p{Extended_Pictographic}/gu, ' ')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
}

/** Words as the guard counts them: "e-mails" and "don't" are two each. Explanations count them as one. */
export function countComparedWords(text: string): number {
  return comparable(text).split(' ').filter(Boolean).length
}

function shinglesOf(text: string): Set<string> {
  const letters = comparable(text)
  const count = Math.max(1, letters.length - shingleSize + 1)
  return new Set(
    letters ? Array.from({ length: count }, (_, start) => letters.slice(start, start + shingleSize)) : [],
  )
}

/** How much two texts share of their wording, from 0 to 1. */
function sharedRatio(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  if (one.size === 0 || other.size === 0) return 0
  let shared = 0
  for (const shingle of one) if (other.has(shingle)) shared++
  return shared / (one.size + other.size - shared)
}

export function slideText({ title, body }: WrittenSlide): string {
  return [title, body].filter((text) => text.trim() !== '').join(' ')
}

interface ReportOptions extends LengthRule {
  threshold: number
  /** For each slide, the template's slide that it stands for. */
  positions: readonly number[]
}

/** Holds every slide against every slide of the template, and its length against its own. */
export function similarityReport(
  slides: readonly WrittenSlide[],
  sourceTexts: readonly string[],
  { threshold, positions, minRatio, maxRequired }: ReportOptions,
): SlideReport[] {
  const sources = sourceTexts.map(shinglesOf)
  return slides.map((slide, index) => {
    const text = slideText(slide)
    const shingles = shinglesOf(text)
    const scores = sources.map((source) => sharedRatio(shingles, source))
    const best = Math.max(0, ...scores)
    const score = roundTo(best, 3)
    const sourceWords = countComparedWords(sourceTexts[positions[index] ?? index] ?? '')
    const isShort =
      sourceWords >= fewestSourceWords &&
      countComparedWords(text) < Math.min(sourceWords * minRatio, maxRequired)
    return {
      index,
      score,
      sourceIndex: best > 0 ? scores.indexOf(best) : null,
      reason: score >= threshold ? 'similar' : isShort ? 'short' : null,
    }
  })
}
