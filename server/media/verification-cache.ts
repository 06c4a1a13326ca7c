export interface VerificationCache {
  /** Runs `work` once per key, until it has succeeded. */
  verify<T>(key: string, work: () => Promise<T>): Promise<T>
  readonly size: number
}

export function createVerificationCache({ limit = 2000 } = {}): VerificationCache {
  const results = new Map<string, Promise<unknown>>()
  return {
    verify<T>(key: string, work: () => Promise<T>): Promise<T> {
      // A key names the file version and what is checked, so it always stands for one type of result.
      const known = results.get(key) as Promise<T> | undefined
      if (known) return known
      const result = work()
      results.set(key, result)
      result.catch(() => {
        if (results.get(key) === result) results.delete(key)
      })
      for (const oldest of results.keys()) {
        if (results.size <= limit) break
        results.delete(oldest)
      }
      return result
    },
    get size() {
      return results.size
    },
  }
}
