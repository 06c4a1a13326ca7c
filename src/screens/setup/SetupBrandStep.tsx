import { type FormEvent, type JSX, useEffect, useRef, useState } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { BrandWebsiteFill } from '../../features/brand/BrandWebsiteFill.tsx'
import { ContentLanguageSetting } from '../../features/language/ContentLanguageSetting.tsx'
import { BrandAvatar } from '../../kit/brand-marks.tsx'
import { TextArea, TextField } from '../../kit/TextField.tsx'
import type { JsonRecord } from '../../models/core/json.ts'
import { CONTENT_LANGUAGE_AUTO } from '../../models/language/content-language.ts'

/** Enough for whoever says it here. */
const SHORT_BENEFIT = 300
const LONGEST_BENEFIT = 1000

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
  /** Said at length in the settings or by a website, it can be added to all the same. */
  const [isLong, setLong] = useState(false)
  if (!isLong && value.benefit.length > SHORT_BENEFIT) setLong(true)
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
      <TextArea
        label={t('Worüber postest du?')}
        rows={1}
        maxLength={isLong ? LONGEST_BENEFIT : SHORT_BENEFIT}
        placeholder={t('Zum Beispiel: ruhige Morgenroutinen für Studierende')}
        hint={t('Ein kurzer Satz reicht.')}
        value={value.benefit}
        onChange={(benefit) => onChange({ ...value, benefit })}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.shiftKey) return
          event.preventDefault()
          form.current?.requestSubmit()
        }}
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
