import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { test, vi } from 'vitest'
import { commandsOfGroup } from '../../tests/support/process-list.ts'
import { readProgramOutput, startProgram } from './outside-program.ts'

const env = { PATH: process.env.PATH }
const shell = (script: string) => startProgram('/bin/sh', ['-c', script], { env })

async function assertNothingRuns(group: number | undefined): Promise<void> {
  await vi.waitFor(async () => assert.deepEqual(await commandsOfGroup(group), []), {
    timeout: 8000,
    interval: 100,
  })
}

test('a child that a program leaves behind ends with it, even one that holds the output open', async () => {
  const program = shell('sleep 300 & echo done')
  assert.deepEqual(await program.ended, { exitCode: 0 })
  await assertNothingRuns(program.process.pid)
})

test('a program and a child that ignore the polite request are ended all the same', async () => {
  const program = shell(
    "trap '' TERM; sh -c 'while :; do sleep 1; done' & echo started; while :; do sleep 1; done",
  )
  await once(program.process.stdout, 'data')
  program.stop()
  assert.deepEqual(await program.ended, { exitCode: null })
  await assertNothingRuns(program.process.pid)
})

test('a process that leaves the group cannot hold up the end', async () => {
  const runaway =
    "require('child_process').spawn('sleep', ['6'], { detached: true, stdio: 'inherit' }).unref()"
  const program = startProgram(process.execPath, ['-e', runaway], { env })
  assert.deepEqual(await program.ended, { exitCode: 0 })
})

test('no program survives a service that is killed', async () => {
  const module = fileURLToPath(new URL('./outside-program.ts', import.meta.url))
  const service = spawn(process.execPath, [
    '--input-type=module',
    '-e',
    `import { startProgram } from ${JSON.stringify(module)}
     const { process: { pid } } = startProgram('/bin/sh', ['-c', 'sleep 300 & sleep 300'], { env: process.env })
     console.log(pid)`,
  ])
  const [pid] = await once(service.stdout.setEncoding('utf8'), 'data')
  assert.equal((await commandsOfGroup(Number(pid))).length, 3)
  service.kill('SIGKILL')
  await assertNothingRuns(Number(pid))
})

test('an answer comes with its exit code, and a program that hangs or is missing is reported', async () => {
  const ask = (file: string, script: string, timeoutMs = 5000) =>
    readProgramOutput(file, ['-c', script], { env, timeoutMs, maxLength: 20 })
  assert.deepEqual(await ask('/bin/sh', 'echo odd >&2; echo even; exit 3'), {
    exitCode: 3,
    text: 'even\nodd\n',
    timedOut: false,
  })
  assert.deepEqual(await ask('/bin/sh', 'echo first; sleep 300', 1000), {
    exitCode: null,
    text: 'first\n',
    timedOut: true,
  })
  assert.equal((await ask('/bin/sh', 'yes')).text.length, 20)
  assert.equal((await ask('/nowhere/at-all', '')).startError?.code, 'ENOENT')
})
