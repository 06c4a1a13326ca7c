import { clipText } from '../../src/models/core/clip-text.ts'
import { HASHTAG } from '../../src/models/core/hashtags.ts'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { oneLine, textForm } from '../../src/models/core/text.ts'
import type { Blueprint } from '../../src/models/references/blueprint.ts'
import { countSlideWords, hasEmoji } from '../../src/models/references/breakdown-facts.ts'
import { matchRole } from '../../src/models/references/breakdown-labels.ts'
import {
  type Breakdown,
  isValidBreakdown,
  type SlideRole,
} from '../../src/models/references/breakdown-taxonomy.ts'
import type { DeckSlot, InterpretedPlan } from '../../src/models/remix/edit-plan.ts'
import type { RemixOptions } from '../../src/models/remix/remix-options.ts'
import { REMIX_MODES } from '../../src/models/remix/remix-request.ts'
import type {
  DeckFacts,
  RemixBrief,
  RemixTextRequest,
  StructureEntry,
  StyleFacts,
} from '../../src/models/remix/remix-text.ts'
import { faithfulTextBudget, type TextBudget } from '../../src/models/slide/text-budget.ts'

export interface TextRequestParts {
  /** The creation, as far as it is known yet. */
  job: {
    workspaceId?: string
    remix?: Partial<RemixOptions>
    remixBrief?: RemixBrief
    remixInstructions?: Pick<InterpretedPlan, 'textDirection'> | null
    remixDeck?: readonly DeckSlot[] | null
  }
  source: { caption?: unknown }
  blueprint: Pick<Blueprint, 'slides'>
  breakdown: Breakdown | null
  /** Positions of the template's slides, in the order in which they are written. */
  indices: readonly number[]
  /** Of the brand, with the language to write in. */
  settings: { brand?: string; benefit?: string; language?: string }
}

/** Everything that the texts of an own version are written from. */
export function buildRemixTextRequest(parts: TextRequestParts): RemixTextRequest {
  const { job, source, blueprint, indices, settings } = parts
  const options = job.remix ?? {}
  const mode = REMIX_MODES.find((known) => known === options.mode) ?? 'format'
  const isFaithful = mode === 'faithful'
  const analysed = recordsOf(blueprint.slides)
  const breakdown = isValidBreakdown(parts.breakdown, analysed.length || null) ? parts.breakdown : null
  const sourceTexts = analysed.map((slide, index) => {
    const { visibleText } = recordOf(slide.content)
    const text = typeof visibleText === 'string' ? visibleText.trim() : ''
    return text || breakdown?.slides[index]?.text || ''
  })
  const wishes = new Map<number, string>()
  for (const slot of job.remixDeck ?? []) {
    if (slot.kind === 'source' && !wishes.has(slot.sourceIndex)) {
      wishes.set(slot.sourceIndex, oneLine(slot.textInstruction))
    }
  }

  const structure = indices.map((sourceIndex, position): StructureEntry => {
    const slide = analysed[sourceIndex] ?? {}
    const content = recordOf(slide.content)
    const explained = breakdown?.slides[sourceIndex]
    const text = sourceTexts[sourceIndex] ?? ''
    const wish = wishes.get(sourceIndex)
    return {
      slide: position + 1,
      sourceIndex,
      role: explained?.role ?? matchRole(slide.role) ?? likelyRole(position, indices.length),
      job: clipText(oneLine(explained?.job || slide.purpose), 160),
      words: countSlideWords(text),
      meaning: clipText(oneLine(content.naturalTranslation || content.meaning), isFaithful ? 700 : 300),
      ...(isFaithful && text && { sourceText: clipText(oneLine(text), 700) }),
      ...(wish && { instruction: clipText(wish, 300) }),
    }
  })
  const textDirection = clipText(oneLine(job.remixInstructions?.textDirection), 400)
  const keepHook = options.keepHook !== false
  return {
    task: 'remix-slides',
    workspaceId: job.workspaceId ?? '',
    language: settings.language || 'de',
    brand: clipText(oneLine(settings.brand) || 'Eigene Marke', 100),
    benefit: clipText(textForm(settings.benefit).trim(), 1000),
    mode,
    ...(isFaithful && { textBudgets: structure.map(budgetOf) }),
    highlight: clipText(oneLine(options.highlight), 300),
    ...(job.remixBrief && { brief: job.remixBrief }),
    ...(textDirection && { instructions: textDirection }),
    variants: options.variants === 2 ? 2 : 1,
    keepHook,
    slideCount: structure.length,
    templateTopic: clipText(oneLine(textForm(source.caption).replace(HASHTAG, ' ')), 300),
    deck: breakdown && deckFacts(breakdown, keepHook),
    structure,
    style: styleFacts(indices.map((index) => sourceTexts[index] ?? '')),
    sourceTexts,
  }
}

function likelyRole(position: number, count: number): SlideRole {
  if (position === 0) return 'hook'
  return position === count - 1 ? 'payoff' : 'value'
}

/** A wish for a longer slide needs room. */
function budgetOf({ words, instruction }: StructureEntry): Readonly<TextBudget> {
  return faithfulTextBudget(instruction ? Math.max(2 * words, words + 25) : words)
}

function deckFacts(
  { hookType, hookFormula, format, ctaType, facts }: Breakdown,
  keepHook: boolean,
): DeckFacts {
  const { productSlide } = recordOf(facts) as Partial<Breakdown['facts']> & JsonRecord
  return {
    hookType,
    hookFormula: keepHook ? hookFormula : null,
    format,
    ctaType,
    productSlide: productSlide ?? null,
  }
}

/** How a template writes: all that a version in its style may know of its words. */
export function styleFacts(texts: readonly string[]): StyleFacts {
  const wordsPerSlide = texts.map(countSlideWords)
  const words = wordsPerSlide.reduce((sum, count) => sum + count, 0)
  const countOf = (pattern: RegExp) => texts.filter((text) => pattern.test(text)).length
  const all = texts.join(' ')
  const letters = all.match(/\p{L}/gu)?.length ?? 0
  const capitals = all.match(/\p{Lu}/gu)?.length ?? 0
  return {
    averageWords: texts.length > 0 ? Math.round(words / texts.length) : 0,
    wordsPerSlide,
    usesEmoji: hasEmoji(all),
    numberedSlides: countOf(/^\s*\d+[.)/:]?\s/),
    exclamations: countOf(/!/),
    questions: countOf(/\?/),
    mostlyUppercase: letters > 20 && capitals > 0.6 * letters,
  }
}
