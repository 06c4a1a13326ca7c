import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'
import { writeTestService } from '../../scripts/write-test-service.ts'
import { startService } from '../support/start-service.ts'

/** Within the project, where the service finds its packages and the built interface. */
const cache = fileURLToPath(new URL('../../node_modules/.cache', import.meta.url))

/** What tests load into the service. */
const loadedIntoIt = ['home-network', 'own-ports', 'reach-youtube', 'route-pictures'].map(
  (name) => `--import=${new URL(`../support/${name}.ts`, import.meta.url)}`,
)

/**
 * The service starts hundreds of times in a run, and reading its sources takes most of each start. One bundle
 * serves them all, the same as in the packaged program. `npm test` has already written it. Returns what removes it.
 */
export default async function bundleOnce({ config }: TestProject): Promise<() => Promise<void>> {
  const place = join(cache, `test-${process.pid}`)
  // The program knows its service by the name of this folder. The node tests of the same run start it, too; by
  // themselves they start the service from its sources.
  process.env.RADAREZ_TEST_SERVICE ??= await writeTestService(join(place, 'server'))
  const main = process.env.RADAREZ_TEST_SERVICE
  // One that ends in order leaves its compiled code to all that are killed.
  const first = await startService({ main, env: { NODE_OPTIONS: loadedIntoIt.join(' ') } })
  process.kill(first.pid)
  await first.ended
  await first.stop()
  config.env = {
    ...config.env,
    DIVIDARO_KEYCHAIN_HELPER: join(dirname(main), 'keychain-bridge.js'),
    // The real one, which the tests of stickers run, computes for seven seconds each time.
    DIVIDARO_STICKER_CUTOUT: fileURLToPath(new URL('../support/quick-cutout', import.meta.url)),
  }
  return () => rm(place, { recursive: true, force: true })
}
