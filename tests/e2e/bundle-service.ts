import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { rolldown } from 'rolldown'
import type { TestProject } from 'vitest/node'

const root = fileURLToPath(new URL('../../', import.meta.url))

/**
 * The service starts hundreds of times in a run, and reading its sources takes most of each start. One bundle
 * serves them all, as it does in the packaged program. Returns what removes it.
 */
export default async function bundleService({ config }: TestProject): Promise<() => Promise<void>> {
  // Within the project, where it finds its packages and the built interface.
  const folder = join(root, `node_modules/.cache/test-service-${process.pid}`)
  const bundle = await rolldown({
    input: ['server/main.ts', 'server/brand-website/draw-logo.ts', 'desktop/tools/keychain-bridge.ts'].map(
      (program) => join(root, program),
    ),
    platform: 'node',
    // These load native code from their own folders.
    external: ['sharp', '@napi-rs/canvas'],
  })
  await bundle.write({ dir: folder, entryFileNames: '[name].js', minify: true })
  await bundle.close()
  // Else each start reads all of it twice, to find out that these are modules.
  await writeFile(join(folder, 'package.json'), '{ "type": "module" }')
  // For the node tests of the same run, too; by themselves they start the service from its sources.
  process.env.RADAREZ_TEST_SERVICE = join(folder, 'main.js')
  config.env = { ...config.env, DIVIDARO_KEYCHAIN_HELPER: join(folder, 'keychain-bridge.js') }
  return () => rm(folder, { recursive: true, force: true })
}
