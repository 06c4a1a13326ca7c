import { vi } from 'vitest'

/** Stands in for the service's live events: what connects is listed, and hears what the test dispatches there. */
export function openStreams(): EventTarget[] {
  const streams: EventTarget[] = []
  vi.stubGlobal(
    'EventSource',
    class extends EventTarget {
      constructor() {
        super()
        streams.push(this)
      }
      close() {}
    },
  )
  return streams
}
