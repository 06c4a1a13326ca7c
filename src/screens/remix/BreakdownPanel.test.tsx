import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { BreakdownPanel } from './BreakdownPanel.tsx'

afterEach(() => vi.unstubAllGlobals())

for (const { language, offers } of [
  { language: 'de', offers: 1 },
  { language: 'en', offers: 0 },
]) {
  test(`an explanation in "${language}" can be made anew on an English page: ${offers}`, async () => {
    const breakdown = {
      language,
      hookFormula: '[Zahl] Tipps',
      hookType: 'number',
      format: 'list',
      ctaType: 'none',
      slides: [{ role: 'hook', job: 'Opens.' }],
      tips: ['Use your own photos.'],
    }
    vi.stubGlobal('fetch', async () => Response.json({ breakdown, fresh: true }))
    await render(<BreakdownPanel post={{ id: '1' }} disabled={false} />)
    await expect.element(page.getByText('Use your own photos.')).toBeInTheDocument()
    expect(page.getByRole('button', { name: 'Neu analysieren' }).elements()).toHaveLength(offers)
  })
}
