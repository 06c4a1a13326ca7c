/*
 * Holds whether the setup wizard is open and at which step, and mounts it only then. The first
 * render may open it unasked; later a window event carries the wished step in its detail. On a
 * phone the wizard never opens, and such an event brings up a toast instead.
 */
import { Suspense, useEffect, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { OPEN_SETUP_EVENT, type SetupStep, shouldAutoOpenSetup } from '../../clients/setup-marks.ts'
import type { SetupWizardProps } from '../../features/frame/screen-props.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { lazyScreen } from '../navigation/lazy-screen.ts'

const { Screen: SetupWizard } = lazyScreen(() => import('../../screens/setup/SetupWizard.tsx'))

/** The setup: by itself for someone new, else when a screen asks for it. */
export function SetupHost(props: Pick<SetupWizardProps, 'brand' | 'onSaveBrand' | 'onCreate'>) {
  const [opening, setOpening] = useState<{ step: SetupStep; count: number } | null>(() =>
    !runsOnPhone() && shouldAutoOpenSetup() ? { step: 'brand', count: 0 } : null,
  )
  useEffect(() => {
    // The count serves as the wizard's key. A request while it is open, say from count 0 to 1,
    // mounts it anew, so it starts at the requested step.
    const open = (event: Event) => {
      const { step } = (event as CustomEvent<{ step: SetupStep }>).detail
      if (runsOnPhone()) showToast({ id: 'setup', message: 'Das richtest du in Radarez auf deinem Mac ein.' })
      else setOpening((last) => ({ step, count: (last?.count ?? 0) + 1 }))
    }
    window.addEventListener(OPEN_SETUP_EVENT, open)
    return () => window.removeEventListener(OPEN_SETUP_EVENT, open)
  }, [])
  return (
    opening && (
      <Suspense>
        <SetupWizard
          key={opening.count}
          {...props}
          firstStep={opening.step}
          onClose={() => setOpening(null)}
        />
      </Suspense>
    )
  )
}
