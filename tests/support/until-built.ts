import { existsSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'

// `npm test` builds the interface beside the first tests, and writes this file once it is there.
const built = process.env.RADAREZ_TEST_BUILT
while (built && !existsSync(built)) await pause(200)
