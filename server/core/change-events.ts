import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { isRecord } from '../../src/models/core/json.ts'
import { cameFromPhone } from './callers.ts'

export const SSE_MAX_CLIENTS = 16
/** So many that phones leave some for the computer itself. */
const SSE_MAX_PHONES = 8
export const SSE_COALESCE_MS = 250
export const SSE_HEARTBEAT_MS = 25_000
const maxUnsentBytes = 1_000_000
const reconnectMs = 3000

/** The brands a stored document belongs to; null when it concerns every brand. */
export function documentWorkspaces(document: unknown): string[] | null {
  if (!isRecord(document)) return null
  const { workspaceIds, workspaceId } = document
  if (Array.isArray(workspaceIds) && workspaceIds.length > 0) return workspaceIds.map(String)
  return workspaceId ? [String(workspaceId)] : null
}

interface HubClient {
  response: ServerResponse
  workspaceId: string
  isPhone: boolean
}

interface ChangeHubOptions {
  maxClients?: number
  coalesceMs?: number
  heartbeatMs?: number
  /** The revision fields that every frame carries. */
  snapshot?: () => object
  onActive?: () => void
  onIdle?: () => void
}

export interface ChangeHub {
  /** Notes a change; null concerns every brand. */
  record(kind: string, workspaces?: readonly string[] | null): void
  /** Takes the response over as an event stream, or returns false when the hub is full. */
  connect(
    request: IncomingMessage,
    response: ServerResponse,
    options?: { workspaceId?: string; headers?: OutgoingHttpHeaders },
  ): boolean
  flush(): void
  close(): void
  readonly size: number
}

/** Tells open pages which kinds of documents changed, never what is in them. */
export function createChangeHub({
  maxClients = SSE_MAX_CLIENTS,
  coalesceMs = SSE_COALESCE_MS,
  heartbeatMs = SSE_HEARTBEAT_MS,
  snapshot = () => ({}),
  onActive = () => {},
  onIdle = () => {},
}: ChangeHubOptions = {}): ChangeHub {
  const clients = new Set<HubClient>()
  let pending = new Map<string, Set<string> | 'every brand'>()
  let flushTimer: NodeJS.Timeout | undefined
  let heartbeat: NodeJS.Timeout | undefined

  function drop(client: HubClient): void {
    if (!clients.delete(client) || clients.size > 0) return
    clearInterval(heartbeat)
    clearTimeout(flushTimer)
    heartbeat = undefined
    flushTimer = undefined
    pending.clear()
    onIdle()
  }

  function write(client: HubClient, text: string): void {
    const { response } = client
    if (response.destroyed || response.writableEnded) {
      drop(client)
    } else if (response.writableLength > maxUnsentBytes) {
      response.destroy()
      drop(client)
    } else {
      response.write(text)
    }
  }

  function flush(): void {
    clearTimeout(flushTimer)
    flushTimer = undefined
    const changes = pending
    pending = new Map()
    if (changes.size === 0 || clients.size === 0) return
    const revisions = snapshot()
    for (const client of [...clients]) {
      const kinds = [...changes]
        .filter(([, brands]) => brands === 'every brand' || brands.has(client.workspaceId))
        .map(([kind]) => kind)
        .sort()
      if (kinds.length > 0) write(client, frame('change', { kinds, ...revisions }))
    }
  }

  return {
    record(kind, workspaces = null) {
      if (clients.size === 0 || !kind) return
      const noted = pending.get(kind)
      if (workspaces === null || noted === 'every brand') {
        pending.set(kind, 'every brand')
      } else {
        pending.set(kind, new Set([...(noted ?? []), ...workspaces]))
      }
      flushTimer ??= setTimeout(flush, coalesceMs).unref()
    },

    connect(request, response, { workspaceId = 'main', headers = {} } = {}) {
      const isPhone = cameFromPhone(request)
      const phones = [...clients].filter((client) => client.isPhone).length
      if (clients.size >= maxClients || (isPhone && phones >= SSE_MAX_PHONES)) return false
      const client = { response, workspaceId, isPhone }
      request.socket.setTimeout(0)
      request.socket.setNoDelay(true)
      request.socket.setKeepAlive(true, heartbeatMs)
      response.writeHead(200, {
        'Content-Type': 'text/event-stream; charset=utf-8',
        'Cache-Control': 'no-store, no-transform',
        Connection: 'keep-alive',
        'X-Accel-Buffering': 'no',
        ...headers,
      })
      response.flushHeaders()
      clients.add(client)
      if (clients.size === 1) onActive()
      const leave = () => drop(client)
      request.once('close', leave)
      response.once('close', leave)
      response.once('error', leave)
      write(client, `retry: ${reconnectMs}\n${frame('hello', { workspaceId, ...snapshot() })}`)
      heartbeat ??= setInterval(() => {
        for (const open of [...clients]) write(open, ': ping\n\n')
      }, heartbeatMs).unref()
      return true
    },

    flush,

    close() {
      for (const client of [...clients]) {
        client.response.end()
        drop(client)
      }
    },

    get size() {
      return clients.size
    },
  }
}

function frame(event: string, data: object): string {
  return `event: ${event}\ndata: ${JSON.stringify(data)}\n\n`
}
