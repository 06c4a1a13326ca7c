import './AppErrorBoundary.css'
import { Component, type ErrorInfo, type ReactNode } from 'react'
import { reportClientError } from '../clients/client-errors.ts'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { recordPage } from '../clients/page-history.ts'
import { readWorkspaceView, saveWorkspaceView } from '../clients/workspace-scope.ts'
import { Button } from '../kit/Button.tsx'

const RETRY_AFTER_MS = 60
/** A view that fails again this soon stays on the card. */
const RETRY_GAP_MS = 20_000

let lastRetryAt = Number.NEGATIVE_INFINITY

/** Catches what goes wrong while drawing: tells the service's log, tries once more by itself, then asks the user. */
export class AppErrorBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError(): { failed: boolean } {
    return { failed: true }
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    reportClientError(error, { page: location.hash.slice(0, 60), info })
    const now = performance.now()
    if (now - lastRetryAt <= RETRY_GAP_MS) return
    lastRetryAt = now
    setTimeout(this.retry, RETRY_AFTER_MS)
  }

  retry = (): void => this.setState({ failed: false })

  override render(): ReactNode {
    return this.state.failed ? <ErrorCard onRetry={this.retry} /> : this.props.children
  }
}

/** Opens the start page: on the page that failed, a view that fails every time would shut the user out of all others. */
function reloadApp(): void {
  saveWorkspaceView({ ...readWorkspaceView(), page: 'workspace' })
  recordPage('workspace', { replace: true })
  location.reload()
}

function ErrorCard({ onRetry }: { onRetry: () => void }) {
  const { t } = useLocale()
  return (
    <main className="app-error-boundary" role="alert" aria-labelledby="app-error-title">
      <div className="app-error-card">
        <p className="app-error-brand">{t('RADAREZ')}</p>
        <h1 id="app-error-title">{t('Diese Ansicht konnte nicht geladen werden.')}</h1>
        <p>
          {t(
            'Deine gespeicherten Beiträge und Entwürfe bleiben erhalten. Ungespeicherte Änderungen dieser Ansicht können verloren gehen. Versuch es zuerst erneut oder lade die App neu.',
          )}
        </p>
        <div className="app-error-actions">
          <Button onClick={reloadApp}>{t('App neu laden')}</Button>
          <Button look="primary" onClick={onRetry}>
            {t('Erneut versuchen')}
          </Button>
        </div>
      </div>
    </main>
  )
}
