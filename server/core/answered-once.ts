/** A phone that sleeps asks again when it wakes, be it the next day. */
const KEPT_MS = 2 * 24 * 60 * 60_000

/**
 * Does what is asked for once, however often the same request arrives: whoever lost the connection asks again, and gets
 * the answer of the first time.
 */
export function createAnsweredOnce<Answer>(): (id: string, work: () => Promise<Answer>) => Promise<Answer> {
  const answers = new Map<string, Promise<Answer>>()
  return (id, work) => {
    const known = answers.get(id)
    if (known) return known
    const answer = work()
    answers.set(id, answer)
    const forget = () => void setTimeout(() => answers.delete(id), KEPT_MS).unref()
    answer.then(forget, forget)
    return answer
  }
}
