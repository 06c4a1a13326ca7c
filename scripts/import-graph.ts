import { readFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseSync } from 'rolldown/utils'

export const root = fileURLToPath(new URL('..', import.meta.url))

/** What is there before anything shows: the frame with the start page. */
export const START = ['src/app/start.tsx', 'src/screens/home/HomeView.tsx'].map((path) => root + path)

interface Imports {
  /** Files that load together with this one. */
  together: string[]
  /** `import('./Page.tsx')` and where in the code it stands. */
  later: { file: string; start: number; end: number }[]
}

const ownFile = /^\..*\.tsx?$/
const known = new Map<string, Imports>()

export function importsOf(file: string): Imports {
  const before = known.get(file)
  if (before) return before
  const code = readFileSync(file, 'utf8')
  const { staticImports, staticExports, dynamicImports } = parseSync(file, code).module
  const together = [
    ...staticImports
      .filter(({ entries }) => entries.length === 0 || entries.some(({ isType }) => !isType))
      .map(({ moduleRequest }) => moduleRequest.value),
    ...staticExports.flatMap(({ entries }) => entries.map(({ moduleRequest }) => moduleRequest?.value ?? '')),
  ]
  const later = dynamicImports.map(({ start, end, moduleRequest }) => ({
    file: code.slice(moduleRequest.start + 1, moduleRequest.end - 1),
    start,
    end,
  }))
  const at = (path: string) => resolve(dirname(file), path)
  const imports = {
    together: together.filter((path) => ownFile.test(path)).map(at),
    later: later
      .filter((found) => ownFile.test(found.file))
      .map((found) => ({ ...found, file: at(found.file) })),
  }
  known.set(file, imports)
  return imports
}

/** The files with everything that loads together with them. What `packed` imports is there only while building. */
export function withTheirImports(files: readonly string[], packed?: string): Set<string> {
  const found = new Set(files)
  // A set also goes through what is added to it meanwhile.
  for (const file of found) {
    if (file !== packed) for (const next of importsOf(file).together) found.add(next)
  }
  return found
}
