import { join } from 'node:path'
import { rolldown } from 'rolldown'
import { packedEnglish } from './packed-english.ts'

/** Bundles the local service, as the packaged program runs it. Returns its entry file. */
export async function bundleService(root: string, folder = join(root, 'dist/service')): Promise<string> {
  const bundle = await rolldown({
    input: join(root, 'server/main.ts'),
    platform: 'node',
    // These load native code from their own folders.
    external: ['sharp', '@napi-rs/canvas'],
    plugins: [packedEnglish()],
  })
  await bundle.write({ dir: folder, entryFileNames: 'main.js', minify: true })
  await bundle.close()
  return join(folder, 'main.js')
}
