import { expect, test, vi } from 'vitest'
import { loadTypographyFonts, subscribeFontLoads } from './page-fonts.ts'

test('a font that fails draws nothing anew, which would ask for it again without end', async () => {
  const drawAnew = vi.fn()
  const stop = subscribeFontLoads(drawAnew)
  const ended = new Promise((resolve) =>
    document.fonts.addEventListener('loadingdone', resolve, { once: true }),
  )
  const Face = FontFace
  vi.stubGlobal(
    'FontFace',
    class extends Face {
      constructor(family: string, _source: string, descriptors: FontFaceDescriptors) {
        super(family, 'url("/lost.woff2")', descriptors)
      }
    },
  )
  await loadTypographyFonts({ family: '"Caveat"', weight: 700 })
  vi.unstubAllGlobals()
  await ended
  expect(drawAnew).not.toHaveBeenCalled()
  stop()
})

test('what was drawn before its font was there is drawn anew, also in a Safari that tells nobody of loaded fonts', async () => {
  document.fonts.addEventListener('loadingdone', (event) => event.stopImmediatePropagation())
  const drawAnew = vi.fn()
  subscribeFontLoads(drawAnew)
  await loadTypographyFonts({ family: '"Caveat"', weight: 700 })
  await expect.poll(() => drawAnew.mock.calls.length).toBe(1)
})
