import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createRequestRoad, type RouteHandler } from '../../server/core/request-road.ts'

export interface ServedRoutes {
  url: string
  /** Posts a body, or gets without one. */
  // biome-ignore lint/suspicious/noExplicitAny: tests read straight into replies
  ask(path: string, body?: object, workspace?: string): Promise<{ status: number; body: any }>
  stop(): Promise<void>
}

/** Answers requests with these routes alone, for tests that hand in what the real service would look up. */
export async function serveRoutes(...routes: RouteHandler[]): Promise<ServedRoutes> {
  const port = (): number => (server.address() as AddressInfo).port
  const server = createServer(createRequestRoad({ port, pairingToken: () => '', routes }))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${port()}`,
    async ask(path, body, workspace = 'main') {
      const response = await fetch(`http://127.0.0.1:${port()}${path}`, {
        method: body ? 'POST' : 'GET',
        headers: {
          'Content-Type': 'application/json',
          'X-Dividaro-Workspace': workspace,
          'X-Radarez-Locale': 'de',
        },
        body: body && JSON.stringify(body),
      })
      return { status: response.status, body: await response.json() }
    },
    async stop() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}
