import { type FormEvent, type JSX, useEffect, useRef } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { BrandWebsiteFill } from '../../features/brand/BrandWebsiteFill.tsx'
import { ContentLanguageSetting } from '../../features/language/ContentLanguageSetting.tsx'
import { BrandAvatar } from '../../kit/brand-marks.tsx'
import { TextField } from '../../kit/TextField.tsx'
import type { JsonRecord } from '../../models/core/json.ts'
import { CONTENT_LANGUAGE_AUTO } from '../../models/language/content-language.ts'

export interface SetupBrand {
  brand: string
  benefit: string
  contentLanguage: string
  /** Taken from the brand's website, and saved with the rest. */
  profile: JsonRecord
}

export function SetupBrandStep({
  stored,
  value,
  isNameless,
  onChange,
  onSubmit,
}: {
  /** The brand as it is saved, for the website to compare with. */
  stored: JsonRecord
  value: SetupBrand
  /** Something else was typed, but no name. */
  isNameless: boolean
  onChange: (value: SetupBrand) => void
  onSubmit: () => void
}): JSX.Element {
  const { t } = useLocale()
  const { profile, contentLanguage } = value
  const brand: JsonRecord = { ...stored, ...profile }
  const hasLanguage = contentLanguage !== CONTENT_LANGUAGE_AUTO
  const form = useRef<HTMLFormElement>(null)
  useEffect(() => {
    if (isNameless) form.current?.querySelector('input')?.focus()
  }, [isNameless])
  const takeOver = (patch: JsonRecord) => {
    const { name: _, brand, benefit, contentLanguage, ...others } = patch
    onChange({
      brand: String(brand || value.brand),
      benefit: String(benefit ?? value.benefit),
      contentLanguage: String(contentLanguage ?? value.contentLanguage),
      // An address that is known already is no change, but tells that the rest was taken over.
      profile: { website: stored.website, ...profile, ...others },
    })
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    onSubmit()
  }
  return (
    <form ref={form} className="setup-fields" onSubmit={submit}>
      <TextField
        label={t('Markenname')}
        maxLength={100}
        placeholder={t('Zum Beispiel: Ruruzavo')}
        value={value.brand}
        error={isNameless && t('Gib deiner Marke einen Namen.')}
        onChange={(brand) => onChange({ ...value, brand })}
      />
      <TextField
        label={t('Worüber postest du?')}
        maxLength={300}
        placeholder={t('Zum Beispiel: ruhige Morgenroutinen für Studierende')}
        hint={t('Ein kurzer Satz reicht.')}
        value={value.benefit}
        onChange={(benefit) => onChange({ ...value, benefit })}
      />
      <ContentLanguageSetting
        value={value.contentLanguage}
        onChange={(contentLanguage) => onChange({ ...value, contentLanguage })}
      />
      <div className="setup-website">
        {profile.website ? (
          <p role="status">
            <BrandAvatar name={value.brand} logo={brand.logo as string | null} />
            <span>
              {t('Profil aus der Website übernommen')}
              <small>{String(profile.website).replace(/^https?:\/\/(www\.)?|\/$/g, '')}</small>
            </span>
          </p>
        ) : (
          <BrandWebsiteFill
            label="Website (optional)"
            action="Aus Website ausfüllen"
            current={{
              ...brand,
              brand: value.brand,
              benefit: value.benefit,
              // One that was chosen above isn't the website's to change.
              language: hasLanguage ? contentLanguage : '',
            }}
            onApply={takeOver}
          />
        )}
      </div>
      {/* Enter in a field goes on. */}
      <button type="submit" hidden />
    </form>
  )
}
