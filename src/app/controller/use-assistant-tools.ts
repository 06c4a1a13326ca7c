import { useEffect } from 'react'
import { registerAgentSurface } from '../../clients/agent-surfaces.ts'
import { afterPaint } from '../../kit/after-paint.ts'
import { useAppState } from './app-store.ts'
import type { AppController } from './app-types.ts'

/** Offers the brand's tools to the assistant. They load after the page, with the templates that it may choose. */
export function useAssistantTools(app: AppController): void {
  const loaded = useAppState(app, ({ brandState }) => brandState !== null)
  useEffect(() => {
    if (!loaded) return
    let leave = () => {}
    let ended = false
    const callOff = afterPaint(() => {
      import('./assistant-tools.ts').then(
        ({ createAssistantTools }) => {
          if (!ended) leave = registerAgentSurface('app', createAssistantTools(app))
        },
        () => {
          // The assistant then only talks.
        },
      )
    })
    return () => {
      ended = true
      callOff()
      leave()
    }
  }, [app, loaded])
}
