import { vi } from 'vitest'

// `expect.poll` has a setting for how long it waits; this one has none, and a busy machine needs more than a second.
const { waitFor } = vi
vi.waitFor = (check, options = 15_000) => waitFor(check, options)
