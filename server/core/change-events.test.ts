import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { type ChangeHub, createChangeHub, documentWorkspaces } from './change-events.ts'

let server: Server
afterEach(() => server.closeAllConnections())

/** A hub behind a real server, and a way to listen for one brand. */
async function openHub(options: Parameters<typeof createChangeHub>[0] = {}) {
  const hub: ChangeHub = createChangeHub({ coalesceMs: 20, ...options })
  server = createServer((request, response) => {
    if (!hub.connect(request, response, { workspaceId: request.url?.slice(1) })) response.writeHead(503).end()
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo

  async function listen(brand: string, headers: Record<string, string> = {}) {
    const closing = new AbortController()
    const response = await fetch(`http://127.0.0.1:${port}/${brand}`, {
      headers,
      signal: closing.signal,
    })
    const heard: string[][] = []
    const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader()
    const following = (async () => {
      for (let part = await reader.read(); !part.done; part = await reader.read()) {
        for (const [, data] of part.value.matchAll(/event: change\ndata: (.*)/g)) {
          heard.push(JSON.parse(data!).kinds)
        }
      }
    })().catch(() => {})
    return { status: response.status, heard, close: () => closing.abort(), following }
  }
  return { hub, listen }
}

const aWhile = () => new Promise((resolve) => setTimeout(resolve, 80))

test('each page hears once of what concerns its brand', async () => {
  const { hub, listen } = await openHub()
  const [main, acme] = [await listen('main'), await listen('acme')]
  hub.record('post', documentWorkspaces({ workspaceIds: ['main', 'acme'] }))
  hub.record('draft', documentWorkspaces({ workspaceId: 'acme' }))
  hub.record('draft', documentWorkspaces({ workspaceId: 'acme' }))
  await aWhile()
  hub.record('draft', documentWorkspaces({ workspaceId: 'acme' }))
  hub.record('draft', documentWorkspaces(null))
  await aWhile()
  expect(acme.heard).toEqual([['draft', 'post'], ['draft']])
  expect(main.heard).toEqual([['post'], ['draft']])
})

test('phones leave room for the windows on the computer', async () => {
  const { listen } = await openHub()
  const phone = { 'X-Dividaro-Via': 'mobile' }
  const phones = []
  for (let count = 0; count < 9; count++) phones.push((await listen('main', phone)).status)
  expect(phones).toEqual([...Array(8).fill(200), 503])
  expect((await listen('main')).status).toBe(200)
})

test('a full hub refuses, and has room again when a page closes', async () => {
  const calls: string[] = []
  const { hub, listen } = await openHub({
    maxClients: 1,
    onActive: () => calls.push('active'),
    onIdle: () => calls.push('idle'),
  })
  const first = await listen('main')
  expect((await listen('main')).status).toBe(503)
  hub.record('draft')
  first.close()
  await aWhile()
  const second = await listen('main')
  expect(second.status).toBe(200)
  await aWhile()
  expect(second.heard).toEqual([])
  expect(calls).toEqual(['active', 'idle', 'active'])
})
