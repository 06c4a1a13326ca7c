import './TemplateRow.css'
import { Ellipsis, Sparkles } from 'lucide'
import { type JSX, useState } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { StarterCover } from '../../../features/starter/StarterCover.tsx'
import { formatPreviewDraft } from '../../../features/templates/format-preview.ts'
import { TemplateChooser } from '../../../features/templates/TemplateChooser.tsx'
import { DraftArtwork } from '../../../kit/DraftArtwork.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import type { SlideFormat } from '../../../models/decks/slide-format.ts'
import type { TemplateReference } from '../../../models/drafts/template-reference.ts'
import { starterCatalog } from '../../../models/starter/starter-gallery.ts'

/** Templates that take turns. */
const MOST = 4

interface TemplateRowProps {
  formats: readonly SlideFormat[]
  language: string
  value: readonly TemplateReference[]
  /** Goes without a template on purpose. */
  isCustom: boolean
  onChange: (templates: TemplateReference[]) => void
}

/** A few templates to take turns, or none; the last tile shows them all. */
export function TemplateRow({ formats, language, value, isCustom, onChange }: TemplateRowProps): JSX.Element {
  const { t, locale } = useLocale()
  const [showsAll, setShowsAll] = useState(false)
  const catalog = starterCatalog({ contentLanguage: language, uiLanguage: locale })
  const keyOf = ({ kind, id }: TemplateReference) => `${kind}:${id}`
  /** The ones chosen at first come first: nothing moves under the pointer. */
  const [first] = useState(value)
  const all: TemplateReference[] = [
    ...first,
    ...value,
    ...formats.map(({ id }) => ({ kind: 'format', id }) as const),
    ...catalog.map(({ id }) => ({ kind: 'starter', id }) as const),
  ]
  const distinct = [...new Map(all.map((template) => [keyOf(template), template])).values()]
  const isChosen = (template: TemplateReference) => value.some((chosen) => keyOf(chosen) === keyOf(template))
  const shown = distinct.filter((template, index) => index < MOST || isChosen(template))
  const toggle = (template: TemplateReference) =>
    onChange(
      isChosen(template)
        ? value.filter((chosen) => keyOf(chosen) !== keyOf(template))
        : [...value, template].slice(-MOST),
    )

  if (showsAll) {
    return (
      <TemplateChooser
        multiple
        max={MOST}
        formats={formats}
        language={language}
        customHint="Look und KI-Bild pro Slide, ohne Vorlage"
        value={value}
        isCustom={isCustom}
        onChange={onChange}
      />
    )
  }
  return (
    <div className="template-row" role="group" aria-label={t('Vorlagen')}>
      <button
        type="button"
        aria-pressed={isCustom}
        title={t('Look und KI-Bild pro Slide, ohne Vorlage')}
        onClick={() => onChange([])}
      >
        <span className="template-row-picture">
          <Icon icon={Sparkles} size={18} />
        </span>
        {t('Eigene Kombination')}
      </button>
      {shown.map((template) => {
        const card = catalog.find(({ id }) => template.kind === 'starter' && id === template.id)
        const format = formats.find(({ id }) => template.kind === 'format' && id === template.id)
        const name = card?.title ?? format?.name
        return (
          name && (
            <button
              key={keyOf(template)}
              type="button"
              aria-pressed={isChosen(template)}
              title={name}
              onClick={() => toggle(template)}
            >
              <span className="template-row-picture">
                {card && <StarterCover card={card} language={language} />}
                {format && <DraftArtwork draft={formatPreviewDraft(format, language)} maxWidth={140} />}
              </span>
              <span className="template-row-name">{name}</span>
            </button>
          )
        )
      })}
      <button type="button" onClick={() => setShowsAll(true)}>
        <span className="template-row-picture">
          <Icon icon={Ellipsis} size={18} />
        </span>
        {t('Alle')}
      </button>
    </div>
  )
}
