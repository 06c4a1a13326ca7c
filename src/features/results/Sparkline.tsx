import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { ViewsPoint } from '../../models/results/result-types.ts'
import { formatCompact, formatShortDate } from './results-format.ts'

/** How one post's views grew, small enough to stand beside other numbers. */
export function Sparkline({
  series,
  width = 96,
  height = 28,
  label = '',
}: {
  series: readonly ViewsPoint[]
  width?: number
  height?: number
  label?: string
}): JSX.Element {
  const { t } = useLocale()
  if (series.length < 2) return <span aria-hidden="true">—</span>
  const views = series.map((point) => point.views)
  const lowest = Math.min(...views)
  const span = Math.max(...views) - lowest || 1
  const points = series.map(({ at, views: seen }, index) => ({
    at,
    seen,
    x: 2 + (index * (width - 4)) / (series.length - 1),
    y: height - 3 - ((seen - lowest) / span) * (height - 6),
  }))
  const last = points.at(-1)!
  return (
    <svg width={width} height={height} role="img" aria-label={label}>
      <polyline
        points={points.map(({ x, y }) => `${x.toFixed(1)},${y.toFixed(1)}`).join(' ')}
        fill="none"
        stroke="var(--accent)"
        strokeWidth={2}
        strokeLinecap="round"
        strokeLinejoin="round"
      />
      <circle cx={last.x} cy={last.y} r={3} fill="var(--accent)" stroke="var(--text)" strokeWidth={2} />
      {points.map(({ at, seen, x, y }) => (
        <circle key={at} cx={x} cy={y} r={7} fill="transparent">
          <title>{`${formatShortDate(at)}: ${t('{count} Aufrufe', { count: formatCompact(seen) })}`}</title>
        </circle>
      ))}
    </svg>
  )
}
