import { isLoopbackPeer } from './callers.ts'
import type { DocumentStore } from './document-store.ts'
import type { MaintenanceGate } from './maintenance-gate.ts'
import { json } from './reply.ts'
import type { RouteHandler } from './request-road.ts'

interface MaintenanceRoutesOptions {
  gate: MaintenanceGate
  store: DocumentStore
  /** The workflow records of YouTube, which live outside the store. */
  youtubeHistory: () => readonly { status?: unknown }[]
  /** True while a post is on its way to a channel that the service itself posts to. */
  sendsPost: () => boolean
  /** True while ideas or post texts are being written. */
  preparesTexts: () => boolean
}

const startsWork = new Set([
  '/api/public-adapt',
  '/api/public-research',
  '/api/publications',
  '/api/channel-posts',
  '/api/jobs',
  '/api/stickers',
  '/api/studio/generate',
  '/api/studio/ideas',
  '/api/studio/social-copy',
  '/api/autopilot/claim',
])
const sendsPublication =
  /^\/api\/publications\/[^/]+\/(?:desktop-start|desktop-resume|publish|republish|youtube-start|youtube-recreate|channel-recreate)$/

/** Lets the service be replaced at a quiet moment, and refuses new work until it is. */
export function createMaintenanceRoutes({
  gate,
  store,
  youtubeHistory,
  sendsPost,
  preparesTexts,
}: MaintenanceRoutesOptions): RouteHandler {
  function refusal(): string | null {
    const handingOver = store
      .list('mobile-command')
      .some(
        ({ status, expiresAt }) =>
          ['preparing', 'queued', 'running'].includes(String(status)) && Number(expiresAt) > Date.now(),
      )
    if (handingOver) return 'Ein Handy-Auftrag wird noch übergeben. Bitte seinen Abschluss abwarten.'
    if (preparesTexts()) return 'Ideen oder Beitragstexte werden noch vorbereitet.'
    const quiet =
      !sendsPost() &&
      gate.enter({
        publications: store.list('publication'),
        youtube: youtubeHistory(),
        adaptations: store.list('adaptation-job'),
        research: store.list('job'),
        stickers: store.list('sticker-job'),
      })
    return quiet ? null : 'Ein Auftrag läuft noch. Der Dienst wird erst nach seinem Abschluss aktualisiert.'
  }

  return (request, response, { path, fromLocalOrigin }) => {
    const posts = request.method === 'POST'
    if (path === '/api/runtime/maintenance' && posts) {
      if (!fromLocalOrigin || !isLoopbackPeer(request)) {
        json(response, 403, { error: 'Nur auf diesem Mac verfügbar.' })
        return true
      }
      const error = refusal()
      if (error) json(response, 409, { error })
      else json(response, 200, { ready: true })
      return true
    }
    if (!gate.active()) return false
    if (path === '/api/bridge/claim') {
      json(response, 200, { job: null })
      return true
    }
    if (!posts || !(startsWork.has(path) || sendsPublication.test(path))) return false
    json(response, 503, {
      error:
        'Radarez wird gerade aktualisiert. Dein Entwurf bleibt gespeichert. Bitte gleich erneut versuchen.',
    })
    return true
  }
}
