import './StartScreen.css'
import type { ReactNode } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'

/** Shown until the brand is there. */
export function StartScreen({
  status = 'Deine Marke wird geöffnet …',
  action,
}: {
  status?: string
  /** The way on, when it can't be opened. */
  action?: ReactNode
}) {
  const { t } = useLocale()
  return (
    <main className="loading-screen" aria-busy={!action}>
      <img src="/brand/ribbon/app-icon-128.png" alt="" width={30} height={30} />
      <h1>Radarez</h1>
      <p role="status">{t(status)}</p>
      {action}
    </main>
  )
}
