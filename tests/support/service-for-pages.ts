import { request } from 'node:http'
import type { BrowserContext } from 'playwright'
import type { Plugin } from 'vite'
import type { RunningService } from './start-service.ts'

let service: RunningService | null = null

/** Pages of a browser test reach this service as if they had come from it; null while there is none. */
export function serveToPages(running: RunningService | null): void {
  service = running
}

const PASS = 'reaches-service'

/** Those of other tests run beside it: its greeting would interrupt what they do. */
export async function letReachService(profile: BrowserContext): Promise<void> {
  const [page] = profile.pages()
  await profile.addCookies([{ name: PASS, value: 'yes', url: new URL(page!.url()).origin }])
}

export const keepFromService = (profile: BrowserContext): Promise<void> =>
  profile.clearCookies({ name: PASS })

export const serviceForPages = (): Plugin => ({
  name: 'service-for-pages',
  configureServer({ middlewares }) {
    middlewares.use((asked, answer, next) => {
      if (!asked.url?.startsWith('/api/')) return next()
      // Neither answers: a page hears of a service that was killed as it does in the product.
      const breakOff = () => answer.destroy()
      if (!service || !asked.headers.cookie?.includes(PASS)) return breakOff()
      const { origin, host } = new URL(service.url)
      const headers = { ...asked.headers, host, ...(asked.headers.origin && { origin }) }
      const onward = request(service.url + asked.url, { method: asked.method, headers }, (reply) => {
        answer.writeHead(reply.statusCode ?? 500, reply.headers)
        reply.on('error', breakOff).pipe(answer)
      })
      answer.on('close', () => onward.destroy())
      asked.pipe(onward.on('error', breakOff))
    })
  },
})
