import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildInterface, installPackages, installSystemPackages, run } from './prepare.js'

installPackages()
installSystemPackages()

const checks = [
  ['types', ['tsc', '-b']],
  ['lint', ['biome', 'check', '--error-on-warnings', '.']],
  ['dead code', ['knip', '--no-progress']],
]

let passed = 0
let failed = 0
for (const [name, command] of checks) {
  const ok = run('npx', command)
  console.log(`${ok ? '✓' : '✗'} ${name}`)
  if (ok) passed++
  else failed++
}

buildInterface()
const folder = mkdtempSync(join(tmpdir(), 'radarez-test-'))
const summary = join(folder, 'summary.json')
const ok = run('npx', ['vitest', 'run'], {
  env: { ...process.env, RADAREZ_TEST_SUMMARY: summary, RADAREZ_TEST_BUILT: '1' },
})
const counts = existsSync(summary) ? JSON.parse(readFileSync(summary, 'utf8')) : { passed: 0, failed: 1 }
rmSync(folder, { recursive: true, force: true })
passed += counts.passed
failed += counts.failed
// A run that ends badly without a failed test is a failure all the same.
if (!ok && failed === 0) failed = 1

console.log(`${passed} passed, ${failed} failed`)
process.exitCode = failed === 0 ? 0 : 1
