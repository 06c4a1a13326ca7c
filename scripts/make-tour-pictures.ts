// Photographs the interface for the welcome tour, in both languages: run it after `npm run build`.

import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright'
import { openDocumentStore } from '../server/core/document-store.ts'
import { WELCOME_TOUR_STEPS } from '../src/app/tour/tour-steps.ts'
import { saveCapturedPosts } from '../tests/support/captured-posts.ts'
import { saveDemoDrafts } from '../tests/support/demo-drafts.ts'
import { addDesktop } from '../tests/support/desktop-in-page.ts'
import { closeBrowser, openPage } from '../tests/support/open-page.ts'
import { startService } from '../tests/support/start-service.ts'

const folder = fileURLToPath(new URL('../public/onboarding/25/', import.meta.url))

const post = (page: Page) => page.getByRole('article').first()

async function search(page: Page): Promise<void> {
  await page.locator('.home form :is(input, textarea)').fill('morning routine')
  await page.keyboard.press('Enter')
  await post(page).waitFor()
}

/** The way to each step's screen, ending with what only that screen has. */
const WAYS: Record<string, (page: Page) => Promise<unknown>> = {
  '01-input': (page) => page.locator('.home .deck-card img').first().waitFor(),
  '02-radar': search,
  async '03-why'(page) {
    await search(page)
    await post(page).getByRole('button').first().click()
    await page.locator('.breakdown-slides').waitFor()
  },
  async '04-version'(page) {
    await search(page)
    await post(page)
      .getByRole('button', { name: /^(Make my version|Eigene Version)$/ })
      .click()
    await page.locator('.remix-dialog').waitFor()
  },
  async '05-publish'(page) {
    await page.locator('.home .deck-card button').first().click()
    await page.getByRole('button', { name: /^(Publish|Veröffentlichen)/ }).click()
    await page.locator('[data-channel=tiktok]').waitFor()
  },
}

/** What the AI would say about the first post: three slides on mornings. */
const BREAKDOWNS = {
  en: {
    hookFormula: '[Number] things I do before [moment] (number [n] took me years)',
    jobs: ['Promises a list and holds one back', 'Gives the first quick win', 'Ends on a picture to save'],
    tips: ['Name your own moment.', 'Keep the odd number.', 'Let the last slide breathe.'],
  },
  de: {
    hookFormula: '[Zahl] Dinge, die ich vor [Moment] tue (Nummer [n] hat Jahre gedauert)',
    jobs: [
      'Verspricht eine Liste und hält etwas zurück',
      'Gibt sofort etwas mit',
      'Endet mit einem Bild zum Merken',
    ],
    tips: ['Nenne deinen eigenen Moment.', 'Behalte die krumme Zahl.', 'Lass der letzten Slide Luft.'],
  },
}

async function answerBreakdowns(page: Page, locale: keyof typeof BREAKDOWNS): Promise<void> {
  const { hookFormula, jobs, tips } = BREAKDOWNS[locale]
  const roles = ['hook', 'value', 'payoff']
  const slides = jobs.map((job, index) => ({ role: roles[index], job }))
  const breakdown = {
    hookFormula,
    hookType: 'numbered-list',
    format: 'listicle',
    ctaType: 'save',
    slides,
    tips,
  }
  await page.route('**/breakdown', (route) => route.fulfill({ json: { breakdown } }))
}

async function photograph(locale: keyof typeof BREAKDOWNS): Promise<void> {
  const service = await startService()
  try {
    await saveDemoDrafts(service, 5)
    const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
    await saveCapturedPosts({ store, data: service.data }, 60)
    await mkdir(folder + locale, { recursive: true })
    for (const { file } of WELCOME_TOUR_STEPS) {
      const { page } = await openPage(service.url, { locale, width: 1280, height: 800 })
      await addDesktop(page, service, { tiktok: 'published', instagram: 'published' })
      await answerBreakdowns(page, locale)
      await page.reload()
      await WAYS[file]?.(page)
      // Slides are drawn one after the other.
      await page.waitForTimeout(8000)
      const path = `${folder}${locale}/${file}.jpg`
      await page.screenshot({ path, type: 'jpeg', quality: 82, animations: 'disabled' })
      console.log(`${locale}/${file}`)
      await page.context().close()
    }
  } finally {
    await service.stop()
  }
}

try {
  await photograph('en')
  await photograph('de')
} finally {
  await closeBrowser()
}
