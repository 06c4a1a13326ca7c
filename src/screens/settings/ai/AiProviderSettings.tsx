import './AiSettings.css'
import { CircleCheck, Trash2 } from 'lucide'
import { type JSX, useState } from 'react'
import {
  type ProviderCatalog,
  type ProviderCredentials,
  refreshAiSetup,
  useAiSetup,
} from '../../../clients/ai-setup.ts'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { aiObstacle, isKeyRefused, isKeySpent } from '../../../features/ai/ai-obstacle.ts'
import { KeychainWarning, KeyForm } from '../../../features/ai/KeyForm.tsx'
import {
  type AiProvider,
  type KeyProblem,
  keyProblem,
  providersOf,
  removeProviderKey,
  testProviderKey,
} from '../../../features/ai/provider-keys.ts'
import { Substitute } from '../../../features/ai/Substitute.tsx'
import { ChatGPTConnectionCard } from '../../../features/brand/ChatGPTConnectionCard.tsx'
import { Button } from '../../../kit/Button.tsx'
import { ErrorBanner } from '../../../kit/ErrorBanner.tsx'
import { Fold } from '../../../kit/Fold.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { InfoTip } from '../../../kit/InfoTip.tsx'
import { InPlaceQuestion } from '../../../kit/InPlaceQuestion.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { StatusChip } from '../../../kit/status/StatusChip.tsx'
import { makeStatus } from '../../../models/status/status.ts'
import { AiSpeedSettings } from './AiSpeedSettings.tsx'
import { AiTaskRouting } from './AiTaskRouting.tsx'
import { OnDeviceSetting } from './OnDeviceSetting.tsx'
import { VoiceTrackPanel } from './VoiceTrackPanel.tsx'

const UNANSWERED =
  'Die Anbieter antworten gerade nicht. Prüfe, ob Radarez auf deinem Mac läuft, und lade neu.'

/** What AI the studio works with: the ChatGPT plan, and keys of one's own. */
export function AiProviderSettings(): JSX.Element {
  const { t } = useLocale()
  const setup = useAiSetup()
  const { catalog, credentials, keys, providers: reading, providersError } = setup
  const configured = credentials?.configured ?? {}
  const hasOwnKey = Object.entries(configured).some(([id, isThere]) => isThere && id !== 'chatgpt')
  // Opens by itself, and never closes on whoever works in it.
  const [showsKeys, setShowsKeys] = useState(false)
  const hasFailed = Object.keys(configured).some(
    (id) => isKeyRefused({ credentials }, id, { images: true }) || isKeySpent({ credentials }, id),
  )
  const isNeeded = hasOwnKey && (hasFailed || catalog?.chatgpt?.signedIn === false)
  const isUnread = catalog && aiObstacle(setup, { images: true }) === 'unavailable'
  if (!showsKeys && (isNeeded || isUnread)) setShowsKeys(true)
  if (!catalog) {
    return (
      <section className="settings-section" aria-label={t('KI-Anbieter')}>
        <header className="settings-head">
          <h2>{t('KI-Anbieter')}</h2>
        </header>
        {reading === 'loading' ? (
          <p className="settings-wait" role="status">
            <Spinner />
            {t('Anbieter werden geladen …')}
          </p>
        ) : (
          <ErrorBanner
            title={t('Anbieter konnten nicht geladen werden.')}
            action={
              <Button size="compact" onClick={() => void refreshAiSetup()}>
                {t('Erneut versuchen')}
              </Button>
            }
          >
            {t(reading === 'timeout' ? UNANSWERED : providersError)}
          </ErrorBanner>
        )}
      </section>
    )
  }
  const isElsewhere = keys === 'mac-only'
  return (
    <section className="settings-section" aria-label={t('KI-Anbieter')}>
      <header className="settings-head">
        <div>
          <h2>
            {t('KI-Anbieter')}
            <InfoTip id="settings.subscriptionVsKey" />
          </h2>
          <p>
            {t(
              isElsewhere
                ? 'API-Keys können nur in der Radarez-Mac-App verwaltet werden. Diese Ansicht zeigt weiterhin deine Aufgabenverteilung.'
                : 'Melde dich mit ChatGPT an. Eigene API-Keys sind optional.',
            )}
          </p>
        </div>
      </header>
      {isElsewhere ? (
        <AiTaskRouting catalog={catalog} readOnly />
      ) : (
        <>
          <ChatGPTConnectionCard />
          <Substitute />
          <AiSpeedSettings catalog={catalog} />
          <OnDeviceSetting />
          <Fold
            className="settings-part"
            title={t('Eigenen API-Key verwenden (optional)')}
            tip={<InfoTip id="settings.apiKeys" />}
            open={showsKeys}
          >
            {(keys === 'error' || keys === 'timeout') && (
              <KeychainWarning onRetry={() => void refreshAiSetup()} />
            )}
            <KeyRows
              providers={providersOf(catalog).filter(({ auth }) => auth === 'api-key')}
              configured={configured}
              credentials={credentials}
              isLoading={keys === 'loading'}
            />
          </Fold>
          {(hasOwnKey || (catalog.chatgpt?.signedIn && isRoutedElsewhere(catalog))) && (
            <AiTaskRouting catalog={catalog} />
          )}
        </>
      )}
    </section>
  )
}

/** Tasks that don't run on the plan can be brought back to it. */
function isRoutedElsewhere({ preferences = {} }: ProviderCatalog): boolean {
  const { textProvider, visionProvider, imageProvider } = preferences
  return [textProvider, visionProvider, imageProvider].some((provider) => provider && provider !== 'chatgpt')
}

const CAPABILITY_LABELS = [
  ['text', 'Text'],
  ['vision', 'Bildanalyse'],
  ['imageGeneration', 'Bild-Erzeugung'],
] as const

/** OpenAI first, since one key does everything; the voice last. */
const rank = ({ id }: AiProvider) => (id === 'openai' ? 0 : id === 'elevenlabs' ? 2 : 1)

function KeyRows({
  providers,
  configured,
  credentials,
  isLoading,
}: {
  providers: readonly AiProvider[]
  configured: Readonly<Record<string, boolean>>
  credentials: ProviderCredentials | null
  isLoading: boolean
}): JSX.Element {
  const { t } = useLocale()
  const [opened, setOpened] = useState('')
  /** Of a key that was checked: by then, another one may be open. */
  const [notice, setNotice] = useState({ of: '', text: '' })
  /** The voice part keeps its text and its track while its row is closed. */
  const [wasVoiceOpen, setVoiceOpen] = useState(false)
  const describe = ({ id, capabilities = {} }: AiProvider) => {
    if (id === 'elevenlabs') return t('Sprachspuren für Videos')
    const able = CAPABILITY_LABELS.filter(([name]) => capabilities[name]).map(([, label]) => t(label))
    return (id === 'openai' ? `${t('Empfohlen')} · ` : '') + able.join(', ')
  }
  return (
    <div className="key-rows">
      {[...providers]
        .sort((a, b) => rank(a) - rank(b))
        .map((provider) => {
          const { id, name } = provider
          const isOpen = id === opened
          const tell = (text: string) => setNotice({ of: id, text })
          const hasKey = configured[id] === true
          const hasFailed = isKeyRefused({ credentials }, id, { images: true })
          return (
            <section key={id} className="key-row" aria-label={name}>
              <div className="key-row-line">
                <span className="key-row-mark" aria-hidden="true">
                  {name[0]}
                </span>
                <div>
                  <strong>
                    {name}
                    {id === 'qwen' && ' · International API'}
                  </strong>
                  <small>{describe(provider)}</small>
                </div>
                {isLoading ? (
                  <Spinner />
                ) : (
                  hasKey && (
                    <StatusChip
                      size="sm"
                      status={
                        hasFailed
                          ? makeStatus('needs-you', { label: 'Nicht akzeptiert' })
                          : isKeySpent({ credentials }, id)
                            ? makeStatus('needs-you', { label: 'Guthaben aufgebraucht' })
                            : makeStatus('succeeded', { label: 'Funktioniert' })
                      }
                    />
                  )
                )}
                <Button
                  size="compact"
                  look={isOpen ? 'plain' : 'neutral'}
                  aria-expanded={isOpen}
                  onClick={() => {
                    setOpened(isOpen ? '' : id)
                    if (id === 'elevenlabs') setVoiceOpen(true)
                    tell('')
                  }}
                >
                  {t(isOpen ? 'Schließen' : hasKey ? 'Ändern' : 'Key hinzufügen')}
                </Button>
              </div>
              {isOpen && (
                <div className="key-row-more">
                  <KeyForm
                    provider={provider}
                    configured={hasKey}
                    onCheck={() => tell('')}
                    onSaved={() => tell('Key geprüft und gespeichert. Es wurde nichts erzeugt.')}
                  >
                    {(onProblem) => hasKey && <StoredKey id={id} onNotice={tell} onProblem={onProblem} />}
                  </KeyForm>
                  {notice.of === id && notice.text && !hasFailed && (
                    <p className="settings-saved" role="status">
                      <Icon icon={CircleCheck} />
                      {t(notice.text)}
                    </p>
                  )}
                </div>
              )}
              {id === 'elevenlabs' && (isOpen || wasVoiceOpen) && (
                <div className="key-row-more" hidden={!isOpen}>
                  <VoiceTrackPanel configured={hasKey} />
                </div>
              )}
            </section>
          )
        })}
    </div>
  )
}

function StoredKey({
  id,
  onNotice,
  onProblem,
}: {
  id: string
  onNotice: (notice: string) => void
  onProblem: (problem: KeyProblem | null) => void
}): JSX.Element {
  const { t } = useLocale()
  const [busy, setBusy] = useState('')
  const [asksToRemove, setAsksToRemove] = useState(false)
  const act = async (what: string, action: () => Promise<string | KeyProblem>) => {
    if (busy) return
    setBusy(what)
    onProblem(null)
    onNotice('')
    try {
      const outcome = await action()
      if (typeof outcome === 'string') onNotice(outcome)
      else onProblem(outcome)
    } catch (reason) {
      onProblem(keyProblem(reason, id))
    }
    setBusy('')
  }
  return (
    <div className="key-row-actions">
      <Button
        size="compact"
        busy={busy === 'test'}
        onClick={() =>
          void act('test', async () =>
            (await testProviderKey(id))
              ? 'Verbindung erfolgreich geprüft.'
              : { title: 'Key nicht akzeptiert. Prüfe ihn beim Anbieter.', cure: '', details: '' },
          )
        }
      >
        {t('Verbindung testen')}
      </Button>
      {asksToRemove ? (
        <InPlaceQuestion
          size="compact"
          confirmLabel={t('Key entfernen')}
          busy={busy === 'remove'}
          onConfirm={() =>
            void act('remove', async () => {
              await removeProviderKey(id)
              return 'API-Key entfernt.'
            }).then(() => setAsksToRemove(false))
          }
          onCancel={() => setAsksToRemove(false)}
        />
      ) : (
        <Button size="compact" look="danger" icon={Trash2} onClick={() => setAsksToRemove(true)}>
          {t('Entfernen')}
        </Button>
      )}
    </div>
  )
}
