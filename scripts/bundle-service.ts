import { join } from 'node:path'
import { rolldown } from 'rolldown'
import { packedEnglish } from './packed-english.ts'

/** Bundles the local service, as the packaged program runs it. Returns its entry file. */
export async function bundleService(root: string, folder = join(root, 'dist/service')): Promise<string> {
  // What the service starts as a process of its own stands beside it.
  for (const program of ['main.ts', 'brand-website/draw-logo.ts']) {
    const bundle = await rolldown({
      input: join(root, 'server', program),
      platform: 'node',
      // These load native code from their own folders.
      external: ['sharp', '@napi-rs/canvas'],
      plugins: [packedEnglish()],
    })
    await bundle.write({ dir: folder, entryFileNames: '[name].js', minify: true })
    await bundle.close()
  }
  return join(folder, 'main.js')
}
