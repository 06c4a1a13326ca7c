import type { JSX } from 'react'
import { aiKeyStatus, useAiSetup } from '../../clients/ai-setup.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { openSetup } from '../../clients/setup-marks.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'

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
  const status = aiKeyStatus(useAiSetup(), { images })
  if (status !== 'missing' && status !== 'unavailable') return null
  const { title, text, action } = TEXTS[status]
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
      {!compact && t(text)}
    </ErrorBanner>
  )
}
