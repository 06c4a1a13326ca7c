import './TextLookPicker.css'
import { ChevronDown, ChevronUp } from 'lucide'
import { type CSSProperties, type JSX, useId, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import type { EditSteps } from '../../../kit/inspector/edit-steps.ts'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { radioGroupKeys } from '../../../kit/radio-group-keys.ts'
import { LOOK_STRENGTH_SLIDERS, TEXT_LOOK_CHOICES } from '../../../models/editor/text-look-choices.ts'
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
  const drawerId = useId()
  // In the toolbar's small window, what can be adjusted is why it was opened.
  const [isOpen, setIsOpen] = useState(onAmount !== undefined)
  // A slide whose texts differ counts as plain.
  const { look, id: choice } =
    TEXT_LOOK_CHOICES.find((known) => known.look === value) ?? TEXT_LOOK_CHOICES[0]!
  const slider = onAmount || isBoxedLook(look) ? LOOK_STRENGTH_SLIDERS[choice] : undefined
  const style = {
    '--look-image': image ? `url("${image.replaceAll('"', '%22')}")` : 'none',
    '--look-box': boxColor,
    '--look-ink': inkForBox(boxColor),
  } as CSSProperties
  return (
    <div className="look-picker" style={style}>
      <div role="radiogroup" aria-label={t('Look')} className="look-choices" onKeyDown={radioGroupKeys}>
        {TEXT_LOOK_CHOICES.map(({ id, look: offered, label }) => (
          <button
            key={id}
            type="button"
            role="radio"
            aria-checked={value === offered}
            className="look-choice"
            data-look={id}
            onClick={() => value !== offered && onChange(offered, { boxColor })}
          >
            <span className="look-sample">
              <b>{SAMPLE}</b>
            </span>
            {t(label)}
          </button>
        ))}
      </div>
      {slider && (
        <>
          <Button
            look="plain"
            size="compact"
            trailing={isOpen ? ChevronUp : ChevronDown}
            aria-expanded={isOpen}
            aria-controls={drawerId}
            onClick={() => setIsOpen(!isOpen)}
          >
            {t('Anpassen')}
          </Button>
          <div id={drawerId} className="look-drawer" hidden={!isOpen}>
            {onAmount && (
              <RangeRow
                label={t(slider.label)}
                display="%"
                min={slider.min}
                max={slider.max}
                step={5}
                value={slider.shown(amount)}
                gesture={gesture}
                onChange={(percent) => onAmount(slider.amount(percent))}
              />
            )}
            {isBoxedLook(look) && (
              <div role="group" aria-label={t('Boxfarbe')} className="look-boxes">
                <span>{t('Boxfarbe')}</span>
                {TIKTOK_BOX_COLORS.map(({ box }) => (
                  <button
                    key={box}
                    type="button"
                    className="swatch-dot"
                    style={{ background: box }}
                    aria-label={t('Boxfarbe {color}', { color: box.toUpperCase() })}
                    aria-pressed={box === boxColor}
                    onClick={() => onChange(look, { boxColor: box })}
                  />
                ))}
              </div>
            )}
          </div>
        </>
      )}
    </div>
  )
}
