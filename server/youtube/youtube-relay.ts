/*
 * Serves `/api/youtube-oauth`, through which a YouTube sign-in is started, followed, confirmed and
 * cancelled. A request passes the origin and machine check first, then the check of the desktop
 * nonce, and then reaches `signIn` together with the workspace it belongs to. A GET without a flow
 * id is answered before the nonce is looked at and learns merely whether sign-in is configured.
 * Refusals are thrown as AppError, while returning false leaves the request to other routes.
 */
import { AppError } from '../../src/models/core/app-error.ts'
import { type Workspace, workspaceFromRequest } from '../../src/models/workspace/workspaces.ts'
import { madeOnThisMac, secretMatches } from '../core/callers.ts'
import { body, json } from '../core/reply.ts'
import type { RouteHandler } from '../core/request-road.ts'

interface Owner {
  workspaceId: string
}

/** Connects a YouTube channel in the person's own browser. */
export interface YoutubeSignIn {
  start(owner: Owner): Promise<object>
  /**
   * Null when this owner has no such flow; the route turns that into a 404.
   */
  getStatus(flowId: string, owner: Owner): object | null
  confirm(choice: Owner & { id: string; channelId: string }): Promise<object>
  cancel(flowId: string, owner: Owner): Promise<object> | object
}

interface YoutubeRelayOptions {
  /** Null when this installation has no client id. */
  signIn: YoutubeSignIn | null
  workspaceFor: (id: string) => Workspace
  /** Made anew by the desktop program at every start; the page never sees it. */
  desktopNonce: string
}

/** Lets the desktop program, and nothing else, sign in to YouTube. */
export function createYoutubeRelay({
  signIn,
  workspaceFor,
  desktopNonce,
}: YoutubeRelayOptions): RouteHandler {
  const refused = (message: string) => new AppError(message, { status: 403 })

  return async (request, response, { path, url, fromLocalOrigin }) => {
    const reads = request.method === 'GET'
    if (path !== '/api/youtube-oauth' || !(reads || request.method === 'POST')) return false
    if (!fromLocalOrigin || !madeOnThisMac(request)) {
      throw refused('YouTube OAuth ist nur auf diesem Mac verfügbar.')
    }
    const flowId = url.searchParams.get('flowId')
    // Placed before the nonce check, so a page without the nonce can still learn whether sign-in
    // is set up.
    if (reads && !flowId) {
      json(response, 200, { configured: signIn !== null, status: null })
      return true
    }
    if (!signIn) throw refused('YouTube OAuth ist für diese Installation nicht verfügbar.')
    if (!secretMatches(request.headers['x-radarez-desktop-nonce'], desktopNonce)) {
      throw refused('YouTube OAuth ist nur über Radarez Desktop verfügbar.')
    }
    if (reads) {
      const owner = { workspaceId: workspaceFor(workspaceFromRequest(request)).id }
      const status = signIn.getStatus(String(flowId), owner)
      if (!status) throw new AppError('OAuth flow not found.', { status: 404 })
      json(response, 200, status)
      return true
    }
    // Read after the checks above, so a refused POST fails before its body is parsed.
    const input = await body(request, 16_384)
    const owner = { workspaceId: workspaceFor(workspaceFromRequest(request, input)).id }
    const id = String(input.flowId ?? '')
    const actions: Record<string, () => Promise<object> | object> = {
      start: () => signIn.start(owner),
      confirm: () => signIn.confirm({ ...owner, id, channelId: String(input.channelId ?? '') }),
      cancel: () => signIn.cancel(id, owner),
    }
    // Looks at own keys alone: 'constructor' is found on the prototype of a plain object, and
    // without `hasOwn` it would be called as an action instead of giving the error below.
    const action = Object.hasOwn(actions, String(input.action)) ? actions[String(input.action)] : undefined
    if (!action) throw new AppError('Unbekannte YouTube OAuth-Aktion.')
    json(response, 200, await action())
    return true
  }
}
