import type { BridgeStatus } from '../core/state-routes.ts'

/** Searches on the platforms and what they found. Answers as for a feature that isn't set up. */
export function createResearch() {
  return {
    bridgeStatus: (): BridgeStatus => ({
      connected: false,
      lastSeen: null,
      autoResearch: false,
      workerProtocol: null,
      transport: null,
      updateRequired: false,
    }),
    demo: { accounts: [], posts: [] },
    discoverSlideFile: async () => null,
    conceptLabels: null,
  }
}
