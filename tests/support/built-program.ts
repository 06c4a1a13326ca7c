import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

const shared = resolve('dist')

/**
 * Writes the desktop program as the plain JavaScript that Electron runs. `npm test` has done so once for all tests,
 * in `dist`; by itself, a test writes its own. Returns where it lies.
 */
export function builtProgram(folder: string): string {
  if (process.env.RADAREZ_TEST_PROGRAM) return shared
  const own = resolve(folder)
  execFileSync('node_modules/.bin/tsc', ['-p', 'tsconfig.built.json', '--outDir', own])
  // Elsewhere, nothing says that these are modules.
  if (own !== shared) writeFileSync(join(own, 'package.json'), '{ "type": "module" }')
  return own
}
