import { useEffect } from 'react'
import { refreshAiSetup } from '../../clients/ai-setup.ts'
import { subscribeChanges } from '../../clients/live-events.ts'

/** A sign-in that was lost and a key that came or went, here or in another window, are known everywhere at once. */
export function useAiConnectionEvents(): void {
  useEffect(
    () =>
      subscribeChanges((frame, { kinds }) => {
        if (frame === 'change' && Array.isArray(kinds) && kinds.includes('ai-connection'))
          void refreshAiSetup()
      }),
    [],
  )
}
