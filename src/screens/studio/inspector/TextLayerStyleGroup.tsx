import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { CollapsibleSection } from '../../../kit/inspector/CollapsibleSection.tsx'
import { InspectorRow } from '../../../kit/inspector/InspectorRow.tsx'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { EditorColorField } from '../../../kit/inspector/SwatchColorField.tsx'
import { SwitchRow } from '../../../kit/inspector/SwitchRow.tsx'
import { roundTo } from '../../../models/core/numbers.ts'
import { textLayerStyle } from '../../../models/slide/slide-schema.ts'
import type { TextLayer } from '../../../models/slide/slide-types.ts'
import { useEditor } from '../editor-state.ts'

/** Distances and outline of a text layer. */
export function TextLayerStyleGroup({ layer }: { layer: TextLayer }): JSX.Element {
  const { t } = useLocale()
  const { colors, commands } = useEditor()
  const { seal, gesture } = commands
  const steps = { seal, gesture }
  const style = textLayerStyle(layer)
  const change = (patch: Partial<TextLayer>) => commands.updateLayer(layer.id, patch)
  return (
    <CollapsibleSection title={t('Textstil')} remember="ed.layer.style">
      {layer.look && (
        <p className="inspector-note">{t('Der TikTok-Look legt Abstand und Kontur selbst fest.')}</p>
      )}
      <RangeRow
        label={t('Zeilenhöhe')}
        min={0.8}
        max={2.4}
        step={0.05}
        value={style.lineHeight}
        {...steps}
        onChange={(lineHeight) => change({ lineHeight: roundTo(lineHeight, 2) })}
      />
      <RangeRow
        label={t('Zeichenabstand')}
        display="%"
        min={-10}
        max={50}
        value={Math.round(style.letterSpacing * 100)}
        {...steps}
        onChange={(percent) => change({ letterSpacing: roundTo(percent / 100, 2) })}
      />
      <SwitchRow
        label={t('Kontur')}
        ariaLabel={t('Kontur der Textebene')}
        checked={style.strokeWidth > 0}
        seal={seal}
        onChange={(isOn) =>
          change(isOn ? { strokeWidth: 0.06, strokeColor: style.strokeColor } : { strokeWidth: 0 })
        }
      />
      {style.strokeWidth > 0 && (
        <>
          <RangeRow
            label={t('Konturstärke')}
            display="%"
            min={1}
            max={25}
            value={Math.round(style.strokeWidth * 100)}
            {...steps}
            onChange={(percent) => change({ strokeWidth: roundTo(percent / 100, 3) })}
          />
          <InspectorRow label={t('Konturfarbe')}>
            <EditorColorField
              quick={0}
              label={t('Konturfarbe')}
              value={style.strokeColor}
              colors={colors.slide}
              {...steps}
              onChange={(strokeColor) => change({ strokeColor })}
            />
          </InspectorRow>
        </>
      )}
    </CollapsibleSection>
  )
}
