const CAPTURE_LIMIT_MS = 90_000
const REQUEST_LIMIT_MS = 20_000

/** The research worker's only way to the service: its own bridge routes, each for a limited time. */
export function makeLocalFetch(localOrigin: string, fetchImpl: typeof fetch = fetch): typeof fetch {
  return async (input, init = {}) => {
    const address = input instanceof Request ? input.url : String(input)
    const { origin, pathname } = URL.canParse(address) ? new URL(address) : {}
    if (origin !== localOrigin || !/^\/api\/bridge(?:\/|$)/.test(pathname ?? '')) {
      throw new Error('Desktop research bridge only permits the local API.')
    }
    const limit = AbortSignal.timeout(
      pathname === '/api/bridge/capture' ? CAPTURE_LIMIT_MS : REQUEST_LIMIT_MS,
    )
    const signal = init.signal ? AbortSignal.any([init.signal, limit]) : limit
    return fetchImpl(input, { ...init, signal })
  }
}
