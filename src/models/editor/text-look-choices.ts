import type { TextLook } from '../slide/slide-types.ts'

export interface TextLookChoice {
  id: 'plain' | 'outline' | 'shadow' | 'box' | 'bar'
  look: TextLook | null
  label: string
}

/** The looks that people choose from, in the editor and for captions. */
export const TEXT_LOOK_CHOICES: readonly TextLookChoice[] = Object.freeze([
  { id: 'plain', look: null, label: 'Schlicht' },
  { id: 'outline', look: 'tiktok-classic', label: 'Kontur' },
  { id: 'shadow', look: 'tiktok-plain', label: 'Schatten' },
  { id: 'box', look: 'tiktok-box', label: 'Box' },
  { id: 'bar', look: 'tiktok-bar', label: 'Balken' },
])
