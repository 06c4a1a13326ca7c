import { type JSX, useState } from 'react'
import { useAiSetup } from '../../clients/ai-setup.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { messageOf } from '../../models/core/app-error.ts'
import { handTasksOver, substituteFor } from './provider-keys.ts'

/** While the provider of the tasks is lost, one that still works can take them over. */
export function Substitute(): JSX.Element | null {
  const { t } = useLocale()
  const substitute = substituteFor(useAiSetup())
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  if (!substitute) return null
  const { name, auth } = substitute.provider
  const takeOver = async () => {
    setBusy(true)
    setError('')
    try {
      await handTasksOver(substitute.routing)
    } catch (reason) {
      setError(messageOf(reason))
    }
    setBusy(false)
  }
  return (
    <ErrorBanner
      tone="warning"
      title={t('{provider} ist verbunden und kann deine Aufgaben übernehmen.', { provider: name })}
      action={
        <Button size="compact" busy={busy} onClick={() => void takeOver()}>
          {t('{provider} übernehmen lassen', { provider: name })}
        </Button>
      }
    >
      {error ? t(error) : auth === 'api-key' && t('Dein Key rechnet pro Nutzung ab.')}
    </ErrorBanner>
  )
}
