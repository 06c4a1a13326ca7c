import './StartScreen.css'
import type { ReactNode } from 'react'
import { useLocale } from '../clients/LocaleProvider.tsx'
import { Skeleton, SkeletonDecks } from '../kit/Skeleton.tsx'

/** The frame without its contents, until the brand is there. */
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
    <div className="start-screen">
      <div className="start-screen-bar">
        <Skeleton />
        <Skeleton />
      </div>
      <div className="start-screen-rail">
        <Skeleton />
        <Skeleton />
        <Skeleton />
        <Skeleton />
      </div>
      <main className="start-screen-page" aria-busy={!action}>
        <h1 className="visually-hidden">Radarez</h1>
        {action ? (
          <>
            <p role="status">{t(status)}</p>
            {action}
          </>
        ) : (
          <>
            <Skeleton className="start-screen-title" />
            <SkeletonDecks label={t(status)} />
          </>
        )}
      </main>
      <div className="start-screen-tabs">
        {Array.from({ length: 5 }, (_, index) => (
          <Skeleton key={index} />
        ))}
      </div>
    </div>
  )
}
