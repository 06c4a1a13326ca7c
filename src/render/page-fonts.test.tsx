import { expect, test, vi } from 'vitest'
import { loadTypographyFonts, subscribeFontLoads } from './page-fonts.ts'

test('what was drawn before its font was there is drawn anew, also in a Safari that tells nobody of loaded fonts', async () => {
  document.fonts.addEventListener('loadingdone', (event) => event.stopImmediatePropagation())
  const drawAnew = vi.fn()
  subscribeFontLoads(drawAnew)
  await loadTypographyFonts({ family: '"Caveat"', weight: 700 })
  await expect.poll(() => drawAnew.mock.calls.length).toBe(1)
})
