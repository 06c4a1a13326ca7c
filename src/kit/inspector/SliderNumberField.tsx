import './SliderNumberField.css'
import {
  type CSSProperties,
  type JSX,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
} from 'react'
import { clamp } from '../../models/core/numbers.ts'
import { InspectorRow } from './InspectorRow.tsx'
import { type NumberFieldProps, ScrubNumberField } from './ScrubNumberField.tsx'

type RangeProps = NumberFieldProps & { min: number; max: number }

/** A slider with its number beside it. */
export function SliderNumberField(props: RangeProps): JSX.Element {
  const { value, onChange, gesture, seal, min, max, step = 1, scale = 1, disabled, ariaLabel } = props
  const shown = typeof value === 'number' && Number.isFinite(value) ? value * scale : min
  const filled = max > min ? clamp((shown - min) / (max - min), 0, 1) : 0
  const dragging = useRef(false)
  /** What a finger has set by coming down. Until it slides or lifts, it may as well scroll the page. */
  const landing = useRef<{ value?: number } | null>(null)

  const begin = ({ pointerType }: PointerEvent) => {
    landing.current = pointerType === 'touch' ? {} : null
    if (!dragging.current) gesture?.begin()
    dragging.current = true
  }
  const changed = (value: number) => {
    if (landing.current && landing.current.value === undefined) {
      landing.current.value = value
      return
    }
    landing.current = null
    onChange(value)
  }
  const lifted = () => {
    const value = landing.current?.value
    if (value !== undefined) onChange(value)
    end()
  }
  const end = () => {
    landing.current = null
    if (dragging.current) gesture?.end()
    dragging.current = false
  }
  const removed = useEffectEvent(end)
  useEffect(() => () => removed(), [])

  return (
    <span className="slider-field">
      <input
        type="range"
        className="slider-field-range"
        style={{ '--slider-filled': `${filled * 100}%` } as CSSProperties}
        aria-label={ariaLabel}
        min={min}
        max={max}
        step={step}
        disabled={disabled}
        value={shown}
        onChange={(event) => changed(event.target.valueAsNumber / scale)}
        onPointerDown={begin}
        onPointerUp={lifted}
        onPointerCancel={end}
        onLostPointerCapture={end}
        onBlur={end}
        onKeyDown={() => seal?.()}
      />
      <ScrubNumberField {...props} />
    </span>
  )
}

/** A labelled slider. */
export function RangeRow({
  label,
  display = '',
  ariaLabel = label,
  className,
  children,
  ...range
}: Omit<RangeProps, 'unit'> & {
  label: string
  /** The value as text: its unit is shown behind the number. */
  display?: string
  children?: ReactNode
}): JSX.Element {
  const unit = display.match(/[^\d.,\s-]+(?=\s*$)/)?.[0]
  return (
    <InspectorRow label={label} className={className}>
      <SliderNumberField {...range} unit={unit} ariaLabel={ariaLabel} />
      {children}
    </InspectorRow>
  )
}
