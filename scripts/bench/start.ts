/*
 * Measures how long the bundled service takes from the launch of its process to its first answer,
 * beside a bare server started the same way. The bundle is made once before the rounds and removed
 * after them. Each round starts a process of its own and ends it after the clock has stopped.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { startService } from '../../tests/support/start-service.ts'
import { bundleService } from '../bundle-service.ts'
import { type Benchmark, compareTimes } from './compare.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

/** From starting the process to its first answer, bundled as the desktop program runs it. */
export async function startBenchmark(): Promise<Benchmark[]> {
  const folder = join(root, 'dist/bench-service')
  // Bundling stays outside the clock; `main` is what the service is started from in each round.
  const main = await bundleService(root, folder)
  try {
    const benchmark = await compareTimes({
      name: 'start to first health answer, bundled',
      atMostMoreMs: 150,
      async ours() {
        // Unlike a measurement of replies, this clock starts before the process does.
        const startedAt = performance.now()
        const service = await startService({ main })
        await fetch(`${service.url}/api/health`)
        const ms = performance.now() - startedAt
        await service.stop()
        return ms
      },
      async bare() {
        const program = fileURLToPath(new URL('bare-server.ts', import.meta.url))
        const startedAt = performance.now()
        const server = spawn(process.execPath, [program], { stdio: ['ignore', 'pipe', 'inherit'] })
        // Waits for the line with the address, since a request sent earlier could find nobody
        // listening.
        const [line] = await once(server.stdout, 'data')
        await fetch(String(line).split(' at ')[1]!.trim())
        const ms = performance.now() - startedAt
        server.kill()
        return ms
      },
    })
    return [benchmark]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
