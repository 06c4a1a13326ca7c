import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { createPinterestStub } from './pinterest-stub.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

test('the offline search gives pages of starter photos whose originals can be read', async () => {
  const { search, readLocal } = createPinterestStub({ root })
  const ask = (query: string) => {
    const found = search(new URLSearchParams(query))
    if (typeof found === 'string') throw new Error('That is a page.')
    return found
  }
  const first = ask('q=Tee %26 "Kuchen"')
  expect(first).toMatchObject({ needsLogin: false, more: true, pins: { length: 24 } })
  expect(first.pins[1]).toMatchObject({ id: '9100001', alt: 'Tee & Kuchen 2', width: 236, height: 337 })
  expect(ask('q=Tee&page=3')).toMatchObject({ more: false, pins: { length: 24 } })
  expect(ask('q=login')).toEqual({ pins: [], needsLogin: true, more: false })

  const { thumbUrl, imageUrl } = first.pins[1]!
  expect((await readFile(`${root}/public${thumbUrl}`)).length).toBeGreaterThan(0)
  expect(await readLocal(imageUrl)).toMatchObject({ type: 'jpg', address: imageUrl })
  expect(await readLocal('https://i.pinimg.com/236x/qa/00/other.jpg')).toBeNull()
})
