/*
 * Edits one colour through a button that opens a popover with a fixed palette and a field for the
 * code. What is being typed is kept apart from the colour in use and is passed on only when it is
 * a valid colour, on Enter or when the field loses focus. Palette presses and typed codes both end
 * in `apply`, which reports real changes only.
 */
import './InlineColorPicker.css'
import { type JSX, useId, useRef, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Popover } from '../../../kit/floating/Popover.tsx'
import { isColor } from '../../../models/slide/colors.ts'

/**
 * Keep these in lower case: they are compared with the lower-cased value, so an entry in capitals
 * would never show as chosen.
 */
const INLINE_PALETTE = [
  '#20214e',
  '#ffffff',
  '#2e2b28',
  '#c9c1b1',
  '#dfcbb7',
  '#9b9ba5',
  '#a85b40',
  '#5d6bff',
  '#5f8f72',
]

/** A colour from a small palette, or by its code. */
export function InlineColorPicker({
  label,
  value,
  onChange,
}: {
  /** Translated. */
  label: string
  value: string
  onChange: (color: string) => void
}): JSX.Element {
  const { t } = useLocale()
  const errorId = useId()
  const opener = useRef<HTMLButtonElement>(null)
  // Points at the one swatch that gets the focus when the popover opens.
  const palette = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  // Remembers next to the text which value it was typed against, so that outdated text can be told
  // apart.
  const [typed, setTyped] = useState({ value, text: value })
  // When the value changes from outside, the typed text is dropped without an effect. If '#20' was
  // typed against '#ffffff' and the value becomes '#5d6bff', the field shows '#5d6bff'.
  const text = typed.value === value ? typed.text : value
  const current = value.toLowerCase()
  // A colour outside the palette gives -1, which becomes 0, so the first swatch takes the focus.
  // It is not marked as pressed, because that compares the colour itself.
  const preset = Math.max(0, INLINE_PALETTE.indexOf(current))

  const apply = (color: string) => {
    // Stored under the new colour ahead of the parent's update, so the text already fits when that
    // value arrives.
    setTyped({ value: color, text: color })
    // The comparison also keeps Enter followed by a blur from reporting the same colour twice.
    if (isColor(color) && color !== value) onChange(color)
  }
  // Invalid text is not passed on. It stays in the field with the error message under it.
  const applyTyped = () => {
    if (isColor(text)) apply(text)
  }
  return (
    <>
      <button
        ref={opener}
        type="button"
        className="inline-color"
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => {
          // Half-typed text from the last time is thrown away when the opener is pressed.
          setTyped({ value, text: value })
          setOpen(!open)
        }}
      >
        <span className="inline-color-label">{label}</span>
        <span className="inline-color-value">
          <span className="inline-color-swatch" style={{ background: value }} />
          {value.toUpperCase()}
        </span>
      </button>
      <Popover
        open={open}
        anchor={opener}
        label={label}
        matchAnchorWidth
        exclusive
        initialFocus={palette}
        className="inline-color-popover"
        onClose={() => setOpen(false)}
      >
        <div role="group" aria-label={t('{label}: Farbpalette', { label })} className="inline-color-palette">
          {INLINE_PALETTE.map((color, index) => (
            <button
              key={color}
              ref={index === preset ? palette : undefined}
              type="button"
              className="swatch-dot"
              style={{ background: color }}
              aria-label={`${label} ${color}`}
              aria-pressed={color === current}
              onClick={() => apply(color)}
            />
          ))}
        </div>
        <label className="inline-color-hex">
          {t('Hex')}
          <input
            type="text"
            aria-label={t('{label}: Hex-Farbwert', { label })}
            aria-invalid={!isColor(text)}
            aria-describedby={isColor(text) ? undefined : errorId}
            maxLength={7}
            spellCheck={false}
            value={text}
            onChange={(event) => setTyped({ value, text: event.target.value })}
            onBlur={applyTyped}
            onKeyDown={(event) => {
              if (event.key !== 'Enter') return
              // Keeps Enter from submitting a form that may surround the field.
              event.preventDefault()
              applyTyped()
            }}
          />
        </label>
        {!isColor(text) && (
          <p id={errorId} className="inline-color-error">
            {t('Hex-Farbe mit sechs Zeichen, z. B. #202020.')}
          </p>
        )}
      </Popover>
    </>
  )
}
