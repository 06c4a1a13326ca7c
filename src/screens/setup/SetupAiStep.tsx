import { CircleCheck } from 'lucide'
import { type JSX, useState } from 'react'
import { RECOMMENDED_TEXT_PROVIDER, refreshAiSetup, useAiSetup } from '../../clients/ai-setup.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { aiObstacle, isKeyRefused } from '../../features/ai/ai-obstacle.ts'
import { KeychainWarning, KeyForm } from '../../features/ai/KeyForm.tsx'
import { providersOf, substituteFor } from '../../features/ai/provider-keys.ts'
import { Substitute } from '../../features/ai/Substitute.tsx'
import { ChatGPTConnectionCard } from '../../features/brand/ChatGPTConnectionCard.tsx'
import { Fold } from '../../kit/Fold.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Select } from '../../kit/Select.tsx'

/** Signing in with ChatGPT, or a key of one's own. `isSought`: its person came for the AI, and isn't just passing by. */
export function SetupAiStep({ isSought }: { isSought: boolean }): JSX.Element {
  const { t } = useLocale()
  const setup = useAiSetup()
  const { catalog, credentials, keys } = setup
  const [chosen, setChosen] = useState(RECOMMENDED_TEXT_PROVIDER)
  // Whoever is led here by keys that can't be read finds them open, and they never close on whoever works there.
  const [showsKeys, setShowsKeys] = useState(false)
  const isUnread = isSought && catalog && aiObstacle(setup, { images: true }) === 'unavailable'
  if (!showsKeys && isUnread) setShowsKeys(true)
  const providers = providersOf(catalog).filter(
    ({ auth, capabilities }) => auth === 'api-key' && capabilities?.text,
  )
  const provider = providers.find(({ id }) => id === chosen)
  const hasKey = credentials?.configured?.[chosen] === true
  const labelOf = (id: string, name: string) =>
    id === RECOMMENDED_TEXT_PROVIDER ? `${name} · ${t('empfohlen')}` : name
  return (
    <>
      <ChatGPTConnectionCard />
      <Substitute />
      <Fold className="setup-own-key" title={t('Eigenen API-Key verwenden (optional)')} open={showsKeys}>
        {(keys === 'error' || keys === 'timeout') && (
          <KeychainWarning onRetry={() => void refreshAiSetup()} />
        )}
        {provider && (
          <>
            <Select
              label={t('Anbieter')}
              value={chosen}
              hint={t(
                chosen === RECOMMENDED_TEXT_PROVIDER
                  ? 'Empfohlen · ein Key für Texte und Bilder'
                  : 'Nur Texte · Bilder brauchen OpenAI',
              )}
              options={providers.map(({ id, name }) => ({ value: id, label: labelOf(id, name) }))}
              onChange={setChosen}
            />
            <KeyForm
              key={chosen}
              provider={provider}
              configured={hasKey}
              action="Key prüfen"
              onSaved={() => {}}
            >
              <p className="field-hint">
                {t('Meist ein paar Cent pro Slideshow, direkt bei deinem Anbieter.')}
              </p>
            </KeyForm>
            {hasKey && !isKeyRefused({ credentials }, chosen) && !substituteFor(setup) && (
              <p className="setup-key-works" role="status">
                <Icon icon={CircleCheck} />
                <span>
                  <strong>{t('Du kannst loslegen')}</strong>{' '}
                  {t('Verbunden. Sicher im Mac-Schlüsselbund gespeichert.')}
                </span>
              </p>
            )}
          </>
        )}
      </Fold>
    </>
  )
}
