import { expect, test, vi } from 'vitest'
import { loadRenderImage } from './render-images.ts'

/** How often these fail: a line that breaks once, and a picture that is still being written. */
const failures: Record<string, number> = { '/cut-off.jpg': 1, '/flaky.jpg': 2 }

/** A page's image element that only counts what it loads. */
function countLoads(): Map<string, number> {
  const loads = new Map<string, number>()
  class CountedImage {
    onload = () => {}
    onerror = () => {}
    set src(address: string) {
      const count = (loads.get(address) ?? 0) + 1
      loads.set(address, count)
      queueMicrotask(count <= (failures[address] ?? 0) ? this.onerror : this.onload)
    }
  }
  vi.stubGlobal('Image', CountedImage)
  vi.stubGlobal('fetch', async () => new Response())
  return loads
}

test('a picture is loaded once while it is among the last 24, and a failed one is tried again', async () => {
  const loads = countLoads()
  const address = (index: number) => `/media/${index}.jpg`
  const [first, again] = await Promise.all([loadRenderImage(address(0)), loadRenderImage(address(0))])
  expect(again).toBe(first)

  for (let index = 1; index < 24; index++) await loadRenderImage(address(index))
  await loadRenderImage(address(0))
  await loadRenderImage(address(24))
  await loadRenderImage(address(0))
  await loadRenderImage(address(1))
  expect([0, 1, 2].map((index) => loads.get(address(index)))).toEqual([1, 2, 1])

  await expect(loadRenderImage('/cut-off.jpg')).resolves.toBeDefined()
  await expect(loadRenderImage('/flaky.jpg')).rejects.toThrow()
  await expect(loadRenderImage('/flaky.jpg')).resolves.toBeDefined()
})
