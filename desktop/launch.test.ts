import { execFileSync, spawnSync } from 'node:child_process'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { canMount } from '../tests/support/read-only-disk.ts'

function start(home: string) {
  const program = ['--import', './desktop/standin/register.js', 'desktop/main.ts']
  const env = { ...process.env, HOME: home, XDG_DATA_HOME: home }
  return spawnSync(process.execPath, program, { env, encoding: 'utf8', timeout: 60_000 })
}

test('a program that can save nothing says so, instead of taking itself for a second one', () => {
  // No folder can lie in a file.
  const { status, stderr } = start('/dev/null')
  expect(stderr).toMatch(/startup failed: .*Radarez can’t save anything in its folder: \/dev\/null\//)
  expect(status).toBe(1)
})

test.runIf(canMount)('on a full disk no browser starts, which would empty its storage', () => {
  const home = mkdtempSync(join(tmpdir(), 'radarez-full-'))
  execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=512k', 'tmpfs', home])
  try {
    const { status, stderr } = start(home)
    expect(stderr).toMatch(/startup failed: .*no free space left/)
    expect(status).toBe(1)
    expect(readdirSync(join(home, 'Radarez'))).not.toContain('Default')
  } finally {
    execFileSync('umount', ['--lazy', home])
    rmSync(home, { recursive: true })
  }
})
