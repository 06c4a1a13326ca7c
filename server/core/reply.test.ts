import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { withFiles } from '../../src/clients/with-files.ts'
import { body } from './reply.ts'

test('a request with files can be told from another by its text, which holds no file', async () => {
  const server = createServer(async (request, response) => {
    response.end(JSON.stringify(await body(request)))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const textOf = async (slide: string) => {
    const images = [new Blob(['first slide']), new Blob([slide.repeat(100_000)])]
    const sent = withFiles({ input: { images } })
    return (await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body: sent })).text()
  }
  const text = await textOf('a')
  expect(text.length).toBeLessThan(1000)
  expect(await textOf('a')).toBe(text)
  expect(await textOf('b')).not.toBe(text)
  server.close()
})
