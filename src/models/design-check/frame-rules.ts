import { isFiniteNumber, roundTo } from '../core/numbers.ts'
import { layerTextSizing } from '../slide/layer-sizing.ts'
import {
  EDITOR_MIN_READABLE_SIZE,
  inspectSlideReadability,
  type ReadabilityCheck,
} from '../slide/readability.ts'
import { moveIntoSafeZone, type SafeZonePlatform, safeZoneConflicts } from '../slide/safe-zones.ts'
import type { Frame, SlideDesign } from '../slide/slide-types.ts'
import { repairTextFrames, textFramesOverlap } from '../slide/text-frames.ts'
import { fitDesignToSafeArea, withWholeColumns } from '../slide/text-placement.ts'
import { editText, type LintIssue, makeIssue, type SlideUnderCheck } from './issues.ts'
import { frameFix, framePatch, type LintFix, limitsFor, type SlidePatch } from './repairs.ts'
import { type CheckedSlide, slideTextItems, type TextItem, textInkBox } from './text-items.ts'

const PLATFORM_LABELS: Record<SafeZonePlatform, string> = {
  tiktok: 'TikTok',
  instagram: 'Instagram',
  shorts: 'Shorts',
}

function largerTextFix({ ctx, slide }: SlideUnderCheck, item: TextItem): LintFix | null {
  const requested = item.base ? slide.design?.[`${item.kind}FontSize`] : item.layer.size
  if (!isFiniteNumber(requested) || requested >= EDITOR_MIN_READABLE_SIZE) return null
  const size = item.kind === 'title' ? 40 : 28
  const label = 'Text vergrößern'
  if (item.base) return { label, patch: { design: { [`${item.kind}FontSize`]: size } } }
  // Larger than its frame, the text would be cut off and the next repair would make it small again.
  const fits = layerTextSizing(ctx, { ...item.layer, size }).size === size
  return fits ? { label, patch: { layer: { id: item.id, changes: { size } } } } : null
}

function sizeIssue(
  check: SlideUnderCheck,
  item: TextItem,
  { size, overflows, small }: ReadabilityCheck,
): LintIssue[] {
  if (overflows) {
    const fix = frameFix(item, check.platform) ?? editText(item.id)
    return [makeIssue(check, 'overflow', item, { fix })]
  }
  if (!small) return []
  // A text that asks for more than it gets was shrunk: a taller frame lets it grow.
  const fix = largerTextFix(check, item) ?? frameFix(item, check.platform) ?? editText(item.id)
  return [makeIssue(check, 'tiny-text', item, { values: { size: Math.round(size) }, fix })]
}

const FRAME_KEYS = [
  'titleX',
  'titleY',
  'titleWidth',
  'titleHeight',
  'bodyX',
  'bodyY',
  'bodyWidth',
  'bodyHeight',
] as const

function framesPatch(design: SlideDesign): SlidePatch {
  return { design: Object.fromEntries(FRAME_KEYS.map((key) => [key, roundTo(design[key]!, 4)])) }
}

/** Both texts stacked clear of every platform: the way out where one repair would undo the other. */
function stackedTextsPatch(slide: CheckedSlide): SlidePatch {
  const separated = repairTextFrames(slide).design
  const { design } = fitDesignToSafeArea({ ...slide, design: withWholeColumns(separated) }, { hug: true })
  return framesPatch(design)
}

function separateTextsFix({ ctx, slide, platform }: SlideUnderCheck): LintFix | null {
  const { design, changed } = repairTextFrames(slide)
  if (!changed) return null
  const separated = { ...slide, design }
  const isCovered = slideTextItems(separated).some((item) => {
    return item.base && safeZoneConflicts(textInkBox(ctx, separated, item), platform).length > 0
  })
  return {
    label: 'Titel und Text anordnen',
    patch: isCovered ? stackedTextsPatch(slide) : framesPatch(design),
  }
}

function overlapIssue(check: SlideUnderCheck, item: TextItem, [first, second]: [string, string]): LintIssue {
  const isBasePair = first === 'title' && second === 'body'
  return makeIssue(check, 'overlap', item, {
    id: ['overlap', check.slideIndex, first, second].join(':'),
    target: first,
    fix: (isBasePair ? separateTextsFix(check) : null) ?? editText(first),
  })
}

export function measuredIssues(check: SlideUnderCheck): LintIssue[] {
  const { ctx, slide } = check
  let checks: ReadabilityCheck[]
  try {
    checks = inspectSlideReadability(ctx, slide)
  } catch {
    return []
  }
  const reportedPairs = new Set<string>()
  return checks.flatMap((readability) => {
    const item = check.items.find(({ id }) => id === readability.id)
    if (!item) return []
    const overlaps = (readability.overlapPairs ?? []).flatMap((pair) => {
      const ids: [string, string] = [pair[0].id, pair[1].id]
      const key = ids.toSorted().join(':')
      if (reportedPairs.has(key)) return []
      reportedPairs.add(key)
      return [overlapIssue(check, item, ids)]
    })
    return [...sizeIssue(check, item, readability), ...overlaps]
  })
}

function safeZoneFix({ items, slide, platform }: SlideUnderCheck, item: TextItem, box: Frame): LintFix {
  const moved = moveIntoSafeZone(box, platform, limitsFor(item))
  if (!moved) return editText(item.id)
  const coversOther = items.some((other) => {
    return item.base && other.base && other !== item && other.box && textFramesOverlap(moved, other.box)
  })
  const patch = coversOther ? stackedTextsPatch(slide) : framePatch(item, moved)
  return { label: 'In Sicherheitszone schieben', patch }
}

export function safeZoneIssues(check: SlideUnderCheck): LintIssue[] {
  const { ctx, slide, platform } = check
  return check.items.flatMap((item) => {
    const zones = safeZoneConflicts(textInkBox(ctx, slide, item), platform)
    if (!item.box || zones.length === 0) return []
    return [
      makeIssue(check, 'safe-zone', item, {
        values: { platform: PLATFORM_LABELS[platform] },
        fix: safeZoneFix(check, item, item.box),
        zones: zones.map((zone) => zone.id),
      }),
    ]
  })
}
