import { type JSX, useEffect, useState } from 'react'
import type { TextStyle } from '../../models/video/text-styles.ts'
import { loadTypographyFonts } from '../../render/page-fonts.ts'
import { drawStyleSample } from '../../render/video/captions.ts'

interface Sample {
  style: TextStyle
  words: readonly string[]
  isKaraoke?: boolean
}

function pictureOf({ style, words, isKaraoke }: Sample): string {
  const canvas = document.createElement('canvas')
  canvas.width = 208
  canvas.height = 116
  drawStyleSample(canvas, style, words, isKaraoke ? { mode: 'karaoke', activeIndex: 0 } : {})
  return canvas.toDataURL()
}

/** A caption style in small. A picture, since many canvases on a page slow down whatever is dragged beside them. */
export function StyleSample(sample: Sample): JSX.Element {
  const [picture, setPicture] = useState('')
  // Each change of the video makes new objects, and few of them another picture.
  const content = JSON.stringify(sample)
  useEffect(() => {
    const drawn: Sample = JSON.parse(content)
    let isOver = false
    const draw = () => isOver || setPicture(pictureOf(drawn))
    draw()
    void loadTypographyFonts({ family: drawn.style.font, weight: drawn.style.weight }).then(draw)
    return () => {
      isOver = true
    }
  }, [content])
  return (
    <span className="style-sample" aria-hidden="true">
      {picture && <img src={picture} alt="" draggable={false} />}
    </span>
  )
}
