import { spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'

test('a program that can save nothing says so, instead of taking itself for a second one', () => {
  const program = ['--import', './desktop/standin/register.js', 'desktop/main.ts']
  // No folder can lie in a file.
  const env = { ...process.env, HOME: '/dev/null', XDG_DATA_HOME: '/dev/null' }
  const { status, stderr } = spawnSync(process.execPath, program, { env, encoding: 'utf8' })
  expect(stderr).toMatch(/startup failed: .*Radarez can’t save anything in its folder: \/dev\/null\//)
  expect(status).toBe(1)
})
