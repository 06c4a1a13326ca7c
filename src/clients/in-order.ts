/**
 * For a question that is asked again and again, and whose answers may overtake each other. An answer counts unless one
 * that was asked for later has come: however slow the connection, its page stays up to date.
 */
export function createOrder() {
  let asked = 0
  let taken = 0
  return {
    /** The answer, also where it doesn't count any more; null when there was none. */
    async take<Answer>(
      question: Promise<Answer>,
      use: (answer: Answer) => void,
      fail?: (error: unknown) => void,
    ): Promise<Answer | null> {
      asked += 1
      const own = asked
      try {
        const answer = await question
        if (own >= taken) {
          taken = own
          use(answer)
        }
        return answer
      } catch (error) {
        if (own >= taken) fail?.(error)
        return null
      }
    },
    /** Something was changed here: answers that are on their way don't know of it. */
    outdate(): void {
      taken = asked + 1
    },
  }
}
