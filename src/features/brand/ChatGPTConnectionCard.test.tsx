import { useEffect, useState } from 'react'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { refreshAiSetup } from '../../clients/ai-setup.ts'
import { keepFocusInPlace } from '../../kit/floating/lost-focus.ts'
import { ChatGPTConnectionCard } from './ChatGPTConnectionCard.tsx'

test('after a sign-out that failed, another try signs out', async () => {
  let signedIn = true
  let isBroken = true
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit = {}) => {
    if (!String(url).includes('/api/ai/chatgpt')) return Response.json({})
    if (body && isBroken) {
      return Response.json({ error: 'Die Abmeldung hat nicht geklappt.' }, { status: 400 })
    }
    if (body) signedIn = JSON.parse(String(body)).action !== 'logout'
    return Response.json({ available: true, signedIn, login: { status: 'idle' } })
  })
  await render(<ChatGPTConnectionCard />)
  await page.getByRole('button', { name: 'Abmelden' }).click()
  await expect.element(page.getByRole('status')).toHaveTextContent('Die Abmeldung hat nicht geklappt.')
  isBroken = false
  await page.getByRole('button', { name: 'Erneut versuchen' }).click()
  await expect.element(page.getByRole('button', { name: 'Mit ChatGPT anmelden' })).toBeVisible()
})

test('whoever signs out after a sign-in whose end was missed is not told that it has expired', async () => {
  let signedIn = false
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit = {}) => {
    if (!String(url).includes('/api/ai/chatgpt')) return Response.json({})
    const isBegun = body && JSON.parse(String(body)).action === 'login'
    const answer = { available: true, signedIn, login: { status: isBegun ? 'starting' : 'idle' } }
    signedIn = Boolean(isBegun)
    return Response.json(answer)
  })
  await render(<ChatGPTConnectionCard />)
  await page.getByRole('button', { name: 'Mit ChatGPT anmelden' }).click()
  await page.getByRole('button', { name: 'Abmelden' }).click()
  await expect.element(page.getByRole('button', { name: 'Mit ChatGPT anmelden' })).toBeVisible()
})

test('whoever signs out reads before and after it that a stored key takes over and bills each use', async () => {
  let signedIn = true
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit = {}) => {
    const textProvider = signedIn ? 'chatgpt' : 'openai'
    if (String(url).includes('/api/ai/providers')) return Response.json({ preferences: { textProvider } })
    if (String(url).includes('/api/ai/credentials')) return Response.json({ configured: { openai: true } })
    if (body) signedIn = false
    return Response.json({ available: true, signedIn, login: { status: 'idle' } })
  })
  await refreshAiSetup()
  await render(<ChatGPTConnectionCard />)
  const bill = page.getByText('Dein Key rechnet pro Nutzung ab.')
  const signOut = page.getByRole('button', { name: 'Abmelden' })
  await expect.element(signOut).toBeVisible()
  await expect.element(bill).not.toBeInTheDocument()
  await expect.element(page.getByText(/^Meldest du dich ab, macht dein API-Key weiter/)).toBeVisible()
  await signOut.click()
  await expect.element(bill).toBeVisible()
})

/** Appears as in the setup: by itself, some time after the press that led there. */
function NextStep() {
  const [isShown, setShown] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setShown(true), 50)
    return () => clearTimeout(timer)
  }, [])
  return isShown && <ChatGPTConnectionCard />
}

test('whoever presses at once, before the connection is looked at, signs in with that press', async () => {
  const actions: string[] = []
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit = {}) => {
    if (String(url).includes('/api/ai/providers')) return Response.json({ chatgpt: { signedIn: false } })
    if (!String(url).includes('/api/ai/chatgpt')) return Response.json({})
    if (body) actions.push(JSON.parse(String(body)).action)
    return Response.json({ available: true, signedIn: false, login: { status: body ? 'starting' : 'idle' } })
  })
  await refreshAiSetup()
  // A slow computer shows the button some time before anything else of the page runs.
  new MutationObserver((_, observer) => {
    const button = document.querySelector<HTMLElement>('.chatgpt-card > button')
    if (!button) return
    observer.disconnect()
    button.click()
  }).observe(document.body, { childList: true, subtree: true })
  await render(<NextStep />)
  await expect.poll(() => actions).toEqual(['login'])
})

test('whoever asks for the code by keyboard goes on with it, and not with what stands below', async () => {
  keepFocusInPlace()
  const code = { mode: 'device', code: 'QX7B-9KD2M', url: 'https://auth.example/device' }
  let login: object = { status: 'idle' }
  vi.stubGlobal('fetch', async (url: string, { body }: RequestInit = {}) => {
    if (!String(url).includes('/api/ai/chatgpt')) return Response.json({})
    if (body) login = { status: 'starting', mode: 'device' }
    return Response.json({ available: true, signedIn: false, login })
  })
  await render(
    <main>
      <ChatGPTConnectionCard />
      <button type="button">Own key</button>
    </main>,
  )
  const signIn = page.getByRole('button', { name: 'Mit ChatGPT anmelden' })
  await expect.element(signIn).toBeVisible()
  signIn.element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('button', { name: 'Abbrechen' })).toBeVisible()
  login = { status: 'waiting', ...code }
  await expect.element(page.getByRole('button', { name: 'Code kopieren und Seite öffnen' })).toHaveFocus()
})
