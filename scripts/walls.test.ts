import { readdirSync, readFileSync } from 'node:fs'
import { join, posix, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'

const root = fileURLToPath(new URL('..', import.meta.url))

interface Room {
  /** Files that begin with this path; the first room that fits counts. */
  path: RegExp
  /** What they may import besides their own room's files, packages apart. */
  mayImport: RegExp
  /** Pure rooms take no package and nothing of Node. */
  packages?: 'none'
}

const models = '^src/(locales|models)/'

// The layers of the interface, each with all it stands on; programs and screens of their own see less.
const ROOMS: readonly Room[] = [
  { path: /^src\/locales\//, mayImport: /^$/, packages: 'none' },
  // The patterns are data, which come as a package.
  { path: /^src\/models\/slide\/hyphenation-patterns\.ts$/, mayImport: /^src\/models\// },
  { path: /^src\/models\//, mayImport: /^src\/locales\//, packages: 'none' },
  { path: /^src\/render\//, mayImport: /^src\/(locales|models)\// },
  { path: /^src\/clients\//, mayImport: /^src\/(locales|models|render)\// },
  { path: /^src\/kit\//, mayImport: /^src\/(locales|models|render|clients)\// },
  { path: /^src\/features\//, mayImport: /^src\/(locales|models|render|clients|kit)\// },
  { path: /^src\/assistant\//, mayImport: /^src\/(locales|models|render|clients|kit|features)\// },
  { path: /^src\/screens\/[^/]+\//, mayImport: /^src\/(locales|models|render|clients|kit|features)\// },
  { path: /^src\/app\//, mayImport: /^src\// },
  { path: /^server\/core\//, mayImport: new RegExp(models) },
  // What the domains are given is wired here.
  { path: /^server\/[^/]+\.ts$/, mayImport: new RegExp(`${models}|^server/`) },
  { path: /^server\/[^/]+\//, mayImport: new RegExp(`${models}|^server/core/`) },
  // Starting from a clone and the stand-in for Electron are tools of the developers.
  { path: /^desktop\/(start\.js|standin\/)/, mayImport: new RegExp(`${models}|^(scripts|desktop)/`) },
  { path: /^desktop\//, mayImport: new RegExp(models) },
  { path: /^extension\//, mayImport: new RegExp(models) },
]

/** The import as a sentence when a wall stands in its way. */
function broken(file: string, imported: string): string | undefined {
  const room = ROOMS.find(({ path }) => path.test(file))
  if (!room) return undefined
  if (!imported.startsWith('.')) {
    return room.packages === 'none' ? `${file} imports the package ${imported}` : undefined
  }
  const target = posix.join(posix.dirname(file), imported)
  const ownRoom = room.path.exec(file)?.[0] ?? ''
  if (target.startsWith(ownRoom) || room.mayImport.test(target)) return undefined
  return `${file} imports ${target}`
}

const IMPORT =
  /^(?:import|export)\b[^'"`;]*?\bfrom\s*['"]([^'"]+)['"]|^import\s*['"]([^'"]+)['"]|\bimport\(\s*['"]([^'"]+)['"]/gm

function productFiles(folder: string): string[] {
  return readdirSync(join(root, folder), { withFileTypes: true, recursive: true })
    .filter(
      (entry) => entry.isFile() && /\.(tsx?|cts|js)$/.test(entry.name) && !/\.test\.tsx?$/.test(entry.name),
    )
    .map((entry) => relative(root, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
}

const importsOf = (code: string): string[] =>
  [...code.matchAll(IMPORT)].map(([, from, bare, lazy]) => from ?? bare ?? lazy ?? '')

test('every file imports only what its room may know', () => {
  const wrong = ['src', 'server', 'desktop', 'extension']
    .flatMap(productFiles)
    .flatMap((file) =>
      importsOf(readFileSync(join(root, file), 'utf8')).flatMap((imported) => broken(file, imported) ?? []),
    )
  expect(wrong).toEqual([])
})

test.each([
  ['src/locales/a.ts', '../models/core/json.ts'],
  ['src/models/core/a.ts', '../../clients/json-request.ts'],
  ['src/models/core/a.ts', 'react'],
  ['src/models/core/a.ts', 'node:fs'],
  ['src/render/a.ts', '../kit/Button.tsx'],
  ['src/clients/a.ts', '../features/frame/screen-props.ts'],
  ['src/kit/floating/a.ts', '../../features/frame/screen-props.ts'],
  ['src/features/drafts/A.tsx', '../../screens/home/HomeView.tsx'],
  ['src/features/drafts/A.tsx', '../../app/main.tsx'],
  ['src/screens/home/A.tsx', '../posts/ContentHub.tsx'],
  ['src/screens/home/A.tsx', '../../app/main.tsx'],
  ['src/screens/home/parts/A.tsx', '../../studio/StudioEditor.tsx'],
  ['src/assistant/A.tsx', '../screens/home/HomeView.tsx'],
  ['src/app/a.ts', '../../server/core/reply.ts'],
  ['server/drafts/a.ts', '../media/index.ts'],
  ['server/publishing/channels/a.ts', '../../media/index.ts'],
  ['server/core/a.ts', '../media/index.ts'],
  ['server/drafts/a.ts', '../../src/clients/json-request.ts'],
  ['server/drafts/a.ts', '../../desktop/parts.ts'],
  ['desktop/window/a.ts', '../../server/core/reply.ts'],
  ['desktop/a.ts', '../src/kit/Button.tsx'],
  ['extension/worker/a.ts', '../../desktop/parts.ts'],
])('%s may not import %s', (file, imported) => {
  expect(broken(file, imported)).toContain(file)
})

test.each([
  [`import { a } from '../x.ts'`],
  [`import type {\n  A,\n  B,\n} from '../x.ts'`],
  [`import '../x.ts'`],
  [`export { a } from '../x.ts'`],
  [`const a = () => import('../x.ts')`],
])('finds the import in %s', (code) => {
  expect(importsOf(code)).toEqual(['../x.ts'])
})
