import { join } from 'node:path'
import { rolldown } from 'rolldown'
import { packedEnglish } from './packed-english.ts'
import { quickPatterns } from './quick-patterns.ts'

/** What the service starts as a process of its own stands beside it. */
const servicePrograms = ['server/main.ts', 'server/brand-website/draw-logo.ts']

/** Bundles the local service, as the packaged program runs it. Returns its entry file. */
export async function bundleService(
  root: string,
  folder = join(root, 'dist/service'),
  alsoNeeded: readonly string[] = [],
): Promise<string> {
  for (const program of [...servicePrograms, ...alsoNeeded]) {
    const bundle = await rolldown({
      input: join(root, program),
      platform: 'node',
      // These load native code from their own folders.
      external: ['sharp', '@napi-rs/canvas'],
      plugins: [packedEnglish(), quickPatterns()],
      resolve: { alias: { 'node:http': join(root, 'scripts/quick-http.js') } },
    })
    await bundle.write({ dir: folder, entryFileNames: '[name].js', minify: true })
    await bundle.close()
  }
  return join(folder, 'main.js')
}
