import { type JSX, Suspense, useEffect, useState } from 'react'
import { HELP_OVER_DIALOG } from '../../kit/modal-stack.ts'
import { lazyScreen } from '../navigation/lazy-screen.ts'

const { Screen: HelpDialog } = lazyScreen(() => import('../../screens/help/HelpDialog.tsx'))

/** Shows the guide that a tip in a dialog leads to. */
export function HelpOverDialog(): JSX.Element | null {
  const [asked, setAsked] = useState<{ guide: string | null } | null>(null)
  useEffect(() => {
    const open = (event: Event) => setAsked((event as CustomEvent<{ guide: string | null }>).detail)
    window.addEventListener(HELP_OVER_DIALOG, open)
    return () => window.removeEventListener(HELP_OVER_DIALOG, open)
  }, [])
  return (
    asked && (
      <Suspense>
        <HelpDialog guide={asked.guide} onClose={() => setAsked(null)} />
      </Suspense>
    )
  )
}
