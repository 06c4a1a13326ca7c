import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { compose, type Domains } from '../../server/compose.ts'
import { createChangeHub } from '../../server/core/change-events.ts'
import type { CoreStore } from '../../server/core/document-store.ts'
import { createMaintenanceGate } from '../../server/core/maintenance-gate.ts'
import { createRequestRoad } from '../../server/core/request-road.ts'
import { createDataFolders } from '../../server/core/runtime-data-root.ts'
import type { ServiceCore } from '../../server/core/service-core.ts'
import { routeTable } from '../../server/routes.ts'

/** All of the service, in the process of a test that moves its clock. It answers without an AI. */
export function wholeService(options: { data: string; store: CoreStore; port: () => number }): {
  domains: Domains
  road: RequestListener
} {
  process.env.RADAREZ_AI_STUB = '1'
  createDataFolders(options.data)
  const core: ServiceCore = {
    ...options,
    root: fileURLToPath(new URL('../..', import.meta.url)),
    cache: (name) => join(options.data, 'cache', name),
    version: '',
    libraryAge: { isOlderCopy: () => false, accept() {} },
    changes: createChangeHub({ snapshot: () => ({}) }),
    maintenance: createMaintenanceGate(),
    now: () => new Date().toISOString(),
  }
  const domains = compose(core)
  const road = createRequestRoad({
    port: core.port,
    pairingToken: () => '',
    routes: routeTable(core, domains),
  })
  return { domains, road }
}
