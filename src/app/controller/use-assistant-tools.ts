import { useEffect } from 'react'
import { registerAgentSurface } from '../../clients/agent-surfaces.ts'
import type { AppController } from './app-types.ts'

/** Offers the brand's tools to the assistant. They load after the page, with the templates that it may choose. */
export function useAssistantTools(app: AppController): void {
  useEffect(() => {
    let leave = () => {}
    let ended = false
    import('./assistant-tools.ts').then(
      ({ createAssistantTools }) => {
        if (!ended) leave = registerAgentSurface('app', createAssistantTools(app))
      },
      () => {
        // The assistant then only talks.
      },
    )
    return () => {
      ended = true
      leave()
    }
  }, [app])
}
