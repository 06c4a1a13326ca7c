import './TestRunCard.css'
import type { JSX } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { Button } from '../../../kit/Button.tsx'
import { Spinner } from '../../../kit/Spinner.tsx'
import { failureText, NOTICE_TEXT, type TestRun, testRunView } from './automation-flow.ts'
import { MiniSlide } from './shared-pieces.tsx'
import type { RecentDraft } from './use-automation-editor.ts'

interface TestRunCardProps {
  run: TestRun | null
  draft: RecentDraft | null
  saving: boolean
  /** German: what is still missing; empty when it can start. */
  reason: string
  onRun: () => void
  onOpenDraft: (draftId: string) => void
}

/** Makes one real draft at once, so that its owner sees what the automation will do. */
export function TestRunCard({
  run,
  draft,
  saving,
  reason,
  onRun,
  onOpenDraft,
}: TestRunCardProps): JSX.Element {
  const { t } = useLocale()
  const view = testRunView(run)
  const draftId = view.state === 'ready' ? view.draftId : undefined
  const open = () => draftId && onOpenDraft(draftId)
  let line = t(reason || 'Erstellt jetzt einen echten Entwurf, damit du das Ergebnis siehst.')
  let again = 'Probelauf starten'
  if (view.state === 'working') line = t('Entwurf wird erstellt …')
  if (view.state === 'ready') {
    line = t('Fertig. So sieht der Entwurf aus.')
    again = 'Noch ein Probelauf'
  }
  if (view.state === 'failed') {
    line = [t(failureText(view.code)), view.message && t(view.message)].filter(Boolean).join(' · ')
    again = 'Erneut versuchen'
  }
  const notice = view.state === 'ready' && view.notice ? NOTICE_TEXT[view.notice] : undefined
  return (
    <section className="test-run" data-failed={view.state === 'failed' || undefined}>
      <div className="test-run-head">
        {(view.state === 'working' || view.state === 'ready') && (
          <span className="test-run-picture">
            {draftId && draft?.slide ? (
              <button type="button" aria-label={t('Im Editor öffnen')} onClick={open}>
                <MiniSlide slide={draft.slide} total={draft.total} language={draft.language} />
              </button>
            ) : (
              <span className="mini-slide">{view.state === 'working' && <Spinner />}</span>
            )}
          </span>
        )}
        <div aria-live="polite">
          <h3>{t('Probelauf')}</h3>
          <p>{line}</p>
          {notice && <p>{t(notice)}</p>}
        </div>
      </div>
      {draftId && <Button onClick={open}>{t('Im Editor öffnen')}</Button>}
      <Button
        look={draftId ? 'plain' : 'neutral'}
        disabled={reason !== '' || saving || view.state === 'working'}
        onClick={onRun}
      >
        {t(again)}
      </Button>
    </section>
  )
}
