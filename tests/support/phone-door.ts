import type { BrowserContext, Cookie } from 'playwright'
import { addDesktop } from './desktop-in-page.ts'
import type { RunningService } from './start-service.ts'

/** Where phones find a computer at home. */
export const HOME_ADDRESS = '10.20.30.40'
/** Loaded into a service, it puts the computer into that network. */
export const HOME_NETWORK = new URL('./home-network.ts', import.meta.url).href
/** Browsers look for that address on this machine. It is a plain one, without a clipboard, as at home. */
export const HOME_ROUTE = `--host-resolver-rules=MAP ${HOME_ADDRESS} 127.0.0.1`

export const PHONE_SCREEN = { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }

/** Whether the door has refused what only the computer may do. Screens don't offer that on a phone. */
export const isBarred = (reply: string): boolean => reply.includes('nur auf dem Mac verfügbar')

/** Opens the computer's own window, which does what phones ask for. */
export async function openComputer(context: BrowserContext, service: RunningService): Promise<void> {
  const page = await context.newPage()
  await addDesktop(page, service, { tiktok: 'published', instagram: 'published' })
  await page.goto(`${service.url}/#help`)
}

export interface PhoneDoor {
  url: string
  /** What a paired browser shows at the door; others that get them are paired, too. */
  cookies: Cookie[]
}

/** Pairs a browser as a phone. */
export async function pairPhone(context: BrowserContext, service: RunningService): Promise<PhoneDoor> {
  const { body } = await service.request('/api/mobile-access', { body: { action: 'enable' } })
  const { origin } = new URL(body.pairingUrl)
  const page = await context.newPage()
  await page.route(
    ({ pathname }) => pathname === '/',
    (route) => route.fulfill({ contentType: 'text/html', body: '' }),
  )
  await page.goto(body.pairingUrl)
  await page.waitForURL(`${origin}/#workspace`)
  // The phone has taken over the computer's language, and pages of a test choose their own.
  await page.evaluate(() => localStorage.clear())
  await page.close()
  return { url: origin, cookies: await context.cookies(origin) }
}
