import './SetupTourCard.css'
import { Circle, CircleCheck } from 'lucide'
import { type JSX, useSyncExternalStore } from 'react'
import { aiKeyStatus, useAiSetup } from '../../clients/ai-setup.ts'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { openSetup, type SetupStep } from '../../clients/setup-marks.ts'
import { getActiveWorkspace, WORKSPACE_UPDATED } from '../../clients/workspace-scope.ts'
import { aiObstacle } from '../../features/ai/ai-obstacle.ts'
import { StarterStack } from '../../features/starter/StarterStack.tsx'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { isPlaceholderBrandName } from '../../models/workspace/workspaces.ts'

const AI_WORDS = {
  ready: 'Funktioniert',
  refused: 'Nicht akzeptiert',
  missing: 'Noch nicht hinzugefügt',
  unavailable: 'Gerade nicht lesbar',
  unknown: 'Wird geprüft …',
}

/** The setup that is opened from here connects channels, too. */
function followBrand(changed: () => void): () => void {
  window.addEventListener(WORKSPACE_UPDATED, changed)
  return () => window.removeEventListener(WORKSPACE_UPDATED, changed)
}

/** What is set up already, and the ways back into the setup. */
export function SetupTourCard({ brandName }: { brandName: string }): JSX.Element {
  const { t } = useLocale()
  const setup = useAiSetup()
  const ai = aiObstacle(setup) === 'key' ? 'refused' : aiKeyStatus(setup)
  const { tiktok, instagram, youtube } = useSyncExternalStore(followBrand, getActiveWorkspace).channels ?? {}
  const count = [tiktok, instagram, youtube].filter(Boolean).length
  const hasName = !isPlaceholderBrandName(brandName)
  const items: { id: SetupStep; label: string; done: boolean; line: string }[] = [
    { id: 'brand', label: 'Marke', done: hasName, line: hasName ? brandName : t('Noch kein Name') },
    { id: 'ai', label: 'KI', done: ai === 'ready', line: t(AI_WORDS[ai]) },
    {
      id: 'channels',
      label: 'Kanäle',
      done: count > 0,
      line: t('{count} von 3 eingerichtet', { count }),
    },
  ]
  // A phone never hears of keys.
  const shown = runsOnPhone() && ai === 'unknown' ? items.filter(({ id }) => id !== 'ai') : items
  const tell = (event: string) => window.dispatchEvent(new CustomEvent(event))
  return (
    <section className="setup-tour" aria-label={t('Einrichtung & Tour')}>
      <StarterStack className="setup-tour-slides" />
      <h2>{t('Einrichtung & Tour')}</h2>
      <ul>
        {shown.map(({ id, label, done, line }) => (
          <li key={id} data-done={done}>
            <Icon icon={done ? CircleCheck : Circle} size={18} />
            <strong>{t(label)}</strong>
            <small>{line}</small>
          </li>
        ))}
      </ul>
      <div className="setup-tour-actions">
        {!runsOnPhone() && (
          <Button onClick={() => openSetup(items.find(({ done }) => !done)?.id)}>
            {t('Einrichtung öffnen')}
          </Button>
        )}
        <Button look="plain" onClick={() => tell('radarez:open-welcome-tour')}>
          {t('Tour ansehen')}
        </Button>
        <Button look="plain" onClick={() => tell('radarez:open-whats-new')}>
          {t('Neu in 3.0')}
        </Button>
      </div>
    </section>
  )
}
