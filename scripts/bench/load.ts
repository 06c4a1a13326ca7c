/*
 * Counts how many replies a server gives per second, and plays both parts in that. On the main
 * thread it starts three workers from this same module and adds up their rates; in a worker the
 * code below the function runs instead, keeps 16 connections busy and posts a single number back.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'

interface Load {
  url: string
  path: string
  durationMs: number
}

const threads = 3
const connectionsPerThread = 16

/**
 * Replies per second of a server that never has to wait for its readers: they are several threads that speak
 * over bare sockets and look only at status and length.
 */
export async function repliesPerSecond(url: string, path: string, durationMs = 1000): Promise<number> {
  const load: Load = { url, path, durationMs }
  const workers = Array.from(
    { length: threads },
    () => new Worker(new URL(import.meta.url), { workerData: load }),
  )
  // Each worker sends one message, which arrives as an array of one value. A worker that fails
  // emits an error, which rejects the whole measurement.
  const rates = await Promise.all(workers.map((worker) => once(worker, 'message')))
  return rates.reduce((sum, [rate]) => sum + Number(rate), 0)
}

if (!isMainThread) {
  const { url, path, durationMs } = workerData as Load
  const startedAt = performance.now()
  const counts = await Promise.all(
    Array.from({ length: connectionsPerThread }, () => countReplies(url, path, startedAt + durationMs)),
  )
  // The time that really passed, as replies still under way at the deadline are waited for and
  // counted.
  const seconds = (performance.now() - startedAt) / 1000
  parentPort?.postMessage(counts.reduce((sum, count) => sum + count, 0) / seconds)
}

function countReplies(url: string, path: string, until: number): Promise<number> {
  const { host, hostname, port } = new URL(url)
  const request = `GET ${path} HTTP/1.1\r\nHost: ${host}\r\n\r\n`
  const { promise, resolve, reject } = Promise.withResolvers<number>()
  const socket = connect({ port: Number(port), host: hostname, noDelay: true }, () => socket.write(request))
  let replies = 0
  // Bytes of the body still to come, or -1 while a head is expected. With a head of 200 bytes and
  // a body of 1000, a first chunk of 700 leaves 500.
  let missing = -1
  socket.on('data', (chunk) => {
    let bodyBytes = chunk.length
    if (missing < 0) {
      // A head of a few hundred bytes always arrives in one piece here.
      const end = chunk.indexOf('\r\n\r\n')
      const head = chunk.toString('latin1', 0, end)
      missing = Number(/content-length: (\d+)/i.exec(head)?.[1])
      if (!head.startsWith('HTTP/1.1 2') || Number.isNaN(missing)) {
        socket.destroy(new Error(`Unexpected reply:\n${head}`))
        return
      }
      bodyBytes -= end + 4
    }
    missing -= bodyBytes
    if (missing > 0) return
    replies++
    missing = -1
    // The next request waits for the whole reply, so a socket never has two under way.
    if (performance.now() < until) socket.write(request)
    else socket.end(() => resolve(replies))
  })
  socket.once('error', reject)
  return promise
}
