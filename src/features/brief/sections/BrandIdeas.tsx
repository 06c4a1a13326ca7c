import { RefreshCw, Sparkles } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { IconButton } from '../../../kit/IconButton.tsx'
import { RecoveryButton } from '../../ai/RecoveryButton.tsx'
import { useOpenRecovery } from '../../ai/use-open-recovery.ts'
import { type BrandIdea, type IdeasRequest, useBrandIdeas } from './use-brand-ideas.ts'

/** Ideas that fit the brand. Another brand or language needs another one of these: give it a key. */
export function BrandIdeas({
  onSelect,
  ...request
}: IdeasRequest & { onSelect: (idea: BrandIdea) => void }): JSX.Element {
  const { t } = useLocale()
  const { ideas, isRunning, error, recovery: failed, open, start, toggle } = useBrandIdeas(request)
  // Setup opens above the brief: whoever connects an AI there comes back to what failed for want of one.
  const recovery = useOpenRecovery(failed, { images: false })
  const hasIdeas = ideas.length > 0
  const label = () => {
    if (isRunning && !hasIdeas) return t('Ideen werden erstellt …')
    return isRunning ? `${ideas.length} ${t('Ideen bereit · weitere folgen')}` : t('Ideen für meine Marke')
  }
  return (
    <section className="brief-ideas" aria-label={t('Ideen für deine Marke')} aria-busy={isRunning}>
      <div className="brief-ideas-head">
        <Button
          icon={Sparkles}
          busy={isRunning && !hasIdeas}
          aria-expanded={hasIdeas ? open : undefined}
          onClick={() => (hasIdeas ? toggle() : void start('goOn'))}
        >
          {label()}
        </Button>
        {hasIdeas && (
          <IconButton
            icon={RefreshCw}
            label={t('Neue Ideen erstellen')}
            disabled={isRunning}
            onClick={() => void start('regenerate')}
          />
        )}
      </div>
      {open && hasIdeas && (
        <ul className="brief-ideas-list">
          {ideas.map((idea) => (
            <li key={idea.title}>
              <button
                type="button"
                className="pills-option"
                title={[idea.angle, idea.whyFits].filter(Boolean).join(' · ')}
                onClick={() => onSelect(idea)}
              >
                {idea.title}
              </button>
            </li>
          ))}
        </ul>
      )}
      {error && (
        <p className="brief-problem" role="alert">
          {t(error)} <RecoveryButton recovery={recovery} size="compact" />{' '}
          <button type="button" className="brief-link" onClick={() => void start('goOn')}>
            {t('Erneut versuchen')}
          </button>
        </p>
      )}
      {isRunning && !hasIdeas && (
        <p className="brief-hint">
          {t('Du kannst dein Thema schon eingeben. Fertige Ideen erscheinen hier sofort.')}
        </p>
      )}
    </section>
  )
}
