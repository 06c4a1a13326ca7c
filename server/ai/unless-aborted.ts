/** Stops waiting as soon as the caller gives up. The work goes on for whoever else waits for it. */
export async function unlessAborted<T>(
  work: Promise<T>,
  signal: AbortSignal | undefined,
  cancelled: () => Error,
): Promise<T> {
  const gaveUp = Promise.withResolvers<never>()
  const leave = () => gaveUp.reject(cancelled())
  signal?.addEventListener('abort', leave)
  if (signal?.aborted) leave()
  try {
    return await Promise.race([work, gaveUp.promise])
  } finally {
    signal?.removeEventListener('abort', leave)
  }
}
