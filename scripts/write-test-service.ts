import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { bundleService } from './bundle-service.ts'

const root = fileURLToPath(new URL('..', import.meta.url))

/** Bundles the service, and what else the tests start often, into a folder. Returns the service's entry file. */
export async function writeTestService(folder: string): Promise<string> {
  const main = await bundleService(root, folder, ['desktop/tools/keychain-bridge.ts'])
  // Else each start reads all of it twice, to find out that these are modules.
  await writeFile(join(folder, 'package.json'), '{ "type": "module" }')
  // Node looks for packages here first.
  const sharp = join(folder, 'node_modules/sharp')
  await mkdir(sharp, { recursive: true })
  await writeFile(join(sharp, 'package.json'), '{ "type": "module", "exports": "./index.js" }')
  const quick = pathToFileURL(join(root, 'tests/support/quick-sharp.js'))
  await writeFile(join(sharp, 'index.js'), `export { default } from '${quick}'\n`)
  return main
}

if (import.meta.main) await writeTestService(process.argv[2] ?? '')
