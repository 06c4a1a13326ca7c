import { memo, useEffect, useRef } from 'react'
import type { TextValues } from '../locales/translate.ts'
import { firstWords } from '../models/slide/slide-words.ts'
import { createSlidePainter, type SlidePainter, type SlidePicture } from './slide-painter.ts'

export interface SlideCanvasProps extends SlidePicture {
  /** From `useLocale()`, so that the label follows the language. */
  t: (german: string, values?: TextValues) => string
  className?: string
}

/** Shows a slide. Everything in the interface that shows a rendered slide shows it through this. */
export const SlideCanvas = memo(function SlideCanvas({ t, className = '', ...picture }: SlideCanvasProps) {
  const element = useRef<HTMLCanvasElement>(null)
  const painter = useRef<SlidePainter>(null)

  useEffect(() => {
    const started = createSlidePainter(element.current!)
    painter.current = started
    return () => started.stop()
  }, [])

  // After every render: the painter knows what makes a difference.
  useEffect(() => painter.current?.show(picture))

  const label = t('Slide {n}: {title}', {
    n: (picture.index ?? 0) + 1,
    title: firstWords(picture.slide),
  })
  return <canvas ref={element} className={className} role="img" aria-label={label} />
})
