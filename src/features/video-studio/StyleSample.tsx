import { type JSX, useEffect, useRef } from 'react'
import type { TextStyle } from '../../models/video/text-styles.ts'
import { loadTypographyFonts } from '../../render/page-fonts.ts'
import { drawStyleSample } from '../../render/video/captions.ts'

/** A caption style in small. */
export function StyleSample({
  style,
  words,
  isKaraoke = false,
}: {
  style: TextStyle
  words: readonly string[]
  isKaraoke?: boolean
}): JSX.Element {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    let isOver = false
    const draw = () => {
      if (isOver || !canvas.current) return
      const spoken = isKaraoke ? ({ mode: 'karaoke', activeIndex: 0 } as const) : {}
      drawStyleSample(canvas.current, style, words, spoken)
    }
    draw()
    void loadTypographyFonts({ family: style.font, weight: style.weight }).then(draw)
    return () => {
      isOver = true
    }
  }, [style, words, isKaraoke])
  return (
    <span className="style-sample" aria-hidden="true">
      <canvas ref={canvas} width={208} height={116} />
    </span>
  )
}
