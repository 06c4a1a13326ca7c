import type { ChildProcess } from 'node:child_process'

const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const program of running) program.kill('SIGKILL')
})
// The test runner ends its workers with this signal, at which Node would leave without an "exit".
process.once('SIGTERM', () => process.exit())

/** Leaves no program behind when a test fails before it could end it. */
export function endWithTests(program: ChildProcess): void {
  running.add(program)
  program.once('exit', () => running.delete(program))
}
