import type { Page } from 'playwright'
import { saveDemoDrafts } from './demo-drafts.ts'
import { addDesktop } from './desktop-in-page.ts'
import { openPage } from './open-page.ts'
import { type RunningService, startService } from './start-service.ts'

/** A library with posting times and two brands, open in the desktop program, whose platforms do as `outcomes` says. */
export async function openPublishing(
  outcomes: Parameters<typeof addDesktop>[2],
): Promise<{ service: RunningService; page: Page }> {
  const service = await startService()
  await saveDemoDrafts(service)
  await service.request('/api/workspaces', { body: { name: 'Kiln' } })
  const everyDay = { times: ['09:00', '18:00'], weekdays: [0, 1, 2, 3, 4, 5, 6], timezone: 'UTC' }
  for (const channel of ['tiktok', 'instagram']) {
    await service.request('/api/schedule/rhythm', { body: { channel, ...everyDay } })
  }
  // Each test begins at the list of posts.
  const { page } = await openPage(`${service.url}/#library`, {
    prepare: (page) => addDesktop(page, service, outcomes),
  })
  page.setDefaultTimeout(30_000)
  return { service, page }
}
