/*
 * Turns the decorations of a template into a plan of stickers to make and places to put them,
 * reads a stored plan back, counts its progress and words the request for a single picture. A
 * decoration gets a key from its look, so equal ones on several slides share one item while their
 * places keep their own boxes. That key alone joins items, placements and results. A stored plan
 * passes through `normalizeStickerPlan` before it is counted, so damaged entries don't reach the
 * totals.
 */
import { createHash } from 'node:crypto'
import { isRecord, type JsonRecord, listOf, recordOf } from '../../src/models/core/json.ts'
import { isFiniteNumber, roundTo } from '../../src/models/core/numbers.ts'
import type { Blueprint } from '../../src/models/references/blueprint.ts'
import {
  DECORATION_KINDS,
  type Decoration,
  LOCAL_SHAPE_KINDS,
  MAX_STICKERS_PER_REMIX,
  MAX_STICKERS_PER_SLIDE,
  normalizeDecorations,
} from '../../src/models/references/decorations.ts'
import {
  STICKER_PLAN_VERSION,
  type StickerItem,
  type StickerPlacement,
  type StickerPlan,
  type StickerRecord,
  type StickerResult,
} from '../../src/models/remix/sticker-plan.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../src/models/slide/render-formats.ts'

/** The width of a box divided by its height, as it is seen. */
export function seenAspect({ w, h }: Pick<Decoration, 'w' | 'h'>): number {
  // The sides are shares of the slide, so a box of 0.5 by 0.5 has the aspect of the slide and not
  // 1. The lower bound keeps a height of 0 from dividing by zero.
  return (w * SLIDE_WIDTH) / Math.max(1e-6, h * SLIDE_HEIGHT)
}

/** The same for every decoration that one sticker can stand for. */
function decorationKey(decoration: Decoration): string {
  // Position and rotation stay out of the key, so the same drawing elsewhere is still one sticker.
  // For a local shape its colour and a coarse aspect count, not its description: in half steps of
  // log2 the aspects 1 and 1.1 both give 0, while 2 gives 2.
  const { kind, description, color } = decoration
  const look = LOCAL_SHAPE_KINDS.includes(kind)
    ? // A wide oval and a round circle are two drawings.
      `${color ?? ''}|${Math.round(2 * Math.log2(Math.max(0.05, seenAspect(decoration))))}`
    : description
        .toLowerCase()
        .normalize('NFKD')
        .replace(/[^\p{L}\p{N}]+/gu, ' ')
        .trim()
  return `${kind}-${createHash('sha256').update(`${kind}|${look}`).digest('hex').slice(0, 10)}`
}

interface Occurrence extends Decoration {
  slide: number
  sourceIndex: number
  key: string
  priority: number
}

function occurrencesOn(
  blueprint: Pick<Blueprint, 'slides'>,
  sourceIndex: number,
  slide: number,
): Occurrence[] {
  let decorations: Decoration[]
  try {
    // An index beyond the template's slides reads as undefined here and doesn't throw by itself.
    decorations = normalizeDecorations(blueprint.slides[sourceIndex]?.decorations)
  } catch {
    // One slide less with stickers; the version goes on.
    return []
  }
  // Area counts in full in front and at 0.7 otherwise: a front box of 0.38 by 0.25 gets 0.095, one
  // behind of 0.5 by 0.05 gets 0.0175. Sorting before the cut makes a crowded slide lose its least
  // visible decorations.
  return decorations
    .map((decoration) => ({
      ...decoration,
      slide,
      sourceIndex,
      key: decorationKey(decoration),
      priority: decoration.w * decoration.h * (decoration.placement === 'front' ? 1 : 0.7),
    }))
    .sort((a, b) => b.priority - a.priority)
    .slice(0, MAX_STICKERS_PER_SLIDE)
}

interface PlanOptions {
  blueprint: Pick<Blueprint, 'slides'>
  /** For each new slide, the template's slide that it stands for. */
  indices: readonly (number | null)[]
}

/** The decorations of a template as stickers to make, the most visible ones first, each only once. */
export function planRemixStickers({ blueprint, indices }: PlanOptions): StickerPlan {
  // `slide` is the place in the new deck and `sourceIndex` the one in the template. A template
  // slide used twice therefore yields its decorations twice, with equal keys.
  const occurrences = indices.flatMap((sourceIndex, slide) =>
    sourceIndex === null ? [] : occurrencesOn(blueprint, sourceIndex, slide),
  )
  const leading = new Map<string, Occurrence>()
  // The occurrence with the highest priority leads, because its box becomes the crop of the item.
  // On a tie the first one stays, and the start at -1 lets in a box with an area of 0.
  for (const occurrence of occurrences) {
    const { key, priority } = occurrence
    if (priority > (leading.get(key)?.priority ?? -1)) leading.set(key, occurrence)
  }
  const items = [...leading.values()]
    .map(
      ({ key, kind, description, color, sourceIndex, x, y, w, h, priority }): StickerItem => ({
        key,
        kind,
        description,
        color,
        local: LOCAL_SHAPE_KINDS.includes(kind),
        sourceIndex,
        crop: { x, y, w, h },
        priority: roundTo(priority, 4),
      }),
    )
    .sort((a, b) => b.priority - a.priority)
    .slice(0, MAX_STICKERS_PER_REMIX)
  // Placements follow the cut above; without this filter some would point to an item that the plan
  // no longer holds.
  const kept = new Set(items.map(({ key }) => key))
  const placements = occurrences
    .filter(({ key }) => kept.has(key))
    .map(
      ({ slide, key, x, y, w, h, rotation, placement }): StickerPlacement => ({
        slide,
        key,
        x,
        y,
        w,
        h,
        rotation,
        placement,
      }),
    )
  return { version: STICKER_PLAN_VERSION, items, placements }
}

/** A stored plan in the form that can be worked on; null when nothing in it can. */
export function normalizeStickerPlan(plan: unknown): StickerPlan | null {
  const { version, items, placements } = recordOf(plan)
  if (version !== STICKER_PLAN_VERSION || !Array.isArray(placements)) return null
  const isItem = (item: unknown) =>
    isRecord(item) && typeof item.key === 'string' && DECORATION_KINDS.some((kind) => kind === item.kind)
  // Written by this module; what is checked is what an older one may have done differently.
  const kept = listOf(items).filter(isItem).slice(0, MAX_STICKERS_PER_REMIX) as StickerItem[]
  // Taken from the items after the limit, so placements of items that were cut off are dropped as
  // well.
  const keys = new Set<unknown>(kept.map(({ key }) => key))
  const isPlacement = (placement: unknown) =>
    isRecord(placement) &&
    keys.has(placement.key) &&
    Number.isInteger(placement.slide) &&
    Number(placement.slide) >= 0 &&
    ['x', 'y', 'w', 'h'].every((side) => isFiniteNumber(placement[side]))
  // Items without a placement still make a plan, but placements without an item don't.
  return kept.length > 0
    ? { version, items: kept, placements: placements.filter(isPlacement) as StickerPlacement[] }
    : null
}

export function stickerProgress(
  results: Readonly<Record<string, StickerResult>>,
  plan: unknown,
): Omit<StickerRecord, 'items'> {
  // A plan that can't be used gives 0 of 0. Results for keys outside the plan are ignored, and a
  // status other than done or failed shows only in the total.
  const items = normalizeStickerPlan(plan)?.items ?? []
  const countOf = (status: StickerResult['status']) =>
    items.filter(({ key }) => results[key]?.status === status).length
  return { total: items.length, done: countOf('done'), failed: countOf('failed') }
}

const kindLabels: Readonly<Record<Decoration['kind'], string>> = {
  sticker: 'sticker',
  'emoji-art': 'emoji-style illustration',
  icon: 'icon',
  arrow: 'hand-drawn arrow',
  circle: 'hand-drawn circle',
  underline: 'hand-drawn underline',
  'torn-paper': 'torn paper note (blank paper, no writing)',
  diagram: 'small simple diagram without labels',
  badge: 'badge without lettering',
}

/** Asks for new art that goes with the original, or for exactly what the user wished for. */
export function stickerPrompt(
  { kind, description, wished }: Pick<StickerItem, 'kind' | 'description' | 'wished'>,
  imageStyle: JsonRecord | null,
): string {
  // The palette is held to five entries and the description to 200 characters, which leaves room
  // for the closing rules, since the last cut at 1600 takes from the end.
  const palette = listOf(imageStyle?.palette).slice(0, 5)
  return [
    `Create exactly one ${kindLabels[kind]} as a single sticker-style cut-out object: ${description.slice(0, 200)}. `,
    wished
      ? 'Make it a polished, vivid sticker exactly as described.'
      : 'Match the look of the attached reference crop (line quality, colours, texture, material, hand-drawn or flat feel) but draw new original art, never a copy of it.',
    palette.length > 0 ? ` Palette to stay close to: ${palette.join(', ')}.` : '',
    ' One object only, centred, filling about 75% of the square, on a plain flat uniform background in a colour that contrasts clearly with the object, no cast shadow, no scenery. No text, letters, numbers, logos, brand marks, watermarks, user interface or real people.',
  ]
    .join('')
    .slice(0, 1600)
}
