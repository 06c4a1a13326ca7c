import { connect } from 'node:net'

interface Load {
  url: string
  /** A whole request as it goes over the wire, made for each turn. */
  request: () => string | Buffer
  connections?: number
  durationMs?: number
}

export function getRequest(url: string, path: string, headers: Record<string, string> = {}): string {
  const lines = Object.entries({ Host: new URL(url).host, ...headers }).map(
    ([name, value]) => `${name}: ${value}`,
  )
  return `GET ${path} HTTP/1.1\r\n${lines.join('\r\n')}\r\n\r\n`
}

export function postRequest(url: string, path: string, body: string): Buffer {
  const length = Buffer.byteLength(body)
  const head = `POST ${path} HTTP/1.1\r\nHost: ${new URL(url).host}\r\nContent-Type: application/json\r\nContent-Length: ${length}\r\n\r\n`
  return Buffer.from(head + body)
}

/**
 * Replies per second. It speaks over bare sockets and looks only at status and length, so that the server is the
 * slow side and not this program.
 */
export async function repliesPerSecond({
  url,
  request,
  connections = 32,
  durationMs = 1000,
}: Load): Promise<number> {
  const { hostname, port } = new URL(url)
  const startedAt = performance.now()
  const counts = await Promise.all(
    Array.from({ length: connections }, () =>
      countReplies(Number(port), hostname, request, startedAt + durationMs),
    ),
  )
  const seconds = (performance.now() - startedAt) / 1000
  return counts.reduce((sum, count) => sum + count, 0) / seconds
}

function countReplies(port: number, host: string, request: Load['request'], until: number): Promise<number> {
  const { promise, resolve, reject } = Promise.withResolvers<number>()
  const socket = connect({ port, host, noDelay: true }, () => socket.write(request()))
  let replies = 0
  let missing = -1
  let head = ''
  socket.on('data', (chunk) => {
    let bodyBytes = chunk.length
    if (missing < 0) {
      head += chunk.toString('latin1')
      const end = head.indexOf('\r\n\r\n')
      if (end < 0) return
      if (!/^HTTP\/1.1 2/.test(head)) return socket.destroy(new Error(head.slice(0, 300)))
      missing = Number(/content-length: (\d+)/i.exec(head)?.[1])
      if (Number.isNaN(missing)) return socket.destroy(new Error(`No length:\n${head.slice(0, end)}`))
      bodyBytes = head.length - end - 4
      head = ''
    }
    missing -= bodyBytes
    if (missing > 0) return
    replies++
    missing = -1
    if (performance.now() < until) socket.write(request())
    else socket.end(() => resolve(replies))
  })
  socket.once('error', reject)
  return promise
}
