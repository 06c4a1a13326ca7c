import { AppError } from '../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../src/models/core/json.ts'
import { json } from './reply.ts'
import type { RouteHandler } from './request-road.ts'
import type { BridgeStatus } from './state-routes.ts'

// What the frame asks of domains that this service doesn't have yet, answered as for a feature that isn't set
// up. Whoever builds such a domain passes its own operations in compose.ts and routes.ts and removes it here.

export const absentResearch = {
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

export const absentCreation = {
  /** Stored idea jobs are read as they are. */
  readIdeas: (job: JsonRecord): JsonRecord => job,
  /** True while ideas or post texts are being written. */
  preparesTexts: (): boolean => false,
  cancelIdeas: (): JsonRecord | null => null,
  isWritingCopy: (): boolean => false,
  dropCopyRequests: (): void => {},
  /** The interface asks for a creation to follow whenever a brand opens. */
  routes: ((request, response, { path }) => {
    if (path !== '/api/public-adapt' || request.method !== 'GET') return false
    json(response, 200, { job: null })
    return true
  }) satisfies RouteHandler,
}

export const absentYoutube = {
  signIn: null,
  history: (): JsonRecord[] => [],
}

export const absentPlanning = {
  cancelRun: (): JsonRecord | null => null,
  schedulePass: (): void => {},
  processPass: async (): Promise<void> => {},
  backgroundSnapshot: async (): Promise<void> => {},
  photos: {
    draw: (): string[] => [],
    fallbackPhotos: (): string[] => [],
  },
  collections: {
    owned: (): never => {
      throw new AppError('Sammlung nicht gefunden.')
    },
    draw: (): string[] => [],
  },
}
