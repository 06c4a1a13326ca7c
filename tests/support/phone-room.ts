import { join } from 'node:path'
import type { BrowserContext, Page } from 'playwright'
import { expect } from 'vitest'
import { type CoreStore, openDocumentStore } from '../../server/core/document-store.ts'
import { addDesktop } from './desktop-in-page.ts'
import { closeBrowser, emptyPhone, type OpenPage, openPage } from './open-page.ts'
import { HOME_NETWORK, PHONE_SCREEN, type PhoneDoor, pairPhone } from './phone-door.ts'
import { type RunningService, startService } from './start-service.ts'

export interface PhoneRoom {
  service: RunningService
  store: CoreStore
  /** The page of the desktop program, whose bridge knows the account and publishes when it is told to. */
  mac: Page
  openPhone(): Promise<OpenPage>
  /** Makes a browser profile that of a paired phone, and returns the address at which it finds the computer. */
  pair(profile: BrowserContext): Promise<string>
  /** The next phone is paired anew. */
  forgetPairing(): void
  close(): Promise<void>
}

/** A computer at home, with its window open and phones that come in through its door. */
export async function openPhoneRoom(): Promise<PhoneRoom> {
  const service = await startService({ env: { NODE_OPTIONS: `--import=${HOME_NETWORK}` } })
  const store = openDocumentStore({ file: join(service.data, 'library.sqlite') })
  const mac = await openMac(service)
  /** One pairing serves all phones: the door takes only eight a minute. */
  let door: PhoneDoor | undefined
  const pair = async (profile: BrowserContext) => {
    door ??= await pairPhone(profile, service)
    await profile.addCookies(door.cookies)
    return door.url
  }

  return {
    service,
    store,
    mac,
    async openPhone() {
      const emptied = await emptyPhone()
      const url = await pair(emptied.context())
      const phone = await openPage(`${url}/#workspace`, { ...PHONE_SCREEN.viewport, emptied })
      await phone.page.getByRole('navigation', { name: 'Navigation' }).waitFor()
      await expect
        .poll(async () => (await service.request('/api/mobile-access')).body.desktopConnected)
        .toBe(true)
      return phone
    },
    pair,
    forgetPairing() {
      door = undefined
    },
    async close() {
      await closeBrowser()
      store.close()
      await service.stop()
    },
  }
}

async function openMac(service: RunningService): Promise<Page> {
  const { page } = await openPage(service.url, {
    prepare: (page) => addDesktop(page, service, { tiktok: 'published', instagram: 'published' }),
  })
  await page.evaluate(() => {
    const published = Promise.withResolvers<object>()
    Object.assign(window, { finishPublishing: () => published.resolve({ status: 'publishing' }) })
    Object.assign((window as unknown as { vazuvedDesktop: object }).vazuvedDesktop, {
      inspectAccount: async (platform: string) => ({ platform, handle: 'ida' }),
      publishPublication: () => published.promise,
    })
  })
  return page
}
