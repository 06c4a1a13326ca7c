import { translate } from '../../src/locales/translate.ts'
import { AppError, messageOf } from '../../src/models/core/app-error.ts'
import { storageProblem } from '../../src/models/core/storage-problem.ts'
import { startLocale } from './reply.ts'

/** A reason not to start that a person can do something about. */
export class StartRefusal extends Error {}

/** Ends a start that failed. What a person can mend is told in a sentence, everything else with where it happened. */
export function refuseStart(error: unknown): never {
  const problem = storageProblem(error)
  if (error instanceof StartRefusal) console.error(translate(startLocale, error.message))
  else if (problem) console.error(translate(startLocale, problem.message))
  else console.error(error)
  process.exit(1)
}

/** Once the service runs, a damaged document or a full disk ends the background work that met it, and nothing else. */
export function endFailedWork(error: unknown): void {
  if (!(error instanceof AppError) && !storageProblem(error)) refuseStart(error)
  console.error('Background work ended:', messageOf(error))
}
