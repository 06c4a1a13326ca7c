import type { JSX } from 'react'
import { activeProviders, aiKeyStatus, useAiSetup } from '../../clients/ai-setup.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { openSetup } from '../../clients/setup-marks.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { SIGN_IN_LOST } from '../../models/ai/recovery.ts'
import { RecoveryButton } from './RecoveryButton.tsx'

const TEXTS = {
  missing: {
    title: 'Verbinde zuerst deine KI · etwa eine Minute',
    text: 'Melde dich mit ChatGPT an oder füge einen API-Key hinzu. Bearbeiten und Export gehen auch ohne KI.',
    action: 'API-Key hinzufügen · 1 Min.',
  },
  unavailable: {
    title: 'Dein API-Key lässt sich gerade nicht lesen',
    text: 'Der Schlüsselbund antwortet nicht. Bearbeiten geht trotzdem.',
    action: 'KI-Einrichtung öffnen',
  },
}

/** Beside an AI action that can't run yet: says why, and leads to the cure. */
export function AiKeyNotice({
  images = false,
  compact = false,
}: {
  /** The action makes images, too. */
  images?: boolean
  compact?: boolean
}): JSX.Element | null {
  const { t } = useLocale()
  const setup = useAiSetup()
  const status = aiKeyStatus(setup, { images })
  if (status !== 'missing' && status !== 'unavailable') return null
  const { text, image } = activeProviders(setup)
  const usesPlan = text === 'chatgpt' || (images && image === 'chatgpt')
  if (status === 'missing' && usesPlan && setup.catalog?.chatgpt?.lost) {
    return (
      <ErrorBanner
        tone="warning"
        title={t('KI-Anmeldung nötig')}
        action={<RecoveryButton recovery="signin" size="compact" />}
      >
        {!compact && t(SIGN_IN_LOST)}
      </ErrorBanner>
    )
  }
  const { title, text: explanation, action } = TEXTS[status]
  return (
    <ErrorBanner
      tone="warning"
      title={t(title)}
      action={
        <Button size="compact" onClick={() => openSetup('ai')}>
          {t(action)}
        </Button>
      }
    >
      {!compact && t(explanation)}
    </ErrorBanner>
  )
}
