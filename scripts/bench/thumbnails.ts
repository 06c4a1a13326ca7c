/*
 * Compares how many thumbnails a second the service makes with sharp doing the same work directly.
 * Both sides go through the same 48 pictures with `rate`, which lets several workers share one
 * list.
 */
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { startService } from '../../tests/support/start-service.ts'
import { type Benchmark, compareRates } from './compare.ts'
import { fillLibrary } from './library.ts'
import { inFolder } from './service.ts'

const pictures = 48
/** As many as the service makes at once. */
const atOnce = 2

export async function thumbnailBenchmark(): Promise<Benchmark[]> {
  const benchmark = await inFolder(async (data) => {
    const names = await fillLibrary(data, { posts: 0, drafts: 0, images: pictures })
    const service = await startService({ data })

    async function rate(make: (name: string) => Promise<unknown>, parallel: number): Promise<number> {
      // One iterator for all workers: each takes the next name nobody has taken, so no picture is
      // made twice and a fast worker simply takes more.
      const waiting = names.values()
      const startedAt = performance.now()
      await Promise.all(
        Array.from({ length: parallel }, async () => {
          for (const name of waiting) await make(name)
        }),
      )
      return (names.length / (performance.now() - startedAt)) * 1000
    }

    try {
      return await compareRates({
        name: 'thumbnails made',
        unit: 'pictures/s',
        rounds: 3,
        atLeast: 0.8,
        async ours() {
          // Without this the second round would find the thumbnails of the first and measure
          // reading files.
          await rm(join(data, 'cache'), { recursive: true, force: true })
          // Eight requests at a time keep more pictures waiting than the two made at once, so the
          // service does not run idle between them.
          return rate(async (name) => {
            const reply = await fetch(`${service.url}/media/${name}?w=360`)
            // A reply of another type would be quick and count as a thumbnail, so it ends the
            // benchmark.
            if (reply.headers.get('Content-Type') !== 'image/webp') throw new Error(`No thumbnail of ${name}`)
            return reply.arrayBuffer()
          }, 8)
        },
        // Works on as many pictures at once as the service does, so neither side gains from doing
        // more in parallel.
        bare: () =>
          rate(
            async (name) =>
              sharp(await readFile(join(data, 'media', name)))
                .autoOrient()
                .resize({ width: 360, withoutEnlargement: true })
                .webp({ quality: 78 })
                .toBuffer(),
            atOnce,
          ),
      })
    } finally {
      await service.stop()
    }
  })
  return [benchmark]
}
