/*
 * Draws the current slide in the format of a chosen channel and shows the result with its size in
 * pixels. Each change of the slide or its look starts a new drawing on a borrowed canvas, and the
 * finished picture is then carried over to the visible one. The state goes from drawing to shown
 * or to an error, and a run that has been overtaken changes nothing any more.
 */
import './ChannelPreview.css'
import { type JSX, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Segmented } from '../../kit/Segmented.tsx'
import { messageOf } from '../../models/core/app-error.ts'
import { renderGeometry } from '../../models/slide/render-formats.ts'
import { borrowCanvas, returnCanvas, showDrawing } from '../../render/canvas.ts'
import { drawInstagramSlide, drawPublishSlide } from '../../render/slide-renderer.ts'
import { useEditor } from './editor-state.ts'

/**
 * TikTok and YouTube share one draw function. Switching between them changes the label but not the
 * effect's dependencies, so the picture stays without a new drawing.
 */
const FORMATS = [
  { value: 'tiktok', label: 'TikTok · 9:16', draw: drawPublishSlide },
  { value: 'instagram', label: 'Instagram · 4:5', draw: drawInstagramSlide },
  { value: 'youtube', label: 'YouTube · 9:16', draw: drawPublishSlide },
] as const

const FAILURE = 'Die Vorschau konnte nicht erstellt werden.'

/** The current slide, as each channel publishes it. */
export function ChannelPreview(): JSX.Element {
  const { t } = useLocale()
  const { slide, props } = useEditor()
  const { slides, slideIndex, theme, brand, studioImage } = props
  const { brand: name, language } = brand
  const [format, setFormat] = useState<(typeof FORMATS)[number]['value']>('tiktok')
  // The find cannot miss, because the type of format is made from the values in FORMATS.
  const { label, draw } = FORMATS.find(({ value }) => value === format)!
  const { width, height } = renderGeometry(format)
  const canvas = useRef<HTMLCanvasElement>(null)
  const [state, setState] = useState<'drawing' | 'shown' | { error: string }>('drawing')
  const { length } = slides

  useEffect(() => {
    // Drawings may finish out of order. Each run has its own flag, so a slow, older one cannot
    // replace the picture or the error of a newer one.
    let isCurrent = true
    const drawing = borrowCanvas()
    setState('drawing')
    // The slide's own picture goes before the studio picture, which only fills in when the slide
    // has none.
    draw(drawing, slide, slideIndex, length, theme, name, slide.image || studioImage, language)
      .then(() => {
        // The visible canvas stays mounted while hidden, so the ref is missing only once the
        // preview has gone.
        if (!isCurrent || !canvas.current) return
        showDrawing(drawing, canvas.current)
        setState('shown')
      })
      .catch((error) => isCurrent && setState({ error: messageOf(error) || FAILURE }))
      .finally(() => returnCanvas(drawing))
    // A run cannot be stopped, only marked as overtaken. Its canvas goes back in the finally step,
    // after the drawing has ended, so it is not lent out again while still being drawn on.
    return () => {
      isCurrent = false
    }
  }, [draw, slide, slideIndex, length, theme, name, studioImage, language])

  return (
    <section className="channel-preview" aria-label={t('Kanalvorschau')}>
      <Segmented
        onPanel
        label={t('Format wählen')}
        options={FORMATS.map(({ value, label: text }) => ({ value, label: text }))}
        value={format}
        onChange={setFormat}
      />
      <p className="channel-preview-size">
        {width} × {height} {t('Pixel')}
        {format === 'youtube' && t(' · wird als Video mit allen Slides exportiert')}
      </p>
      <div className="channel-preview-picture" style={{ aspectRatio: `${width} / ${height}` }}>
        {state === 'drawing' && <p role="status">{t('Vorschau wird erstellt …')}</p>}
        {typeof state === 'object' && <p role="alert">{t(state.error)}</p>}
        <canvas
          ref={canvas}
          role="img"
          aria-label={t('{label}: Slide {index}', { label, index: slideIndex + 1 })}
          hidden={state !== 'shown'}
        />
      </div>
    </section>
  )
}
