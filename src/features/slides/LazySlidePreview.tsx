import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useAnotherTry } from '../../clients/use-another-try.ts'
import { useNearViewport } from '../../kit/use-near-viewport.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { SlideCanvas } from '../../render/SlideCanvas.tsx'

/** A small slide that is drawn once it comes near the visible part of the page. */
export function LazySlidePreview({
  slide,
  index = 0,
  total = 1,
  brand = '',
  language = 'de',
  className,
}: {
  slide: Slide
  index?: number
  total?: number
  brand?: string
  language?: string
  className?: string
}) {
  const { t } = useLocale()
  const { attempt, missed } = useAnotherTry()
  const [box, near] = useNearViewport<HTMLSpanElement>()
  return (
    <span ref={box} className={className}>
      {near && (
        <SlideCanvas
          key={attempt}
          t={t}
          slide={slide}
          index={index}
          total={total}
          theme="photo"
          image={slide.image}
          brand={brand}
          language={language}
          thumbnail
          onError={missed}
        />
      )}
    </span>
  )
}
