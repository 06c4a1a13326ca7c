import './LegalPage.css'
import { ArrowLeft, Info } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { OutsideLink } from '../../kit/TextLink.tsx'
import {
  PRODUCT_CONTACT,
  PRODUCT_LEGAL_STATUS,
  productHelpSections,
  productPrivacySections,
  productTermsSections,
} from '../../models/product/product-info.ts'
import { type AboutPage, leaveAboutPage, type ProductLinks, safeLinkAddress } from './about-pages.ts'

const LEGAL_PAGES = {
  privacy: {
    title: 'Datenschutz',
    sections: productPrivacySections,
    link: 'privacy',
    online: 'Datenschutz online öffnen',
  },
  terms: {
    title: 'Nutzungsbedingungen',
    sections: productTermsSections,
    link: 'terms',
    online: 'Bedingungen online öffnen',
  },
  help: {
    title: 'Hilfe & Kontakt',
    sections: productHelpSections,
    link: 'support',
    online: 'Support im Browser öffnen',
  },
} as const

/** The texts on privacy and use, and how to reach the makers. */
export function LegalPage({
  page,
  links,
}: {
  page: Exclude<AboutPage, 'about'>
  links: ProductLinks
}): JSX.Element {
  const { t } = useLocale()
  const { title, sections, link, online } = LEGAL_PAGES[page]
  const address = safeLinkAddress(links[link])
  const isHelp = page === 'help'
  return (
    <article className="legal-page">
      <nav aria-label={t('Über Radarez')}>
        <Button look="plain" icon={ArrowLeft} onClick={leaveAboutPage}>
          {t('Über')}
        </Button>
      </nav>
      <header>
        <small>Radarez</small>
        <h2>{t(title)}</h2>
        <p>
          {t(
            isHelp
              ? 'Antworten auf häufige Fragen und ein direkter Weg zum Support.'
              : 'Alles Wichtige zu Datenschutz und Nutzung.',
          )}
        </p>
      </header>
      {!isHelp && (
        <p className="legal-status">
          <Icon icon={Info} />
          {t(PRODUCT_LEGAL_STATUS)}
        </p>
      )}
      {sections.map((section) => (
        <section key={section.title}>
          <h3>{t(section.title)}</h3>
          <p>{t(section.body)}</p>
        </section>
      ))}
      {isHelp && (
        <section>
          <h3>{t('Kontakt')}</h3>
          <p>
            <strong>{PRODUCT_CONTACT.name}</strong>
            <br />
            {t(PRODUCT_CONTACT.address)}
            <br />
            <a className="text-link" href={`mailto:${PRODUCT_CONTACT.email}`}>
              {PRODUCT_CONTACT.email}
            </a>
          </p>
        </section>
      )}
      {address && <OutsideLink href={address}>{t(online)}</OutsideLink>}
    </article>
  )
}
