// Photographs the interface for the welcome tour, in both languages: run it after `npm run build`.
// A step whose screen can't be reached yet gets no picture, and the tour shows that step without one.

import { mkdir } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright'
import { WELCOME_TOUR_STEPS } from '../src/app/tour/tour-steps.ts'
import { saveDemoDrafts } from '../tests/support/demo-drafts.ts'
import { closeBrowser, openPage } from '../tests/support/open-page.ts'
import { startService } from '../tests/support/start-service.ts'

const folder = fileURLToPath(new URL('../public/onboarding/25/', import.meta.url))

/** The way to a step's screen, ending with what only that screen has. Whoever builds a screen adds its way. */
const WAYS: Record<string, (page: Page) => Promise<unknown>> = {
  '01-input': (page) => page.locator('.home form').waitFor(),
  '02-radar': async (page) => {
    await page.evaluate(() => {
      location.hash = '#discover'
    })
    await page.locator('[data-page=discover] article').first().waitFor()
  },
}

const service = await startService()
try {
  await saveDemoDrafts(service)
  for (const locale of ['en', 'de'] as const) {
    for (const { file } of WELCOME_TOUR_STEPS) {
      const { page } = await openPage(service.url, { locale, width: 1280, height: 800 })
      page.setDefaultTimeout(3000)
      const isThere = await WAYS[file]?.(page).then(
        () => true,
        () => false,
      )
      if (isThere) {
        await mkdir(folder + locale, { recursive: true })
        await page.screenshot({ path: `${folder}${locale}/${file}.jpg`, type: 'jpeg', quality: 82 })
      }
      console.log(`${locale}/${file}: ${isThere ? 'done' : 'no such screen yet'}`)
      await page.context().close()
    }
  }
} finally {
  await closeBrowser()
  await service.stop()
}
