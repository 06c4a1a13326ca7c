import '../../kit/tokens.css'
import { useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { refreshAiSetup } from '../../clients/ai-setup.ts'
import { Modal } from '../../kit/Modal.tsx'
import SetupWizard from './SetupWizard.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
})

const onCreate = vi.fn()

function SetupOverDialog() {
  const [isOpen, setOpen] = useState(true)
  const close = () => setOpen(false)
  const brand = { language: 'de', brandLanguage: 'de', contentLanguage: 'de' }
  return (
    <>
      <Modal title="Neue Automation" dirty onClose={() => {}}>
        Kaffee
      </Modal>
      {isOpen && (
        <SetupWizard
          brand={brand}
          firstStep="channels"
          onSaveBrand={async () => {}}
          onCreate={onCreate}
          onClose={close}
        />
      )}
    </>
  )
}

test('whoever ends the setup over a dialog is asked before they leave what they typed there', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}))
  await render(<SetupOverDialog />)
  await page.getByRole('button', { name: 'Später verbinden' }).click()
  await page.getByRole('button', { name: 'Erste Slideshow erstellen' }).click()
  await expect.element(page.getByRole('button', { name: 'Weiter bearbeiten' })).toHaveFocus()
  expect(onCreate).not.toHaveBeenCalled()
})

/** Its AI step while the keychain doesn't say which keys there are. */
async function openWithoutKeychain(firstStep: 'brand' | 'ai') {
  const keychain = { available: false }
  vi.stubGlobal('fetch', async (url: string) =>
    Response.json(
      String(url).includes('ai/credentials')
        ? { configured: {}, keychain }
        : { preferences: { textProvider: 'openai', imageProvider: 'openai' } },
    ),
  )
  await refreshAiSetup()
  const brand = { brand: 'Luna', language: 'de', brandLanguage: 'de', contentLanguage: 'de' } as const
  await render(
    <SetupWizard
      brand={brand}
      firstStep={firstStep}
      onSaveBrand={async () => {}}
      onCreate={onCreate}
      onClose={() => {}}
    />,
  )
  return keychain
}

test('whoever is led there because their key can’t be read finds what helps, also once it can be', async () => {
  const keychain = await openWithoutKeychain('ai')
  const warning = page.getByText(/^Schlüsselbund nur in der Mac-App$/)
  await expect.element(warning).toBeVisible()
  keychain.available = true
  await page.getByRole('button', { name: 'Erneut versuchen' }).last().click()
  await expect.element(warning).not.toBeInTheDocument()
  expect(document.querySelector('.setup-own-key')).toHaveProperty('open', true)
})

test('someone new, who has no key, isn’t warned that keys can’t be read', async () => {
  await openWithoutKeychain('brand')
  await page.getByRole('button', { name: 'Weiter', exact: true }).click()
  await expect.element(page.getByText('Eigenen API-Key verwenden (optional)')).toBeVisible()
  expect(document.querySelector('.setup-own-key')).toHaveProperty('open', false)
})

test('whoever changes what their brand is about keeps the name that another window gave it meanwhile', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}))
  const save = vi.fn(async () => {})
  const brand = { brand: 'Luna', language: 'de', brandLanguage: 'de', contentLanguage: 'de' } as const
  await render(
    <SetupWizard brand={brand} firstStep="brand" onSaveBrand={save} onCreate={onCreate} onClose={() => {}} />,
  )
  await page.getByLabelText('Worüber postest du?').fill('Tee aus Assam')
  await page.getByRole('button', { name: 'Weiter', exact: true }).click()
  await expect.poll(() => save.mock.lastCall).toEqual([{ benefit: 'Tee aus Assam' }])
})

test('what a brand is about can be added to, however long the settings or a website say it', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}))
  const save = vi.fn(async (_fields: { benefit?: string }) => {})
  const benefit = `Tee aus Assam\n${'Jede Woche frisch. '.repeat(20)}`
  const brand = {
    brand: 'Luna',
    benefit,
    language: 'de',
    brandLanguage: 'de',
    contentLanguage: 'de',
  } as const
  await render(
    <SetupWizard brand={brand} firstStep="brand" onSaveBrand={save} onCreate={onCreate} onClose={() => {}} />,
  )
  await userEvent.type(page.getByLabelText('Worüber postest du?'), 'Seit 1990.{Enter}')
  await expect.poll(() => save.mock.lastCall?.[0].benefit).toContain('Seit 1990.')
  expect(save.mock.lastCall?.[0].benefit?.split('\n')).toHaveLength(2)
})
