import { readFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { serveRoutes } from '../../tests/support/serve-routes.ts'
import { refuseUnknownRequests } from '../core/final-dispatch.ts'
import { createCollections } from './index.ts'
import { createPinterestStub } from './pinterest-stub.ts'

const root = fileURLToPath(new URL('../..', import.meta.url))

async function serve(isOffline: boolean) {
  vi.stubEnv('RADAREZ_PINTEREST_STUB', isOffline ? '1' : undefined)
  onTestFinished(() => void vi.unstubAllEnvs())
  const service = await serveRoutes(createCollections({ core: { root } }).routes, refuseUnknownRequests)
  onTestFinished(service.stop)
  return (query: string) => service.ask(`/api/collections/pinterest-stub?${query}`)
}

test('the offline search gives pages of starter photos whose originals can be read', async () => {
  const ask = await serve(true)
  const first = (await ask('q=Tee %26 "Kuchen"')).body
  expect(first).toMatchObject({ needsLogin: false, more: true, pins: { length: 24 } })
  expect(first.pins[1]).toMatchObject({ id: '9100001', alt: 'Tee & Kuchen 2', width: 236, height: 337 })
  expect((await ask('q=Tee&page=3')).body).toMatchObject({ more: false, pins: { length: 24 } })
  expect((await ask('q=login')).body).toEqual({ pins: [], needsLogin: true, more: false })

  const { thumbUrl, imageUrl } = first.pins[1]
  expect((await readFile(`${root}/public${thumbUrl}`)).length).toBeGreaterThan(0)
  const { readLocal } = createPinterestStub({ root })
  expect(await readLocal(imageUrl)).toMatchObject({ type: 'jpg', address: imageUrl })
  expect(await readLocal('https://i.pinimg.com/236x/qa/00/other.jpg')).toBeNull()
})

test('without its switch there is no offline search', async () => {
  const ask = await serve(false)
  expect((await ask('q=Tee')).status).toBe(404)
})
