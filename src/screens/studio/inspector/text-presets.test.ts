import { expect, test } from 'vitest'
import { repairDesign } from '../../../models/slide/design-contract.ts'
import { activeTextPreset, TEXT_PRESETS, textPresetChanges } from './text-presets.ts'

for (const preset of TEXT_PRESETS) {
  test(`"${preset.label}" shows as chosen, whatever was chosen before`, () => {
    const before = textPresetChanges('title', TEXT_PRESETS.at(-1)!)
    const design = repairDesign({ ...before, ...textPresetChanges('title', preset) })!
    expect(activeTextPreset(design, 'title')).toBe(preset.id)
  })
}
