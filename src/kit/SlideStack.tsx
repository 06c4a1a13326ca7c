import './SlideStack.css'
import type { JSX } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'

const samples = [
  { look: 'ink', label: 'Weniger ist mehr' },
  { look: 'violet', label: 'POV: Morgen' },
  { look: 'paper', label: '10-Min-Reset' },
]

/** Three fanned sample slides, the only picture of an empty state. */
export function SlideStack({
  labels = true,
  className,
}: {
  labels?: boolean
  className?: string
}): JSX.Element {
  const { t } = useLocale()
  return (
    <div className={className ? `ds-stack ${className}` : 'ds-stack'} aria-hidden="true">
      {samples.map(({ look, label }) => (
        <div key={look} className={`slide-stack-slide slide-stack-${look}`}>
          {labels && <span>{t(label)}</span>}
        </div>
      ))}
    </div>
  )
}
