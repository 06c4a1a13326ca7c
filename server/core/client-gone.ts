import type { ServerResponse } from 'node:http'

/** Fires when the caller closes the connection before it has its answer, so that nobody works for nobody. */
export function whenClientLeaves(response: ServerResponse): AbortSignal {
  const controller = new AbortController()
  response.once('close', () => {
    if (!response.writableEnded) controller.abort()
  })
  return controller.signal
}
