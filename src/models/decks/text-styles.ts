import type { JsonRecord } from '../core/json.ts'
import { readableInk, relativeLuminance } from '../design-check/contrast.ts'
import { isOutlinedFont } from '../slide/fonts.ts'
import type { SlideDesign, TextRole } from '../slide/slide-types.ts'
import { textColor } from '../slide/text-sizing.ts'

export const TEXT_ROLES: readonly TextRole[] = ['title', 'body']

/** What makes letters readable on what they stand on, in any font without an outline. */
const LETTERS = ['TextLook', 'BoxColor', 'LookAmount', 'Color', 'Shadow', 'Highlight'] as const
const TEXT_STYLE = [...LETTERS, 'FontStyle', 'FontWeight', 'LineHeight', 'TextTransform'] as const

/** The design with one of its texts in the style of another. */
export function withStyleOf(
  [model, modelRole]: [SlideDesign, TextRole],
  design: SlideDesign,
  role: TextRole,
  fields: readonly (typeof TEXT_STYLE)[number][] = TEXT_STYLE,
): SlideDesign {
  const changed: JsonRecord = { ...design }
  for (const field of fields) {
    const value = model[`${modelRole}${field}`]
    if (value === undefined) delete changed[`${role}${field}`]
    else changed[`${role}${field}`] = value
  }
  return changed as SlideDesign
}

/** Shows a text. Where it never had a style, it is as readable as the other one, which suits what they stand on. */
export function withShownText(design: SlideDesign, role: TextRole): SlideDesign {
  const other = role === 'title' ? 'body' : 'title'
  const shown = { ...design, [`${role}Visible`]: true }
  const hasStyle = TEXT_STYLE.some((field) => design[`${role}${field}`] !== undefined)
  if (design[`${role}Visible`] !== false || design[`${other}Visible`] === false || hasStyle) return shown
  return { ...withStyleOf([design, other], shown, role, LETTERS), [`${role}Color`]: textColor(design, other) }
}

/**
 * Nobody has seen the letters of a text that its slide doesn't show: they become those of the text that it does show.
 * On whole photos, all new texts are made readable.
 */
export function withSeenLetters(design: SlideDesign, isShown: (role: TextRole) => boolean): SlideDesign {
  const { imageCrop, ...uncropped } = design
  const hasPhoto = (design.imagePlacement ?? 'full') === 'full'
  if (hasPhoto && !imageCrop) return design
  const seen = TEXT_ROLES.find(isShown)
  if (!seen && hasPhoto) return uncropped
  const color = seen ? textColor(design, seen) : readableInk(relativeLuminance(design.background))
  const model: [SlideDesign, TextRole] = seen ? [design, seen] : [{}, 'title']
  const fields = seen && isOutlinedFont(design[`${seen}FontStyle`]) ? TEXT_STYLE : LETTERS
  return TEXT_ROLES.filter((role) => !isShown(role)).reduce(
    (changed, role) => ({ ...withStyleOf(model, changed, role, fields), [`${role}Color`]: color }),
    design,
  )
}
