import { AppError } from '../../src/models/core/app-error.ts'
import { clipText } from '../../src/models/core/clip-text.ts'
import { isRecord, listOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import { MAX_SLIDES } from '../../src/models/drafts/slide-mapping.ts'
import { breakdownFacts, countSlideWords } from '../../src/models/references/breakdown-facts.ts'
import {
  comparableLabel,
  guessHookType,
  matchCtaType,
  matchFormat,
  matchHookType,
  matchRole,
} from '../../src/models/references/breakdown-labels.ts'
import {
  BREAKDOWN_VERSION,
  type Breakdown,
  type BreakdownSlide,
  type CtaType,
  type HookType,
  type PostFormat,
  type SlideRole,
  TIP_COUNT,
} from '../../src/models/references/breakdown-taxonomy.ts'

export const SLIDE_TEXT_LENGTH = 600
const LINE_LENGTH = 140

type Language = Breakdown['language']

const formatForHook: Readonly<Record<HookType, PostFormat>> = {
  'numbered-list': 'listicle',
  'relatable-pov': 'pov-meme',
  'story-tease': 'storytime',
  'before-after': 'transformation',
  mistake: 'lessons',
  contrarian: 'lessons',
  question: 'choice-poll',
  'bold-claim': 'listicle',
  'curiosity-gap': 'storytime',
  'result-proof': 'transformation',
}

const formulaForHook: Readonly<Record<Language, Readonly<Record<HookType, string>>>> = {
  de: {
    'relatable-pov': 'POV: du [Situation] und [überraschende Wendung]',
    'story-tease': 'Wie ich [Ergebnis] geschafft habe, ohne [Erwartung]',
    'bold-claim': '[Ding] ist der Grund, warum [Ergebnis]',
    contrarian: 'Hör auf, [verbreiteter Rat] zu glauben',
    mistake: 'Der Fehler, der dich [Ziel] kostet',
    'numbered-list': '[Zahl] [Dinge], die [Ergebnis] verändert haben',
    question: 'Machst du auch [Gewohnheit]?',
    'before-after': 'Von [Vorher] zu [Nachher] in [Zeitraum]',
    'curiosity-gap': 'Niemand sagt dir das über [Thema]',
    'result-proof': '[Ergebnis] in [Zeitraum] – so ging es',
  },
  en: {
    'relatable-pov': 'POV: you [situation] and [unexpected turn]',
    'story-tease': 'How I [result] without [expectation]',
    'bold-claim': '[Thing] is why [result]',
    contrarian: 'Stop believing [common advice]',
    mistake: 'The mistake that costs you [goal]',
    'numbered-list': '[Number] [things] that changed my [area]',
    question: 'Do you also [habit]?',
    'before-after': 'From [before] to [after] in [time]',
    'curiosity-gap': 'Nobody tells you this about [topic]',
    'result-proof': '[Result] in [time] – here is how',
  },
}

const spareTips: Readonly<Record<Language, readonly string[]>> = {
  de: [
    'Behalte die Hook-Formel, setze dein eigenes Thema ein.',
    'Ein Gedanke pro Slide, ähnlich viele Wörter wie im Original.',
    'Nutze eigene Fotos statt der Originalbilder.',
  ],
  en: [
    'Keep the hook formula, fill in your own topic.',
    'One idea per slide, about as many words as the original.',
    'Use your own photos instead of the original images.',
  ],
}

export function breakdownLanguage(value: unknown): Language {
  return value === 'en' ? 'en' : 'de'
}

interface RepairOptions {
  slideCount: number
  /** What is known to stand on the slides. It counts more than what the model read. */
  slideTexts?: unknown
  language?: unknown
  now?: () => string
}

/**
 * Makes an explanation of whatever a model answered. A wrong word is replaced and noted; only an answer that
 * leaves out whole slides is refused.
 */
export function repairBreakdown(answer: unknown, options: RepairOptions): Breakdown {
  const { slideCount, slideTexts, now = () => new Date().toISOString() } = options
  const language = breakdownLanguage(options.language)
  const value = isRecord(answer) && isRecord(answer.breakdown) ? answer.breakdown : answer
  if (!isRecord(value)) throw new AppError('Die Analyse hat kein gültiges Format.')
  if (!Number.isInteger(slideCount) || slideCount < 1 || slideCount > MAX_SLIDES) {
    throw new AppError(`Die Analyse braucht 1–${MAX_SLIDES} Slides.`)
  }
  const given = listOf(value.slides)
  if (given.length < slideCount) {
    throw new AppError(`Die Analyse enthält nicht alle ${slideCount} Slides.`)
  }

  const repairs: Breakdown['repairs'] = []
  /** What stands there in the end, noted when it isn't what was answered. */
  const settle = <Label extends string>(field: string, from: unknown, to: Label): Label => {
    if (from !== to) repairs.push({ field, from: textForm(from).slice(0, 40), to })
    return to
  }

  const cta = matchCtaType(value.ctaType)
  const known = Array.isArray(slideTexts) && slideTexts.length === slideCount ? slideTexts : null
  const slides = given.slice(0, slideCount).map((slide, index): BreakdownSlide => {
    if (!isRecord(slide)) throw new AppError(`Slide ${index + 1} fehlt in der Analyse.`)
    const role = matchRole(slide.role) ?? likelyRole(index, slideCount, cta)
    const text = shortLine(known ? known[index] : slide.text, SLIDE_TEXT_LENGTH)
    return {
      role: settle(`slides[${index}].role`, slide.role, role),
      job: shortLine(slide.job, 120),
      text,
      words: countSlideWords(text),
      mentionsProduct: slide.mentionsProduct === true,
    }
  })
  if (given.length > slideCount) repairs.push({ field: 'slides', from: given.length, to: slideCount })

  const likelyHook = () => guessHookType(slides[0]?.text ?? '')
  const hookType = settle('hookType', value.hookType, matchHookType(value.hookType) ?? likelyHook())
  const format = settle('format', value.format, matchFormat(value.format) ?? formatForHook[hookType])
  const likelyCta = slides.some(({ role }) => role === 'cta') ? 'follow' : 'none'
  const ctaType = settle('ctaType', value.ctaType, cta ?? likelyCta)

  let hookFormula = shortLine(value.hookFormula, LINE_LENGTH)
  // Without a placeholder it is the creator's own hook, which nobody may take over.
  if (!/\[[^\]\n]{1,40}\]/.test(hookFormula)) {
    const formula = formulaForHook[language][hookType]
    repairs.push({ field: 'hookFormula', from: hookFormula.slice(0, 60), to: formula })
    hookFormula = formula
  }

  const tips = distinctTips(listOf(value.tips))
  if (tips.length < TIP_COUNT) repairs.push({ field: 'tips', from: tips.length, to: TIP_COUNT })
  return {
    version: BREAKDOWN_VERSION,
    language,
    slides,
    hookType,
    hookFormula,
    format,
    ctaType,
    tips: distinctTips([...tips, ...spareTips[language]]),
    facts: breakdownFacts(slides),
    repairs,
    analyzedAt: now(),
  }
}

function likelyRole(index: number, slideCount: number, cta: CtaType | null): SlideRole {
  if (index === 0) return 'hook'
  if (index < slideCount - 1) return 'value'
  return cta && cta !== 'none' ? 'cta' : 'payoff'
}

/** The first of them that say something new, without the marks of a list. */
function distinctTips(tips: readonly unknown[]): string[] {
  const seen = new Set([''])
  const distinct: string[] = []
  for (const given of tips) {
    const tip = shortLine(given, LINE_LENGTH).replace(/^[-•*\d.)\s]+/, '')
    const token = comparableLabel(tip)
    if (seen.has(token)) continue
    seen.add(token)
    distinct.push(tip)
  }
  return distinct.slice(0, TIP_COUNT)
}

/** One line without quotation marks around it, cut at a word where one ends late enough. */
function shortLine(value: unknown, max: number): string {
  const line = oneLine(value)
    .replace(/^["„“'»«]+/, '')
    .replace(/["“”'»«]+$/, '')
    .trim()
  if (line.length <= max) return line
  const cut = clipText(line, max - 1)
  const space = cut.lastIndexOf(' ')
  return `${(space > max * 0.6 ? cut.slice(0, space) : cut).replace(/[\s,;:.–-]+$/, '')}…`
}
