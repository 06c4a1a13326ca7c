/*
 * Renders the chooser in a browser with `fetch` stubbed and clicks through its ways to fill slides
 * that lack a picture. The stubs tell requests apart by parts of their address, so the order of
 * their checks matters where one address contains several of those parts. The tests cover a
 * changed AI setup, the order of collections, pins from Pinterest and the hold on the page during
 * an upload.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { refreshAiSetup } from '../../clients/ai-setup.ts'
import { pageWorks } from '../../clients/page-work.ts'
import type { PublicImageLimit } from '../../models/ai/image-limit.ts'
import { ImageLimitChooser } from './ImageLimitChooser.tsx'

afterEach(() => {
  vi.unstubAllGlobals()
})

const openai = { textProvider: 'openai', imageProvider: 'openai' }
const configured = { openai: true }
/**
 * A used-up plan at an API provider. Both setups below are measured against it.
 */
const limit: PublicImageLimit = { code: 'image-limit', kind: 'plan', provider: 'api', total: 4, missing: [2] }

// The first row moves pictures from an API to ChatGPT, so the kind of provider differs from that
// of the limit. The second stays with an API, so there the outcome hangs on the state of the key.
test.each([
  {
    others: 'another AI for pictures',
    setup: {
      preferences: { textProvider: 'chatgpt', imageProvider: 'chatgpt' },
      chatgpt: { signedIn: true, plan: 'plus' },
    },
    credentials: {},
  },
  { others: 'another key', setup: { preferences: openai }, credentials: { configured, statuses: {} } },
])('whoever chose $others need not wait for the credit of the first', async ({ setup, credentials }) => {
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(String(address).includes('ai/providers') ? setup : credentials),
  )
  await refreshAiSetup()
  const goOn = vi.fn()
  const creation = { draftId: 'draft-1', jobId: 'job-1', recovery: 'settings' } as const
  await render(<ImageLimitChooser {...creation} limit={limit} onFilled={vi.fn()} onRetry={goOn} />)
  await page.getByRole('button', { name: /^Neu erzeugen/ }).click()
  expect(goOn).toHaveBeenCalledOnce()
  // A recovery was passed in, but it belongs to the AI that was left behind, so its button must be
  // gone.
  await expect.element(page.getByRole('button', { name: 'KI-Einrichtung öffnen' })).not.toBeInTheDocument()
})

test('of many collections, the one that was used last comes first, and each can be chosen', async () => {
  // Months run from 01 to 09 with the index, so `Tee 8` is the newest and `Tee 0` the oldest. Nine
  // are more than the six shown at first, which brings up the button for all.
  const collections = Array.from({ length: 9 }, (_, index) => ({
    id: `ic-${index}`,
    name: `Tee ${index}`,
    items: [{ id: 'im-1', url: '/media/a.png' }],
    updatedAt: `2026-0${index + 1}-01T00:00:00.000Z`,
  }))
  vi.stubGlobal('fetch', async (address: string) =>
    Response.json(String(address).includes('collections') ? { collections } : {}),
  )
  await render(<ImageLimitChooser draftId="draft-1" jobId="job-1" limit={limit} onFilled={vi.fn()} />)
  await page.getByRole('button', { name: /^Eigene/ }).click()
  const choices = page.getByRole('button', { name: /^Tee \d/ })
  await expect.element(choices.first()).toHaveTextContent('Tee 8 · 1')
  await page.getByRole('button', { name: 'Alle 9 zeigen' }).click()
  await expect.element(choices.last()).toHaveTextContent('Tee 0 · 1')
})

test('the slides get the pins that were chosen, not photos that lay in a collection before', async () => {
  const own = { id: 'ic-own', name: 'Tee', items: [{ id: 'im-1', url: '/media/a.png' }], updatedAt: '' }
  const pin = {
    id: 'p1',
    pinUrl: 'https://www.pinterest.com/pin/1/',
    thumbUrl: '',
    imageUrl: '',
    alt: 'Kanne',
  }
  const filled: unknown[] = []
  // `splice(0)` below empties this list as it answers: the first import reports one failed pin,
  // and the repeated one reports none.
  const unreachable = [{ pinUrl: pin.pinUrl, code: 'download-failed' }]
  vi.stubGlobal('fetch', async (address: string, { body = '' }: { body?: string } = {}) => {
    // `into` is the collection id in an import address and undefined for other addresses. Imports
    // are answered first, since their address contains `collections` as well.
    const [, into] = /collections\/([\w-]+)\/import/.exec(address) ?? []
    if (into)
      return Response.json({
        collection: { ...own, id: into },
        added: 1,
        photos: [],
        failed: unreachable.splice(0),
      })
    if (address.includes('image-limit')) filled.push(JSON.parse(body).collectionId)
    // This check stands before the one for `collections`, because the address of the search
    // contains both words.
    if (address.includes('pinterest')) return Response.json({ pins: [pin], more: false })
    if (address.includes('collections')) {
      // Creating a collection sends a body and reading the list doesn't, which tells the two apart
      // at the same address.
      return Response.json(body ? { ...own, id: 'ic-new', items: [] } : { collections: [own] })
    }
    return Response.json({})
  })
  await render(<ImageLimitChooser draftId="draft-1" jobId="job-1" limit={limit} onFilled={vi.fn()} />)
  await page.getByRole('button', { name: /^Pinterest/ }).click()
  expect(
    page
      .getByRole('option')
      .elements()
      .map((option) => option.textContent),
  ).toEqual(['Neue Sammlung'])
  await page.getByRole('textbox', { name: 'Suchbegriff' }).fill('Tee')
  await page.getByRole('button', { name: 'Suchen' }).click()
  await page.getByRole('button', { name: 'Kanne' }).click()
  await page.getByRole('button', { name: '1 Bild hinzufügen' }).click()
  await page.getByRole('button', { name: 'Erneut versuchen' }).click()
  // The id of the new collection shows that the slides draw on the chosen pins and not on
  // `ic-own`, which has a photo too.
  await expect.poll(() => filled).toEqual(['ic-new'])
})

test('own photos on their way to the slides hold up the closing of the window', async () => {
  // Holds the upload open until the test resolves it, so the state in between can be looked at.
  const stored = Promise.withResolvers<void>()
  vi.stubGlobal('fetch', async (address: string) => {
    if (address.includes('vault')) await stored.promise
    return Response.json(address.includes('vault') ? { id: 'v1', url: '/media/a.png' } : { draft: {} })
  })
  const fill = vi.fn()
  const { container } = await render(
    <ImageLimitChooser draftId="draft-1" jobId="job-1" limit={limit} onFilled={fill} />,
  )
  await page.getByRole('button', { name: /^Eigene/ }).click()
  const chooser = page.elementLocator(container.querySelector('input[type=file]')!)
  await chooser.upload(new File(['photo'], 'tea.png', { type: 'image/png' }))
  expect(pageWorks()).toBe(true)
  stored.resolve()
  await expect.poll(() => fill).toHaveBeenCalledOnce()
  // The hold ends in the same turn in which `onFilled` is called, so no further waiting is needed
  // here.
  expect(pageWorks()).toBe(false)
})
