import './CreatePreview.css'
import { type JSX, useEffect, useId, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import { dealPhotos } from '../../models/slide/photo-crop.ts'
import { templatePreviewDeck } from '../starter/template-preview-deck.ts'
import type { PreviewDeck } from '../templates/format-preview.ts'

interface TemplatePreviewProps {
  template: TemplateReference
  formats: readonly SlideFormat[]
  language: string
  /** The idea's first line, in place of the template's. */
  hook: string
  slideCount: number
  /** In place of the template's, in turn. */
  photos: readonly string[]
  facts: string
}

/** The chosen template with the user's own first words. */
export function TemplatePreview({
  template,
  formats,
  language,
  hook,
  slideCount,
  photos,
  facts,
}: TemplatePreviewProps): JSX.Element | null {
  const { t } = useLocale()
  const titleId = useId()
  const [deck, setDeck] = useState<PreviewDeck | null>(null)
  const { kind, id } = template
  useEffect(() => {
    let isWanted = true
    templatePreviewDeck({ kind, id }, { formats, language, hook: hook.trim().slice(0, 150) }).then(
      (found) => isWanted && setDeck(found),
      () => isWanted && setDeck(null),
    )
    return () => {
      isWanted = false
    }
  }, [kind, id, formats, language, hook])
  if (!deck) return null
  const shown = photos.length > 0 ? { ...deck, slides: deck.slides.map(dealPhotos(photos)) } : deck
  return (
    <section className="create-preview" aria-labelledby={titleId}>
      <header className="create-preview-head">
        <h2 id={titleId}>{t('Vorschau')}</h2>
        <p>{facts}</p>
      </header>
      <div className="create-preview-cover">
        <DraftArtwork draft={shown} maxWidth={640} />
      </div>
      <ol className="create-preview-strip" aria-label={t('Aufbau')}>
        {shown.slides.slice(1, slideCount).map((_, index) => (
          <li key={index}>
            <DraftArtwork draft={shown} slideIndex={index + 1} maxWidth={120} />
          </li>
        ))}
      </ol>
    </section>
  )
}
