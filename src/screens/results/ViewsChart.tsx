import './ViewsChart.css'
import { type JSX, type KeyboardEvent, type MouseEvent, type PointerEvent, useId, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { OpenPublication } from '../../features/frame/screen-props.ts'
import {
  formatCompact,
  formatNumber,
  formatShortDate,
  formatTimes,
} from '../../features/results/results-format.ts'
import { isFiniteNumber } from '../../models/core/numbers.ts'
import type { Hero } from '../../models/results/hero.ts'
import { PLATFORM_IDS, PLATFORM_NAMES } from '../../models/results/result-types.ts'
import type { ResultsFilters } from '../../models/results/results-model.ts'
import { type ChartLayout, type ChartMarker, type ChartPoint, chartLayout } from './chart-layout.ts'

const HEIGHT = 176
/** How near the pointer must come to a post. */
const REACH = 16
const TIP_HALF = 100

const MARKER_LABELS: Record<ChartMarker['kind'], string> = {
  schedule: 'Zeitplan der Automation geändert',
  reconnect: 'Kanal verbunden',
}

interface ViewsChartProps {
  hero: Hero
  platform: ResultsFilters['platform']
  nowMs: number
  markers: readonly ChartMarker[]
  onOpen: OpenPublication
}

/** One dot per post, to be read with the pointer, the arrow keys or a screen reader. */
export function ViewsChart({ hero, platform, nowMs, markers, onOpen }: ViewsChartProps): JSX.Element | null {
  const { t } = useLocale()
  const [width, setWidth] = useState(640)
  const [active, setActive] = useState<{ of: string; index: number; shown: boolean } | null>(null)
  const tipId = useId()

  /** The chart fills its box from the first frame on, also when there is one only later. */
  function followWidth(box: HTMLDivElement) {
    const measure = () => {
      if (box.clientWidth > 0) setWidth(box.clientWidth)
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(box)
    return () => observer.disconnect()
  }

  const layout = chartLayout(hero.chart, { nowMs, period: hero.period, width, height: HEIGHT, markers })
  if (!layout || layout.points.length < 2) return null
  const { points, ticks, plot, yOf } = layout
  // Other posts start without a chosen one. The same ones are measured again and again while somebody reads.
  const shownPosts = points.map(({ post }) => post.stableKey).join()
  const chosen = active?.of === shownPosts ? active : null
  const current = chosen ? points[chosen.index] : undefined
  const shown = chosen?.shown ? current : undefined
  const last = points.length - 1

  const show = (index: number) => setActive({ of: shownPosts, index, shown: true })
  const hide = () => setActive((known) => known && { ...known, shown: false })
  const open = (point: ChartPoint | undefined) => {
    if (point?.post.publicationId) onOpen(point.post.publicationId)
  }

  /** The post near the pointer, if any. */
  function pointAt({ currentTarget, clientX, clientY }: MouseEvent<SVGSVGElement>): number | undefined {
    const { left, top } = currentTarget.getBoundingClientRect()
    const distances = points.map(({ x, y }) => Math.hypot(x - clientX + left, y - clientY + top))
    const nearest = distances.indexOf(Math.min(...distances))
    return distances[nearest]! <= REACH ? nearest : undefined
  }

  function pointed(event: PointerEvent<SVGSVGElement>): void {
    if (event.pointerType === 'touch') return
    const index = pointAt(event)
    if (index === undefined) hide()
    else if (!chosen?.shown || chosen.index !== index) show(index)
  }

  /** A finger can't hover: its first tap tells, its second opens. */
  function clicked(event: MouseEvent<SVGSVGElement>): void {
    const index = pointAt(event)
    if (index === undefined) return
    if (chosen?.index === index) open(points[index])
    else show(index)
  }

  function pressed(event: KeyboardEvent<SVGSVGElement>): void {
    const steps: Record<string, number> = {
      Home: 0,
      End: last,
      ArrowRight: chosen ? Math.min(last, chosen.index + 1) : 0,
      ArrowLeft: chosen ? Math.max(0, chosen.index - 1) : last,
    }
    const next = steps[event.key]
    if (next !== undefined) {
      event.preventDefault()
      show(next)
      event.currentTarget.querySelectorAll<SVGElement>('.views-dot')[next]?.focus()
    } else if (event.key === 'Escape') hide()
    else if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault()
      open(current)
    }
  }

  const typical = platform !== 'all' && hero.typical !== null ? hero.typical : null
  const name = `${t('Aufrufe je Beitrag nach Veröffentlichungsdatum')}. ${t('Pfeiltasten wählen einen Beitrag.')}`
  return (
    <figure className="views-chart">
      <div ref={followWidth} className="views-plot">
        <svg
          width={width}
          height={HEIGHT}
          role="group"
          aria-label={name}
          onPointerMove={pointed}
          onPointerLeave={hide}
          onClick={clicked}
          onKeyDown={pressed}
        >
          {ticks.map(({ value, y }) => (
            <g key={value}>
              <line className="views-line" x1={plot.left} x2={plot.right} y1={y} y2={y} />
              <text className="views-tick" x={plot.left - 6} y={y} dy="0.35em" textAnchor="end">
                {formatCompact(value)}
              </text>
            </g>
          ))}
          {typical !== null && (
            <line
              className="views-typical"
              x1={plot.left}
              x2={plot.right}
              y1={yOf(typical)}
              y2={yOf(typical)}
            />
          )}
          {layout.markers.map(({ at, kind, label, x }) => (
            <g key={`${at}${kind}${label}`} className="views-marker">
              <title>
                {[formatShortDate(at, nowMs), t(MARKER_LABELS[kind]), label].filter(Boolean).join(' · ')}
              </title>
              <line x1={x} x2={x} y1={plot.top} y2={plot.bottom} />
              <circle cx={x} cy={plot.top} r={2.5} />
            </g>
          ))}
          {points.map((point, index) => (
            // biome-ignore lint/a11y/noInteractiveElementToNoninteractiveRole: a picture of one post, which arrow keys reach
            <circle
              key={point.post.stableKey}
              className="views-dot"
              data-channel={point.post.channel}
              data-young={point.young || undefined}
              data-strong={point.strong || undefined}
              data-active={index === chosen?.index || undefined}
              cx={point.x}
              cy={point.y}
              r={point.strong ? 5.5 : 4.2}
              role="img"
              tabIndex={index === (chosen?.index ?? last) ? 0 : -1}
              aria-label={pointLabel(point, nowMs, t)}
              aria-describedby={shown === point ? tipId : undefined}
              onFocus={() => show(index)}
              onBlur={hide}
            />
          ))}
        </svg>
        {shown && <PointTip id={tipId} point={shown} width={width} nowMs={nowMs} />}
      </div>
      <Legend layout={layout} nowMs={nowMs} hasTypical={typical !== null} />
    </figure>
  )
}

type Translate = ReturnType<typeof useLocale>['t']

function timesText({ post, young }: ChartPoint, t: Translate): string {
  if (isFiniteNumber(post.score)) return t('{x} typisch', { x: formatTimes(post.score) })
  return young ? t('Neu – jünger als 48 Std.') : ''
}

function pointLabel(point: ChartPoint, nowMs: number, t: Translate): string {
  const { post, views } = point
  const facts = [
    formatShortDate(post.publishedAt, nowMs),
    PLATFORM_NAMES[post.channel],
    t('{count} Aufrufe', { count: formatNumber(views) }),
    timesText(point, t),
  ]
  return facts.filter(Boolean).join(' · ')
}

function PointTip({
  id,
  point,
  width,
  nowMs,
}: {
  id: string
  point: ChartPoint
  width: number
  nowMs: number
}) {
  const { t } = useLocale()
  const { post, views, x, y } = point
  const title = (post.title || post.hook || '').slice(0, 90)
  const facts = [formatShortDate(post.publishedAt, nowMs), PLATFORM_NAMES[post.channel], timesText(point, t)]
  return (
    <div
      id={id}
      className="views-tip"
      role="tooltip"
      data-below={y < 84 || undefined}
      style={{ left: Math.min(Math.max(x, TIP_HALF), Math.max(TIP_HALF, width - TIP_HALF)), top: y }}
    >
      <strong>{t('{count} Aufrufe', { count: formatNumber(views) })}</strong>
      <span>{facts.filter(Boolean).join(' · ')}</span>
      {title && <span className="views-tip-title">{title}</span>}
    </div>
  )
}

function Legend({ layout, nowMs, hasTypical }: { layout: ChartLayout; nowMs: number; hasTypical: boolean }) {
  const { t } = useLocale()
  const { points, start, end } = layout
  const day = (ms: number) => formatShortDate(new Date(ms).toISOString(), nowMs)
  return (
    <figcaption className="views-caption">
      <span>{day(start)}</span>
      <ul>
        {PLATFORM_IDS.filter((id) => points.some(({ post }) => post.channel === id)).map((id) => (
          <li key={id} data-key={id}>
            {PLATFORM_NAMES[id]}
          </li>
        ))}
        {points.some(({ young }) => young) && <li data-key="young">{t('jünger als 48 Std.')}</li>}
        {points.some(({ strong }) => strong) && <li data-key="strong">{t('≥ 2× typisch')}</li>}
        {hasTypical && <li data-key="typical">{t('typischer Beitrag')}</li>}
        <li className="views-scale">{t('Aufrufe, logarithmisch')}</li>
      </ul>
      <span>{day(end)}</span>
    </figcaption>
  )
}
