/*
 * Turns a template's analysis into prepared slides that carry a design, layers, text and an image
 * prompt, while the image itself stays empty. An origin is resolved for each new slide first and
 * its design repaired, because typography and the remix look are worked out from the whole set of
 * designs. Only then are the slides built one by one. Wording and prompts come from the caller's
 * callbacks, so no text is written here.
 */
import type { PreparedSlide } from '../../src/models/creation/creation-job.ts'
import {
  creatorPresentationAccent,
  creatorPresentationDesign,
  creatorPresentationLineLayer,
  creatorPresentationPlacement,
  presentationTypography,
  presentationTypographyFor,
} from '../../src/models/creator/creator-presentation.ts'
import { iconLayerFromSpec } from '../../src/models/creator/icon-layers.ts'
import type { Blueprint, BlueprintSlide } from '../../src/models/references/blueprint.ts'
import { repairDesign } from '../../src/models/slide/design-contract.ts'
import type { ObservedImageStyle } from '../../src/models/slide/slide-types.ts'
import { applySourceTextLook, sourceTextLook } from '../../src/models/slide/source-text-look.ts'

interface FrameOrigin {
  /** The place of the new slide. */
  index: number
  analyzed: Partial<BlueprintSlide>
  style: ObservedImageStyle | null
}

interface FramesRequest {
  count: number
  /** For each new slide, the template's slide that it follows. */
  indices: readonly number[]
  blueprint: Pick<Blueprint, 'slides' | 'imageStyle'>
  promptFor?: (origin: FrameOrigin) => string
  /** As the slides will show them. */
  textFor?: (index: number) => { title: string; body: string } | undefined
  /** Own versions write as their template does, without accents of ours. */
  remix?: boolean
  sourceWords?: readonly number[]
}

const textPositions = { top: 'upper', middle: 'center', bottom: 'lower' } as const
const accentColor = '#cbb8f4'

/** Slides with the framing and the colours of a template, in one typography. */
export function referenceSlideFrames(request: FramesRequest): PreparedSlide[] {
  const { count, indices, blueprint, remix = false } = request
  const origins = Array.from({ length: count }, (_, index): FrameOrigin & { sourceIndex: number | null } => {
    // A count beyond the indices repeats the last one: count 4 with [0, 2] gives the sources 0, 2,
    // 2, 2. Empty indices give null.
    const sourceIndex = indices[index] ?? indices.at(-1) ?? null
    // A source outside the blueprint falls back to the slide at the new position, then to an empty
    // analysis, so a short blueprint still yields a frame.
    const analyzed = blueprint.slides[sourceIndex ?? index] ?? blueprint.slides[index] ?? {}
    return { index, sourceIndex, analyzed, style: analyzed.imageStyle ?? blueprint.imageStyle ?? null }
  })
  // Read by an earlier version, perhaps, which knew other fonts.
  const visuals = origins.map(
    ({ analyzed, style }) => repairDesign({ ...analyzed.visual, ...(style && { imageStyle: style }) }) ?? {},
  )
  const typography = presentationTypography(visuals)
  const look = remix ? sourceTextLook(visuals) : null

  return origins.map(({ sourceIndex, ...origin }) => {
    const { index, analyzed } = origin
    // visuals is ordered by new slide, not by template slide, so the new index is the right key
    // even when two slides share a source.
    const base = visuals[index] ?? {}
    const textPosition = textPositions[base.textZone ?? 'middle']
    const designed = creatorPresentationDesign(
      { textPosition },
      { ...base, ...presentationTypographyFor(typography, index) },
    )
    const design = applySourceTextLook(designed, look)
    const spec = remix
      ? null
      : creatorPresentationAccent({ role: `${analyzed.role} ${analyzed.purpose}` }, index)
    const accent = iconLayerFromSpec(spec, index, { color: accentColor })
    const text = request.textFor?.(index) ?? { title: '', body: '' }
    // An accent that starts in the upper half pushes the text down: at y 0.1 with height 0.08,
    // minTop becomes 0.2. One in the lower half sets no limit.
    const placed = creatorPresentationPlacement(
      { ...text, design },
      {
        textPosition,
        sourceFrames: [base.titleY, base.bodyY].some((place) => place !== undefined && place !== null),
        ...(remix && { gap: 0.03 }),
        ...(accent && accent.y < 0.5 && { minTop: accent.y + accent.height + 0.02 }),
      },
    )
    const underline = remix ? null : creatorPresentationLineLayer(placed.design, index)
    const words = request.sourceWords?.[index] ?? 0
    // sourceIndex counts from 0 and sourceSlide from 1, so template index 2 gives sourceSlide 3.
    // Without a source both are left off.
    return {
      title: text.title,
      body: text.body,
      image: '',
      ...(sourceIndex === null ? {} : { sourceIndex, sourceSlide: sourceIndex + 1 }),
      ...(Number.isInteger(words) && words > 0 && { sourceWords: words }),
      imagePrompt: request.promptFor?.(origin) ?? '',
      design: placed.design,
      layers: [accent, underline].filter((layer) => layer !== null),
    }
  })
}
