import './DraftArtwork.css'
import { Image } from 'lucide'
import { type JSX, memo, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { subscribeChanges } from '../clients/live-events.ts'
import type { DraftCard } from '../models/drafts/draft-card.ts'
import { draftDisplayTitle } from '../models/drafts/draft-presentation.ts'
import { plainText } from '../models/slide/text-spans.ts'
import { cachedThumbnail, type Thumbnail } from '../render/thumbnail-queue.ts'
import { type PreviewDraft, previewKey, renderPreview, slidesOf } from './draft-preview.ts'
import { Icon } from './Icon.tsx'
import { Spinner } from './Spinner.tsx'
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
  const canvas = useRef<HTMLCanvasElement>(null)
  const [box, near] = useNearViewport<HTMLSpanElement>('120px 0px', { once: false })
  const [attempt, setAttempt] = useState(0)
  const wanted = eager || near
  const { draft, unread } = usePreviewDraft(source, { index, wanted, attempt })
  const slide = draft && slidesOf(draft)[index]
  const key = draft ? previewKey(draft, index, width) : ''
  const [settled, setSettled] = useState({ key: '', ready: false })

  const ready = key !== '' && settled.key === key && settled.ready
  const failed =
    unread || (draft !== undefined && !slide) || (settled.key === key && key !== '' && !settled.ready)
  // Until a changed slide is drawn, its last picture stays; otherwise it would blink with every typed letter.
  const shown = settled.ready && !failed

  const show = (preview: Thumbnail) => {
    const element = canvas.current
    if (!element) return
    element.width = preview.width
    element.height = preview.height
    element.getContext('2d')?.drawImage(preview.canvas, 0, 0)
    setSettled({ key, ready: true })
  }
  const showCached = useEffectEvent(() => {
    const cached = cachedThumbnail(key)
    if (cached) show(cached)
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
  useLayoutEffect(() => showCached(), [key])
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

  const title = plainText(slide?.title) || (index === 0 ? draftDisplayTitle({ ...source }) : t('Leere Slide'))
  return (
    <span ref={box} className="draft-artwork" aria-busy={(wanted && !ready && !failed) || undefined}>
      <canvas
        ref={canvas}
        role="img"
        aria-label={t('Slide {n}: {title}', { n: index + 1, title })}
        data-shown={shown || undefined}
      />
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
