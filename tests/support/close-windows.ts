import type { BrowserContext } from 'playwright'
import { afterEach, beforeEach } from 'vitest'
import { closeProfilesBut, openProfiles } from './open-page.ts'

// Those that a file opens for all of its tests stay.
let kept: readonly BrowserContext[]
beforeEach(async () => {
  kept = await openProfiles()
})
afterEach(async ({ task }) => {
  await closeProfilesBut(kept, task.result?.state === 'fail')
  // Answers that a failed test leaves made up on their pages would also fail its second try, and the tests after it.
  const pages = kept.flatMap((profile) => profile.pages())
  await Promise.all(pages.map((page) => page.unrouteAll({ behavior: 'ignoreErrors' })))
})
