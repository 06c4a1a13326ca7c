import './TemplateChooser.css'
import { Check } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { DeckCard } from '../../kit/DeckCard.tsx'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { InfoTip } from '../../kit/InfoTip.tsx'
import type { SlideFormat } from '../../models/decks/slide-format.ts'
import type { TemplateReference } from '../../models/drafts/template-reference.ts'
import { StarterTemplateGrid } from '../starter/StarterTemplateGrid.tsx'
import { formatPreviewDraft } from './format-preview.ts'

interface TemplateChooserLook {
  /** The brand's own, as `useFormats` gives them. */
  formats: readonly SlideFormat[]
  /** The content language. */
  language?: string
  /** Stands in the texts of the starter templates. */
  brand?: string
  /** Offers to go without a template. */
  allowCustom?: boolean
  /** What that means here, as a German source text. */
  customHint?: string
  /** Whether that was chosen; so it is wherever no template is, unless given. */
  isCustom?: boolean
}

type TemplateChooserProps = TemplateChooserLook &
  (
    | {
        multiple?: false
        /** Null for no template. */
        value: TemplateReference | null
        onChange: (value: TemplateReference | null) => void
      }
    | {
        /** Several take turns. */
        multiple: true
        max?: number
        /** Empty for no template. */
        value: readonly TemplateReference[]
        onChange: (value: TemplateReference[]) => void
      }
  )

const isSame = (a: TemplateReference, b: TemplateReference) => a.kind === b.kind && a.id === b.id

/** Picks the templates that slideshows are made from: the brand's own, and the built-in ones. */
export function TemplateChooser(props: TemplateChooserProps): JSX.Element {
  const { formats, language = 'en', brand = '', allowCustom = true } = props
  const { t } = useLocale()
  const chosen = props.multiple ? props.value : props.value ? [props.value] : []
  const { isCustom = chosen.length === 0 } = props
  const isChosen = (template: TemplateReference) => chosen.some((other) => isSame(other, template))

  const choose = (templates: TemplateReference[]) => {
    // A pick too many takes the place of the earliest.
    if (props.multiple) props.onChange(templates.slice(-(props.max ?? 4)))
    else props.onChange(templates.at(-1) ?? null)
  }
  const toggle = (template: TemplateReference) =>
    choose(isChosen(template) ? chosen.filter((other) => !isSame(other, template)) : [...chosen, template])

  return (
    <div className="template-chooser">
      {allowCustom && (
        <button
          type="button"
          className="template-chooser-own"
          aria-pressed={isCustom}
          onClick={() => choose([])}
        >
          <span>
            <strong>{t('Eigene Kombination')}</strong>
            <small className="template-chooser-note">
              {t(props.customHint || 'Format, Look und Fotos selbst wählen')}
            </small>
          </span>
          {isCustom && <Icon icon={Check} />}
        </button>
      )}
      {chosen.length > 1 && (
        <p className="template-chooser-note" role="status">
          {t('{n} Vorlagen · wechselt pro Beitrag', { n: chosen.length })}
        </p>
      )}
      <section>
        <h3 className="template-chooser-title">
          {t('Meine Vorlagen')} <InfoTip id="templates.mine" />
        </h3>
        {formats.length === 0 && (
          <p className="template-chooser-note">
            {t('Speichere einen gelungenen Beitrag als Vorlage – er erscheint dann hier.')}
          </p>
        )}
        <ul className="template-chooser-grid">
          {formats.map((format) => {
            const template = { kind: 'format', id: format.id } as const
            return (
              <li key={format.id}>
                <DeckCard
                  picture={<DraftArtwork draft={formatPreviewDraft(format, language)} maxWidth={140} />}
                  title={format.name}
                  selected={isChosen(template)}
                  onOpen={() => toggle(template)}
                />
              </li>
            )
          })}
        </ul>
      </section>
      <StarterTemplateGrid
        contentLanguage={language}
        brand={brand}
        limit={8}
        selected={chosen.flatMap(({ kind, id }) => (kind === 'starter' ? [id] : []))}
        onSelect={({ id }) => toggle({ kind: 'starter', id })}
      />
    </div>
  )
}
