/*
 * Runs the whole assistant panel in a browser against a stubbed fetch and checks what outlasts an
 * interruption: a half typed form, a form with another question in between, a failed turn and an
 * open confirmation. Each test opens the chat through its button and types as a person would. The
 * stubs give the server's answers, so their shape has to follow what the panel reads.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { setActiveWorkspace } from '../clients/workspace-scope.ts'
import AssistantPanel from './AssistantPanel.tsx'

// Stubs, the active brand and session storage are shared by the tests, so all three are put back
// after each one.
afterEach(() => {
  vi.unstubAllGlobals()
  setActiveWorkspace(null)
  sessionStorage.clear()
})

test('an answer that is half typed waits for whoever looks into another brand first', async () => {
  const field = { id: 'a', label: 'Thema', type: 'text', options: [], value: '', placeholder: '' }
  const ask = { id: 'ask', title: 'Worum geht es?', submit: '', fields: [field] }
  // One body answers every request, so it carries the fields of a turn as well as the list of
  // automations.
  vi.stubGlobal('fetch', async () => Response.json({ reply: 'Gern.', actions: [], automations: [], ask }))
  await render(<AssistantPanel />)
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  await page.getByRole('dialog').getByRole('textbox').fill('Such etwas')
  await userEvent.keyboard('{Enter}')
  await page.getByRole('textbox', { name: 'Thema' }).fill('Bienenwachs')
  // The chat began with no brand set. The form has to vanish under 'tee' and return with its text
  // under 'main'.
  setActiveWorkspace({ id: 'tee', name: 'Tee' })
  await expect.element(page.getByRole('textbox', { name: 'Thema' })).not.toBeInTheDocument()
  setActiveWorkspace({ id: 'main', name: 'Seife' })
  await expect.element(page.getByRole('textbox', { name: 'Thema' })).toHaveValue('Bienenwachs')
})

test('a form can be sent once the assistant has answered what was asked in between', async () => {
  const field = { id: 'a', label: 'Thema', type: 'text', options: [], value: 'Seife', placeholder: '' }
  const ask = { id: 'ask', title: 'Worum geht es?', submit: 'Los', fields: [field] }
  // Holds back the second answer, so the test can look at the form while the assistant is still
  // busy.
  const later = Promise.withResolvers<void>()
  let turns = 0
  vi.stubGlobal('fetch', async (address: RequestInfo | URL) => {
    // Only turns are counted. Other requests get an empty list at once and don't shift the
    // numbering.
    if (!String(address).includes('agent/turn')) return Response.json({ automations: [] })
    if (++turns === 2) await later.promise
    // Only the first turn brings the form; spreading false adds nothing to the later replies.
    return Response.json({ reply: 'Gern.', actions: [], ...(turns === 1 && { ask }) })
  })
  await render(<AssistantPanel />)
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  const say = async (text: string) => {
    await page.getByRole('textbox', { name: 'Was soll ich für dich erledigen?' }).fill(text)
    await userEvent.keyboard('{Enter}')
  }
  await say('Such etwas')
  const send = page.getByRole('button', { name: 'Los' })
  await expect.element(send).toBeEnabled()
  await say('Wie lange dauert das?')
  // Busy with the second turn, the panel must block the older form. Once the promise resolves it
  // has to work again, though it is no longer the latest message.
  await expect.element(send).toBeDisabled()
  later.resolve()
  await send.click()
  await expect.element(page.getByText('Thema: Seife')).toBeVisible()
})

test('whoever is led from the chat to the sign-in sees it, and finds the chat again', async () => {
  const failure = { error: 'Melde dich mit ChatGPT an.', recovery: 'signin' }
  // The recovery value goes with the sign-in button that is expected below.
  vi.stubGlobal('fetch', async () => Response.json(failure, { status: 503 }))
  await render(<AssistantPanel />)
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  await page.getByRole('textbox', { name: 'Was soll ich für dich erledigen?' }).fill('Such etwas')
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'Mit ChatGPT anmelden' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  // The retry button shows that the failed turn is still in the chat after closing and reopening.
  await expect.element(page.getByRole('button', { name: 'Erneut versuchen' })).toBeVisible()
})

test('a question still waits after its person has seen to the channels of the brand', async () => {
  const actions = [{ type: 'brand.update', label: 'Marke', args: { brand: 'Loma' } }]
  vi.stubGlobal('fetch', async () => Response.json({ reply: 'Gern.', actions, automations: [] }))
  const { unmount } = await render(<AssistantPanel />)
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  await page.getByRole('textbox', { name: 'Was soll ich für dich erledigen?' }).fill('Nenn sie Loma')
  await userEvent.keyboard('{Enter}')
  const yes = page.getByRole('button', { name: 'Ja, übernehmen' })
  await expect.element(yes).toBeVisible()
  // The panel makes room for that.
  await unmount()
  // A fresh mount has no component state left, so the question must come from what is kept outside
  // the panel.
  await render(<AssistantPanel />)
  await page.getByRole('button', { name: 'Assistent öffnen' }).click()
  await expect.element(yes).toBeVisible()
})
