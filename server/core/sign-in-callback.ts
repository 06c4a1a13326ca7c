import { createServer, type Server } from 'node:http'

interface CallbackOptions {
  port: number
  path: string
  /** Whether the sign-in waits for this very state. */
  isExpected: (state: string) => boolean
  /**
   * Called after the browser has its answer. Any website can send a browser here, so a callback with another state
   * is refused and changes nothing.
   */
  onCallback: (query: URLSearchParams) => void
}

const LEFT_OPEN_MS = 600_000

/** Whoever left a sign-in may still finish it on the platform's page, and then reads that it no longer counts. */
export function closeLater(server: Server | undefined): void {
  server?.unref()
  setTimeout(() => server?.close(), LEFT_OPEN_MS).unref()
}

/** Waits on this computer for the browser to come back from the platform's page. */
export async function listenForCallback({
  port,
  path,
  isExpected,
  onCallback,
}: CallbackOptions): Promise<Server> {
  const server = createServer((request, response) => {
    response.setHeader('Connection', 'close')
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1')
    if (!url) return response.writeHead(400).end()
    if (request.method !== 'GET' || url.pathname !== path) return response.writeHead(404).end()
    const state = url.searchParams.get('state')
    const matches = state !== null && isExpected(state)
    const text = matches
      ? 'You can return to Radarez.'
      : 'This sign-in could not be verified. Start it again in Radarez.'
    response.writeHead(matches ? 200 : 400, {
      'Content-Type': 'text/html; charset=utf-8',
      'Cache-Control': 'no-store',
      'Referrer-Policy': 'no-referrer',
    })
    response.end(
      `<!doctype html><html lang="en"><meta charset="utf-8"><title>Radarez</title><p>${text}</p></html>`,
    )
    if (matches) onCallback(url.searchParams)
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve)
  })
  return server
}
