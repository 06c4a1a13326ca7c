import { type JSX, memo, useId, useMemo } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { PictureChoice, PictureChoices } from '../../../kit/PictureChoice.tsx'
import { radioGroupKeys } from '../../../kit/radio-group-keys.ts'
import { styleCoverSlide } from '../../../models/creator/preview-deck.ts'
import { presetPhotoUrl, STYLE_PRESETS, type StylePreset } from '../../../models/creator/style-presets.ts'
import { LazySlidePreview } from '../../slides/LazySlidePreview.tsx'
import { shownSlide } from '../../slides/preview-slides.ts'

interface StylePresetPickerProps {
  /** Null while a template decides. */
  selected: StylePreset | null
  recommendedId: string | undefined
  /** The options differ from the chosen preset. */
  adjusted: boolean
  /** Why the recommended one is, in German. */
  reason: string
  hook: string
  language: string
  onPick: (preset: StylePreset) => void
  onTemplates: () => void
  /** The name of the chosen template. */
  templateName: string | null
}

/** Ready combinations of structure, look and photos, each shown with the user's own words. */
export function StylePresetPicker({
  selected,
  recommendedId,
  adjusted,
  reason,
  hook,
  language,
  onPick,
  onTemplates,
  templateName,
}: StylePresetPickerProps): JSX.Element {
  const { t } = useLocale()
  const titleId = useId()
  const explanation =
    selected &&
    `${t(selected.label)} – ${t(selected.line)}${recommendedId === selected.id ? ` ${t(reason)}` : ''}`
  return (
    <section className="brief-style">
      <header className="brief-section-head">
        <h2 id={titleId}>{t('Stil')}</h2>
        <button type="button" className="brief-link" onClick={onTemplates}>
          {t(templateName === null ? 'Mit einer Vorlage starten …' : 'Andere Vorlage wählen …')}
        </button>
      </header>
      <PictureChoices labelledBy={titleId} className="brief-style-tiles" onKeyDown={radioGroupKeys}>
        {STYLE_PRESETS.map((preset, index) => {
          const isOn = preset.id === selected?.id
          return (
            <PictureChoice
              key={preset.id}
              checked={isOn}
              focusable={isOn || (index === 0 && !selected)}
              label={t(preset.label)}
              badge={preset.id === recommendedId ? t('Empfohlen') : undefined}
              hint={isOn && adjusted ? t('Angepasst') : undefined}
              picture={<PresetSample preset={preset} hook={hook} language={language} />}
              onPick={() => onPick(preset)}
            />
          )
        })}
      </PictureChoices>
      <p className="brief-hint" aria-live="polite">
        {templateName === null
          ? explanation
          : // Without a name, it is still loading or was deleted.
            templateName &&
            t('Aufbau, Schrift und Fotos kommen aus der Vorlage „{name}“.', { name: templateName })}
      </p>
    </section>
  )
}

const PresetSample = memo(function PresetSample({
  preset,
  hook,
  language,
}: {
  preset: StylePreset
  hook: string
  language: string
}) {
  const slide = useMemo(() => {
    const { format, style, mood, slides: slideCount } = preset
    const creatorOptions = { style, mood }
    const photo = presetPhotoUrl(preset)
    return styleCoverSlide({ format, creatorOptions, hook, language, slideCount, photo })
  }, [preset, hook, language])
  return <LazySlidePreview slide={shownSlide(slide)} total={slide.total} language={language} />
})
