import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { TestProject } from 'vitest/node'
import { bundleService } from '../../scripts/bundle-service.ts'
import { startService } from '../support/start-service.ts'

const root = fileURLToPath(new URL('../../', import.meta.url))

/**
 * The service starts hundreds of times in a run, and reading its sources takes most of each start. One bundle
 * serves them all, the same as in the packaged program. Returns what removes it.
 */
export default async function bundleOnce({ config }: TestProject): Promise<() => Promise<void>> {
  // Within the project, where it finds its packages and the built interface.
  const place = join(root, `node_modules/.cache/test-${process.pid}`)
  // The program knows its service by the name of this folder.
  const folder = join(place, 'server')
  // For the node tests of the same run, too; by themselves they start the service from its sources.
  const main = await bundleService(root, folder, ['desktop/tools/keychain-bridge.ts'])
  process.env.RADAREZ_TEST_SERVICE = main
  // Else each start reads all of it twice, to find out that these are modules.
  await writeFile(join(folder, 'package.json'), '{ "type": "module" }')
  // One that ends in order leaves its compiled code to all that are killed.
  const first = await startService({ main })
  process.kill(first.pid)
  await first.ended
  await first.stop()
  config.env = { ...config.env, DIVIDARO_KEYCHAIN_HELPER: join(folder, 'keychain-bridge.js') }
  return () => rm(place, { recursive: true, force: true })
}
