/*
 * Rates a slideshow in five categories and turns the result into a list of what is left to do.
 * qualityScore gives the same input to one rating function per category, adds a status to each
 * score and averages those that apply. postStatus takes that result together with the lint: what
 * has a rule is listed from the lint, and the ratings add only what they found themselves. Both
 * must get the same lint, made from the same slides, or scores and list would disagree. The slides
 * are only read; a fix merely describes what a click does.
 */
import { clamp, roundTo } from '../../models/core/numbers.ts'
import type { LintResult } from '../../models/design-check/design-check.ts'
import type { LintIssue } from '../../models/design-check/issues.ts'
import type { LintFix } from '../../models/design-check/repairs.ts'
import type { LintTip } from '../../models/design-check/tips.ts'
import { coverTitle } from '../../models/drafts/draft-presentation.ts'
import { hasPendingImages, photoGaps } from '../../models/drafts/pending-images.ts'
import { normalizeContentLanguage } from '../../models/language/content-language.ts'
import { writtenLanguage } from '../../models/language/detect-language.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { shownText } from '../../models/slide/slide-words.ts'
import { countWords, READABLE_HOOK_WORDS } from '../../models/slide/text-budget.ts'
import { plainText } from '../../models/slide/text-spans.ts'

/**
 * The order of the keys is also the order in which postStatus lists what the ratings found.
 */
export const QUALITY_LABELS = {
  hook: 'Hook in 2 Sekunden',
  readability: 'Lesbar auf dem Handy',
  variety: 'Abwechslung',
  sound: 'Ton',
  brand: 'Passt zur Marke',
} as const
export type QualityCategory = keyof typeof QUALITY_LABELS
const QUALITY_CATEGORIES = Object.keys(QUALITY_LABELS) as QualityCategory[]

/**
 * Both bounds belong to the better status: 8 is 'good', 6 and 7 are 'ok', 5 is 'fix'.
 */
const GOOD_SCORE = 8
const FAIR_SCORE = 6

/** Formats that end by asking for something. */
const CTA_FORMATS: readonly string[] = ['App-Promo', 'Produkt-Use-Case']

/** What a click on an entry of the list does. */
export type QualityFix =
  | { type: 'design'; issue: LintIssue | LintTip; fix: LintFix }
  | { type: 'slide'; slideIndex: number }
  | { type: 'hook' }
  | { type: 'video' }

/**
 * A null rule marks what the ratings found themselves. postStatus relies on it to list nothing
 * from the design check twice.
 */
export interface QualityPoint {
  /** Missing for what concerns the whole post. */
  slideIndex: number | null
  /** Of the design check. */
  rule: string | null
  /** The element that the rule found, where it names one. */
  element?: LintIssue['label']
  /** German, with placeholders. */
  label: string
  /**
   * For the placeholders in the label. postStatus doesn't compare them, so two points of one slide
   * with the same label count as one, whatever their values.
   */
  values: Record<string, string | number>
  fix: QualityFix | null
}

export interface CategoryScore {
  /** 0 to 10; null where the category doesn't apply. */
  score: number | null
  /**
   * May hold something even where the score is null: a deck of two slides has no score for
   * variety, but its missing photo is named.
   */
  findings: QualityPoint[]
  status: 'good' | 'ok' | 'fix' | 'na'
}

export interface QualityScore {
  scores: Record<QualityCategory, CategoryScore>
  overall: number | null
}

export interface QualityInput {
  slides: readonly Slide[]
  /** Of all slides without a design. */
  studioImage?: string
  lint: LintResult
  /** That the brand's texts are written in. */
  language: string
  format: string
  /** Whether the post becomes a video. */
  video: boolean
  hasMusic: boolean
}

type Rated = Omit<CategoryScore, 'status'>

const onSlide = (slideIndex: number, label: string, values = {}): QualityPoint => ({
  slideIndex,
  rule: null,
  label,
  values,
  fix: { type: 'slide', slideIndex },
})

/**
 * Only a fix with a patch becomes a 'design' fix; without one, a click just leads to the slide.
 * Note the names: the issue's message becomes the label of the point, and the issue's label
 * becomes its element.
 */
function pointOf(issue: LintIssue | LintTip): QualityPoint {
  const { slideIndex, rule, label: element, message, values, fix } = issue
  const repair: QualityFix =
    fix && 'patch' in fix ? { type: 'design', issue, fix } : { type: 'slide', slideIndex }
  return { slideIndex, rule, element, label: message, values, fix: repair }
}

/**
 * Deductions may end in halves or go below zero: 6.5 becomes 7, and -3 becomes 0.
 */
const whole = (score: number) => clamp(Math.round(score), 0, 10)
const errorsIn = (issues: readonly LintIssue[]) =>
  issues.filter(({ severity }) => severity === 'error').length
const textOf = ({ title, body }: Slide) => plainText(`${title} ${body}`).replace(/\s+/g, ' ').trim()

/**
 * Takes off 1 for each word over the limit, 4 at most, then 3 for each error and 1.5 for each
 * other issue on the cover, and 1 for a body of more than 18 words. Two words too many, one error
 * and one other issue give 10 - 2 - 3 - 1.5 = 3.5, rounded to 4.
 */
function hookScore({ slides, lint }: QualityInput): Rated {
  const first = slides[0]
  const hook = coverTitle(slides)
  // Ends before the issues are counted, so that a cover without a hook has this one finding alone.
  // An empty deck is treated the same way.
  if (!first || !hook) return { score: 0, findings: [onSlide(0, 'Slide 1 hat keinen Hook-Text.')] }
  const count = countWords(hook)
  const issues = lint.issues.filter(({ slideIndex }) => slideIndex === 0)
  const errors = errorsIn(issues)
  const raw =
    10 -
    clamp(count - READABLE_HOOK_WORDS, 0, 4) -
    3 * errors -
    1.5 * (issues.length - errors) -
    (countWords(first.body) > 18 ? 1 : 0)
  // Two are named, but the score above counts them all.
  const findings = issues.slice(0, 2).map(pointOf)
  if (count > READABLE_HOOK_WORDS) {
    const label = 'Der Hook hat {count} Wörter. Unter {max} liest man ihn in 2 Sekunden.'
    // The label says "unter", so the number is one above the limit: with a limit of 10 it reads
    // "Unter 11".
    const values = { count, max: READABLE_HOOK_WORDS + 1 }
    const finding = onSlide(0, label, values)
    // Others are proposed for a heading alone.
    findings.unshift(shownText(first, 'title') ? { ...finding, fix: { type: 'hook' } } : finding)
  }
  return { score: whole(raw), findings }
}

/**
 * Counts the issues of the whole deck, those of the cover included: 2 errors and 3 others give 10
 * - 4 - 3 = 3. At most four are named.
 */
function readabilityScore({ lint: { issues } }: QualityInput): Rated {
  const errors = errorsIn(issues)
  return {
    score: whole(10 - 2 * errors - (issues.length - errors)),
    findings: issues.slice(0, 4).map(pointOf),
  }
}

/**
 * An empty list counts as fully distinct, so a deck without pictures loses nothing and nothing is
 * divided by zero.
 */
const shareOfDistinct = (values: readonly string[]) =>
  values.length > 0 ? new Set(values).size / values.length : 1

/** Slides of text alone lack nothing. Publishing tells of these, too. */
function missingPhotos({ slides, studioImage }: QualityInput): QualityPoint[] {
  const gaps = photoGaps(slides, studioImage)
  const [first] = gaps
  // The first gap may be at index 0, hence the comparison with undefined.
  if (first === undefined || (gaps.length === slides.length && !hasPendingImages(slides))) return []
  const label = gaps.length === 1 ? '1 Slide hat kein Foto' : '{count} Slides haben kein Foto'
  // The point is about the whole post and so has no slide of its own, while its fix still leads to
  // the first gap.
  return [{ ...onSlide(first, label, { count: gaps.length }), slideIndex: null }]
}

function varietyScore(input: QualityInput): Rated {
  const { slides } = input
  const findings = missingPhotos(input)
  if (slides.length < 3) return { score: null, findings }
  // A slide may keep a picture that it doesn't show.
  const images = slides.map(({ image, design }) => (design?.imagePlacement === 'none' ? '' : image))
  const repeated = images.findIndex((image, index) => image !== '' && images.indexOf(image) < index)
  // findIndex gives -1 if nothing repeats. It can't give 0, because the first picture has none
  // before it.
  if (repeated > 0) {
    const values = { a: images.indexOf(images[repeated]!) + 1, b: repeated + 1 }
    findings.push(onSlide(repeated, 'Slide {a} und {b} haben dasselbe Bild.', values))
  }

  // The first piece that isn't empty: "- Dann: a" gives "Dann". A title without words gives
  // undefined, which is left out below.
  const openers = slides.map(({ title }) =>
    plainText(title)
      .split(/[\s:,.!?–-]+/)
      .find(Boolean),
  )
  const words = openers.slice(1).flatMap((opener) => opener?.toLowerCase() ?? [])
  const distinctOpeners = shareOfDistinct(words)
  // Three distinct words of five (0.6) pass, two of four (0.5) don't. A share below 0.6 also means
  // that there are words at all, which reduce needs, as it has no initial value.
  if (distinctOpeners < 0.6) {
    const times = (word: string) => words.filter((other) => other === word).length
    // On a tie, the word that came first is kept.
    const word = words.reduce((most, other) => (times(other) > times(most) ? other : most))
    const label = 'Mehrere Slides beginnen mit „{word}“. Fang sie unterschiedlich an.'
    const first = openers.findIndex((opener, index) => index > 0 && opener?.toLowerCase() === word)
    findings.push(onSlide(first, label, { word: openers[first]! }))
  }

  const lengths = slides.map((slide) => countWords(textOf(slide)))
  // Each length is compared with the cover's, not with its neighbour's: 6, 7, 5, 6, 6 words are
  // monotonous, 6, 7, 8, 7, 6 are not.
  const isMonotonous = slides.length > 4 && lengths.every((length) => Math.abs(length - lengths[0]!) <= 1)
  // Four slides with one picture between them and the openers a, a, b get 4 + 3 * 0.25 + 3 * 2/3 =
  // 6.75, rounded to 7.
  const raw = 4 + 3 * shareOfDistinct(images.filter(Boolean)) + 3 * distinctOpeners
  return { score: whole(isMonotonous ? raw - 1 : raw), findings }
}

function soundScore({ video, hasMusic }: QualityInput): Rated {
  if (!video) return { score: null, findings: [] }
  if (hasMusic) return { score: 9, findings: [] }
  const missing = { slideIndex: null, rule: null, label: 'Dein Video hat noch keine Musik.', values: {} }
  return { score: 4, findings: [{ ...missing, fix: { type: 'video' } }] }
}

/**
 * A missing call to action counts only for the formats that need one, 2 points for each tip.
 * Drifts of style cost 1.5 once, however many there are, and a foreign language costs 3. An
 * 'App-Promo' with one such tip and three drifts gets 10 - 2 - 1.5 = 6.5, rounded to 7.
 */
function brandScore({ slides, lint, language, format }: QualityInput): Rated {
  const tips = lint.slides.flatMap((slide) => slide.tips)
  const unasked = CTA_FORMATS.includes(format) ? tips.filter(({ rule }) => rule === 'missing-cta') : []
  const drifts = tips.filter(({ rule }) => rule === 'style-drift').slice(0, 1)
  const findings = [...unasked, ...drifts].map(pointOf)
  // Needed for its length alone: up to 40 characters, no language is judged.
  const text = slides.map(textOf).join(' ')
  const asked = normalizeContentLanguage(language)
  const isForeign =
    asked !== null &&
    text.length > 40 &&
    // Without an AI, only the cover may be in the language of the idea.
    [slides, slides.slice(1)].some((part) => writtenLanguage(part, asked) !== asked)
  if (isForeign) findings.push(onSlide(0, 'Die Texte sind nicht in der Sprache deiner Marke.'))
  return { score: whole(10 - 2 * unasked.length - 1.5 * drifts.length - (isForeign ? 3 : 0)), findings }
}

const RATE: Record<QualityCategory, (input: QualityInput) => Rated> = {
  hook: hookScore,
  readability: readabilityScore,
  variety: varietyScore,
  sound: soundScore,
  brand: brandScore,
}

function statusOf(score: number | null): CategoryScore['status'] {
  if (score === null) return 'na'
  if (score >= GOOD_SCORE) return 'good'
  return score >= FAIR_SCORE ? 'ok' : 'fix'
}

/** Rates the whole post from 0 to 10 in five respects. */
export function qualityScore(input: QualityInput): QualityScore {
  const rated = QUALITY_CATEGORIES.map((category) => {
    const result = RATE[category](input)
    return [category, { ...result, status: statusOf(result.score) }] as const
  })
  // A category that doesn't apply is left out rather than counted as 0: 9, 7 and 10 beside two
  // nulls average 8.7.
  const scores = rated.flatMap(([, { score }]) => (score === null ? [] : [score]))
  const sum = scores.reduce((total, score) => total + score, 0)
  return {
    scores: Object.fromEntries(rated) as QualityScore['scores'],
    overall: scores.length > 0 ? roundTo(sum / scores.length, 1) : null,
  }
}

/** What is left to do before the post goes out. */
export interface PostStatus {
  points: QualityPoint[]
  tips: QualityPoint[]
}

/** Each finding of the design check is a point, as on its slide: there is one count of them everywhere. */
export function postStatus(quality: QualityScore, lint: LintResult): PostStatus {
  // Those with a rule came from the design check and are listed as its findings or tips.
  const rated = QUALITY_CATEGORIES.flatMap((category) => quality.scores[category].findings).filter(
    ({ rule }) => rule === null,
  )
  // Keeps the first of those with the same slide and label. The index is a place in rated, so the
  // filter must run on that very array.
  const isNew = ({ slideIndex, label }: QualityPoint, index: number) =>
    rated.findIndex((other) => other.slideIndex === slideIndex && other.label === label) === index
  const points = [...lint.issues.map(pointOf), ...rated.filter(isNew)]
  // Tips are not filtered by format, unlike in brandScore. Only those that can be repaired at once
  // keep their fix.
  const tips = lint.slides
    .flatMap((slide) => slide.tips)
    .map(pointOf)
    .map((tip) => (tip.fix?.type === 'design' ? tip : { ...tip, fix: null }))
  return { points, tips }
}
