import './GuidedConnection.css'
import { Circle, CircleCheck, CircleDot } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import type { MetricPlatform } from '../../clients/results-client.ts'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { type GuidedQueue, type GuidedStep, guidedStepRetryable } from './channel-connection-queue.ts'

export const CHANNEL_NAMES: Readonly<Record<MetricPlatform, string>> = {
  tiktok: 'TikTok',
  instagram: 'Instagram',
  youtube: 'YouTube',
}

const CURRENT_WORDS: Readonly<Record<GuidedStep['status'], string>> = {
  pending: 'Bereit',
  active: 'Wird verbunden …',
  failed: 'Fehlgeschlagen – erneut versuchen',
  cancelled: 'Abgebrochen – erneut versuchen',
  skipped: 'Übersprungen',
  connected: 'Verbunden',
}

interface GuidedConnectionProps {
  queue: GuidedQueue
  compact: boolean
  /** The current channel still waits for its own sign-in; its results come after that. */
  needsPublishing: boolean
  disabled: boolean
  /** Its sign-in for results is under way. */
  working: boolean
  onStart: () => void
  /** Takes the current step up again, also after its page was closed. */
  onStep: (platform: MetricPlatform) => void
  onCancel: () => void
  onSkip: (platform: MetricPlatform) => void
  onClose: () => void
}

/** Walks through the three channels, one after the other. */
export function GuidedConnection({
  queue: { active, steps, current },
  compact,
  needsPublishing,
  disabled,
  working,
  onStart,
  onStep,
  onCancel,
  onSkip,
  onClose,
}: GuidedConnectionProps): JSX.Element {
  const { t } = useLocale()
  const isOver = steps.every(({ status }) => status === 'connected' || status === 'skipped')
  const isFresh = steps.every(({ status }) => status === 'pending')
  const step = active ? steps.find(({ platform }) => platform === current) : undefined
  const word = (entry: GuidedStep) => {
    if (entry === step) return needsPublishing ? 'Veröffentlichen' : CURRENT_WORDS[entry.status]
    return entry.status === 'connected' || entry.status === 'skipped' ? CURRENT_WORDS[entry.status] : 'Wartet'
  }
  const mainButton = () => {
    if (active) return <Button onClick={onCancel}>{t('Abbrechen')}</Button>
    if (isOver) {
      return compact ? (
        <Button disabled>{t('Fertig')}</Button>
      ) : (
        <Button onClick={onClose}>{t('Schließen')}</Button>
      )
    }
    return (
      <Button look="primary" onClick={onStart}>
        {t(isFresh ? 'Starten' : 'Fortsetzen')}
      </Button>
    )
  }
  return (
    <section className="guided-connection" aria-label={t('Geführte Verbindung')}>
      <div>
        <h3>{t(compact ? 'TikTok, Instagram und YouTube nacheinander' : 'Geführte Verbindung')}</h3>
        <p>
          {t(
            compact
              ? 'Je Kanal: anmelden zum Veröffentlichen, dann Ergebnisse freigeben. Nach dem Login oben auf „Zur App“ klicken – es geht automatisch weiter.'
              : 'Veröffentlichen und Ergebnisse sind getrennt. Verbinde Ergebnisse in der Reihenfolge TikTok, Instagram, YouTube.',
          )}
        </p>
        <ol>
          {steps.map((entry) => (
            <li
              key={entry.platform}
              data-status={entry.status}
              aria-current={entry === step ? 'step' : undefined}
            >
              <Icon
                icon={entry.status === 'connected' ? CircleCheck : entry === step ? CircleDot : Circle}
                size={16}
              />
              {CHANNEL_NAMES[entry.platform]}
              <small>{t(word(entry))}</small>
            </li>
          ))}
        </ol>
        {current === 'youtube' && active && (
          <p>
            {t(
              'Bestätige unten in der YouTube-Zeile die Anmeldung. Die Google-Einwilligung bleibt erforderlich.',
            )}
          </p>
        )}
      </div>
      <div className="guided-connection-actions">
        {step && (
          <Button look="plain" disabled={disabled} onClick={() => onSkip(step.platform)}>
            {t('Überspringen')}
          </Button>
        )}
        {step && (
          <Button
            look="primary"
            busy={working}
            disabled={disabled}
            onClick={() => (guidedStepRetryable(step) ? onStart() : onStep(step.platform))}
          >
            {t(
              needsPublishing
                ? 'Veröffentlichen'
                : guidedStepRetryable(step)
                  ? 'Erneut versuchen'
                  : 'Verbinden',
            )}
          </Button>
        )}
        {mainButton()}
      </div>
    </section>
  )
}
