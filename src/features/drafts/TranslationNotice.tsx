/*
 * Shows either a progress line or a banner with a translate button, depending on a state that the
 * caller owns. A press only calls `onTranslate`; the caller then moves the state to running, and
 * on to failed if it comes to that.
 */
import { aiBilling, useAiSetup } from '../../clients/ai-setup.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import type { Recovery } from '../../models/ai/recovery.ts'
import { shownLanguageName } from '../../models/language/content-language.ts'
import { RecoveryButton } from '../ai/RecoveryButton.tsx'

/**
 * Only `failed` carries an error and a recovery, so both can be read after a check of `status`.
 * The error is passed through `t` when shown.
 */
export type TranslationState =
  { status: 'idle' | 'running' } | { status: 'failed'; error: string; recovery: Recovery | null }

interface TranslationNoticeProps {
  from?: string
  to: string
  state: TranslationState
  /**
   * Blocks the translate button alone, not the recovery button.
   */
  disabled?: boolean
  onTranslate: () => void
}

/** Offers to translate a slideshow whose template is in another language. */
export function TranslationNotice({
  from = 'en',
  to,
  state,
  disabled = false,
  onTranslate,
}: TranslationNoticeProps) {
  const { t, locale } = useLocale()
  const language = shownLanguageName(to, locale)
  // Stands above the early return because hooks must run in the same order on each render.
  const isPaidByPlan = aiBilling(useAiSetup()) === 'subscription'
  // Replaces the whole banner, so there is no button to start a second translation meanwhile.
  if (state.status === 'running') {
    return (
      <p role="status">
        <Spinner /> {t('Die Vorlage wird auf {language} übersetzt …', { language })}
      </p>
    )
  }
  return (
    <ErrorBanner
      tone="warning"
      title={t('Diese Vorlage ist auf {source}.', { source: shownLanguageName(from, locale) })}
      action={
        <Button size="compact" disabled={disabled} onClick={onTranslate}>
          {t('Auf {language} übersetzen', { language })}
        </Button>
      }
    >
      {state.status === 'failed' && (
        <p>
          {t(state.error)} <RecoveryButton recovery={state.recovery} size="compact" />
        </p>
      )}
      <small>
        {t(
          isPaidByPlan
            ? '1 KI-Anfrage über dein ChatGPT-Abo · Farben, Emojis und Zeilen bleiben'
            : '1 Textaufruf über deinen API-Key · Farben, Emojis und Zeilen bleiben',
        )}
      </small>
    </ErrorBanner>
  )
}
