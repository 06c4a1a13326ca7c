import { expect, test } from 'vitest'
import { styleColorPatch, styleTabColors } from './style-colors.ts'

test('the style colours are the drawn ones, and a change reaches the text that shows them', () => {
  const design = { ink: '#ffffff', accent: '#b6c9a8', titleColor: '#f2f0e9' }
  expect(styleTabColors(design)).toEqual({ background: '#192922', text: '#ffffff', accent: '#f2f0e9' })
  expect(styleColorPatch('accent', '#000000', design)).toEqual({ accent: '#000000', titleColor: '#000000' })
  expect(styleColorPatch('text', '#000000', design)).toEqual({ ink: '#000000' })
  expect(styleColorPatch('text', 'red', design)).toBeNull()
})
