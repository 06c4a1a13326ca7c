import './OriginalPreview.css'
import { Bookmark, ChevronLeft, ChevronRight, ExternalLink, RefreshCw } from 'lucide'
import { type JSX, type KeyboardEvent, type ReactNode, useState } from 'react'
import { useDiscoverBookmarks } from '../../clients/discover-bookmarks.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { unlessDoubled } from '../../kit/unless-doubled.ts'
import { getFormattingLocale } from '../../locales/translate.ts'
import { compactNumber } from '../../models/core/display-values.ts'
import { recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { discoveryKey } from '../../models/discover/post-title.ts'
import { FORMAT_LABELS, formatTypeOf, HOOK_LABELS, hookTypeOf } from '../../models/discover/radar-taxonomy.ts'
import { type PostMetric, postMetricEvidence, verifiedView } from '../../models/references/metric-evidence.ts'
import { slidePreviews } from '../../models/references/reference-media.ts'
import { BreakdownPanel } from './BreakdownPanel.tsx'
import { CreatorContextStrip } from './CreatorContextStrip.tsx'

interface OriginalPreviewProps {
  post: ReferencePost
  title: string
  onClose: () => void
  /** Loads the original pictures, or loads them anew. */
  onCapture: (post: ReferencePost) => void
  onRemix: () => void
  remixDisabled: boolean
  busy: boolean
  children?: ReactNode
}

/** A captured post: its slides, its numbers, and why it works. */
export function OriginalPreview({
  post,
  title,
  onClose,
  onCapture,
  onRemix,
  remixDisabled,
  busy,
  children,
}: OriginalPreviewProps): JSX.Element {
  const { t } = useLocale()
  const bookmarks = useDiscoverBookmarks()
  const key = discoveryKey(post) || post.id
  const isSaved = bookmarks.has(key)
  const address = textForm(post.url)
  const handle = textForm(post.handle).replace(/^@/, '') || t('Unbekannt')
  return (
    <Modal
      title={title}
      subtitle={`@${handle}`}
      wide
      parted
      onClose={onClose}
      actions={
        <>
          <p className="modal-note original-hint">
            {bookmarks.error ? (
              <span role="alert">{t(bookmarks.error)}</span>
            ) : (
              t('Deine Version übernimmt die Struktur – mit neuem Text und neuen Bildern, ohne Kopie.')
            )}
          </p>
          {address && (
            <a className="button button-plain" href={address} target="_blank" rel="noreferrer">
              <Icon icon={ExternalLink} />
              {t('Auf TikTok öffnen')}
            </a>
          )}
          <Button icon={Bookmark} aria-pressed={isSaved} onClick={unlessDoubled(() => bookmarks.toggle(key))}>
            {t(isSaved ? 'Gemerkt' : 'Merken')}
          </Button>
          <Button look="primary" disabled={remixDisabled} onClick={onRemix}>
            {t('Eigene Version')}
          </Button>
        </>
      }
    >
      <div className="original">
        <OriginalSlides key={post.id} post={post} handle={handle} busy={busy} onCapture={onCapture} />
        <div className="original-facts">
          <Metrics post={post} />
          <section className="original-why" aria-labelledby="original-why">
            <h3 id="original-why">{t('Warum es funktioniert')}</h3>
            <KnownFacts post={post} />
            <CreatorContextStrip postId={post.id} />
            <BreakdownPanel key={post.id} post={post} disabled={busy} />
          </section>
          {children}
        </div>
      </div>
    </Modal>
  )
}

function OriginalSlides({
  post,
  handle,
  busy,
  onCapture,
}: Pick<OriginalPreviewProps, 'post' | 'busy' | 'onCapture'> & { handle: string }): JSX.Element {
  const { t } = useLocale()
  const [index, setIndex] = useState(0)
  /** With the post as it was: once its pictures were loaded again, they are tried again. */
  const [failed, setFailed] = useState<{ url: string; of: ReferencePost } | null>(null)
  const slides = slidePreviews(post)
  const total = slides.length
  const at = Math.min(index, total - 1)
  const slide = slides[at]
  const go = (target: number) => setIndex(Math.max(0, Math.min(target, total - 1)))
  const keyPressed = (event: KeyboardEvent) => {
    const target = at + ({ ArrowLeft: -1, ArrowRight: 1 }[event.key] ?? 0)
    if (target === at || target < 0 || target >= total) return
    event.preventDefault()
    go(target)
  }
  if (!slide) {
    return (
      <div className="original-media">
        <div className="original-stage">
          <div className="original-missing">
            <strong>{t('Bilder noch nicht geladen')}</strong>
            <p>{t('Lade die Originalbilder, um die ganze Slideshow anzusehen.')}</p>
            <Button disabled={busy} onClick={() => onCapture(post)}>
              {t('Originalbilder laden')}
            </Button>
          </div>
        </div>
      </div>
    )
  }
  return (
    <div className="original-media">
      <div
        className="original-stage"
        role="group"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys turn its slides
        tabIndex={0}
        aria-label={t('Original-Slide {index} von {total}. Mit den Pfeiltasten navigieren.', {
          index: at + 1,
          total,
        })}
        onKeyDown={keyPressed}
      >
        {failed?.url === slide.url && failed.of === post ? (
          <p>{t('Dieses Originalbild konnte nicht geladen werden.')}</p>
        ) : (
          <img
            src={slide.url}
            alt={t('Original-Slide {index} von @{handle}', { index: at + 1, handle })}
            onError={() => setFailed({ url: slide.url, of: post })}
          />
        )}
        {total > 1 && (
          <>
            <span className="original-step original-step-back">
              <IconButton
                icon={ChevronLeft}
                onPicture
                label={t('Vorheriges Originalbild')}
                disabled={at === 0}
                onClick={() => go(at - 1)}
              />
            </span>
            <span className="original-step original-step-on">
              <IconButton
                icon={ChevronRight}
                onPicture
                label={t('Nächstes Originalbild')}
                disabled={at === total - 1}
                onClick={() => go(at + 1)}
              />
            </span>
            <span className="original-counter">
              <Chip size="sm" onPicture>
                {at + 1}/{total}
              </Chip>
            </span>
          </>
        )}
      </div>
      {total > 1 && (
        <div className="original-thumbs">
          {slides.map(({ url }, position) => (
            <button
              key={url}
              type="button"
              aria-label={t('Original-Slide {v0} anzeigen', { v0: position + 1 })}
              aria-pressed={position === at}
              onClick={() => go(position)}
            >
              <ThumbnailImage src={url} sizes="96px" />
            </button>
          ))}
        </div>
      )}
      {total > 1 && recordOf(post.raw).orderVerified !== true && (
        <p className="original-hint">
          {t('Prüfe am Original, ob alle Bilder in der richtigen Reihenfolge dabei sind.')}
        </p>
      )}
      <Button look="plain" size="compact" icon={RefreshCw} disabled={busy} onClick={() => onCapture(post)}>
        {t('Bilder aktualisieren')}
      </Button>
    </div>
  )
}

/** How a post opens and is built, as long as no breakdown says it better; what is only guessed stays out. */
function KnownFacts({ post }: { post: ReferencePost }): JSX.Element | null {
  const { t } = useLocale()
  if (post.breakdown || post.templateTags) return null
  const hook = hookTypeOf(post)
  const format = formatTypeOf(post, hook.value)
  const facts = [
    { name: 'Hook', ...hook, label: HOOK_LABELS[hook.value] },
    { name: 'Format', ...format, label: FORMAT_LABELS[format.value] },
  ].filter(({ value, source }) => value !== 'unknown' && (source === 'analysis' || source === 'on-device'))
  if (facts.length === 0) return null
  return (
    <dl className="original-known">
      {facts.map(({ name, label }) => (
        <div key={name}>
          <dt>{t(name)}</dt>
          <dd>{t(label)}</dd>
        </div>
      ))}
    </dl>
  )
}

const METRICS: readonly { metric: PostMetric; label: string; optional?: true }[] = [
  { metric: 'views', label: 'Aufrufe' },
  { metric: 'likes', label: 'Likes' },
  { metric: 'saves', label: 'Gespeichert', optional: true },
]

/** Only what was measured, with where and when. */
function Metrics({ post }: { post: ReferencePost }): JSX.Element {
  const { t } = useLocale()
  const locale = getFormattingLocale()
  const slides = slidePreviews(post).length
  return (
    <dl className="original-metrics">
      {METRICS.map(({ metric, label, optional }) => {
        const { known, source, observedAt } = postMetricEvidence(post, metric)
        const value = metric === 'views' ? verifiedView(post) : Number(post[metric])
        const at = new Date(observedAt ?? '')
        const isMeasured = known && value !== null && value >= 0 && !Number.isNaN(at.getTime())
        if (optional && !isMeasured) return null
        const when = isMeasured
          ? `${source ?? t('Quelle unbekannt')} · ${at.toLocaleString(locale)}`
          : t('Quelldatum unbekannt')
        return (
          <div key={metric} title={when}>
            <dt>{t(label)}</dt>
            <dd>{isMeasured ? compactNumber(value) : '—'}</dd>
          </div>
        )
      })}
      <div>
        <dt>{t('Slides')}</dt>
        <dd>{slides || '—'}</dd>
      </div>
    </dl>
  )
}
