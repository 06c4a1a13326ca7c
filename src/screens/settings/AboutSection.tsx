import './AboutSection.css'
import { ArrowUpRight, ChevronRight } from 'lucide'
import { type JSX, type ReactNode, useEffect, useState } from 'react'
import { desktopBridge, runsInDesktop, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { FieldError } from '../../kit/FieldError.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { recordOf } from '../../models/core/json.ts'
import { INTERFACE_VERSION, PRODUCT_LINKS } from '../../models/product/product-info.ts'
import { makeStatus } from '../../models/status/status.ts'
import { type AboutPage, openAboutPage, type ProductLinks, safeLinkAddress } from './about-pages.ts'
import { LegalPage } from './LegalPage.tsx'
import { OpenSourceNotices } from './OpenSourceNotices.tsx'
import { SetupTourCard } from './SetupTourCard.tsx'

/** What is set up, which version this is, and what it stands on. */
export function AboutSection({ brandName, page }: { brandName: string; page: AboutPage }): JSX.Element {
  const [info, setInfo] = useState<{ version?: unknown; links?: unknown } | null>(null)
  const [error, setError] = useState('')
  useEffect(() => {
    desktopBridge()
      ?.getAppInfo?.()
      .then(setInfo, () => setError('Die App-Informationen konnten gerade nicht geladen werden.'))
  }, [])
  // The program knows which addresses this release offers.
  const links: ProductLinks = { ...PRODUCT_LINKS, ...recordOf(info?.links) }
  return (
    <>
      {page !== 'about' && <LegalPage page={page} links={links} />}
      {/* What it has found out is still there after one of the texts was read. */}
      <div hidden={page !== 'about'}>
        <div className="settings-section">
          <SetupTourCard brandName={brandName} />
          <AppInfoSettings version={String(info?.version || INTERFACE_VERSION)} links={links} error={error} />
        </div>
      </div>
    </>
  )
}

interface UpdateResult {
  status: 'desktop-only' | 'unconfigured' | 'error' | 'up-to-date' | 'available'
  message?: string
  releaseNotes?: string
}

const UPDATE_CHIPS = {
  'up-to-date': makeStatus('succeeded', { label: 'Aktuell' }),
  available: makeStatus('needs-you', { label: 'Update verfügbar' }),
  error: makeStatus('failed', { label: 'Prüfung nicht möglich' }),
  unconfigured: null,
  'desktop-only': null,
}

function updateLine(update: UpdateResult | null): string {
  if (!update) return 'Noch nicht auf Updates geprüft'
  switch (update.status) {
    case 'desktop-only':
      return 'Die Update-Prüfung ist auf dem Mac verfügbar.'
    case 'error':
      return 'Die Update-Prüfung konnte nicht abgeschlossen werden.'
    case 'unconfigured':
      return update.message || 'Öffentliche Version in Vorbereitung'
    default:
      return (update.status === 'available' && update.message) || 'Heute auf Updates geprüft'
  }
}

function AppInfoSettings({
  version,
  links,
  error,
}: {
  version: string
  links: ProductLinks
  error: string
}): JSX.Element {
  const { t } = useLocale()
  const [update, setUpdate] = useState<UpdateResult | null>(() =>
    runsOnPhone() ? { status: 'desktop-only' } : null,
  )
  const [checking, setChecking] = useState(false)
  const [failure, setFailure] = useState('')
  const support = safeLinkAddress(links.support)
  const shownError = failure || error

  const check = async () => {
    const desktop = desktopBridge()
    if (!runsInDesktop() || !desktop?.checkForUpdates) return setUpdate({ status: 'desktop-only' })
    setChecking(true)
    setFailure('')
    const result = await desktop.checkForUpdates().catch(() => ({ status: 'error' }))
    setUpdate(result as unknown as UpdateResult)
    setChecking(false)
  }
  const openUpdate = async () => {
    setFailure('')
    const answer = await desktopBridge()
      ?.openAvailableUpdate?.()
      .catch(() => null)
    if (!answer?.opened) setFailure('Das Update konnte nicht geöffnet werden.')
  }
  return (
    <section className="about-app">
      <header>
        <img src="/brand/ribbon/app-icon-128.png" alt="" width={48} height={48} />
        <div>
          <h2>Radarez</h2>
          <p>{t('KI-Slideshow-Studio für den Mac')}</p>
        </div>
      </header>
      <div className="about-row">
        <span>
          <strong>{`${t('Version')} ${version}`}</strong>
          <small>{t(updateLine(update))}</small>
        </span>
        <StatusChip
          size="sm"
          status={
            checking
              ? makeStatus('running', { label: 'Wird geprüft …' })
              : update && UPDATE_CHIPS[update.status]
          }
        />
        {update?.status === 'available' ? (
          <Button look="primary" onClick={openUpdate}>
            {t('Update öffnen')}
          </Button>
        ) : (
          !runsOnPhone() && (
            <Button busy={checking} onClick={() => void check()}>
              {t('Jetzt prüfen')}
            </Button>
          )
        )}
      </div>
      {update?.releaseNotes && <p className="about-notes">{update.releaseNotes}</p>}
      {support ? (
        <a className="about-row" href={support} target="_blank" rel="noopener noreferrer">
          {t('Hilfe & FAQ')}
          <Icon icon={ArrowUpRight} />
        </a>
      ) : (
        <LegalLink page="help">{t('Hilfe & FAQ')}</LegalLink>
      )}
      <LegalLink page="privacy">{t('Datenschutz')}</LegalLink>
      <LegalLink page="terms">{t('Nutzungsbedingungen')}</LegalLink>
      <OpenSourceNotices />
      {shownError && <FieldError>{t(shownError)}</FieldError>}
    </section>
  )
}

function LegalLink({ page, children }: { page: AboutPage; children: ReactNode }): JSX.Element {
  return (
    <button type="button" className="about-row" onClick={() => openAboutPage(page)}>
      {children}
      <Icon icon={ChevronRight} />
    </button>
  )
}
