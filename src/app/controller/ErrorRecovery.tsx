import { type JSX, useEffect, useRef } from 'react'
import { RecoveryButton } from '../../features/ai/RecoveryButton.tsx'
import { useOpenRecovery } from '../../features/ai/use-open-recovery.ts'
import { recoveryIn } from '../../models/ai/recovery.ts'

/** The way out of the failure above the page, which is over once nothing is in its way any more. */
export default function ErrorRecovery({
  details,
  onOver,
}: {
  /** Of the error. */
  details: unknown
  onOver: () => void
}): JSX.Element | null {
  const open = useOpenRecovery(recoveryIn(details), { images: false })
  // The failure may be here before the news of what was lost.
  const wasOpen = useRef(false)
  useEffect(() => {
    if (wasOpen.current && !open) onOver()
    wasOpen.current = open !== null
  }, [open, onOver])
  return <RecoveryButton recovery={open} size="compact" />
}
