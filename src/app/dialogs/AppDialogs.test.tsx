import '../../kit/tokens.css'
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createApp } from '../controller/create-app.ts'
import AppDialogs from './AppDialogs.tsx'

const imported: unknown[] = []
const realFetch = window.fetch
window.fetch = async (input, init) => {
  const address = String(input)
  if (!address.includes('/api/')) return realFetch(input, init)
  if (!address.includes('/api/import'))
    return Response.json({ workspace: { id: 'main' }, drafts: [], posts: [] })
  const data = JSON.parse(String(init?.body))
  if (!data.accounts?.length && !data.posts?.length) {
    return Response.json({ error: 'Keine Konten oder Beiträge in der Datei.' }, { status: 400 })
  }
  if (data.accounts.some(({ handle }: { handle: string }) => handle === '?')) {
    return Response.json({ error: 'Ungültiger TikTok-Handle.' }, { status: 400 })
  }
  imported.push(data)
  return Response.json({ accounts: 1, posts: 0 })
}

beforeEach(() => {
  imported.length = 0
})

function openDialogs() {
  const app = createApp({ id: 'main', name: '' })
  return render(<AppDialogs app={app} />).then(() => app)
}

test('research is taken in once it is right, and what is wrong is said in the dialog', async () => {
  const app = await openDialogs()
  app.commands.openDialog({ kind: 'import', text: '' })
  const field = page.getByRole('textbox', { name: 'Deine Daten' })
  const take = page.getByRole('button', { name: 'Importieren' })
  await expect.element(take).toBeDisabled()

  await field.fill('{ "accounts": [')
  await take.click()
  await expect.element(field).toHaveAccessibleDescription(/JSON/)
  await field.fill('{ "accounts": [] }')
  await take.click()
  await expect.element(field).toHaveAccessibleDescription('Keine Konten oder Beiträge in der Datei.')
  expect(imported).toEqual([])

  const chooser = document.querySelector<HTMLInputElement>('input[type=file]')!
  await userEvent.upload(chooser, new File(['%PDF-1.7 \u0000\u0001'], 'research.json'))
  await expect.element(field).toHaveAccessibleDescription(/^Diese Datei enthält kein JSON/)
  await expect.element(field).toHaveValue('{ "accounts": [] }')
  await userEvent.upload(chooser, new File(['{ "posts": [] }'], 'research.json'))
  await expect.element(field).toHaveValue('{ "posts": [] }')

  // More than the service takes at once.
  const accounts = Array.from({ length: 501 }, (_, index) => ({ handle: `loma${index}` }))
  await field.fill(JSON.stringify({ accounts: [...accounts.slice(0, 500), { handle: '?' }] }))
  await take.click()
  await expect.element(field).toHaveAccessibleDescription(/^1 Konten .* importiert, der Rest nicht: Ungültig/)
  imported.length = 0
  await field.fill(JSON.stringify({ accounts, drafts: [] }))
  await take.click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(imported).toEqual([
    { accounts: accounts.slice(0, 500), posts: [] },
    { accounts: accounts.slice(500), posts: [] },
  ])
})

test('a large export is taken in without holding up the window, in parts that the service takes', async () => {
  const app = await openDialogs()
  const accounts = [{ handle: 'loma' }]
  const posts = Array.from({ length: 12 }, (_, id) => ({ id, caption: 'x'.repeat(1_000_000) }))
  app.commands.openDialog({ kind: 'import', text: JSON.stringify({ accounts, posts }) })
  const field = page.getByRole('textbox', { name: 'Deine Daten' })
  await expect.element(field).toHaveAccessibleDescription(/geladen/)
  await expect.element(field).toHaveValue('')
  await page.getByRole('button', { name: 'Importieren' }).click()
  await expect.poll(() => imported.length).toBe(3)
})

test('the pairing code is never readable on screen', async () => {
  const app = await openDialogs()
  const pairing = { token: 'a1b2c3', extensionPath: '/radarez/extension', base: '' }
  app.commands.openDialog({ kind: 'connect', pairing })
  await expect.element(page.getByText('/radarez/extension')).toBeVisible()
  await expect
    .element(page.getByLabelText('Kopplungscode', { exact: true }))
    .toHaveAttribute('type', 'password')
  expect(document.body.textContent).not.toContain('a1b2c3')
})

test('a description of hashtags without spaces is read without scrolling sideways', async () => {
  const app = await openDialogs()
  const caption = '#kräutertee#gesundheit#wellness#selfcare#morgenroutine'.repeat(4)
  app.commands.openDialog({ kind: 'post', post: { id: 'tea', caption, files: [] }, loading: false })
  await page.getByText('Beschreibung & Details').click()
  await expect.element(page.getByText(caption)).toBeVisible()
  const content = document.querySelector('.modal-content')!
  expect(content.scrollWidth).toBe(content.clientWidth)
})
