/*
 * Catches errors thrown while its children render and swaps them for a message with a retry
 * button. React calls the static method first, which sets `failed`, then `componentDidCatch`,
 * which passes the error on. The failure lives in state and is cleared by the button or by another
 * `resetKey`.
 */
import './PanelErrorBoundary.css'
import { Component, type ErrorInfo, type JSX, type ReactNode } from 'react'
import { reportClientError } from '../clients/client-errors.ts'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { Button } from './Button.tsx'

interface PanelErrorBoundaryProps {
  /** Names the area in the report. */
  name: string
  /** Another key gives the area a fresh start. */
  resetKey: string
  className?: string
  /** As a German source text. */
  title?: string
  onError?: (error: unknown, info: ErrorInfo) => void
  children: ReactNode
}

interface PanelErrorState {
  failed: boolean
  resetKey: string
}

/** Keeps a failure in one area from taking down those beside it. */
export class PanelErrorBoundary extends Component<PanelErrorBoundaryProps, PanelErrorState> {
  /**
   * Keeps a copy of the key, as `getDerivedStateFromProps` is not given the earlier props to
   * compare with.
   */
  override state: PanelErrorState = { failed: false, resetKey: this.props.resetKey }

  static getDerivedStateFromError(): Partial<PanelErrorState> {
    return { failed: true }
  }

  static getDerivedStateFromProps(
    { resetKey }: PanelErrorBoundaryProps,
    state: PanelErrorState,
  ): PanelErrorState | null {
    // Runs before every render. Going from key "a" to "b" clears a failure and stores "b"; with
    // the same key, null leaves the state alone, so the message stays.
    return resetKey === state.resetKey ? null : { failed: false, resetKey }
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    // The owner hears of the error before the general report goes out.
    this.props.onError?.(error, info)
    reportClientError(error, { page: `panel:${this.props.name || 'area'}`, info })
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children
    const { className, title } = this.props
    // Retrying mounts the children anew; if they throw again, the message comes back.
    return <PanelError className={className} title={title} onRetry={() => this.setState({ failed: false })} />
  }
}

function PanelError({
  className = '',
  title = 'Dieser Bereich konnte nicht angezeigt werden.',
  onRetry,
}: Pick<PanelErrorBoundaryProps, 'className' | 'title'> & { onRetry: () => void }): JSX.Element {
  const { t } = useLocale()
  return (
    <div className={`panel-error ${className}`.trim()} role="alert">
      <strong>{t(title)}</strong>
      <p>{t('Deine Slides sind sicher. Versuch es noch einmal.')}</p>
      <Button onClick={onRetry}>{t('Erneut versuchen')}</Button>
    </div>
  )
}
