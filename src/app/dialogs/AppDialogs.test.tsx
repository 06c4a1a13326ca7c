import '../../kit/tokens.css'
import type { JSX } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { BrandWebsiteReview } from '../../features/brand/BrandWebsiteReview.tsx'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { SaveFormatSheet } from '../../features/templates/SaveFormatSheet.tsx'
import type { StarterCard } from '../../models/starter/starter-gallery.ts'
import WorkspaceSetup from '../../screens/brand-setup/WorkspaceSetup.tsx'
import { RemixDialog } from '../../screens/remix/RemixDialog.tsx'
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

test('an import that ends late leaves what its person has typed since', async () => {
  const app = await openDialogs()
  app.commands.openDialog({ kind: 'import', text: JSON.stringify({ accounts: [{ handle: 'loma' }] }) })
  const ended = app.commands.importResearch()
  app.commands.closeDialog()
  app.commands.openDialog({ kind: 'import', text: '{ "accounts": [' })
  await ended
  expect(imported).toHaveLength(1)
  await expect.element(page.getByRole('textbox', { name: 'Deine Daten' })).toHaveValue('{ "accounts": [')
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

test('“Cancel” asks before typed words go, as Escape does', async () => {
  const closed = vi.fn()
  const nothing = async () => {}
  const post = { id: '7301234567890123456', handle: 'maker' } as ReferencePost
  const starter = { id: 'one', title: 'Tea', hook: 'Tea' } as unknown as StarterCard
  const analysis = { proposal: { name: 'Loma' }, logos: [] }
  const dialogs: [JSX.Element, string | RegExp][] = [
    [<RemixDialog key="own" source={post} onClose={closed} onStart={() => {}} />, /^Eigene Anweisungen/],
    [
      <WorkspaceSetup key="new" workspace={null} onSave={nothing} onUpdate={nothing} onClose={closed} />,
      'Name',
    ],
    [
      <BrandWebsiteReview key="site" analysis={analysis} current={{}} onApply={nothing} onClose={closed} />,
      'Name',
    ],
    [
      <SaveFormatSheet key="save" drafts={[]} catalog={[starter]} onClose={closed} onSaved={() => {}} />,
      'Name',
    ],
  ]
  for (const [dialog, label] of dialogs) {
    const { unmount } = await render(dialog)
    const field = page.getByRole('textbox', { name: label })
    if (dialog.key === 'save') await page.getByRole('button', { name: 'Tea' }).click()
    await field.fill('Nie barfuß ins Watt')
    await page.getByRole('button', { name: 'Abbrechen' }).click()
    await page.getByRole('button', { name: 'Weiter bearbeiten' }).click()
    await expect.element(field).toHaveValue('Nie barfuß ins Watt')
    expect(closed).not.toHaveBeenCalled()
    await unmount()
  }
})
