import { afterAll, beforeAll, expect, test } from 'vitest'
import { closeBrowser, openPage } from '../support/open-page.ts'
import { type RunningService, startService } from '../support/start-service.ts'

let service: RunningService

beforeAll(async () => {
  service = await startService()
  const slides = [{ title: 'Tee am Morgen', body: 'Erst riechen' }]
  await service.request('/api/drafts', { body: { title: 'Tee am Morgen', slides } })
  const longName = 'Donaudampfschifffahrtsgesellschaft'
  await service.request('/api/workspaces', { body: { id: 'main', name: longName } })
})
afterAll(async () => {
  await closeBrowser()
  await service.stop()
})

const PAGES = [
  { route: 'workspace', heading: 'Finden. Anpassen. Posten.' },
  { route: 'discover', heading: 'Entdecken' },
  { route: 'resources', heading: 'Vorlagen' },
  { route: 'library', heading: 'Beiträge' },
  { route: 'plan', heading: 'Planen' },
  { route: 'results', heading: 'Ergebnisse' },
  { route: 'help', heading: 'Hilfe' },
  { route: 'settings?section=brand', heading: 'Marke' },
  { route: 'settings?section=accounts', heading: 'Kanäle' },
  { route: 'settings?section=ai', heading: 'KI-Anbieter' },
] as const
const CONTROLS = ['button', 'link', 'textbox', 'combobox', 'checkbox', 'radio', 'switch', 'tab'] as const

test('on a narrow phone every page fits the screen, and each of its controls has a name', async () => {
  const { page } = await openPage(service.url, { locale: 'de', width: 320, height: 640 })
  for (const { route, heading } of PAGES) {
    await page.evaluate((hash) => {
      location.hash = hash
    }, route)
    await page.getByRole('heading', { level: 1, name: heading }).waitFor()
    const nameless = await Promise.all(
      CONTROLS.map((role) => page.getByRole(role, { name: /^\s*$/ }).evaluateAll((all) => all.map(String))),
    )
    expect(nameless.flat(), route).toEqual([])
    const { width, ids } = await page.evaluate(() => ({
      width: document.documentElement.scrollWidth,
      ids: [...document.querySelectorAll('[id]')].map(({ id }) => id),
    }))
    expect(width, route).toBe(320)
    expect(ids, route).toEqual([...new Set(ids)])
  }
})
