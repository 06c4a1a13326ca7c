import type { AssistantSurfaces } from '../models/assistant/assistant-surfaces.ts'

const surfaces: Partial<AssistantSurfaces> = {}
const listeners = new Set<() => void>()

/** An open screen offers its commands to the assistant until the returned function is called. */
export function registerAgentSurface<Name extends keyof AssistantSurfaces>(
  name: Name,
  surface: AssistantSurfaces[Name],
): () => void {
  surfaces[name] = surface
  tellListeners()
  return () => {
    // A screen that opened since then keeps its place.
    if (surfaces[name] !== surface) return
    delete surfaces[name]
    tellListeners()
  }
}

export function agentSurface<Name extends keyof AssistantSurfaces>(
  name: Name,
): AssistantSurfaces[Name] | undefined {
  return surfaces[name] as AssistantSurfaces[Name] | undefined
}

export function subscribeAgentSurfaces(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function tellListeners(): void {
  for (const listener of [...listeners]) listener()
}
