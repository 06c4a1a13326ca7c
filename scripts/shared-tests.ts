import { globSync, readFileSync } from 'node:fs'

const tests = '{src,server,desktop,extension,scripts}/**/*.test.ts'

/** Of the support, what only makes data, or serves it on a port and in a folder of its own. */
const harmless =
  'any-slide|api-platforms|fake-providers|live-streams|platforms/(metrics|youtube)|publishing|results-room|serve-routes|template-post|video-projects|youtube-room'

/** Programs, pages and settings of the process: other tests beside them could notice. */
const keepsToItself = `tests/support/(?!(${harmless})\\.ts)|standin\\b|electron|child_process|worker_threads|'TZ'`

/** What a thread has for itself: its globals, clock and modules. */
const changesItsThread = 'globalThis|\\bprocess\\.(?!cwd)|\\bvi\\.(?!fn\\b|waitFor\\b)'

function without(pattern: string, files: readonly string[]): string[] {
  const found = new RegExp(pattern)
  return files.filter((file) => !found.test(readFileSync(file, 'utf8')))
}

/** The test files that neither start programs nor change their process. */
const inThreads = without(`${keepsToItself}|\\bprocess\\.(?!cwd|env)`, globSync(tests))

/** The test files that only compute. They share a few threads: a process for each costs more than what it tests. */
export const sharedTests = without(changesItsThread, inThreads)

/** Those that change clock, globals or modules have a thread of their own, which costs half as much as a process. */
export const threadTests = inThreads.filter((file) => !sharedTests.includes(file))
