import { ChevronRight } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { BrandAvatar } from '../../../kit/brand-marks.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { shownLanguageName } from '../../../models/language/content-language.ts'
import type { BrandFacts } from '../../frame/screen-props.ts'

/** Whose slideshow it becomes. Leads to the brand's settings where they can be changed. */
export function BrandSummary({ brand, readOnly }: { brand: BrandFacts; readOnly: boolean }): JSX.Element {
  const { t, locale } = useLocale()
  const name = brand.brand?.trim() || t('Deine Marke')
  const content = (
    <>
      <BrandAvatar name={name} logo={brand.logo} />
      <span className="brief-brand-text">
        <strong>{name}</strong>
        <small>
          {[shownLanguageName(brand.language, locale), brand.benefit?.trim()].filter(Boolean).join(' · ')}
        </small>
      </span>
    </>
  )
  if (readOnly) return <div className="brief-brand">{content}</div>
  return (
    <a
      className="brief-brand"
      href="#settings?section=brand"
      aria-label={t('Marke in den Einstellungen ändern')}
    >
      {content}
      <span className="brief-brand-change">
        {t('Ändern')}
        <Icon icon={ChevronRight} size={14} />
      </span>
    </a>
  )
}
