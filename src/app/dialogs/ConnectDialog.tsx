import './dialogs.css'
import { Copy } from 'lucide'
import type { ReactNode } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { Modal } from '../../kit/Modal.tsx'
import { useAppState } from '../controller/app-store.ts'
import type { AppController, AppDialog } from '../controller/app-types.ts'

type Pairing = Extract<AppDialog, { kind: 'connect' }>['pairing']

/** How a browser of the user's own becomes the research worker. */
export function ConnectDialog({ app, pairing }: { app: AppController; pairing: Pairing }) {
  const { t } = useLocale()
  const connected = useAppState(app, ({ brandState }) => brandState?.bridge?.connected === true)
  const { closeDialog, fail, notify } = app.commands
  const copy = async (text: string, done: string) => {
    try {
      await navigator.clipboard.writeText(text)
      notify(done)
    } catch (error) {
      fail(error)
    }
  }
  return (
    <Modal
      title={t('Verbinde deinen eigenen Chrome')}
      wide
      onClose={closeDialog}
      actions={
        <>
          <span className="modal-note" role="status">
            {t(connected ? 'Chrome verbunden' : 'Warte auf Verbindung')}
          </span>
          <Button look="primary" onClick={closeDialog}>
            {t('Verstanden')}
          </Button>
        </>
      }
    >
      <p className="dialog-lead">{t('Einmal einrichten. Lokal recherchieren.')}</p>
      <p>
        {t(
          'Die Erweiterung darf TikTok lesen und mit diesem lokalen Dienst sprechen. Sie veröffentlicht nichts.',
        )}
      </p>
      <ol className="dialog-steps">
        <Step title={t('Chrome-Erweiterungen öffnen')}>
          {t('Öffne')} <code>chrome://extensions</code> {t('in Chrome und aktiviere den Entwicklermodus.')}
        </Step>
        <Step title={t('„Entpackte Erweiterung laden“')}>
          {t('Wähle diesen Ordner:')}
          <span className="dialog-copy">
            <code>{pairing.extensionPath}</code>
            <IconButton
              icon={Copy}
              label={t('Erweiterungsordner kopieren')}
              onClick={() => void copy(pairing.extensionPath, 'Ordnerpfad kopiert.')}
            />
          </span>
        </Step>
        <Step title={t('Kopplungscode in der Erweiterung einfügen')}>
          {t('Öffne „Radarez Research“ über das Chrome-Puzzle-Symbol.')}
          <span className="dialog-copy">
            <input
              className="field-input"
              type="password"
              readOnly
              value={pairing.token}
              aria-label={t('Kopplungscode')}
            />
            <IconButton
              icon={Copy}
              label={t('Kopplungscode kopieren')}
              onClick={() => void copy(pairing.token, 'Kopplungscode kopiert.')}
            />
          </span>
        </Step>
        <Step title={t('Recherche starten')}>
          {t(
            'Lege hier eine Nische an. Klicke dann in der Erweiterung auf „Recherche starten“. Anmeldung und Sicherheitsabfragen erledigst du selbst.',
          )}
        </Step>
      </ol>
      <p className="dialog-info">
        {t(
          'Erfasst werden nur öffentliche Inhalte, die bereits geladen sind. Halte dich an die Bedingungen von TikTok. Keine versteckten APIs, keine Umgehung von Schutzmaßnahmen.',
        )}
      </p>
    </Modal>
  )
}

function Step({ title, children }: { title: string; children: ReactNode }) {
  return (
    <li>
      <strong>{title}</strong>
      <div>{children}</div>
    </li>
  )
}
