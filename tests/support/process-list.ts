import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

async function runningProcesses(): Promise<{ group: number; command: string }[]> {
  const { stdout } = await promisify(execFile)('ps', ['-axww', '-o', 'pgid=,stat=,args='], {
    maxBuffer: 16_000_000,
  })
  return stdout.split('\n').flatMap((line) => {
    const [, group, state, command] = /^\s*(\d+)\s+(\S+)\s+(.*)$/.exec(line) ?? []
    return command && !state?.startsWith('Z') ? [{ group: Number(group), command }] : []
  })
}

/** The command lines of the processes that still run in a group. */
export async function commandsOfGroup(group: number | undefined): Promise<string[]> {
  return (await runningProcesses()).filter((process) => process.group === group).map(({ command }) => command)
}

/** The groups of the processes whose command line holds a text. */
export async function groupsNaming(text: string): Promise<number[]> {
  const named = (await runningProcesses()).filter(({ command }) => command.includes(text))
  return [...new Set(named.map(({ group }) => group))]
}
