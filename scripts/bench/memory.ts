import { readFile } from 'node:fs/promises'
import { startService } from '../../tests/support/start-service.ts'
import type { Benchmark } from './compare.ts'
import { fillLibrary } from './library.ts'
import { inFolder } from './service.ts'

const limitMb = 400
const requests = 10_000

/** Resident memory as the system counts it; Linux only. */
async function residentMb(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/status`, 'utf8')
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1024
}

/** A full library under mixed reading and writing. It may settle, but it must not grow from then on. */
export async function memoryBenchmark(): Promise<Benchmark[]> {
  if (process.platform !== 'linux') return []
  const [half, full] = await inFolder(async (data) => {
    const names = await fillLibrary(data, { posts: 5000, drafts: 2000, images: 2000 })
    const service = await startService({ data })
    let since = ''
    /** What an open page asks for: all that it shows at first, and then what changed. */
    async function readState(isFirst = false): Promise<Response> {
      const parts = 'parts=allDrafts,posts'
      const reply = await fetch(`${service.url}/api/state?${parts}${isFirst ? '' : `&since=${since}`}`)
      since = (await reply.clone().json()).tag
      return reply
    }
    const readers = [
      () => readState(),
      () => fetch(`${service.url}/api/activity`),
      (turn: number) => fetch(`${service.url}/media/${names[turn % names.length]}?w=${turn % 2 ? 360 : 720}`),
      (turn: number) =>
        fetch(`${service.url}/api/posts/${7_400_000_000_000_000_000n + BigInt(turn % 5000)}`, {
          method: 'POST',
          headers: { 'Content-Type': 'application/json' },
          body: JSON.stringify({ notes: `Notiz ${turn}` }),
        }),
    ]
    const measured: number[] = []
    let turn = 0
    for (const until of [requests / 2, requests]) {
      await Promise.all(
        Array.from({ length: 8 }, async () => {
          while (turn < until) {
            const current = turn++
            // Now and then somebody opens another window.
            const reply = await (current % 100 === 0 ? readState(true) : readers[current % 4]!(current))
            if (!reply.ok) throw new Error(`${reply.url}: ${reply.status}`)
            await reply.arrayBuffer()
          }
        }),
      )
      measured.push(await residentMb(service.pid))
    }
    await service.stop()
    return measured as [number, number]
  })
  return [
    {
      name: `memory after ${requests.toLocaleString('en')} requests`,
      unit: 'MB',
      ours: full,
      bare: half,
      goal: `at most ${limitMb} MB, and no more than after half of them`,
      met: full <= limitMb && full <= half * 1.1,
    },
  ]
}
