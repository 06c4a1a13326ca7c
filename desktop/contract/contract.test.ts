import { execFile } from 'node:child_process'
import { expect, test } from 'vitest'

test('the stand-in keeps the contract that the shell relies on', async () => {
  const output = await new Promise<string>((resolve) => {
    const args = ['--import', './desktop/standin/register.js', 'desktop/contract/contract.ts']
    execFile(process.execPath, args, { timeout: 60_000 }, (_error, stdout) => resolve(stdout))
  })
  expect(output).toContain('ok the bridge answers')
  expect(output.split('\n').filter((line) => line && !line.startsWith('ok '))).toEqual([])
}, 70_000)
