/*
 * Draws the preview beside the brief: a large cover with the hook, and below it a strip with one
 * small slide for each role in the structure. Both are built from the props alone and go through
 * shownSlide to LazySlidePreview. They are memoised apart because only the cover depends on the
 * hook and the photo, so typing an idea doesn't rebuild the strip.
 */
import './CreatePreview.css'
import { type JSX, memo, useId, useMemo } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Chip } from '../../kit/Chip.tsx'
import type { CreatorOptions } from '../../models/creator/creator-looks.ts'
import { roleStripSlides, styleCoverSlide } from '../../models/creator/preview-deck.ts'
import { LazySlidePreview } from '../slides/LazySlidePreview.tsx'
import { shownSlide } from '../slides/preview-slides.ts'
import { roleWords, roleWordText } from './role-words.ts'

interface CreatePreviewProps {
  format: string
  creatorOptions: CreatorOptions
  /** The idea's first line. */
  hook?: string
  language?: string
  slideCount?: number
  /** Stands for the one that is still to come. */
  photo?: string
  /** It is one of the user's own. */
  isOwnPhoto?: boolean
  /** What was chosen, in words. */
  facts?: string
  /**
   * Goes to the cover only; the slides of the strip are drawn without it.
   */
  brand?: string
  /** A storyboard comes first. */
  isPlanned?: boolean
}

/** What the choices of the brief will look like, before any AI is asked. */
export const CreatePreview = memo(function CreatePreview({
  format,
  creatorOptions,
  hook = '',
  language = 'de',
  slideCount = 6,
  photo = '',
  isOwnPhoto = false,
  facts = '',
  brand = '',
  isPlanned = true,
}: CreatePreviewProps): JSX.Element {
  const { t } = useLocale()
  // A generated id ties the section to its heading without clashing with another preview on the
  // page.
  const titleId = useId()
  // `creatorOptions` is compared by reference, so a caller that builds a new object for each
  // render defeats both memos.
  const cover = useMemo(
    () => styleCoverSlide({ format, creatorOptions, hook, language, slideCount, photo }),
    [format, creatorOptions, hook, language, slideCount, photo],
  )
  // The role names are in the language of the app and come through `t`, while `language` is that
  // of the slides; hence both are dependencies.
  const strip = useMemo(() => {
    const roles = roleWords(format, slideCount).map((role) => roleWordText(role, t))
    return roleStripSlides({ format, creatorOptions, slideCount, language, roles })
  }, [format, creatorOptions, slideCount, language, t])
  // The chip says that the photo is only an example. It is left out for the user's own photo and
  // for a cover without an image.
  return (
    <section className="create-preview" aria-labelledby={titleId} data-format={format}>
      <header className="create-preview-head">
        <h2 id={titleId}>{t('Vorschau')}</h2>
        {facts && <p>{facts}</p>}
      </header>
      <div className="create-preview-cover">
        <LazySlidePreview slide={shownSlide(cover)} total={cover.total} brand={brand} language={language} />
        {cover.image && !isOwnPhoto && (
          <Chip size="sm" onPicture>
            {t('Beispielfoto')}
          </Chip>
        )}
      </div>
      <ol className="create-preview-strip" aria-label={t('Aufbau')}>
        {strip.map((slide) => (
          <li key={slide.position} title={slide.title}>
            <LazySlidePreview
              slide={shownSlide(slide)}
              index={slide.position}
              total={slide.total}
              language={language}
            />
          </li>
        ))}
      </ol>
      {isPlanned && (
        <p className="create-preview-note">{t('Texte und Bildideen schreibt die KI im Storyboard.')}</p>
      )}
    </section>
  )
})
