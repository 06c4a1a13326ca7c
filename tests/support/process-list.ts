import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** The command lines of the processes that still run in a group. */
export async function commandsOfGroup(group: number | undefined): Promise<string[]> {
  const { stdout } = await promisify(execFile)('ps', ['-axww', '-o', 'pgid=,stat=,args='], {
    maxBuffer: 16_000_000,
  })
  return stdout.split('\n').flatMap((line) => {
    const [, pgid, state, command] = /^\s*(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? []
    return command && !state?.startsWith('Z') && Number(pgid) === group ? [command] : []
  })
}
