import type { BrowserContext, Cookie } from 'playwright'
import type { RunningService } from './start-service.ts'

/** Where a service that was started with `home-network.ts` is found by phones. */
export const HOME_ADDRESS = '10.20.30.40'
/** Browsers look for that address on this machine. It is a plain one, without a clipboard, as at home. */
export const HOME_ROUTE = `--host-resolver-rules=MAP ${HOME_ADDRESS} 127.0.0.1`

export interface PhoneDoor {
  url: string
  /** What a paired browser shows at the door; others that get them are paired, too. */
  cookies: Cookie[]
}

/** Pairs a browser as a phone. */
export async function pairPhone(context: BrowserContext, service: RunningService): Promise<PhoneDoor> {
  const { body } = await service.request('/api/mobile-access', { body: { action: 'enable' } })
  const page = await context.newPage()
  await Promise.all([
    page.waitForResponse((response) => response.url().endsWith('/mobile/pair') && response.ok()),
    page.goto(body.pairingUrl),
  ])
  await page.close()
  const { origin } = new URL(body.pairingUrl)
  return { url: origin, cookies: await context.cookies(origin) }
}
