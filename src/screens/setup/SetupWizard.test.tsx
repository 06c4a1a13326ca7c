import '../../kit/tokens.css'
import { useState } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { Modal } from '../../kit/Modal.tsx'
import SetupWizard from './SetupWizard.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
})

test('whoever ends the setup over a dialog is asked before they leave what they typed there', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}))
  const onCreate = vi.fn()
  const onClose = vi.fn()
  function Screen() {
    const [isOpen, setOpen] = useState(true)
    const own = { brand: {}, onSaveBrand: vi.fn(), onCreate, onClose: () => setOpen(false) }
    return (
      <>
        <Modal title="Neue Automation" dirty onClose={onClose}>
          Kaffee
        </Modal>
        {isOpen && <SetupWizard firstStep="channels" {...own} />}
      </>
    )
  }
  await render(<Screen />)
  await page.getByRole('button', { name: 'Später verbinden' }).click()
  await page.getByRole('button', { name: 'Erste Slideshow erstellen' }).click()
  await expect.element(page.getByRole('button', { name: 'Weiter bearbeiten' })).toHaveFocus()
  expect(onClose).not.toHaveBeenCalled()
  expect(onCreate).not.toHaveBeenCalled()
})
