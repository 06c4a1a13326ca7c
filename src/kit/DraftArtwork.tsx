import './DraftArtwork.css'
import { Image } from 'lucide'
import { type JSX, memo, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { subscribeChanges } from '../clients/live-events.ts'
import type { DraftCard } from '../models/drafts/draft-card.ts'
import { draftDisplayTitle } from '../models/drafts/draft-presentation.ts'
import { firstWords } from '../models/slide/slide-words.ts'
import { cachedThumbnail, type Thumbnail } from '../render/thumbnail-queue.ts'
import { type PreviewDraft, previewKey, renderPreview, slidesOf } from './draft-preview.ts'
import { Icon } from './Icon.tsx'
import { Spinner } from './Spinner.tsx'
import { hasPicture, keepPicture, takePicture } from './shown-pictures.ts'
import { useNearViewport } from './use-near-viewport.ts'
import { usePreviewDraft } from './use-preview-draft.ts'

/** Up to this width a waiting preview has no room for words. */
const wordlessWidthPx = 64

/** A real preview of one slide, drawn when it comes into view. Of a card, the slide is read then. */
export const DraftArtwork = memo(function DraftArtwork({
  draft: source,
  slideIndex = 0,
  maxWidth = 320,
  eager = false,
}: {
  draft: PreviewDraft | DraftCard
  slideIndex?: number
  /** Pixels of the drawn preview. */
  maxWidth?: number
  /** Draws it at once, also while it is out of view. */
  eager?: boolean
}): JSX.Element {
  const { t } = useLocale()
  const index = Number.isInteger(slideIndex) && slideIndex >= 0 ? slideIndex : 0
  const width = Number.isFinite(maxWidth) && maxWidth > 0 ? maxWidth : 320
  const place = useRef<HTMLSpanElement>(null)
  /** The canvas in that place, and what it shows. */
  const picture = useRef<{ canvas: HTMLCanvasElement; name: string } | null>(null)
  const [box, near] = useNearViewport<HTMLSpanElement>('120px 0px', { once: false })
  const [attempt, setAttempt] = useState(0)
  const wanted = eager || near
  const { draft, unread } = usePreviewDraft(source, { index, wanted, attempt })
  const slide = draft && slidesOf(draft)[index]
  const key = draft ? previewKey(draft, index, width) : ''
  // Two slideshows may begin with the same slide: each has a picture of its own.
  const pictureName = `${source.id}|${key}`
  const [settled, setSettled] = useState(() =>
    hasPicture(pictureName) ? { key, ready: true } : { key: '', ready: false },
  )

  const ready = key !== '' && settled.key === key && settled.ready
  const failed =
    unread || (draft !== undefined && !slide) || (settled.key === key && key !== '' && !settled.ready)
  // Until a changed slide is drawn, its last picture stays; otherwise it would blink with every typed letter.
  const shown = settled.ready && !failed

  const show = (preview: Thumbnail) => {
    if (!place.current) return
    const canvas = picture.current?.canvas ?? document.createElement('canvas')
    canvas.width = preview.width
    canvas.height = preview.height
    canvas.getContext('2d')?.drawImage(preview.canvas, 0, 0)
    hang(canvas)
  }
  const hang = (canvas: HTMLCanvasElement) => {
    if (canvas.parentNode !== place.current) place.current?.replaceChildren(canvas)
    picture.current = { canvas, name: pictureName }
    setSettled((last) => (last.key === key && last.ready ? last : { key, ready: true }))
  }
  const showKnown = useEffectEvent(() => {
    const kept = picture.current ? undefined : takePicture(pictureName)
    if (kept) return hang(kept)
    const cached = cachedThumbnail(key)
    if (cached) show(cached)
    // Another preview has taken the picture meanwhile.
    else if (ready && picture.current?.name !== pictureName) setSettled({ key: '', ready: false })
  })
  const draw = useEffectEvent((isWanted: () => boolean) => {
    if (!draft || !slide || ready) return
    renderPreview({ draft, index, maxWidth: width, isWanted }).then(
      (preview) => {
        if (preview && isWanted()) show(preview)
      },
      () => {
        if (isWanted()) setSettled({ key, ready: false })
      },
    )
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key names everything that is drawn
  useLayoutEffect(() => showKnown(), [key])
  useLayoutEffect(
    () => () => {
      if (picture.current) keepPicture(picture.current.name, picture.current.canvas)
      picture.current = null
    },
    [],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useEffect(() => {
    if (!wanted) return
    let current = true
    draw(() => current)
    return () => {
      current = false
    }
  }, [key, wanted, attempt])

  const isOutOfReach = wanted && (unread || slide !== undefined) && failed
  useEffect(() => {
    if (!isOutOfReach) return
    // The service greets everyone when it is back.
    return subscribeChanges((frame) => {
      if (frame === 'hello') setAttempt((last) => last + 1)
    })
  }, [isOutOfReach])

  const title =
    (slide && firstWords(slide)) || (index === 0 ? draftDisplayTitle({ ...source }) : t('Leere Slide'))
  const label = t('Slide {n}: {title}', { n: index + 1, title })
  useLayoutEffect(() => {
    const canvas = picture.current?.canvas
    if (!canvas) return
    canvas.setAttribute('role', 'img')
    canvas.setAttribute('aria-label', label)
    canvas.toggleAttribute('data-shown', shown)
  })
  return (
    <span ref={box} className="draft-artwork" aria-busy={(wanted && !ready && !failed) || undefined}>
      <span ref={place} />
      {!shown && (failed || width > wordlessWidthPx) && (
        <span className="draft-artwork-note" role="status">
          <Icon icon={Image} size={18} />
          {failed && t('Vorschau nicht verfügbar')}
          {failed && <small>{t('Der gespeicherte Entwurf bleibt erhalten.')}</small>}
          {!failed && t(wanted ? 'Vorschau wird geladen …' : 'Vorschau lädt, sobald sie sichtbar ist …')}
        </span>
      )}
      {!shown && !failed && width <= wordlessWidthPx && (
        <span className="draft-artwork-wait">
          <Spinner size={14} label={t('Vorschau wird geladen …')} />
        </span>
      )}
    </span>
  )
})
