import './SwatchColorField.css'
import { Pipette } from 'lucide'
import { type JSX, type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { lowerCaseColor } from '../../models/slide/colors.ts'
import { leaveByEnter } from '../finish-typing.ts'
import { Popover } from '../floating/Popover.tsx'
import { Icon } from '../Icon.tsx'
import type { EditSteps } from './edit-steps.ts'
import { colorSwatches, parseHexColor } from './swatch-colors.ts'

interface ColorFieldProps extends EditSteps {
  value: string | null | undefined
  onChange: (color: string) => void
  colors?: readonly string[]
  label: string
}

/** A colour to type, to pick from swatches, or to choose freely. */
export function SwatchColorField({
  value,
  onChange,
  colors = [],
  label,
  gesture,
  seal,
  quick = 5,
  customLabel,
}: ColorFieldProps & {
  /** How many swatches stand beside the field. */
  quick?: number
  customLabel?: string
}): JSX.Element {
  const { t } = useLocale()
  const current = lowerCaseColor(value)
  const currentText = current?.toUpperCase() ?? ''
  const swatches = [...new Set(colors.map(parseHexColor).filter((color) => color !== null))]
  const opener = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const [typed, setTyped] = useState<string | null>(null)

  const pick = (color: string | null) => {
    if (!color || color === current) return
    seal?.()
    onChange(color)
  }
  const keyPressed = (event: KeyboardEvent<HTMLInputElement>) => {
    const field = event.currentTarget
    if (event.key === 'Enter') leaveByEnter(field)
    if (event.key !== 'Escape') return
    event.stopPropagation()
    setTyped(null)
    requestAnimationFrame(() => field.blur())
  }
  const dots = (shown: readonly string[]) =>
    shown.map((color) => (
      <button
        key={color}
        type="button"
        className="swatch-dot"
        style={{ background: color }}
        aria-label={`${label} ${color.toUpperCase()}`}
        aria-pressed={color === current}
        onClick={() => pick(color)}
      />
    ))

  return (
    <span className="swatch-field">
      {quick > 0 && <span className="swatch-field-quick">{dots(swatches.slice(0, quick))}</span>}
      <span className="swatch-field-box">
        <button
          ref={opener}
          type="button"
          className="swatch-field-current"
          style={{ background: current ?? 'transparent' }}
          aria-label={`${label}: ${currentText || '–'}`}
          aria-haspopup="dialog"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        />
        <input
          type="text"
          className="swatch-field-hex"
          aria-label={`${label} (Hex)`}
          autoComplete="off"
          spellCheck={false}
          value={typed ?? currentText}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => setTyped(event.target.value)}
          onBlur={() => {
            pick(parseHexColor(typed ?? ''))
            setTyped(null)
          }}
          onKeyDown={keyPressed}
        />
      </span>
      <Popover open={open} anchor={opener} label={label} onClose={() => setOpen(false)}>
        <div className="swatch-field-all">
          {dots(swatches)}
          <FreeColor
            color={current ?? '#ffffff'}
            label={customLabel ?? t('Eigene Farbe')}
            gesture={gesture}
            onChange={onChange}
          />
        </div>
      </Popover>
    </span>
  )
}

/** The system's colour chooser. React's change event is the input event: the native one says that it has closed. */
function FreeColor({
  color,
  label,
  gesture,
  onChange,
}: {
  color: string
  label: string
  gesture: EditSteps['gesture']
  onChange: (color: string) => void
}): JSX.Element {
  const input = useRef<HTMLInputElement>(null)
  const choosing = useRef(false)
  const end = () => {
    if (choosing.current) gesture?.end()
    choosing.current = false
  }
  const ended = useEffectEvent(end)
  useEffect(() => {
    const element = input.current
    const closed = () => ended()
    element?.addEventListener('change', closed)
    return () => {
      element?.removeEventListener('change', closed)
      ended()
    }
  }, [])

  return (
    <label className="swatch-field-custom" title={label}>
      <Icon icon={Pipette} size={14} />
      <input
        ref={input}
        type="color"
        aria-label={label}
        value={color}
        onChange={(event) => {
          if (!choosing.current) gesture?.begin()
          choosing.current = true
          onChange(event.target.value.toLowerCase())
        }}
        onBlur={end}
      />
    </label>
  )
}

/** The colour field of the editor: its swatches are those of the slide. */
export function EditorColorField({
  colors,
  label,
  ...field
}: Omit<ColorFieldProps, 'label'> & { label?: string; quick?: number }): JSX.Element {
  const { t } = useLocale()
  return <SwatchColorField {...field} label={label ?? t('Farbe')} colors={colorSwatches(colors)} />
}
