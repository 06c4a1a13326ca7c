import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { BreakdownPanel } from './BreakdownPanel.tsx'

// What the page before this one was waiting for.
vi.hoisted(() => {
  const wish = JSON.stringify(['main', 'posts/77/breakdown', { force: false, language: 'de' }])
  const asked = { [wish]: 'a-name-that-is-long' }
  sessionStorage.setItem('radarez:unanswered-wishes', JSON.stringify({ asked }))
})

afterEach(() => vi.unstubAllGlobals())

const explained = (language: string) => ({
  language,
  hookFormula: '[Zahl] Tipps',
  hookType: 'number',
  format: 'list',
  ctaType: 'none',
  slides: [{ role: 'hook', job: 'Opens.' }],
  tips: ['Use your own photos.'],
})

test('whoever opens a post again while it is analysed sees so, and then the explanation', async () => {
  let answer: object = { breakdown: null, running: true }
  vi.stubGlobal('fetch', async () => Response.json(answer))
  await render(<BreakdownPanel post={{ id: '1' }} disabled={false} />)
  await expect.element(page.getByRole('button', { name: 'Wird analysiert …' })).toBeInTheDocument()
  answer = { breakdown: explained('de') }
  await expect.element(page.getByText('Use your own photos.'), { timeout: 5000 }).toBeInTheDocument()
})

test('whoever reloads while a post is analysed hears there that the service was ended, and may have been paid', async () => {
  const asked: unknown[] = []
  vi.stubGlobal('fetch', async (_: string, { method, headers }: RequestInit) => {
    if (method !== 'POST') return Response.json({ breakdown: null })
    asked.push(new Headers(headers).get('X-Radarez-Request'))
    return Response.json({ error: 'Vielleicht berechnet.', code: 'cut-off' }, { status: 409 })
  })
  await render(<BreakdownPanel post={{ id: '77' }} disabled={false} />)
  await expect.element(page.getByRole('alert')).toHaveTextContent('Vielleicht berechnet.')
  expect(asked).toEqual(['a-name-that-is-long'])
})

for (const { language, offers } of [
  { language: 'de', offers: 1 },
  { language: 'en', offers: 0 },
]) {
  test(`an explanation in "${language}" can be made anew on an English page: ${offers}`, async () => {
    vi.stubGlobal('fetch', async () => Response.json({ breakdown: explained(language), fresh: true }))
    await render(<BreakdownPanel post={{ id: '1' }} disabled={false} />)
    await expect.element(page.getByText('Use your own photos.')).toBeInTheDocument()
    expect(page.getByRole('button', { name: 'Neu analysieren' }).elements()).toHaveLength(offers)
  })
}

for (const { post, isReady } of [
  {
    post: { id: '1', slides: ['https://p16.tiktokcdn.com/1', 'https://p16.tiktokcdn.com/2'] },
    isReady: true,
  },
  { post: { id: '1' }, isReady: false },
]) {
  test(`a post without saved pictures, but with ${post.slides?.length ?? 0} known ones, can be analysed: ${isReady}`, async () => {
    vi.stubGlobal('fetch', async () => Response.json({ breakdown: null }))
    await render(<BreakdownPanel post={post} disabled={false} />)
    const button = page.getByRole('button', { name: 'Analysieren' })
    await expect.element(button).toBeInTheDocument()
    expect(button.element().matches(':disabled')).toBe(!isReady)
    expect(page.getByText('Lade zuerst die Originalbilder.').elements()).toHaveLength(isReady ? 0 : 1)
  })
}
