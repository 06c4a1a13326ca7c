import './brand-marks.css'
import { type JSX, useEffect, useState } from 'react'
import { trimmedLogoUrl } from '../render/trimmed-logo.ts'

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

/** A publishing channel's mark, always in one colour. */
export function ChannelLogo({ id, small = false }: { id: string; small?: boolean }): JSX.Element {
  const size = small ? 12 : 16
  return (
    <span className={small ? `chlogo ${id} sm` : `chlogo ${id}`} aria-hidden="true">
      {letters[id] ?? (
        <svg width={size} height={size} viewBox="0 0 24 24" fill="currentColor" aria-hidden="true">
          <ChannelDrawing id={id} />
        </svg>
      )}
    </span>
  )
}

/** Several channels as one small drawing, for places with hundreds of them. */
export function ChannelMarks({ ids, label }: { ids: readonly string[]; label: string }): JSX.Element {
  const width = 40 * ids.length - 16
  return (
    <svg
      className="channel-marks"
      width={width / 2}
      height={12}
      viewBox={`0 0 ${width} 24`}
      fill="currentColor"
      role="img"
      aria-label={label}
    >
      {ids.map((id, index) => (
        <g key={id} transform={`translate(${index * 40})`}>
          <ChannelDrawing id={id} />
        </g>
      ))}
    </svg>
  )
}

function ChannelDrawing({ id }: { id: string }): JSX.Element {
  if (id === 'tiktok') {
    return (
      <path d="M15.9 2.4c.4 2.8 2 4.5 4.8 4.7v3.5c-1.8.1-3.4-.4-4.8-1.4v6.3a6.2 6.2 0 1 1-7-6.2v3.6a2.7 2.7 0 1 0 3.4 2.6V2.4z" />
    )
  }
  if (id === 'instagram') {
    return (
      <g fill="none" stroke="currentColor" strokeWidth="2.25">
        <rect x="3" y="3" width="18" height="18" rx="5" />
        <circle cx="12" cy="12" r="4" />
        <circle cx="17" cy="7" r="0.6" fill="currentColor" strokeWidth="1" />
      </g>
    )
  }
  return <path d="M7 4.6v14.8a.8.8 0 0 0 1.2.7l11.9-7.4a.8.8 0 0 0 0-1.4L8.2 3.9a.8.8 0 0 0-1.2.7z" />
}
