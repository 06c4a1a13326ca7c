import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { styleColorPatch, styleTabColors } from '../../../models/editor/slide-operations.ts'
import { useEditor } from '../editor-state.ts'
import { InlineColorPicker } from './InlineColorPicker.tsx'

const COLORS = [
  ['background', 'Hintergrund'],
  ['text', 'Textfarbe'],
  ['accent', 'Akzent'],
] as const

/** Layout and colours of the slide. */
export function LookTab(): JSX.Element {
  const { t } = useLocale()
  const { slide, commands } = useEditor()
  const colors = styleTabColors(slide.design)
  return (
    <CollapsibleSection title={t('Layout')} remember="ed.look.layout">
      {slide.design &&
        COLORS.map(([key, label]) => (
          <InlineColorPicker
            key={key}
            label={t(label)}
            value={colors[key]}
            onChange={(color) => {
              commands.seal()
              commands.updateDesign(styleColorPatch(key, color, slide.design) ?? {})
            }}
          />
        ))}
    </CollapsibleSection>
  )
}
