import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { installPackages, projectEnvironment, root } from './prepare.js'

takeLargerPages()
// Only the tests need what the system has to have, so that is installed beside the packages, the checks and the build.
const systemPackages = once(
  spawn(process.execPath, prepares('installSystemPackages'), { cwd: root, stdio: 'inherit' }),
  'exit',
)
installPackages()

// With one thread, the compiler computes half as much. The tests keep all others busy.
const checks = [
  ['types', ['tsc', '-b', '--singleThreaded']],
  ['lint', ['biome', 'check', '--error-on-warnings', '.']],
  ['dead code', ['knip', '--no-progress']],
]

/**
 * Linux hands out memory in pieces of 4 KB, and on a virtual machine each of them costs as much as the work done in it.
 * With 64 KB, tests in a browser compute up to a sixth less. Only root may ask for that, and gives it back.
 */
function takeLargerPages() {
  const setting = '/sys/kernel/mm/transparent_hugepage/hugepages-64kB/enabled'
  try {
    if (!readFileSync(setting, 'utf8').includes('[never]')) return
    writeFileSync(setting, 'always')
    process.on('exit', () => writeFileSync(setting, 'never'))
  } catch {
    // Other systems, and people who aren't root, take the time it takes.
  }
}

/** Does one of the steps of `prepare.js` in a process of its own. */
function prepares(step) {
  return ['--input-type=module', '--eval', `import { ${step} } from './scripts/prepare.js'; ${step}()`]
}

/** Answers with what a command said and whether it succeeded. */
function check([name, [command, ...args]]) {
  const program = spawn(command, args, {
    cwd: root,
    env: projectEnvironment(),
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  for (const stream of [program.stdout, program.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text
    })
  }
  return new Promise((resolve) => {
    program.on('close', (code) => resolve({ name, output, ok: code === 0 }))
  })
}

let passed = 0
let failed = 0
// Within the project, where it finds its packages.
const written = join(root, 'node_modules/.cache', `test-${process.pid}`)
const service = join(written, 'server')
// Side by side with each other, the build and the first tests.
const checking = checks.map(check)
const writing = check(['service', ['node', 'scripts/write-test-service.ts', service]])
const building = check(['program', ['tsc', '-p', 'tsconfig.built.json', '--singleThreaded']])
const shown = join(written, 'app')
const app = check(['interface', ['node', ...prepares('buildInterface')]]).then((build) =>
  build.ok ? check(['interface', ['node', 'scripts/write-test-interface.ts', shown]]) : build,
)
const folder = mkdtempSync(join(tmpdir(), 'radarez-test-'))
const summary = join(folder, 'summary.json')
const built = join(folder, 'built')
const env = {
  ...projectEnvironment(),
  RADAREZ_TEST_SUMMARY: summary,
  // The first tests do without the interface. Those that open it come minutes later, and wait for this file.
  RADAREZ_TEST_BUILT: built,
  RADAREZ_TEST_APP: shown,
  // Without one of them, the tests write it themselves, and say what is wrong.
  ...((await writing).ok ? { RADAREZ_TEST_SERVICE: join(service, 'main.js') } : {}),
  ...((await building).ok ? { RADAREZ_TEST_PROGRAM: '1' } : {}),
}
const [missing] = await systemPackages
if (missing) process.exit(missing)
const tests = spawn('vitest', ['run', '--configLoader', 'native'], { cwd: root, env, stdio: 'inherit' })
app.then(({ ok, output }) => {
  if (ok) return writeFileSync(built, '')
  process.stdout.write(output)
  tests.kill()
})
const [code] = await once(tests, 'exit')
const ok = code === 0
const counts = existsSync(summary) ? JSON.parse(readFileSync(summary, 'utf8')) : { passed: 0, failed: 1 }
for (const done of [folder, written]) rmSync(done, { recursive: true, force: true })
for (const { name, output, ok } of await Promise.all(checking)) {
  process.stdout.write(output)
  console.log(`${ok ? '✓' : '✗'} ${name}`)
  if (ok) passed++
  else failed++
}
passed += counts.passed
failed += counts.failed
// A run that ends badly without a failed test is a failure all the same.
if (!ok && failed === 0) failed = 1

console.log(`${passed} passed, ${failed} failed`)
process.exitCode = failed === 0 ? 0 : 1
