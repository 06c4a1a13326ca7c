import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { Slide, SlideDesign } from '../../../models/slide/slide-types.ts'
import { PaintedElements } from './PaintedElements.tsx'

const GREEN = [31, 122, 77, 255]

function greenPicture(): string {
  const canvas = document.createElement('canvas')
  const ctx = canvas.getContext('2d')!
  ctx.fillStyle = `rgb(${GREEN.slice(0, 3)})`
  ctx.fillRect(0, 0, canvas.width, canvas.height)
  return canvas.toDataURL()
}

const designs: Record<string, SlideDesign | null> = { 'of its own': { background: '#ffffff' }, none: null }
for (const [name, design] of Object.entries(designs)) {
  test(`shows a sticker that lies behind the text, design: ${name}`, async () => {
    const frame = { x: 0.2, y: 0.2, width: 0.4, height: 0.2, rotation: 0, opacity: 1, visible: true }
    const sticker = { id: 'sticker', type: 'image', ...frame, src: greenPicture(), behindText: true } as const
    const slide: Slide = {
      schemaVersion: 2,
      ...{ title: 'Tea', body: '', image: '', imagePrompt: '' },
      ...{ design, layers: [sticker] },
    }
    const { container } = await render(
      <PaintedElements
        slide={slide}
        marked={slide}
        scale={0.2}
        editingId={null}
        index={0}
        total={2}
        brand=""
      />,
    )
    const middle = () => {
      const canvas = container.querySelector<HTMLCanvasElement>('.stage-layer')!
      return [...canvas.getContext('2d')!.getImageData(canvas.width / 2, canvas.height / 2, 1, 1).data]
    }
    await vi.waitFor(() => expect(middle()).toEqual(GREEN))
  })
}
