import type { BrowserContext } from 'playwright'
import { afterEach, beforeEach } from 'vitest'
import { closeProfilesBut, openProfiles } from './open-page.ts'

// Those that a file opens for all of its tests stay.
let kept: readonly BrowserContext[]
beforeEach(async () => {
  kept = await openProfiles()
})
afterEach(() => closeProfilesBut(kept))
