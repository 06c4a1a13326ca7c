import { join } from 'node:path'
import type { Domains } from './compose.ts'
import { createActivityRoutes } from './core/activity-routes.ts'
import { contentSecurityPolicy } from './core/content-security-policy.ts'
import { createDraftReadRoutes } from './core/draft-read-routes.ts'
import { createInterfaceRoute, refuseUnknownRequests } from './core/final-dispatch.ts'
import { createMaintenanceRoutes } from './core/maintenance-routes.ts'
import type { RouteHandler } from './core/request-road.ts'
import type { ServiceCore } from './core/service-core.ts'
import { clientErrorRoute, createHealthRoute } from './core/service-routes.ts'
import { createStateRoutes } from './core/state-routes.ts'
import { createStaticFiles } from './core/static-files.ts'
import { createYoutubeRelay } from './youtube/youtube-relay.ts'

/**
 * Every route family, in the order in which they are asked; the first one that answers ends the request. To add
 * one, put its line where its paths belong: a handler returns `false` for paths that are not its own.
 */
export function routeTable(core: ServiceCore, domains: Domains): RouteHandler[] {
  const { changes, maintenance, root, store } = core
  const {
    ai,
    assistant,
    brands,
    brandWebsite,
    collections,
    creation,
    decks,
    drafts,
    media,
    mobile,
    planning,
    postCopy,
    projection,
    publishing,
    references,
    remix,
    research,
    results,
    stickers,
    video,
    writing,
    youtube,
  } = domains
  const staticFiles = createStaticFiles({
    securityHeaders: { 'Content-Security-Policy': contentSecurityPolicy },
  })
  return [
    // Asked far more often than all others together.
    createStateRoutes({
      store,
      changes,
      projection,
      ...brands,
      ...research,
      savePostImages: media.savePostImages,
    }),
    createDraftReadRoutes({ store, projection }),
    mobile.routes,
    createHealthRoute(core.version),
    clientErrorRoute,
    createYoutubeRelay({
      signIn: youtube.signIn,
      workspaceFor: brands.workspaceFor,
      desktopNonce: process.env.RADAREZ_DESKTOP_NONCE ?? '',
    }),
    // Before everything that starts work.
    createMaintenanceRoutes({
      gate: maintenance,
      store,
      youtubeHistory: youtube.history,
      sendsPost: () => publishing.sendingBrands().length > 0,
      preparesTexts: () => creation.preparesTexts() || postCopy.preparesTexts(),
    }),

    brands.routes,
    brandWebsite.routes,
    ...ai.routes,
    createActivityRoutes({
      store,
      workspaceFor: brands.workspaceFor,
      readers: {
        ideas: creation.readIdeas,
        isWritingCopy: postCopy.isWritingCopy,
        creation: creation.readCreation,
        lacksTimes: planning.lacksTimes,
        heldUp: planning.heldUp,
      },
      cancelIdeas: creation.cancelIdeas,
      dropCopyRequests: postCopy.dropCopyRequests,
      cancelAutomationRun: planning.cancelRun,
    }),
    postCopy.routes,
    ...drafts.routes,
    references.routes,
    remix.routes,
    ...decks.routes,
    stickers.routes,
    collections.routes,
    ...creation.routes,
    ...research.routes,
    ...publishing.routes,
    ...video.routes,
    ...youtube.routes,
    ...results.routes,
    ...planning.routes,
    assistant.routes,
    writing.routes,

    // Nothing below this line sees an /api/ path or a writing method.
    refuseUnknownRequests,
    media.routes,

    // Answers whatever is left with the interface.
    createInterfaceRoute(process.env.RADAREZ_APP_FOLDER ?? join(root, 'dist/app'), staticFiles),
  ]
}
