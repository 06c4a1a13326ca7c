import './tokens.css'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { BrandAvatar } from './brand-marks.tsx'
import { pinAddresses } from './pin-image.ts'

function pictureOf(color: string): string {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 8
  const ctx = canvas.getContext('2d')!
  ctx.fillStyle = color
  ctx.fillRect(0, 0, 8, 8)
  return canvas.toDataURL()
}

test("a brand shows its logo; without one, or when it can't be loaded, its initial", async () => {
  const { container, rerender } = await render(<BrandAvatar name=" loma" />)
  expect(container.textContent).toBe('L')
  const logo = pictureOf('#123456')
  await rerender(<BrandAvatar name="loma" logo={logo} />)
  await vi.waitFor(() => expect(container.querySelector('img')?.src).toBe(logo))
  await rerender(<BrandAvatar name="loma" logo="data:image/png,broken" />)
  await vi.waitFor(() => expect(container.textContent).toBe('L'))
  await rerender(<BrandAvatar name="  " />)
  expect(container.textContent).toBe('?')
})

test('a pin loads pictures of the picture platform only, each address once', () => {
  const good = 'https://i.pinimg.com/236x/a.JPG'
  expect(pinAddresses({ thumbUrl: good, fallbackUrl: good, imageUrl: 'https://evil.example/a.jpg' })).toEqual(
    [good],
  )
  expect(
    pinAddresses({ thumbUrl: 'http://i.pinimg.com/a.jpg', imageUrl: 'https://i.pinimg.com/a.svg' }),
  ).toEqual([])
})
