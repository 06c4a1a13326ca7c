import './RemixDialog.css'
import { type JSX, memo, useMemo } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { LazySlidePreview } from '../../features/slides/LazySlidePreview.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import { ThumbnailImage } from '../../kit/ThumbnailImage.tsx'
import { MOOD_PHOTOS } from '../../models/creator/preview-deck.ts'
import type { SlideCopy } from '../../models/remix/remix-details.ts'
import type { RemixDialogOptions } from '../../models/remix/remix-dialog.ts'
import { ROLE_LABELS } from '../../models/remix/remix-labels.ts'
import { slideChangeLabels } from '../../models/remix/remix-preview.ts'
import type { SourceTextLook } from '../../models/slide/source-text-look.ts'
import { useBlurredPreviews } from './blurred-previews.ts'
import { remixSampleSlide } from './remix-sample-slide.ts'
import type { useRemixSource } from './use-remix-source.ts'

interface RemixPreviewProps {
  source: ReturnType<typeof useRemixSource>
  options: RemixDialogOptions
  texts: readonly SlideCopy[]
  language: string
}

/** Every slide of the original beside what becomes of it. */
export function RemixPreview({ source, options, texts, language }: RemixPreviewProps): JSX.Element {
  const { t } = useLocale()
  const { originals, formula, hasStickers, roles } = source
  const isMood = options.photos === 'mood'
  const blurred = useBlurredPreviews(
    originals.map(({ url }) => url),
    !isMood,
  )
  const photos = isMood ? moodPhotoList(options.mood) : blurred
  return (
    <section className="remix-preview" aria-labelledby="remix-preview-title">
      <header>
        <h3 id="remix-preview-title">
          {t('So wird deine Version')}{' '}
          <InfoTip text="Beispieltext. Echte Texte und Fotos entstehen beim Erstellen." />
        </h3>
        <div className="remix-preview-columns" aria-hidden="true">
          <span>{t('Original')}</span>
          <span>{t('Deine Version')}</span>
        </div>
      </header>
      <ol className="remix-preview-list" aria-label={t('Original und deine Version, Slide für Slide')}>
        {texts.map((text, index) => {
          const role = roles[index] ?? 'value'
          const original = originals[index]
          const changes = slideChangeLabels(index, options, {
            hasFormula: formula !== '',
            hasStickers: hasStickers[index] ?? false,
          })
          return (
            <li key={index}>
              <div className="remix-pair">
                <span className="remix-slide">
                  {original ? (
                    <ThumbnailImage
                      src={original.url}
                      sizes="160px"
                      alt={t('Original-Slide {n}', { n: index + 1 })}
                    />
                  ) : (
                    t('Wird beim Start geladen')
                  )}
                </span>
                <span className="remix-slide">
                  <SampleSlide
                    {...text}
                    index={index}
                    total={texts.length}
                    image={photos[index] ?? ''}
                    textZone={source.textZones[index] ?? ''}
                    look={source.look}
                    language={language}
                  />
                </span>
              </div>
              <p className="remix-changes">
                <strong>
                  {index + 1} · {t(ROLE_LABELS[role])}
                </strong>{' '}
                {changes.map(({ label }) => t(label)).join(' · ')}
              </p>
            </li>
          )
        })}
      </ol>
    </section>
  )
}

function moodPhotoList(mood: RemixDialogOptions['mood']): string[] {
  const { figure, people, objects } = MOOD_PHOTOS[mood] ?? MOOD_PHOTOS.natural
  return [...new Set([figure, ...people, ...objects])].map((file) => `/ui/starter/thumbs/${file}`)
}

interface SampleSlideProps extends SlideCopy {
  index: number
  total: number
  image: string
  textZone: string
  look: SourceTextLook | null
  language: string
}

/** Drawn again only when something on it has changed. */
const SampleSlide = memo(function SampleSlide({
  title,
  body,
  index,
  total,
  image,
  textZone,
  look,
  language,
}: SampleSlideProps) {
  const slide = useMemo(
    () => remixSampleSlide({ title, body, image }, index, { textZone, look }),
    [title, body, image, index, textZone, look],
  )
  return <LazySlidePreview slide={slide} index={index} total={total} language={language} />
})
