import './shared-pieces.css'
import type { JSX } from 'react'
import { desktopBridge, runsInDesktop } from '../../../clients/desktop-bridge.ts'
import { LazySlidePreview } from '../../../features/slides/LazySlidePreview.tsx'
import type { Slide } from '../../../models/slide/slide-types.ts'

/** Only the desktop program posts by itself: it knows who is signed in. */
export function autopilotAvailable(): boolean {
  const { publishPublication, listAccountProfiles, inspectAccountProfile } = desktopBridge() ?? {}
  return runsInDesktop() && Boolean(publishPublication && listAccountProfiles && inspectAccountProfile)
}

/** One slide, drawn small. */
export function MiniSlide({
  slide,
  index = 0,
  total = 1,
  language,
}: {
  slide: Slide | null | undefined
  index?: number
  total?: number
  language?: string | null
}): JSX.Element {
  if (!slide) return <span className="mini-slide" />
  return (
    <LazySlidePreview
      className="mini-slide"
      slide={slide}
      index={index}
      total={total}
      language={language ?? undefined}
    />
  )
}
