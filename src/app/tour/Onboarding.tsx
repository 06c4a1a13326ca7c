/*
 * Decides which of two lazily loaded dialogs is open, the tour or the news. Window events open
 * either one, and a single state value holds the choice, so the two can't show together. On mount,
 * stored marks decide whether the news also open unasked.
 */
import { Suspense, useEffect, useState } from 'react'
import { LEGACY_TOUR_KEY, readStored, SETUP_KEY, writeStored } from '../../clients/setup-marks.ts'
import { lazyScreen } from '../navigation/lazy-screen.ts'

const { Screen: WelcomeTour } = lazyScreen(() => import('./WelcomeTour.tsx'))
const { Screen: WhatsNew } = lazyScreen(() => import('./WhatsNew.tsx'))

const SEEN_KEY = 'radarez:whats-new:3.0'
const TOUR_KEY = 'radarez:welcome-tour:v25'

/** The tour on request; the news also once by themselves, for whoever knows an earlier version. */
export function Onboarding() {
  const [shown, setShown] = useState<'tour' | 'news' | null>(null)
  useEffect(() => {
    const openTour = () => setShown('tour')
    const openNews = () => setShown('news')
    window.addEventListener('radarez:open-welcome-tour', openTour)
    window.addEventListener('radarez:open-whats-new', openNews)
    // The setup mark or the legacy tour mark tells an earlier user from a new one; with neither,
    // the news count as seen at once.
    if (!readStored(SEEN_KEY)) {
      if (readStored(SETUP_KEY) || readStored(LEGACY_TOUR_KEY)) openNews()
      // Someone new has the setup to look at, and no older version to compare with.
      else writeStored(SEEN_KEY, '1')
    }
    return () => {
      window.removeEventListener('radarez:open-welcome-tour', openTour)
      window.removeEventListener('radarez:open-whats-new', openNews)
    }
  }, [])

  const closeNews = (next: 'tour' | null) => {
    // Written at closing, not at opening: news that were shown but never closed come up again
    // after a reload.
    writeStored(SEEN_KEY, '1')
    setShown(next)
  }
  return (
    <Suspense>
      {shown === 'tour' && (
        <WelcomeTour
          onEnd={(result) => {
            writeStored(TOUR_KEY, result)
            setShown(null)
          }}
        />
      )}
      {shown === 'news' && <WhatsNew onClose={() => closeNews(null)} onTour={() => closeNews('tour')} />}
    </Suspense>
  )
}
