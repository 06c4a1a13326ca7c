import { AppError } from '../../../src/models/core/app-error.ts'
import type { JsonRecord } from '../../../src/models/core/json.ts'
import { textForm } from '../../../src/models/core/text.ts'
import { workspaceFromRequest } from '../../../src/models/workspace/workspaces.ts'
import type { DocumentStore } from '../../core/document-store.ts'
import { body, json } from '../../core/reply.ts'
import type { RouteHandler } from '../../core/request-road.ts'
import type { Keychain } from '../../core/secure-credentials.ts'
import { createMemoryKeychain, stubFetch } from './api-channel-stub.ts'
import type { FetchImpl } from './api-client.ts'
import { createApiChannelConnections } from './channel-connections.ts'
import { createApiChannelPosts } from './channel-posts.ts'

/** 35 rendered slides, of which each takes up to 2.9 MB when its photo is nothing but grain. */
const MAX_POST_BYTES = 120_000_000
const MAX_BODY_BYTES = 16_384
const postPath = /^\/api\/channel-posts\/([\w-]{1,80})\/(check|deleted|found)$/

interface ApiChannelOptions {
  store: DocumentStore
  dataRoot: string
  env?: NodeJS.ProcessEnv
  fetchImpl?: FetchImpl
  keychain?: (account: string) => Keychain
}

export type ApiChannelServices = ReturnType<typeof createApiChannelServices>

export function createApiChannelServices({
  store,
  dataRoot,
  env = process.env,
  fetchImpl,
  keychain,
}: ApiChannelOptions) {
  const stub = env.RADAREZ_API_CHANNELS_STUB === '1'
  const platform = stub ? stubFetch : fetchImpl
  const connections = createApiChannelConnections({
    store,
    fetchImpl: platform,
    keychain: keychain ?? (stub ? createMemoryKeychain() : undefined),
  })
  const posts = createApiChannelPosts({ store, connections, dataRoot, fetchImpl: platform })
  return { stub, connections, posts }
}

type Reader = (workspaceId: string, query: URLSearchParams) => unknown
type Writer = (input: JsonRecord & { workspaceId: string }) => unknown

/** How the interface reaches the channels that the service posts to by itself. */
export function createApiChannelRoutes({
  services: { stub, connections, posts },
  workspaceFor,
}: {
  services: ApiChannelServices
  workspaceFor: (id: string) => unknown
}): RouteHandler {
  const readers: Readonly<Record<string, Reader>> = {
    '/api/api-channels': (workspaceId) => ({ channels: connections.state(workspaceId), stub }),
    '/api/api-channels/flow'(workspaceId, query) {
      const flow = connections.flowStatus(textForm(query.get('id')), workspaceId)
      if (flow) return flow
      throw new AppError('Anmeldung nicht gefunden.', { code: 'not-found', status: 404 })
    },
    '/api/api-channels/pinterest/boards': async (workspaceId) => ({
      boards: await connections.boards(workspaceId),
    }),
    '/api/channel-posts': (workspaceId) => ({ posts: posts.history(workspaceId) }),
    '/api/channel-posts/metrics': (workspaceId, query) => posts.metrics(workspaceId, query.get('channel')),
  }
  const writers: Readonly<Record<string, Writer>> = {
    '/api/api-channels/bluesky': connections.connectBluesky,
    '/api/api-channels/connect': connections.begin,
    '/api/api-channels/cancel': ({ id, workspaceId }) => connections.cancel(textForm(id), workspaceId),
    '/api/api-channels/disconnect': ({ channel, workspaceId }) =>
      connections.disconnect(workspaceId, channel),
    '/api/api-channels/pinterest/board': connections.setBoard,
    '/api/channel-posts': (input) => posts.start(stub ? { ...input, dryRun: true } : input),
  }

  function writerFor(path: string): Writer | undefined {
    if (Object.hasOwn(writers, path)) return writers[path]
    const [, id, action] = postPath.exec(path) ?? []
    if (!id) return undefined
    if (action === 'check') return ({ workspaceId }) => posts.check(id, workspaceId)
    return (input) => (action === 'found' ? posts.reportFound(id, input) : posts.reportDeleted(id, input))
  }

  return async (request, response, context) => {
    const { path } = context
    if (!/^\/api\/(?:api-channels|channel-posts)(?=\/|$)/.test(path)) return false
    const workspaceId = workspaceFromRequest(request)
    workspaceFor(workspaceId)
    if (request.method === 'GET') {
      const read = Object.hasOwn(readers, path) ? readers[path] : undefined
      if (!read) return false
      json(response, 200, await read(workspaceId, context.url.searchParams))
      return true
    }
    const write = request.method === 'POST' ? writerFor(path) : undefined
    if (!write) return false
    const input = await body(request, path === '/api/channel-posts' ? MAX_POST_BYTES : MAX_BODY_BYTES)
    json(response, 200, await write({ ...input, workspaceId }))
    return true
  }
}
