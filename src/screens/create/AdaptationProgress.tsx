import './AdaptationProgress.css'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { terminal } from '../../clients/local-jobs.ts'
import type { AdaptationProgressProps } from '../../features/frame/screen-props.ts'
import { Button } from '../../kit/Button.tsx'
import { ErrorBanner } from '../../kit/ErrorBanner.tsx'
import { StatusChip } from '../../kit/status/StatusChip.tsx'
import { StatusProgress } from '../../kit/status/StatusProgress.tsx'
import { plainText } from '../../models/slide/text-spans.ts'
import { creationStatus, makeStatus } from '../../models/status/status.ts'

/** A slideshow on its way, until its draft can be opened. */
export default function AdaptationProgress({ task, onRetry, onBack }: AdaptationProgressProps) {
  const { job, error } = task
  const { t } = useLocale()
  const status = job ? creationStatus(job) : makeStatus(error ? 'failed' : 'waiting')
  const isOver = job ? terminal(job.status) : Boolean(error)
  return (
    <section className="creation-page" aria-label={t('Slideshow erstellen')}>
      <StatusChip status={status} />
      <h1 className="creation-page-title">
        {plainText(job?.idea) || t(isOver ? 'Erstellung unterbrochen' : 'Neue Slideshow')}
      </h1>
      <StatusProgress status={status} />
      {error && <ErrorBanner title={t(error)} />}
      <div className="creation-page-actions">
        <Button onClick={onBack}>{t('Zurück')}</Button>
        {isOver ? (
          <Button look="primary" onClick={onRetry}>
            {t('Erneut versuchen')}
          </Button>
        ) : (
          job && <Button onClick={() => void task.cancel()}>{t('Abbrechen')}</Button>
        )}
      </div>
    </section>
  )
}
