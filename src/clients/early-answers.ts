import { localeFetch } from './locale-fetch.ts'

// What the first page needs to know of the service is asked for while the interface itself still loads.

/** Whoever needs the answer then asks anew, and waits as long as the question deserves. */
export const LONGEST_WAIT_MS = 2000

const answers = new Map<string, Promise<Response>>()

export function askEarly(address: string): void {
  const answer = localeFetch(address, { signal: AbortSignal.timeout(LONGEST_WAIT_MS) })
  // Whoever takes it learns of a failure.
  answer.catch(() => {})
  answers.set(address, answer)
}

/** Takes the answer to an early question, once; everything else is asked with `fetchImpl`. */
export function takingEarly(fetchImpl: typeof localeFetch): typeof localeFetch {
  return (input, options) => {
    const address = String(input)
    const early = answers.get(address)
    answers.delete(address)
    return early ? early.catch(() => fetchImpl(input, options)) : fetchImpl(input, options)
  }
}
