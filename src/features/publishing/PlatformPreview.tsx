import './PlatformPreview.css'
import { Bookmark, ChevronLeft, ChevronRight, Heart, MessageCircle, Share2 } from 'lucide'
import { type JSX, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { useAnotherTry } from '../../clients/use-another-try.ts'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import {
  captionPreview,
  type InstagramMediaType,
  type PreviewTarget,
  previewTarget,
  safeRect,
} from '../../models/publishing/preview-targets.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { borrowCanvas, returnCanvas, showDrawing } from '../../render/canvas.ts'
import { drawInstagramSlide, drawPublishSlide } from '../../render/slide-renderer.ts'

export interface PreviewContent {
  slides: readonly Slide[]
  /** Places of those that the draft's own video shows, in its order. */
  film?: readonly number[]
  theme: string
  brand: string
  /** Of slides without a picture of their own. */
  image: string
  language: string
  instagramMediaType: InstagramMediaType
  /** As published, with their hashtags. */
  captions: { readonly tiktok: string; readonly instagram: string }
  title: string
  /** Names of the chosen accounts, by channel. */
  accounts: Readonly<Record<string, string | undefined>>
}

const percent = (part: number, whole: number) => `${(part / whole) * 100}%`

/** A slide in its platform's frame, with what the platform lays over it. */
export function PlatformPreview({ channel, ...content }: PreviewContent & { channel: string }): JSX.Element {
  const { t } = useLocale()
  const [chosen, setChosen] = useState(0)
  const [zones, setZones] = useState(true)
  const target = previewTarget(channel, content.instagramMediaType)
  const isVideo = target.platform === 'youtube' || target.id === 'instagram-reel'
  const film = isVideo ? content.film : undefined
  const count = (film ?? content.slides).length
  const index = Math.min(chosen, Math.max(0, count - 1))
  const isPortrait = target.height > target.width * 1.5
  const caption = captionPreview(
    content.captions[target.platform === 'instagram' ? 'instagram' : 'tiktok'],
    target,
  )
  const text = (
    <>
      {caption.visible}
      {caption.folded && (
        <>
          {' … '}
          <b>{t('mehr')}</b>
        </>
      )}
    </>
  )
  return (
    <section className="platform-preview" aria-label={t('Vorschau pro Plattform')}>
      <div
        className="platform-frame on-picture"
        style={{ aspectRatio: `${target.width} / ${target.height}` }}
      >
        <SlidePicture content={content} index={film?.[index] ?? index} target={target} />
        <span className="platform-count">
          {index + 1} / {count}
        </span>
        {zones && <SafeZones target={target} />}
        {isPortrait && (
          <>
            <span className="platform-actions" aria-hidden="true">
              {[Heart, MessageCircle, Bookmark, Share2].map((icon, place) => (
                <Icon key={place} icon={icon} size={18} />
              ))}
            </span>
            <p className="platform-caption">
              {content.accounts[channel] && <b>{content.accounts[channel]}</b>}
              {target.platform === 'youtube' && content.title && <span>{content.title}</span>}
              <span>{caption.visible ? text : t('Beschreibung und Hashtags')}</span>
            </p>
          </>
        )}
      </div>
      {!isPortrait && caption.visible && <p className="platform-feed-caption">{text}</p>}
      {caption.overLimit > 0 && (
        <p className="platform-over" role="status">
          {t('{count} Zeichen über dem Limit', { count: caption.overLimit })}
        </p>
      )}
      <div className="platform-bar">
        <IconButton
          icon={ChevronLeft}
          size="compact"
          label={t('Vorherige Slide')}
          disabled={index === 0}
          onClick={() => setChosen(index - 1)}
        />
        <IconButton
          icon={ChevronRight}
          size="compact"
          label={t('Nächste Slide')}
          disabled={index >= count - 1}
          onClick={() => setChosen(index + 1)}
        />
        <Checkbox checked={zones} onChange={setZones}>
          {t('Sicherheitszonen')}
        </Checkbox>
      </div>
    </section>
  )
}

function SlidePicture({
  content: { slides, theme, brand, image, language },
  index,
  target,
}: {
  content: PreviewContent
  index: number
  target: PreviewTarget
}) {
  const { t } = useLocale()
  const canvas = useRef<HTMLCanvasElement>(null)
  const slide = slides[index]
  const count = slides.length
  const isFeed = target.id === 'instagram-carousel'
  const { attempt, missed } = useAnotherTry()
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt draws it once more
  useEffect(() => {
    if (!slide) return
    let current = true
    const drawing = borrowCanvas()
    const draw = isFeed ? drawInstagramSlide : drawPublishSlide
    draw(drawing, slide, index, count, theme, brand, slide.image || image || undefined, language)
      .then(() => {
        if (current && canvas.current) showDrawing(drawing, canvas.current)
      })
      .catch(missed)
      .finally(() => returnCanvas(drawing))
    return () => {
      current = false
    }
  }, [slide, index, count, theme, brand, image, language, isFeed, attempt])
  return (
    <canvas
      ref={canvas}
      role="img"
      aria-label={t('Slide {index} von {count}', { index: index + 1, count })}
    />
  )
}

function SafeZones({ target }: { target: PreviewTarget }) {
  const { width, height } = target
  const { x, y, width: safeWidth, height: safeHeight } = safeRect(target)
  const bottom = y + safeHeight
  const right = x + safeWidth
  return (
    <span className="platform-zones" aria-hidden="true">
      <i style={{ inset: `0 0 auto 0`, height: percent(y, height) }} />
      <i style={{ inset: `auto 0 0 0`, height: percent(height - bottom, height) }} />
      <i
        style={{
          top: percent(y, height),
          right: 0,
          width: percent(width - right, width),
          height: percent(safeHeight, height),
        }}
      />
      <b
        style={{
          left: percent(x, width),
          top: percent(y, height),
          width: percent(safeWidth, width),
          height: percent(safeHeight, height),
        }}
      />
    </span>
  )
}
