import type { CSSProperties, JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { EditSteps } from '../../kit/inspector/edit-steps.ts'
import { ScrubNumberField } from '../../kit/inspector/ScrubNumberField.tsx'
import { clamp } from '../../models/core/numbers.ts'

/** How long the texts of a slide take to come and to go, on the time that the slide has. */
export function TextInOutHandles({
  runMs,
  inMs,
  outMs,
  gesture,
  onChange,
}: {
  runMs: number
  inMs: number
  outMs: number
  gesture: EditSteps['gesture']
  onChange: (slot: 'in' | 'out', ms: number) => void
}): JSX.Element {
  const { t } = useLocale()
  const longest = Math.max(300, Math.min(1500, Math.floor(runMs / 2)))
  const share = (ms: number) => `${(100 * Math.min(ms, runMs)) / runMs}%`
  const handle = (slot: 'in' | 'out', value: number, msOf: (value: number) => number) => (
    <input
      type="range"
      aria-label={t(slot === 'in' ? 'Rein' : 'Raus')}
      min={0}
      max={runMs}
      step={50}
      value={value}
      onPointerDown={gesture?.begin}
      onPointerUp={gesture?.end}
      onPointerCancel={gesture?.end}
      onChange={(event) => onChange(slot, Math.min(longest, msOf(event.target.valueAsNumber)))}
    />
  )
  const field = (slot: 'in' | 'out', ms: number) => (
    <ScrubNumberField
      label={t(slot === 'in' ? 'Rein' : 'Raus')}
      unit="s"
      min={0}
      max={longest / 1000}
      step={0.05}
      value={ms / 1000}
      gesture={gesture}
      onChange={(seconds) => onChange(slot, Math.round(clamp(seconds * 1000, 0, longest)))}
    />
  )
  const track = { '--text-in': share(inMs), '--text-out': share(outMs) } as CSSProperties
  return (
    <div className="text-handles">
      <div className="text-handles-track" style={track}>
        {handle('in', inMs, (value) => value)}
        {handle('out', runMs - outMs, (value) => runMs - value)}
      </div>
      <div className="text-handles-fields">
        {field('in', inMs)}
        {field('out', outMs)}
      </div>
    </div>
  )
}
