/** The promise's own outcome, unless it takes too long. */
export function bounded<T>(promise: Promise<T>, limitMs: number, label: string): Promise<T> {
  return withinTime(promise, limitMs, `${label} timed out after ${limitMs}ms`)
}

/** Fails with the message when the promise takes too long. */
export async function withinTime<T>(promise: Promise<T>, limitMs: number, message: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const timeout = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(message)), limitMs)
  })
  try {
    return await Promise.race([promise, timeout])
  } finally {
    clearTimeout(timer)
  }
}
