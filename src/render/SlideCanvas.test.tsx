import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { t } from '../locales/translate.ts'
import type { Slide, SlideDesign } from '../models/slide/slide-types.ts'
import { SlideCanvas } from './SlideCanvas.tsx'

const GREEN = '#1f7a4d'
const BLUE = '#2340c8'
const MARK = '#ff00ff'

function aSlide(title: string, design: SlideDesign | null = { background: GREEN }, image = ''): Slide {
  return { schemaVersion: 2, title, body: '', image, imagePrompt: '', design, layers: [] }
}

function shown(): HTMLCanvasElement {
  return page.getByRole('img').element() as HTMLCanvasElement
}

function corner(): string {
  const ctx = new OffscreenCanvas(4, 4).getContext('2d')!
  if (shown().width > 0) ctx.drawImage(shown(), 0, 0)
  const [red, green, blue] = ctx.getImageData(2, 2, 1, 1).data
  return `#${[red, green, blue].map((byte) => byte!.toString(16).padStart(2, '0')).join('')}`
}

/** Anything drawn later covers the mark. */
function mark(): void {
  const ctx = shown().getContext('2d')!
  ctx.fillStyle = MARK
  ctx.fillRect(0, 0, 8, 8)
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

test('shows the newest slide in full size and tells what it is', async () => {
  const { rerender } = await render(<SlideCanvas t={t} slide={aSlide('One')} index={0} total={3} />)
  for (const background of ['#111111', '#222222', BLUE]) {
    await rerender(
      <SlideCanvas t={t} slide={aSlide('[[#ff0000|Two]] now', { background })} index={1} total={3} />,
    )
  }
  await vi.waitFor(() => expect(corner()).toBe(BLUE))
  expect([shown().width, shown().height]).toEqual([1080, 1350])
  await expect.element(page.getByRole('img', { name: 'Slide 2: Two now' })).toBeVisible()
})

const thumbnails = [
  { element: 300, width: 600, height: 750 },
  { element: 10, width: 160, height: 200 },
  { element: 700, width: 1080, height: 1350 },
]
for (const { element, width, height } of thumbnails) {
  test(`a thumbnail ${element} pixels wide holds ${width} x ${height} pixels`, async () => {
    await render(
      <div style={{ width: element }}>
        <style>{'.fill { width: 100% }'}</style>
        <SlideCanvas t={t} slide={aSlide('Small')} thumbnail className="fill" />
      </div>,
    )
    await vi.waitFor(() => expect(corner()).toBe(GREEN))
    expect([shown().width, shown().height]).toEqual([width, height])
  })
}

test('a corrected letter in the middle of a long text is drawn', async () => {
  const longText = (letter: string): Slide => ({
    ...aSlide('Long'),
    body: `${'a '.repeat(100)}${letter}${' a'.repeat(100)}`,
  })
  const { rerender } = await render(<SlideCanvas t={t} slide={longText('b')} />)
  await vi.waitFor(() => expect(corner()).toBe(GREEN))
  mark()
  await rerender(<SlideCanvas t={t} slide={longText('c')} />)
  await vi.waitFor(() => expect(corner()).toBe(GREEN))
})

test('the background under edited texts is drawn again only when it changes itself', async () => {
  const background = (slide: Slide) => (
    <SlideCanvas t={t} slide={slide} index={0} total={1} hideText hideLayers />
  )
  const { rerender } = await render(background(aSlide('Before')))
  await vi.waitFor(() => expect(corner()).toBe(GREEN))
  // Fonts that finish loading redraw it once more.
  await document.fonts.ready
  await pause(100)

  mark()
  await rerender(background(aSlide('After', { background: GREEN, titleX: 0.2, titleColor: '#ffffff' })))
  await pause(100)
  expect(corner()).toBe(MARK)

  await rerender(background(aSlide('After', { background: BLUE })))
  await vi.waitFor(() => expect(corner()).toBe(BLUE))
})

test('a picture that cannot be loaded is reported once and leaves the last drawing', async () => {
  const onError = vi.fn()
  const { rerender } = await render(<SlideCanvas t={t} slide={aSlide('Fine')} onError={onError} />)
  await vi.waitFor(() => expect(corner()).toBe(GREEN))
  const broken = aSlide('Broken', { background: BLUE }, 'data:image/png;base64,AAAA')
  await rerender(<SlideCanvas t={t} slide={broken} onError={onError} />)
  await vi.waitFor(() => expect(onError).toHaveBeenCalled())
  expect(onError.mock.calls).toEqual([['Das Bild dieser Slide fehlt. Wähle ein anderes oder entferne es.']])
  expect(corner()).toBe(GREEN)
})
