import type { JSX } from 'react'
import { useAiSetup } from '../../clients/ai-setup.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { openSetup } from '../../clients/setup-marks.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { SIGN_IN_LOST } from '../../models/ai/recovery.ts'
import { type AiObstacle, aiObstacle } from './ai-obstacle.ts'
import { RecoveryButton } from './RecoveryButton.tsx'

/** Without an `action`, the way out is that of every failure of this kind. */
const TEXTS: Record<AiObstacle, { title: string; text: string; action?: string }> = {
  signin: { title: 'KI-Anmeldung nötig', text: SIGN_IN_LOST },
  key: { title: 'Dein KI-Anbieter akzeptiert deinen Key gerade nicht.', text: '' },
  missing: {
    title: 'Verbinde zuerst deine KI · etwa eine Minute',
    text: 'Melde dich mit ChatGPT an oder füge einen API-Key hinzu. Bearbeiten und Export gehen auch ohne KI.',
    action: 'API-Key hinzufügen · 1 Min.',
  },
  images: {
    title: 'Deine KI erstellt keine Bilder',
    text: 'Nimm Fotos, melde dich mit ChatGPT an oder verbinde einen API-Key von OpenAI.',
    action: 'KI-Einrichtung öffnen',
  },
  unavailable: {
    title: 'Dein API-Key lässt sich gerade nicht lesen',
    text: 'Der Schlüsselbund antwortet nicht. Bearbeiten geht trotzdem.',
    action: 'KI-Einrichtung öffnen',
  },
  plan: {
    title:
      'Mit dem kostenlosen ChatGPT-Plan lassen sich keine Bilder erstellen. Nimm Fotos oder verbinde einen API-Key von OpenAI.',
    text: '',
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
  const obstacle = aiObstacle(useAiSetup(), { images })
  if (!obstacle) return null
  const { title, text, action } = TEXTS[obstacle]
  return (
    <ErrorBanner
      tone="warning"
      title={t(title)}
      action={
        obstacle === 'signin' || obstacle === 'key' ? (
          <RecoveryButton recovery={obstacle} size="compact" />
        ) : (
          <Button size="compact" onClick={() => openSetup('ai')}>
            {action && t(action)}
          </Button>
        )
      }
    >
      {!compact && text && t(text)}
    </ErrorBanner>
  )
}
