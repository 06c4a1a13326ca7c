import { execFile } from 'node:child_process'
import { expect, test } from 'vitest'
import { builtProgram } from '../../tests/support/built-program.ts'

/** The lines that the contract prints when run on the stand-in. */
function runContract(script: string): Promise<string[]> {
  return new Promise((resolve) => {
    const args = ['--import', './desktop/standin/register.js', script]
    execFile(process.execPath, args, { timeout: 60_000 }, (_error, stdout) =>
      resolve(stdout.split('\n').filter(Boolean)),
    )
  })
}

test('the stand-in keeps the contract that the shell relies on, from sources and built', async () => {
  builtProgram('dist')
  const runs = [runContract('desktop/contract/contract.ts'), runContract('dist/desktop/contract/contract.js')]
  for (const lines of await Promise.all(runs)) {
    expect(lines.length).toBeGreaterThan(10)
    expect(lines.filter((line) => !line.startsWith('ok '))).toEqual([])
  }
}, 130_000)
