import { join } from 'node:path'
import type { Domains } from './compose.ts'
import { createInterfaceRoute, refuseUnknownRequests } from './core/final-dispatch.ts'
import { contentSecurityPolicy, createStaticFiles } from './core/http-cache.ts'
import { createMaintenanceRoutes } from './core/maintenance-routes.ts'
import type { RouteHandler } from './core/request-road.ts'
import type { ServiceCore } from './core/service-core.ts'
import { clientErrorRoute, createHealthRoute } from './core/service-routes.ts'
import { type BridgeStatus, createStateRoutes } from './core/state-routes.ts'

/** Until a research worker can connect. */
const noBridge: BridgeStatus = {
  connected: false,
  lastSeen: null,
  autoResearch: false,
  workerProtocol: null,
  transport: null,
  updateRequired: false,
}

/**
 * Every route family, in the order in which they are asked; the first one that answers ends the request. To add
 * one, put its line where its paths belong: a handler returns `false` for paths that are not its own.
 */
export function routeTable(core: ServiceCore, domains: Domains): RouteHandler[] {
  const { changes, maintenance, root, store } = core
  const { brands, projection } = domains
  const staticFiles = createStaticFiles({
    securityHeaders: { 'Content-Security-Policy': contentSecurityPolicy },
  })
  return [
    createHealthRoute(core.version),
    clientErrorRoute,
    // Before everything that starts work.
    createMaintenanceRoutes({
      gate: maintenance,
      store,
      youtubeHistory: () => [],
      preparesTexts: () => false,
    }),

    createStateRoutes({
      store,
      changes,
      projection,
      ...brands,
      bridgeStatus: () => noBridge,
      strategy: () => [],
      demo: { accounts: [], posts: [] },
      savePostImages: brands.savePostImages,
    }),

    // Nothing below this line sees an /api/ path or a writing method.
    refuseUnknownRequests,

    // Answers whatever is left with the interface.
    createInterfaceRoute(join(root, 'dist/app'), staticFiles),
  ]
}
