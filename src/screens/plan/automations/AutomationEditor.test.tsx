import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { refreshAiSetup } from '../../../clients/ai-setup.ts'
import { automationDefaults } from '../../../clients/automations-client.ts'
import { OPEN_SETUP_EVENT } from '../../../clients/setup-marks.ts'
import { AutomationEditor } from './AutomationEditor.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
})

test('whoever still needs an AI connects it from the editor, and loses nothing that they typed', async () => {
  const setup = { preferences: { textProvider: 'openai', imageProvider: 'openai' } }
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(String(address).includes('ai/providers') ? setup : { configured: {}, statuses: {} }),
  )
  await refreshAiSetup()
  const initial = automationDefaults({
    workspace: {},
    timezone: 'UTC',
    templateId: 'money-habits',
    locale: 'de',
  })
  const onClose = vi.fn()
  const none = { collections: [], formats: [], rhythms: [], nextTopic: null, automationId: null }
  const unused = { onSaved() {}, onRhythmSaved() {}, onEditTimes() {}, onOpenDraft() {} }
  const reads = { readState: async () => null, reloadCollections: async () => {} }
  await render(<AutomationEditor {...none} {...unused} {...reads} initial={initial} onClose={onClose} />)
  await page.getByRole('textbox', { name: 'Deine Themen' }).fill('Kaffee')
  await page.getByRole('button', { name: /Prüfen/ }).click()
  const opened = vi.fn()
  addEventListener(OPEN_SETUP_EVENT, opened, { once: true })
  await page.getByRole('button', { name: 'KI-Einrichtung öffnen' }).click()
  expect(opened.mock.lastCall?.[0].detail).toEqual({ step: 'ai' })
  expect(onClose).not.toHaveBeenCalled()
})
