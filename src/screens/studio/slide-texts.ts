import { carryColors } from '../../models/slide/rich-text.ts'
import type { Slide, TextRole } from '../../models/slide/slide-types.ts'
import { autoFitTextFrames } from '../../models/slide/text-auto-fit.ts'
import { repairTextFrames } from '../../models/slide/text-frames.ts'
import { measureContext } from '../../render/page-fonts.ts'

/** Puts a text on a slide. One that the slide's design hides is shown, beside the other text. */
export function writeText(slide: Slide, role: TextRole, text: string): Slide {
  const written = { ...slide, [role]: carryColors(slide[role], text) }
  const shown = `${role}Visible` as const
  if (!text.trim() || slide.design?.[shown] !== false) return written
  const visible = { ...written, design: { ...slide.design, [shown]: true } }
  const fitted = autoFitTextFrames(visible, { textKeys: [role] }, { context: measureContext() })
  return { ...fitted, design: repairTextFrames(fitted).design }
}

/** Shows the photo of a slide whose design leaves it out: below the text of a note, else behind the text. */
export function showPhoto(slide: Slide): Slide {
  if (slide.design?.imagePlacement !== 'none') return slide
  const isNote = slide.layers?.some((layer) => 'purpose' in layer && layer.purpose === 'notes-header-rule')
  return { ...slide, design: { ...slide.design, imagePlacement: isNote ? 'bottom' : 'full' } }
}
