import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { createPinterestStub } from '../../server/collections/pinterest-stub.ts'
import type { PageAnswer } from '../../tests/support/platform-pages.ts'

export const PINTEREST = 'www.pinterest.com'
export const PIN_IMAGES = 'i.pinimg.com'

/** Pinterest's public side: every search and every board shows the starter photos. */
export async function startPinterest(root: string) {
  const stub = createPinterestStub({ root })
  const treatment = {
    /** What every page shows instead of pins: a captcha, a form for signing in. */
    page: '',
    /** For each picture that is added to a collection. */
    delayMs: 0,
    refusesPictures: false,
  }
  const pictureOf = (path: string) => stub.readLocal(`https://${PIN_IMAGES}${path}`)
  const pictures = createServer(async ({ url = '' }, response) => {
    await wait(treatment.delayMs)
    const picture = treatment.refusesPictures ? null : await pictureOf(url)
    response.writeHead(picture ? 200 : 403).end(picture?.bytes)
  }).listen(0, '127.0.0.1')
  await once(pictures, 'listening')

  return {
    treatment,
    /** Where the service gets the pictures. */
    pictures: `http://127.0.0.1:${(pictures.address() as AddressInfo).port}`,
    async answer(host: string, path: string): Promise<string | PageAnswer | undefined> {
      if (host === PIN_IMAGES) return { type: 'image/jpeg', body: (await pictureOf(path))?.bytes }
      const { pathname, searchParams } = new URL(path, `https://${host}`)
      return treatment.page || stub.html({ q: searchParams.get('q') ?? pathname, page: 0 })
    },
  }
}
