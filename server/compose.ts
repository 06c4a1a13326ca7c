import type { ServiceCore } from './core/service-core.ts'

/**
 * Builds every domain of the service once, in this order. To add one:
 *
 * 1. Write `create<Domain>` in `server/<domain>/index.ts`. It takes what it needs from others in one options
 *    object and returns plain operations, and its `routes` where it answers requests.
 * 2. Add its line below and to the returned object, and the line of its routes to `routes.ts`.
 * 3. A domain never imports another one. What it needs from a later line is passed as a function that looks it
 *    up when it is called: `busy: () => creation.busy()`. No such function may be called while building.
 */
export function compose(_core: ServiceCore) {
  return {}
}

export type Domains = ReturnType<typeof compose>
