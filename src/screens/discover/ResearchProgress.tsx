import './ResearchProgress.css'
import { CircleAlert, CircleCheck, CircleSlash, Clock, ShieldCheck } from 'lucide'
import type { JSX } from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { Icon } from '../../kit/Icon.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import type { JsonRecord } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { type ResearchProgressState, researchProgressState } from './research-progress.ts'

/** What a search on the platform is doing, and what it needs from its user. */
export function ResearchProgress({
  job,
  keyword,
  resultCount,
  isSilent,
  submitting = false,
  onStop,
  onContinue,
  onRestart,
  onShowWindow,
}: {
  job: JsonRecord
  keyword: string
  resultCount: number
  /** Nobody has worked on it for a while. */
  isSilent: boolean
  /** An action is on its way. */
  submitting?: boolean
  onStop: () => void
  onContinue: () => void
  onRestart: () => void
  /** Missing where there is no research window. */
  onShowWindow?: (() => void) | undefined
}): JSX.Element | null {
  const { t } = useLocale()
  const state = researchProgressState(job, { resultCount, isSilent })
  if (!state) return null
  const { tone, handoff, counter, fraction } = state
  const names = { handle: textForm(job.keyword), query: keyword || textForm(job.keyword), count: resultCount }
  const needsWindow = handoff !== null && onShowWindow !== undefined
  return (
    <div className="research-progress" role="status" data-tone={tone}>
      <ToneIcon {...state} />
      <div className="research-progress-text">
        <p className="research-progress-title">{t(state.titleKey, names)}</p>
        {state.textKey && <p>{t(state.textKey)}</p>}
        {handoff && !onShowWindow && (
          <p>{t('Den Recherche-Browser öffnest du in Radarez auf deinem Mac.')}</p>
        )}
      </div>
      {state.showSteps && (
        <ol className="research-steps" aria-label={t('Fortschritt')}>
          {state.steps.map(({ key, label, state: step }) => (
            <li key={key} data-state={step} aria-current={step === 'active' ? 'step' : undefined}>
              {t(label)}
            </li>
          ))}
        </ol>
      )}
      <div className="research-progress-actions">
        {state.canShowWindow && onShowWindow && (
          <Button size="compact" look={handoff ? 'primary' : 'neutral'} onClick={onShowWindow}>
            {t(handoff ? 'Fenster öffnen' : 'Fenster zeigen')}
          </Button>
        )}
        {state.canResume && (
          <Button
            size="compact"
            look={needsWindow ? 'neutral' : 'primary'}
            disabled={submitting}
            onClick={onContinue}
          >
            {t('Weiter')}
          </Button>
        )}
        {state.canRestart && (
          <Button size="compact" look="primary" disabled={submitting} onClick={onRestart}>
            {t('Erneut suchen')}
          </Button>
        )}
        {state.canStop && (
          <Button size="compact" look="plain" disabled={submitting} onClick={onStop}>
            {t('Stoppen')}
          </Button>
        )}
      </div>
      {state.showBar && counter && (
        // Screen readers would read all of it again with every post that is found.
        <div className="research-bar" aria-live="off">
          <span>
            <span style={{ width: `${Math.round(fraction * 100)}%` }} />
          </span>
          {t(counter.key, counter.values)}
        </div>
      )}
    </div>
  )
}

function ToneIcon({
  tone,
  handoff,
  canStop,
}: Pick<ResearchProgressState, 'tone' | 'handoff' | 'canStop'>): JSX.Element {
  if (tone === 'run') return <Spinner size={18} />
  // What waits is not done.
  if (tone === 'idle') return <Icon icon={canStop ? Clock : CircleSlash} size={18} />
  if (tone === 'warn') return <Icon icon={handoff === 'captcha' ? ShieldCheck : CircleAlert} size={18} />
  return <Icon icon={tone === 'err' ? CircleAlert : CircleCheck} size={18} />
}
