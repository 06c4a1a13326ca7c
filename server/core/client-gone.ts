import type { ServerResponse } from 'node:http'

const endings = new WeakMap<ServerResponse, AbortSignal>()

/** For work whose caller may come back for the answer. */
export function endOnlyWith(response: ServerResponse, signal: AbortSignal): void {
  endings.set(response, signal)
}

/** Fires when the caller closes the connection before it has its answer, so that nobody works for nobody. */
export function whenClientLeaves(response: ServerResponse): AbortSignal {
  const ending = endings.get(response)
  if (ending) return ending
  const controller = new AbortController()
  response.once('close', () => {
    if (!response.writableEnded) controller.abort()
  })
  return controller.signal
}
