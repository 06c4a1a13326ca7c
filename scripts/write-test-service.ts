import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundleService } from './bundle-service.ts'

const root = fileURLToPath(new URL('..', import.meta.url))

/** Bundles the service, and what else the tests start often, into a folder. Returns the service's entry file. */
export async function writeTestService(folder: string): Promise<string> {
  const main = await bundleService(root, folder, ['desktop/tools/keychain-bridge.ts'])
  // Else each start reads all of it twice, to find out that these are modules.
  await writeFile(join(folder, 'package.json'), '{ "type": "module" }')
  return main
}

if (import.meta.main) await writeTestService(process.argv[2] ?? '')
