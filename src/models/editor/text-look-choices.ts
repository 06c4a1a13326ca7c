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

interface LookStrengthSlider {
  label: string
  /** In percent. */
  min: number
  max: number
  shown: (amount: number) => number
  amount: (percent: number) => number
}

const asPercent = {
  shown: (amount: number) => Math.round(amount * 100),
  amount: (percent: number) => percent / 100,
}
/** A bar is never quite opaque by itself. */
const BAR_PERCENT = 92

/** How strong a look is; a plain text has nothing to adjust. */
export const LOOK_STRENGTH_SLIDERS: Readonly<Partial<Record<TextLookChoice['id'], LookStrengthSlider>>> = {
  outline: { label: 'Konturstärke', min: 40, max: 200, ...asPercent },
  shadow: { label: 'Schattenstärke', min: 40, max: 200, ...asPercent },
  box: { label: 'Rundung', min: 30, max: 200, ...asPercent },
  bar: {
    label: 'Deckkraft',
    min: 30,
    max: 100,
    shown: (amount) => Math.round(Math.min(100, BAR_PERCENT * amount)),
    amount: (percent) => percent / BAR_PERCENT,
  },
}
