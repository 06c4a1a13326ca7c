// Lists the starter photos and stickers that are there: run it after adding or removing one.

import { readdir, writeFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'

const folder = fileURLToPath(new URL('../public/ui/starter/', import.meta.url))
const list = fileURLToPath(new URL('../src/models/starter/available-pictures.ts', import.meta.url))

async function filesOf(path: string, ending: string): Promise<string[]> {
  return (await readdir(path)).filter((name) => name.endsWith(ending)).sort()
}

function table(name: string, files: readonly string[]): string {
  return `export const ${name}: readonly string[] = Object.freeze([\n${files.map((file) => `  '${file}',\n`).join('')}])\n`
}

await writeFile(
  list,
  [
    '// Written by scripts/write-starter-pictures.ts.\n',
    table('STARTER_PHOTOS_AVAILABLE', await filesOf(folder, '.jpg')),
    table('STARTER_STICKERS_AVAILABLE', await filesOf(`${folder}stickers/`, '.png')),
  ].join('\n'),
)
