import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** The command lines of the processes that still run in a group, or everywhere. */
export async function runningCommands(group?: number): Promise<string[]> {
  const { stdout } = await promisify(execFile)('ps', ['-axww', '-o', 'pgid=,stat=,args='], {
    maxBuffer: 16_000_000,
  })
  return stdout.split('\n').flatMap((line) => {
    const [, pgid, state, command] = /^\s*(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? []
    const counts = command && !state?.startsWith('Z') && (group === undefined || Number(pgid) === group)
    return counts ? [command] : []
  })
}
