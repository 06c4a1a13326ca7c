import { type JSX, useEffect, useRef } from 'react'
import { RecoveryButton } from '../../features/ai/RecoveryButton.tsx'
import { useOpenRecovery } from '../../features/ai/use-open-recovery.ts'
import type { Recovery } from '../../models/ai/recovery.ts'

/** The way out of the failure above the page, which is over once nothing is in its way any more. */
export default function ErrorRecovery({
  recovery,
  onOver,
}: {
  recovery: Recovery
  onOver: () => void
}): JSX.Element | null {
  const open = useOpenRecovery(recovery, { images: false })
  // The failure may be here before the news of what was lost.
  const wasOpen = useRef(false)
  useEffect(() => {
    if (wasOpen.current && !open) onOver()
    wasOpen.current = open !== null
  }, [open, onOver])
  return <RecoveryButton recovery={open} size="compact" />
}
