import './AutopilotConsentDialog.css'
import { Check, TriangleAlert } from 'lucide'
import { type JSX, useEffect, useState } from 'react'
import { type Destinations, readDestinations } from '../../../clients/autopilot-destinations.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { getActiveWorkspace } from '../../../clients/workspace-scope.ts'
import { Button } from '../../../kit/Button.tsx'
import { ChannelLogo } from '../../../kit/brand-marks.tsx'
import { Checkbox } from '../../../kit/Checkbox.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { Modal } from '../../../kit/Modal.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import type { Automation, AutomationChannel, AutopilotAccounts } from '../../../models/planning/automation.ts'

const SAFEGUARDS = [
  'Vor dem Senden prüft Radarez jedes Konto erneut. Ist ein anderes Konto angemeldet, wird nichts gesendet.',
  'Die KI-Kennzeichnung bleibt an. Verpasste Termine werden nie nachträglich gesendet.',
  'Läuft nur, solange Radarez auf deinem Mac geöffnet ist.',
]

interface AutopilotConsentDialogProps {
  /** Of the automation. */
  name: string
  channels: readonly AutomationChannel[]
  /** Where its photos come from, unless it was agreed to before. */
  images?: Automation['images']
  onCancel: () => void
  /** Takes the accounts that the user has seen. */
  onConfirm: (accounts: AutopilotAccounts) => void
}

/** Before an automation may post by itself: where to, how it is kept safe, and whose rights these are. */
export function AutopilotConsentDialog({
  name,
  channels,
  images,
  onCancel,
  onConfirm,
}: AutopilotConsentDialogProps): JSX.Element {
  const { t } = useLocale()
  const [destinations, setDestinations] = useState<Destinations | null>(null)
  const [hasRights, setHasRights] = useState(false)
  const asked = channels.join()
  useEffect(() => {
    let isWanted = true
    setDestinations(null)
    void readDestinations(asked.split(',') as AutomationChannel[], getActiveWorkspace()).then(
      (found) => isWanted && setDestinations(found),
    )
    return () => {
      isWanted = false
    }
  }, [asked])

  return (
    <Modal
      title={t('Automatisch posten?')}
      subtitle={name}
      parted
      onClose={onCancel}
      actions={
        <>
          <Button data-autofocus="" onClick={onCancel}>
            {t('Abbrechen')}
          </Button>
          <Button
            look="primary"
            disabled={!hasRights || !destinations}
            onClick={() => destinations && onConfirm(destinations.accounts)}
          >
            {t('Autopilot einschalten')}
          </Button>
        </>
      }
    >
      <div className="autopilot-consent">
        <p>
          {t(
            'Sobald ein Entwurf dieser Automation fertig ist, plant Radarez ihn für seinen Termin ein. Er geht dann wie jeder geplante Beitrag raus – ohne weiteren Klick.',
          )}
        </p>
        {images === 'own' && (
          <p>
            {t(
              'Die Fotos nimmt sie aus allen Bildern, die du je hochgeladen hast, auch in gelöschten Slideshows.',
            )}
          </p>
        )}
        <section>
          <h3>{t('Wohin')}</h3>
          {!destinations && (
            <p className="autopilot-consent-wait">
              <Spinner /> {t('Konten werden geladen …')}
            </p>
          )}
          <ul className="autopilot-consent-accounts">
            {destinations?.rows.map(({ channel, name: channelName, account, ready, isOpen }) => (
              <li key={channel}>
                <ChannelLogo id={channel} />
                <strong>{channelName}</strong>
                <span data-missing={!ready || undefined}>
                  {ready
                    ? account
                    : t(isOpen ? 'Wähle das Konto unter Einstellungen › Kanäle' : 'Noch nicht verbunden')}
                </span>
                <Icon icon={ready ? Check : TriangleAlert} />
              </li>
            ))}
          </ul>
          {destinations?.rows.some(({ ready }) => !ready) && (
            <p>{t('Ohne verbundenes Konto wartet der Entwurf unter Planen auf deine Freigabe.')}</p>
          )}
        </section>
        <section>
          <h3>{t('Sicher unterwegs')}</h3>
          <ul className="autopilot-consent-points">
            {SAFEGUARDS.map((point) => (
              <li key={point}>{t(point)}</li>
            ))}
          </ul>
        </section>
        <section>
          <h3>{t('So stoppst du es')}</h3>
          <p>
            {t(
              'Schalte den Autopilot in der Automation aus oder pausiere sie. Bereits geplante Beiträge kannst du unter Planen aufheben.',
            )}
          </p>
        </section>
        <Checkbox className="autopilot-consent-rights" checked={hasRights} onChange={setHasRights}>
          {t(
            'Ich habe die Rechte an Bildern und Texten dieser Automation und möchte ihre Beiträge ohne einzelne Prüfung posten lassen.',
          )}
        </Checkbox>
      </div>
    </Modal>
  )
}
