// Loaded into the desktop program: its service, which gets nothing of the program's surroundings, gets these.
import childProcess from 'node:child_process'
import { syncBuiltinESMExports } from 'node:module'

const { spawn } = childProcess
const surroundings = JSON.parse(process.env.LIVE_SERVICE ?? '{}')

childProcess.spawn = (command, args = [], options = {}) => {
  const isService = Array.isArray(args) && args.some((part) => part.endsWith('server/main.ts'))
  return spawn(command, args, isService ? { ...options, env: { ...options.env, ...surroundings } } : options)
}
syncBuiltinESMExports()
