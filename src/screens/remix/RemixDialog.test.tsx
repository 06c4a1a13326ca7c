import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { refreshAiSetup } from '../../clients/ai-setup.ts'
import { keepUnplanned } from '../../clients/unplanned-versions.ts'
import type { ReferencePost } from '../../features/frame/screen-props.ts'
import { hasDirtyDialog } from '../../kit/modal-stack.ts'
import { storyboardBrief } from '../../models/storyboard/storyboard-brief.ts'
import { createStoryboardSession } from '../storyboard/storyboard-state.ts'
import { RemixDialog } from './RemixDialog.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
})

const source = { id: '7301234567890123456', handle: 'maker' } as ReferencePost

test('whoever comes back from an own version before it is planned finds all wishes for it', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ storyboard: { id: 'board', slides: [], brief: {} } }))
  const wishes = page.getByRole('textbox', { name: /^Eigene Anweisungen/ })
  const open = async () => {
    const onStart = vi.fn()
    const { unmount } = await render(<RemixDialog source={source} onClose={() => {}} onStart={onStart} />)
    return async () => {
      await page.getByRole('button', { name: 'Eigene Version erstellen' }).click()
      expect(onStart).toHaveBeenCalledOnce()
      await unmount()
      const brief = storyboardBrief({ kind: 'remix', source, language: 'de' })
      const onBuild = async () => {}
      return createStoryboardSession({ kind: 'remix', brief, record: null, options: {}, onBuild })
    }
  }
  const first = await open()
  await wishes.fill('Alle Bilder rot')
  const left = await first()
  left.setBrief({ tone: 'ehrlich' })
  left.leave()

  const second = await open()
  await expect.element(wishes).toHaveValue('Alle Bilder rot')
  const planned = await second()
  expect(planned.getState().brief.tone).toBe('ehrlich')
  await planned.plan()
  planned.leave()

  // The storyboard knows them by now.
  await open()
  await expect.element(wishes).toHaveValue('')
})

test('a page that is thrown away while somebody types, as on a phone, brings their wishes back', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}))
  const dialog = <RemixDialog source={source} onClose={() => {}} onStart={() => {}} />
  const wishes = page.getByRole('textbox', { name: /^Eigene Anweisungen/ })
  const { unmount } = await render(dialog)
  await wishes.fill('Alle Bilder rot')
  // So closing the program asks nobody about them.
  expect(hasDirtyDialog()).toBe(false)
  await unmount()
  for (const other of ['1', '2', '3', '4', '5']) keepUnplanned(other, { brief: { tone: 'ruhig' } })

  await render(dialog)
  await expect.element(wishes).toHaveValue('Alle Bilder rot')
})

test('whoever has the free ChatGPT plan reads that it makes no images before a version is planned with new ones', async () => {
  const preferences = { textProvider: 'chatgpt', imageProvider: 'chatgpt' }
  const setup = { preferences, chatgpt: { signedIn: true, plan: 'free' } }
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(String(address).includes('ai/providers') ? setup : {}),
  )
  await refreshAiSetup()
  await render(<RemixDialog source={source} onClose={() => {}} onStart={() => {}} />)
  await expect.element(page.getByText(/kostenlosen ChatGPT-Plan lassen sich keine Bilder/)).toBeVisible()
})
