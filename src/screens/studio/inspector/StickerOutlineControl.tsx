/*
 * Edits a sticker's outline through a choice of none, white or black, with rows for width and
 * colour while an outline is present. It keeps no state: the current values are derived from the
 * layer on each render, and every change goes back to the caller as a partial layer.
 */
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import type { EditSteps } from '../../../kit/inspector/edit-steps.ts'
import { InspectorRow } from '../../../kit/inspector/InspectorRow.tsx'
import { SegmentedControl } from '../../../kit/inspector/SegmentedControl.tsx'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { EditorColorField } from '../../../kit/inspector/SwatchColorField.tsx'
import type { ImageLayer } from '../../../models/slide/slide-types.ts'
import {
  normalizeStickerStyle,
  STICKER_OUTLINE_DEFAULT,
  STICKER_OUTLINE_MAX,
} from '../../../models/slide/stickers.ts'

/**
 * 'none' is no colour but stands for a width of zero; the other ids are written to the layer as
 * they are.
 */
const OUTLINES = [
  ['none', 'Aus'],
  ['#ffffff', 'Weiß'],
  ['#111111', 'Schwarz'],
] as const

/** The edge around a sticker, as if it were cut out of paper. */
export function StickerOutlineControl({
  layer,
  onChange,
  colors,
  custom = true,
  seal,
  gesture,
}: EditSteps & {
  layer: ImageLayer
  onChange: (changes: Partial<ImageLayer>) => void
  /**
   * Used by the colour row only, so it has no effect while custom is false.
   */
  colors: readonly string[]
  /** Offers colours of one's own. */
  custom?: boolean
}): JSX.Element {
  const { t } = useLocale()
  const { outlineWidth = 0, outlineColor = '#ffffff' } = normalizeStickerStyle(layer)
  // A width of 4 with '#ff0000' matches no entry, so no segment is marked.
  const current = outlineWidth === 0 ? 'none' : OUTLINES.find(([id]) => id === outlineColor)?.[0]
  // Choosing none changes the width alone. Choosing a colour keeps a present width, so 6 stays 6,
  // and a width of 0 becomes the default.
  return (
    <div className="sticker-outline">
      <SegmentedControl
        label={t('Sticker-Rand')}
        options={OUTLINES.map(([value, label]) => ({ value, label: t(label) }))}
        value={current ?? null}
        seal={seal}
        onChange={(choice) =>
          onChange(
            choice === 'none'
              ? { outlineWidth: 0 }
              : { outlineWidth: outlineWidth || STICKER_OUTLINE_DEFAULT, outlineColor: choice },
          )
        }
      />
      {outlineWidth > 0 && (
        <RangeRow
          label={t('Randstärke')}
          ariaLabel={t('Stärke des Sticker-Rands')}
          display="px"
          min={2}
          max={STICKER_OUTLINE_MAX}
          value={outlineWidth}
          seal={seal}
          gesture={gesture}
          onChange={(width) => onChange({ outlineWidth: width })}
        />
      )}
      {outlineWidth > 0 && custom && (
        <InspectorRow label={t('Randfarbe')}>
          <EditorColorField
            quick={0}
            value={outlineColor}
            colors={colors}
            seal={seal}
            gesture={gesture}
            onChange={(color) => onChange({ outlineColor: color })}
          />
        </InspectorRow>
      )}
    </div>
  )
}
