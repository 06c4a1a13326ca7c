import { copyFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { type Plugin as BundlePlugin, rolldown } from 'rolldown'
import type { Plugin } from 'vite'
import { readCodeTexts } from './code-texts.ts'
import { root } from './import-graph.ts'
import { rowsInUse } from './packed-english.ts'

/**
 * Builds the research worker: a folder that a browser loads as an extension, and whose `worker.js` the desktop program
 * runs itself.
 */
export async function bundleExtension(folder = join(root, 'dist/extension')): Promise<string> {
  await rm(folder, { recursive: true, force: true })
  await mkdir(folder, { recursive: true })
  for (const name of ['worker', 'page']) {
    const bundle = await rolldown({
      input: join(root, `extension/${name}.ts`),
      platform: 'browser',
      plugins: [englishOfTheExtension()],
      checks: { pluginTimings: false },
    })
    // Parts of the worker run inside pages by their source, so that stays as it was written.
    const format = name === 'page' ? 'es' : 'iife'
    await bundle.write({ file: join(folder, `${name}.js`), format, minify: false })
    await bundle.close()
  }
  const { version } = JSON.parse(await readFile(join(root, 'package.json'), 'utf8'))
  const manifest = JSON.parse(await readFile(join(root, 'extension/manifest.json'), 'utf8'))
  await writeFile(join(folder, 'manifest.json'), JSON.stringify({ ...manifest, version }, null, 2))
  const copies = {
    'page.html': 'extension/page.html',
    'page.css': 'extension/page.css',
    'icon-32.png': 'public/brand/ribbon/app-icon-32.png',
    'icon-128.png': 'public/brand/ribbon/app-icon-128.png',
  }
  for (const [name, source] of Object.entries(copies)) await copyFile(join(root, source), join(folder, name))
  // The interface's colours, without its font.
  const tokens = await readFile(join(root, 'src/kit/tokens.css'), 'utf8')
  await writeFile(join(folder, 'tokens.css'), tokens.replace(/^@import.*$/m, ''))
  return folder
}

/** Of all English texts, the extension takes along what it says itself. */
function englishOfTheExtension(): BundlePlugin {
  return {
    name: 'english-of-the-extension',
    async load(id) {
      if (id !== `${root}src/locales/english-texts.ts`) return
      const { ENGLISH_CATALOG } = await import(`${root}src/locales/catalog-order.ts`)
      const { packEnglish } = await import(`${root}src/locales/english-pack.ts`)
      const own = readCodeTexts(root, ['extension'])
      return `import { learnEnglish } from '${root}src/locales/translate.ts'
learnEnglish(${JSON.stringify(packEnglish(rowsInUse(ENGLISH_CATALOG, own)))})`
    },
  }
}

/** Builds the extension beside the interface. */
export function researchExtension(): Plugin {
  return {
    name: 'research-extension',
    apply: 'build',
    async closeBundle() {
      await bundleExtension()
    },
  }
}
