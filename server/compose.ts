import type { IncomingMessage } from 'node:http'
import { AppError } from '../src/models/core/app-error.ts'
import {
  LEGACY_WORKSPACE_ID,
  normalizeWorkspaceId,
  publicWorkspace,
  type Workspace,
  workspaceMetadata,
} from '../src/models/workspace/workspaces.ts'
import {
  absentCreation,
  absentPlanning,
  absentPublishing,
  absentResearch,
  absentYoutube,
} from './core/absent-domains.ts'
import { requestLocale } from './core/reply.ts'
import type { ServiceCore } from './core/service-core.ts'
import { createStateProjection } from './core/state-projection.ts'
import { createWorkPriority } from './core/work-priority.ts'
import { isUntouchedBundledExample } from './drafts/example-drafts.ts'
import { createMedia } from './media/index.ts'

/**
 * Builds every domain of the service once, in this order. To add one:
 *
 * 1. Write `create<Domain>` in `server/<domain>/index.ts`. It takes what it needs from others in one options
 *    object and returns plain operations, and its `routes` where it answers requests.
 * 2. Add its line below and to the returned object, and the line of its routes to `routes.ts`.
 * 3. A domain never imports another one. What it needs from a later line is passed as a function that looks it
 *    up when it is called: `busy: () => creation.busy()`. No such function may be called while building.
 */
export function compose(core: ServiceCore) {
  const { store } = core
  const priority = createWorkPriority(store)
  const brands = createBrands(core)
  const media = createMedia({ core, ...absentPublishing, ...absentResearch })
  const projection = createStateProjection({ store, isUntouchedExample: isUntouchedBundledExample })

  return {
    priority,
    brands,
    media,
    projection,
    research: absentResearch,
    creation: absentCreation,
    youtube: absentYoutube,
    planning: absentPlanning,
  }
}

export type Domains = ReturnType<typeof compose>

// Holds the place of `server/brands`.
function createBrands({ store }: ServiceCore) {
  if (!store.get('workspace', LEGACY_WORKSPACE_ID)) {
    store.put('workspace', workspaceMetadata({ id: LEGACY_WORKSPACE_ID }, null, { create: true }))
  }
  return {
    workspaceFor(id: unknown): Workspace {
      const workspace = store.get<Workspace>('workspace', normalizeWorkspaceId(id))
      if (!workspace) throw new AppError('Marke nicht gefunden.')
      return workspace
    },
    workspaceList: () => store.list<Workspace>('workspace').map(publicWorkspace),
    requestUiLocale: (request: IncomingMessage) => requestLocale(request) ?? 'en',
    settingsFor: (workspace: Workspace) => ({ ...store.get('settings', 'main'), ...workspace, id: 'main' }),
  }
}
