import type { FontStyleId, SlideDesign, TextLook, TextRole } from '../../../models/slide/slide-types.ts'
import { lookLineHeight, normalizeBoxColor, normalizeTextLook } from '../../../models/slide/text-looks.ts'
import { textFontId } from '../../../models/slide/text-sizing.ts'
import type { DesignPatch } from '../deck-operations.ts'

interface TextPreset {
  id: 'social' | 'editorial' | 'klar' | 'box'
  label: string
  font: FontStyleId
  weight: number
  color?: string
  look?: TextLook
}

/** Font, weight and ground that go together. */
export const TEXT_PRESETS: readonly TextPreset[] = [
  { id: 'social', label: 'Social', font: 'social-outline', weight: 700, color: '#ffffff' },
  { id: 'editorial', label: 'Editorial', font: 'playfair-display', weight: 500 },
  { id: 'klar', label: 'Klar', font: 'inter', weight: 500 },
  { id: 'box', label: 'Box', font: 'inter', weight: 600, color: '#16151f', look: 'tiktok-bar' },
]

export function textPresetChanges(role: TextRole, { font, weight, color, look }: TextPreset): DesignPatch {
  return {
    [`${role}FontStyle`]: font,
    [`${role}FontWeight`]: weight,
    [`${role}LineHeight`]: lookLineHeight(look),
    [`${role}Shadow`]: false,
    [`${role}Highlight`]: 'none',
    [`${role}TextLook`]: look ?? null,
    [`${role}BoxColor`]: look ? normalizeBoxColor('#ffffff') : null,
    [`${role}LookAmount`]: null,
    ...(color && { [`${role}Color`]: color }),
  }
}

export function activeTextPreset(design: SlideDesign, role: TextRole): TextPreset['id'] | null {
  const look = normalizeTextLook(design[`${role}TextLook`])
  if (look) {
    const isWhiteBar = look === 'tiktok-bar' && normalizeBoxColor(design[`${role}BoxColor`]) === '#ffffff'
    return isWhiteBar ? 'box' : null
  }
  const highlight = design[`${role}Highlight`]
  if (highlight && highlight !== 'none') return 'box'
  switch (textFontId(design, role)) {
    case 'social-outline':
      return 'social'
    case 'playfair-display':
      return 'editorial'
    case 'inter':
    case 'classic':
      return design[`${role}Shadow`] === true ? null : 'klar'
    default:
      return null
  }
}
