import './brand-marks.css'
import type { IconNode } from 'lucide'
import { createElement, type JSX, useEffect, useState } from 'react'
import { trimmedLogoUrl } from '../render/trimmed-logo.ts'
import { shapesOf, svgPicture } from './icon-picture.ts'

/** A brand's round mark: its logo, else its initial. The name stands beside it. */
export function BrandAvatar({
  name = '',
  logo,
  className = 'av',
}: {
  name?: string
  logo?: string | null
  className?: string
}): JSX.Element {
  // Each answer remembers the logo it is about, so a former logo never shows.
  const [copy, setCopy] = useState({ of: '', url: '' })
  const [failed, setFailed] = useState('')

  useEffect(() => {
    if (!logo) return
    let current = true
    trimmedLogoUrl(logo).then((url) => current && setCopy({ of: logo, url }))
    return () => {
      current = false
    }
  }, [logo])

  if (!logo || failed === logo) {
    const [initial = '?'] = name.trim()
    return (
      <span className={className} aria-hidden="true">
        {initial.toUpperCase()}
      </span>
    )
  }
  const url = copy.of === logo ? copy.url : ''
  const pictureFailed = () => {
    if (url === logo) setFailed(logo)
    else setCopy({ of: logo, url: logo })
  }
  return (
    <span className={`${className} has-logo`} aria-hidden="true">
      {url && <img src={url} alt="" draggable={false} onError={pictureFailed} />}
    </span>
  )
}

const letters: Readonly<Record<string, string>> = { bluesky: 'bs', pinterest: 'P', linkedin: 'in' }

const PLAY: IconNode = [
  ['path', { d: 'M7 4.6v14.8a.8.8 0 0 0 1.2.7l11.9-7.4a.8.8 0 0 0 0-1.4L8.2 3.9a.8.8 0 0 0-1.2.7z' }],
]
const drawings: Readonly<Record<string, IconNode>> = {
  tiktok: [
    [
      'path',
      {
        d: 'M15.9 2.4c.4 2.8 2 4.5 4.8 4.7v3.5c-1.8.1-3.4-.4-4.8-1.4v6.3a6.2 6.2 0 1 1-7-6.2v3.6a2.7 2.7 0 1 0 3.4 2.6V2.4z',
      },
    ],
  ],
  instagram: [
    ['rect', { x: 3, y: 3, width: 18, height: 18, rx: 5, fill: 'none', stroke: 'currentColor' }],
    ['circle', { cx: 12, cy: 12, r: 4, fill: 'none', stroke: 'currentColor' }],
    ['circle', { cx: 17, cy: 7, r: 1.1 }],
  ],
}
const drawingOf = (id: string): IconNode => drawings[id] ?? PLAY
const LINE = 2.25

/** A publishing channel's mark, always in one colour. */
export function ChannelLogo({ id, small = false }: { id: string; small?: boolean }): JSX.Element {
  const size = small ? 12 : 16
  return (
    <span className={small ? `chlogo ${id} sm` : `chlogo ${id}`} aria-hidden="true">
      {letters[id] ?? (
        <svg
          width={size}
          height={size}
          viewBox="0 0 24 24"
          fill="currentColor"
          strokeWidth={LINE}
          aria-hidden="true"
        >
          {drawingOf(id).map(([tag, attributes], index) => createElement(tag, { key: index, ...attributes }))}
        </svg>
      )}
    </span>
  )
}

/** Each combination of channels is drawn once. */
const marks = new Map<string, string>()

function marksOf(ids: readonly string[], width: number): string {
  const key = ids.join()
  const known = marks.get(key)
  if (known) return known
  const shapes = ids.map(
    (id, index) => `<g transform="translate(${index * 40})">${shapesOf(drawingOf(id))}</g>`,
  )
  const picture = svgPicture(`<g fill="currentColor" stroke-width="${LINE}">${shapes.join('')}</g>`, 'text', {
    width,
  })
  marks.set(key, picture)
  return picture
}

/** Several channels as one small picture, for places with hundreds of them. */
export function ChannelMarks({ ids, label }: { ids: readonly string[]; label: string }): JSX.Element {
  const width = 40 * ids.length - 16
  return (
    <span
      className="channel-marks"
      role="img"
      aria-label={label}
      style={{ width: width / 2, backgroundImage: marksOf(ids, width) }}
    />
  )
}
