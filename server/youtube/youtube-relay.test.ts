/*
 * Runs the sign-in relay behind a real HTTP server on the loopback address and checks who may ask
 * for what. `beforeAll` builds the relay with a small sign-in that echoes its arguments, `ask`
 * sends a request like one from the local page, and the table at the end pairs each request with
 * the part of the reply that must match. The server and its address are shared by the cases, which
 * change nothing in them.
 */
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Workspace } from '../../src/models/workspace/workspaces.ts'
import { createRequestRoad } from '../core/request-road.ts'
import { createYoutubeRelay } from './youtube-relay.ts'

const nonce = 'n'.repeat(43)
let server: Server
let url: string
beforeAll(async () => {
  const relay = createYoutubeRelay({
    desktopNonce: nonce,
    workspaceFor: (id) => ({ id }) as Workspace,
    signIn: {
      start: async ({ workspaceId }) => ({ started: workspaceId }),
      // Knows one flow of one brand, so the same flow id asked for under 'main' gives null and the
      // relay replies 404.
      getStatus: (id, { workspaceId }) => (id === 'flow' && workspaceId === 'acme' ? { id } : null),
      confirm: async (choice) => choice,
      cancel: (id) => ({ cancelled: id }),
    },
  })
  // Read at call time, because port 0 below lets the system choose one, which is known only after
  // listening.
  const port = () => (server.address() as AddressInfo).port
  server = createServer(createRequestRoad({ port, pairingToken: () => '', routes: [relay] }))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  url = `http://127.0.0.1:${port()}`
})
afterAll(() => server.close())

/**
 * `query` and `body` are taken out; the other fields become headers and override the defaults, as
 * when a case sets `X-Dividaro-Workspace` to 'main'. A body makes it a POST.
 */
async function ask({
  query = '',
  body,
  ...headers
}: {
  query?: string
  body?: object
  [name: string]: unknown
}) {
  const reply = await fetch(`${url}/api/youtube-oauth${query}`, {
    method: body ? 'POST' : 'GET',
    headers: { Origin: url, 'Content-Type': 'application/json', 'X-Dividaro-Workspace': 'acme', ...headers },
    body: body && JSON.stringify(body),
  })
  // The HTTP status is written last, so it replaces the `status: null` in the reply to a bare GET.
  return { ...((await reply.json()) as object), status: reply.status }
}

const trusted = { 'X-Radarez-Desktop-Nonce': nonce }
const cases = [
  {
    name: 'anyone on this Mac may ask whether it is set up',
    ask: {},
    gives: { status: 200, configured: true },
  },
  {
    name: 'a phone may not even ask',
    ask: { 'X-Dividaro-Via': 'mobile', ...trusted },
    gives: { status: 403 },
  },
  {
    name: 'a page without the nonce starts nothing',
    ask: { body: { action: 'start' } },
    gives: { status: 403 },
  },
  {
    name: 'a wrong nonce of the right length starts nothing',
    ask: { body: { action: 'start' }, 'X-Radarez-Desktop-Nonce': 'm'.repeat(43) },
    gives: { status: 403 },
  },
  {
    name: 'the desktop program starts a sign-in for its brand',
    ask: { body: { action: 'start' }, ...trusted },
    gives: { status: 200, started: 'acme' },
  },
  {
    name: 'its state is read back',
    ask: { query: '?flowId=flow', ...trusted },
    gives: { status: 200, id: 'flow' },
  },
  {
    name: 'the sign-in of another brand is not found',
    ask: { query: '?flowId=flow', ...trusted, 'X-Dividaro-Workspace': 'main' },
    gives: { status: 404 },
  },
  {
    name: 'an action that is none is refused',
    ask: { body: { action: 'constructor' }, ...trusted },
    gives: { status: 400 },
  },
]
for (const { name, ask: request, gives } of cases) {
  test(name, async () => expect(await ask(request)).toMatchObject(gives))
}
