/*
 * Paints the project onto a canvas of fixed width, outside React's rendering. An effect builds a
 * frame reader for the project, draws once, and then draws again whenever the playhead reports a
 * change. A new project, new assets or another height tears this down and sets it up afresh. Until
 * there are assets, a status text stands over the empty canvas.
 */
import './VideoPreview.css'
import { type JSX, useEffect, useRef } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { resolveCaptions } from '../../models/video/captions/resolved-captions.ts'
import { createFrameReader } from '../../models/video/video-frame.ts'
import { EXPORT_PRESETS, type VideoProject } from '../../models/video/video-project.ts'
import { loadCaptionFonts } from '../../render/video/captions.ts'
import { drawPreviewFrame } from '../../render/video/video-renderer.ts'
import type { Playhead } from './playhead.ts'
import { PREVIEW_WIDTH, type Stills } from './use-stills.ts'

/** The frame under the playhead, as the exported video will show it. */
export function VideoPreview({
  project,
  stills: { assets, rendering },
  playhead,
}: {
  project: VideoProject
  stills: Stills
  playhead: Playhead
}): JSX.Element {
  const { t } = useLocale()
  const canvas = useRef<HTMLCanvasElement>(null)
  const preset = EXPORT_PRESETS[project.export.preset]
  // Keeps the proportions of the export: a preset of 1080 by 1920 at a preview width of 360 would
  // give 640.
  const height = Math.round((PREVIEW_WIDTH * preset.height) / preset.width)

  useEffect(() => {
    const ctx = canvas.current?.getContext('2d')
    if (!ctx || assets.size === 0) return
    const captions = project.captions.enabled ? resolveCaptions(project) : []
    const readFrame = createFrameReader(project, { captions })
    // Matches no frame number, so the first draw gets past the comparison below.
    let drawn = -1
    const draw = () => {
      const frame = readFrame(playhead.ms)
      // Several playhead positions can fall within one frame, which needs painting once.
      if (frame.frame === drawn) return
      drawn = frame.frame
      drawPreviewFrame(ctx, frame, project, assets, { width: PREVIEW_WIDTH, height })
    }
    draw()
    let isOver = false
    void loadCaptionFonts(project, captions).then(() => {
      if (isOver) return
      // The frame is the same but its caption fonts have arrived; without this reset, draw would
      // return early.
      drawn = -1
      draw()
    })
    const unsubscribe = playhead.subscribe(draw)
    return () => {
      // The font promise cannot be cancelled, so this flag keeps it from drawing an outdated
      // project over its successor.
      isOver = true
      unsubscribe()
    }
  }, [project, assets, playhead, height])

  return (
    <div className="video-preview" style={{ aspectRatio: `${preset.width} / ${preset.height}` }}>
      <canvas
        ref={canvas}
        width={PREVIEW_WIDTH}
        height={height}
        role="img"
        aria-label={t('Video-Vorschau')}
      />
      {assets.size === 0 && (
        <p role="status">{rendering > 0 ? `${t('Vorschau')} …` : t('Vorschau nicht verfügbar')}</p>
      )}
    </div>
  )
}
