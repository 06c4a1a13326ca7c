import { ChevronLeft, ChevronRight, ImageOff } from 'lucide'
import { type JSX, type KeyboardEvent, useEffect, useRef, useState, type WheelEvent } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import type { ReferenceFile } from '../../models/references/reference-files.ts'
import { CARD_SIZES, preloadSlide, watchForSlide } from './picture-loading.ts'

const MOST_DOTS = 10
/** A dot and the gap beside it, as the styles draw them. */
const DOT_PX = 9
/** A pointer that stays this long wants to see more; cards that scroll by below it don't count. */
const RESTING_MS = 100
const SWIPE = { leastPx: 18, overVertical: 1.5, everyMs: 320 }

/** A post's slides, to leaf through in place. */
export function SlideCarousel({
  slides,
  title,
  onOpen,
  priority = false,
}: {
  slides: readonly ReferenceFile[]
  title: string
  onOpen: () => void
  /** Among the first on the page. */
  priority?: boolean
}): JSX.Element {
  const { t } = useLocale()
  const shown = `${slides[0]?.url} ${slides.length}`
  const [place, setPlace] = useState({ of: shown, index: 0, failed: [] as string[] })
  if (place.of !== shown) setPlace({ of: shown, index: 0, failed: [] })
  const lastSwipe = useRef(0)
  const resting = useRef(0)
  const total = slides.length
  const index = Math.min(place.index, total - 1)
  const slide = slides[index]!
  const isMissing = place.failed.includes(slide.url)
  const position = t('Slide {index} von {total}', { index: index + 1, total })

  useEffect(() => {
    if (!isMissing) return
    return watchForSlide(slide.url, () =>
      setPlace((now) => ({ ...now, failed: now.failed.filter((url) => url !== slide.url) })),
    )
  }, [isMissing, slide.url])

  const preloadAround = (at: number) => {
    for (const near of [slides[at - 1], slides[at + 1]]) if (near) preloadSlide(near.url)
  }
  const step = (by: number) => {
    const next = Math.max(0, Math.min(index + by, total - 1))
    setPlace({ ...place, index: next })
    preloadAround(next)
  }
  const keyPressed = (event: KeyboardEvent) => {
    const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!by || !slides[index + by]) return
    event.preventDefault()
    event.stopPropagation()
    step(by)
  }
  const swiped = ({ deltaX, deltaY, timeStamp }: WheelEvent) => {
    const isSideways =
      Math.abs(deltaX) >= SWIPE.leastPx && Math.abs(deltaX) >= SWIPE.overVertical * Math.abs(deltaY)
    if (total < 2 || !isSideways || timeStamp - lastSwipe.current < SWIPE.everyMs) return
    lastSwipe.current = timeStamp
    step(deltaX > 0 ? 1 : -1)
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: arrow keys and swipes only repeat what its buttons do
    <div
      className="carousel"
      onKeyDown={keyPressed}
      onWheel={swiped}
      onPointerEnter={() => {
        resting.current = window.setTimeout(() => preloadAround(index), RESTING_MS)
      }}
      onPointerLeave={() => clearTimeout(resting.current)}
    >
      <button
        type="button"
        className="carousel-open"
        aria-label={[t('Slideshow ansehen: {title}', { title }), total > 1 && position]
          .filter(Boolean)
          .join(' · ')}
        onClick={onOpen}
      >
        {isMissing ? (
          <MissingPicture title={t('Bild gerade nicht verfügbar')} />
        ) : (
          <ThumbnailImage
            key={slide.url}
            src={slide.url}
            sizes={CARD_SIZES}
            alt={position}
            loading={index === 0 && !priority ? 'lazy' : 'eager'}
            fetchPriority={index > 0 ? 'low' : priority ? 'high' : 'auto'}
            onError={() => setPlace((now) => ({ ...now, failed: [...now.failed, slide.url] }))}
          />
        )}
      </button>
      {index > 0 && (
        <button
          type="button"
          className="carousel-step carousel-back"
          aria-label={t('Vorherige Slide')}
          onClick={() => step(-1)}
        >
          <Icon icon={ChevronLeft} size={16} />
        </button>
      )}
      {index < total - 1 && (
        <button
          type="button"
          className="carousel-step carousel-on"
          aria-label={t('Nächste Slide')}
          onClick={() => step(1)}
        >
          <Icon icon={ChevronRight} size={16} />
        </button>
      )}
      {total > 1 && (
        <span className="carousel-place" aria-hidden="true">
          {total > MOST_DOTS ? (
            <span className="carousel-counter">
              {index + 1}/{total}
            </span>
          ) : (
            <span
              className="carousel-dots"
              style={{ width: DOT_PX * total, backgroundPositionX: `${DOT_PX * index}px, 0` }}
            />
          )}
        </span>
      )}
    </div>
  )
}

/** Stands where a slide can't be shown. The title comes translated. */
export function MissingPicture({ title }: { title: string }): JSX.Element {
  const { t } = useLocale()
  return (
    <span className="carousel-missing">
      <Icon icon={ImageOff} size={20} />
      <strong>{title}</strong>
      {t('Original auf TikTok ansehen')}
    </span>
  )
}
