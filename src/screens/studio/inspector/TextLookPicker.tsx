import './TextLookPicker.css'
import type { CSSProperties, JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import type { EditSteps } from '../../../kit/inspector/edit-steps.ts'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { TEXT_LOOK_CHOICES } from '../../../models/editor/text-look-choices.ts'
import type { TextLook } from '../../../models/slide/slide-types.ts'
import {
  inkForBox,
  isBoxedLook,
  TIKTOK_BOX_COLORS,
  TIKTOK_DEFAULT_BOX,
} from '../../../models/slide/text-looks.ts'

const SAMPLE = 'Aa'

/** The looks of a text, shown on the slide's photo. */
export function TextLookPicker({
  value,
  boxColor = TIKTOK_DEFAULT_BOX,
  amount = 1,
  image = '',
  onChange,
  onAmount,
  gesture,
}: {
  value: TextLook | 'mixed' | null
  boxColor?: string
  amount?: number
  image?: string
  onChange: (look: TextLook | null, options: { boxColor: string }) => void
  onAmount?: (amount: number) => void
  gesture?: EditSteps['gesture']
}): JSX.Element {
  const { t } = useLocale()
  const style = {
    '--look-image': image ? `url("${image.replaceAll('"', '%22')}")` : 'none',
    '--look-box': boxColor,
    '--look-ink': inkForBox(boxColor),
  } as CSSProperties
  return (
    <div className="look-picker" style={style}>
      <div role="radiogroup" aria-label={t('Look')} className="look-choices">
        {TEXT_LOOK_CHOICES.map(({ id, look, label }) => (
          <button
            key={id}
            type="button"
            role="radio"
            aria-checked={value === look}
            className="look-choice"
            data-look={id}
            onClick={() => value !== look && onChange(look, { boxColor })}
          >
            <span className="look-sample">
              <b>{SAMPLE}</b>
            </span>
            {t(label)}
          </button>
        ))}
      </div>
      {onAmount && value && value !== 'mixed' && (
        <RangeRow
          label={t('Stärke')}
          display="%"
          min={30}
          max={200}
          step={5}
          value={Math.round(amount * 100)}
          gesture={gesture}
          onChange={(percent) => onAmount(percent / 100)}
        />
      )}
      {isBoxedLook(value) && (
        <div role="group" aria-label={t('Boxfarbe')} className="look-boxes">
          {TIKTOK_BOX_COLORS.map(({ box }) => (
            <button
              key={box}
              type="button"
              className="swatch-dot"
              style={{ background: box }}
              aria-label={t('Boxfarbe {color}', { color: box.toUpperCase() })}
              aria-pressed={box === boxColor}
              onClick={() => onChange(value as TextLook, { boxColor: box })}
            />
          ))}
        </div>
      )}
    </div>
  )
}
