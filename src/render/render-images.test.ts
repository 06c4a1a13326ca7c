import { expect, test, vi } from 'vitest'
import { loadRenderImage } from './render-images.ts'

/** How often these fail: a line that breaks once, and a picture that is still being written. */
const failures: Record<string, number> = { '/cut-off.jpg': 1, '/flaky.jpg': 2 }

/** A page's image element that only counts what it decodes. */
function countDecodes(): Map<string, number> {
  const decodes = new Map<string, number>()
  class CountedImage {
    src = ''
    async decode(): Promise<void> {
      const count = (decodes.get(this.src) ?? 0) + 1
      decodes.set(this.src, count)
      if (count <= (failures[this.src] ?? 0)) throw new Error('Not there yet')
    }
  }
  vi.stubGlobal('Image', CountedImage)
  vi.stubGlobal('fetch', async () => new Response())
  return decodes
}

test('a picture is decoded once while it is among the last 24, and a failed one is tried again', async () => {
  const decodes = countDecodes()
  const address = (index: number) => `/media/${index}.jpg`
  const [first, again] = await Promise.all([loadRenderImage(address(0)), loadRenderImage(address(0))])
  expect(again).toBe(first)

  for (let index = 1; index < 24; index++) await loadRenderImage(address(index))
  await loadRenderImage(address(0))
  await loadRenderImage(address(24))
  await loadRenderImage(address(0))
  await loadRenderImage(address(1))
  expect([0, 1, 2].map((index) => decodes.get(address(index)))).toEqual([1, 2, 1])

  await expect(loadRenderImage('/cut-off.jpg')).resolves.toBeDefined()
  await expect(loadRenderImage('/flaky.jpg')).rejects.toThrow('Not there yet')
  await expect(loadRenderImage('/flaky.jpg')).resolves.toBeDefined()
})
