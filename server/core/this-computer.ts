import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'

const question = ['-rd1', '-c', 'IOPlatformExpertDevice']

/**
 * What only this computer is known by, whatever its name, its users or its network are. Empty where it can't be had.
 * A copy of everything on its disk has another one.
 */
export function thisComputer(): string {
  try {
    if (process.platform !== 'darwin') return readFileSync('/etc/machine-id', 'utf8').trim()
    const answer = execFileSync('/usr/sbin/ioreg', question, {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: 2000,
    })
    return /"IOPlatformUUID" = "([^"]+)"/.exec(answer)?.[1] ?? ''
  } catch {
    return ''
  }
}
