import { globSync, readFileSync } from 'node:fs'

const tests = '{src,server,desktop,extension,scripts}/**/*.test.ts'

/** Programs, pages, clocks and settings of the process: other tests beside them could notice. */
const keepsToItself =
  /tests\/support|standin|electron|child_process|worker_threads|globalThis|\bprocess\.(?!cwd)|\bvi\.(?!fn\b|waitFor\b)/

/** The test files that only compute. They share a few threads: a process for each costs more than what it tests. */
export const sharedTests = globSync(tests).filter((file) => !keepsToItself.test(readFileSync(file, 'utf8')))
