import { Copy, Trash } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { FontSizeField } from '../../../kit/inspector/FontFields.tsx'
import { InspectorRow } from '../../../kit/inspector/InspectorRow.tsx'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { EditorColorField } from '../../../kit/inspector/SwatchColorField.tsx'
import { getFontInfo } from '../../../models/slide/fonts.ts'
import type { SlideLayer } from '../../../models/slide/slide-types.ts'
import { RichTextField } from '../canvas/RichTextField.tsx'
import { LAYER_TYPE_LABELS } from '../change-descriptions.ts'
import { useEditor } from '../editor-state.ts'
import { drawnElementSize, resizeText, writeElementText } from '../element-texts.ts'
import { FontPicker } from './FontPicker.tsx'

/** The tools of a layer. */
export function LayerInspector({ layer }: { layer: SlideLayer }): JSX.Element {
  const { t } = useLocale()
  const { slide, canAddLayer, colors, commands } = useEditor()
  const { seal, gesture } = commands
  const steps = { seal, gesture }
  const change = (patch: object) => commands.updateLayer(layer.id, patch)
  return (
    <section aria-label={t(LAYER_TYPE_LABELS[layer.type])}>
      <div className="inspector-texts-head">
        <h3>{t(LAYER_TYPE_LABELS[layer.type])}</h3>
        <IconButton
          size="compact"
          icon={Copy}
          label={t('Ebene duplizieren')}
          disabled={!canAddLayer}
          onClick={commands.duplicateSelection}
        />
        <IconButton
          size="compact"
          icon={Trash}
          label={t('Ebene löschen')}
          onClick={commands.removeSelection}
        />
      </div>
      {layer.type === 'text' && (
        <>
          <div className="inspector-text">
            <RichTextField
              label={t('Text')}
              value={layer.text}
              maxLength={500}
              onChange={(text) =>
                commands.changeSlide((current) => writeElementText(current, layer.id, text))
              }
            />
          </div>
          <FontPicker
            value={layer.font}
            label={t('Schrift')}
            sample={layer.text}
            onChange={(id) => {
              const { weights } = getFontInfo(id)
              commands.changeFont(id, weights.includes(layer.weight) ? layer.weight : weights[0]!)
            }}
          />
          <FontSizeField
            rowLabel={t('Größe')}
            label={t('Schriftgröße')}
            value={drawnElementSize(slide, layer.id)}
            {...steps}
            onChange={(size) => commands.changeSlide((current) => resizeText(current, layer.id, size))}
          />
        </>
      )}
      {layer.type !== 'image' && (
        <InspectorRow label={t('Farbe')}>
          <EditorColorField
            quick={0}
            value={layer.color}
            colors={colors.slide}
            {...steps}
            onChange={(color) => change({ color })}
          />
        </InspectorRow>
      )}
      <RangeRow
        label={t('Deckkraft')}
        display="%"
        min={0}
        max={100}
        step={5}
        value={Math.round(layer.opacity * 100)}
        {...steps}
        onChange={(percent) => change({ opacity: percent / 100 })}
      />
    </section>
  )
}
