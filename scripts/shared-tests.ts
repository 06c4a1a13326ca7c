import { globSync, readFileSync } from 'node:fs'

const tests = '{src,server,desktop,extension,scripts}/**/*.test.ts'

/** Of the support, what only makes data, or serves it on a port and in a folder of its own. */
const harmless =
  'any-slide|api-platforms|platforms/(metrics|youtube)|publishing|results-room|serve-routes|template-post|video-projects|youtube-room'

/** Programs, pages, clocks and settings of the process: other tests beside them could notice. */
const keepsToItself = new RegExp(
  `tests/support/(?!(${harmless})\\.ts)|standin\\b|electron|child_process|worker_threads|globalThis|\\bprocess\\.(?!cwd)|\\bvi\\.(?!fn\\b|waitFor\\b)`,
)

/** The test files that only compute. They share a few threads: a process for each costs more than what it tests. */
export const sharedTests = globSync(tests).filter((file) => !keepsToItself.test(readFileSync(file, 'utf8')))
