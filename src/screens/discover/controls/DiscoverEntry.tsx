import './DiscoverEntry.css'
import { type JSX, type ReactNode, useId } from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { EmptyState } from '../../../kit/EmptyState.tsx'
import { SlideStack } from '../../../kit/SlideStack.tsx'

const DISCOVER_STEPS = [
  { title: 'Finden', text: 'Such eine Nische oder füg einen TikTok-Link ein.' },
  { title: 'Verstehen', text: '×N zeigt, was weit über dem Schnitt seines Creators läuft.' },
  { title: 'Eigene Version', text: 'Gleiche Struktur – dein Text, deine Bilder.' },
]

/** Fills the page while there is nothing to show. Title and text come translated. */
export function DiscoverEntry({
  title,
  text,
  action,
  steps = true,
}: {
  title: string
  text?: string
  action?: ReactNode
  /** How Discover works. */
  steps?: boolean
}): JSX.Element {
  const { t } = useLocale()
  const id = useId()
  if (!steps) return <EmptyState title={title} text={text} action={action} />
  return (
    <section className="discover-entry" aria-labelledby={id}>
      <SlideStack />
      <h2 id={id}>{title}</h2>
      {text && <p>{text}</p>}
      {action && <div className="discover-entry-actions">{action}</div>}
      <ol aria-label={t('So funktioniert Entdecken')}>
        {DISCOVER_STEPS.map((step, index) => (
          <li key={step.title}>
            <span aria-hidden="true">{index + 1}</span>
            <strong>{t(step.title)}</strong>
            <p>{t(step.text)}</p>
          </li>
        ))}
      </ol>
    </section>
  )
}
