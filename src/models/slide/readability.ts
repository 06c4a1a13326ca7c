import { layerTextSizing } from './layer-sizing.ts'
import { normalizeClientLayers } from './layers.ts'
import type { Frame, Slide, TextLayer, TextRole } from './slide-types.ts'
import { isShownText } from './slide-words.ts'
import { isTextRoleVisible, textFramesOverlap } from './text-frames.ts'
import type { MeasureContext } from './text-measure.ts'
import { drawnTextSizing, referenceTextBoxes, textFontId } from './text-sizing.ts'
import { fontFamily, type Typography, typography } from './typography.ts'

/** Drawn text below this many pixels of the 1080-wide canvas counts as small. Only advice. */
export const EDITOR_MIN_READABLE_SIZE = 24

type InspectedSlide = Partial<Slide>

export interface TextBox extends Frame {
  /** "title", "body" or the id of the text layer. */
  id: string
  label: string
}

export interface ReadabilityCheck {
  id: string
  label: string
  /** As drawn. */
  size: number
  overflows: boolean
  small: boolean
  overlap?: true
  overlapPairs?: [TextBox, TextBox][]
}

const ROLE_LABELS: Record<TextRole, string> = { title: 'Titel', body: 'Text' }

function visibleRoles(slide: InspectedSlide): TextRole[] {
  return slide.design ? (['title', 'body'] as const).filter((role) => isTextRoleVisible(slide, role)) : []
}

/** The layers of a slide that show text, with the names they have in messages. */
function visibleTextLayers(slide: InspectedSlide): { layer: TextLayer; label: string }[] {
  return normalizeClientLayers(slide.layers).flatMap((layer, index) => {
    return isShownText(layer) ? [{ layer, label: `Textebene ${index + 1}` }] : []
  })
}

/** The boxes of all texts that show on a slide. */
export function referenceTextGeometry(slide: InspectedSlide | null | undefined): TextBox[] {
  if (!slide) return []
  const boxes = referenceTextBoxes(slide.design)
  return [
    ...visibleRoles(slide).map((role) => ({ id: role, label: ROLE_LABELS[role], ...boxes[role] })),
    ...visibleTextLayers(slide).map(({ layer: { id, x, y, width, height }, label }) => ({
      id,
      label,
      x,
      y,
      width,
      height,
    })),
  ]
}

/** The faces that must be loaded before texts are measured. */
export function readabilityFonts(
  slide: InspectedSlide | null | undefined,
): (Typography | Pick<Typography, 'family' | 'weight'>)[] {
  const design = slide?.design
  const roles = design
    ? (['title', 'body'] as const).map((role) => typography(textFontId(design, role), role, design))
    : []
  const layers = normalizeClientLayers(slide?.layers).filter((layer) => layer.type === 'text')
  return [...roles, ...layers.map((layer) => ({ family: fontFamily(layer.font), weight: layer.weight }))]
}

/** Measures every text that shows on a slide: its drawn size, and whether it is cut off or covered. */
export function inspectSlideReadability(
  ctx: MeasureContext | null | undefined,
  slide: InspectedSlide | null | undefined,
  { minimumSize = EDITOR_MIN_READABLE_SIZE } = {},
): ReadabilityCheck[] {
  if (!ctx || !slide) return []
  const check = (id: string, label: string, { size, overflows }: { size: number; overflows: boolean }) => ({
    id,
    label,
    size,
    overflows,
    small: size < minimumSize,
  })
  const checks: ReadabilityCheck[] = [
    ...visibleRoles(slide).map((role) =>
      check(role, ROLE_LABELS[role], drawnTextSizing(ctx, slide, role).fit),
    ),
    ...visibleTextLayers(slide).map(({ layer, label }) =>
      check(layer.id, label, layerTextSizing(ctx, layer)),
    ),
  ]

  const boxes = referenceTextGeometry(slide)
  const pairs = boxes.flatMap((box, index) =>
    boxes
      .slice(index + 1)
      .filter((other) => textFramesOverlap(box, other))
      .map((other): [TextBox, TextBox] => [box, other]),
  )
  return checks.map((item) => {
    const overlapPairs = pairs.filter((pair) => pair.some((box) => box.id === item.id))
    return overlapPairs.length > 0 ? { ...item, overlap: true, overlapPairs } : item
  })
}
