import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreStore } from '../../server/core/document-store.ts'
import { sendRequest } from '../../src/clients/publication-recovery.ts'
import { CONFIRMATIONS } from '../../src/models/publishing/confirmations.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { sendAsDesktop } from '../support/desktop-in-page.ts'
import { makePost, planPost } from '../support/make-post.ts'
import { openPage } from '../support/open-page.ts'
import { openPhoneRoom, type PhoneRoom } from '../support/phone-room.ts'
import type { RunningService } from '../support/start-service.ts'

let room: PhoneRoom
let service: RunningService
let store: CoreStore
let mac: Page

beforeAll(async () => {
  room = await openPhoneRoom()
  ;({ service, store, mac } = room)
})
afterAll(() => room.close())

const openPhone = () => room.openPhone()

test('an earlier attempt of a post is opened on the phone', async () => {
  const title = 'How to tell good honey'
  const sent = { tiktok: 'refused', instagram: 'published' } as const
  const { draftId } = await makePost(service, title, { channels: ['tiktok'], sent })
  await makePost(service, title, { draftId, channels: ['instagram'], sent })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#published-library`)
  await phone.getByRole('button', { name: '2 attempts' }).click()
  await phone
    .getByRole('list', { name: 'Post history' })
    .getByRole('button', { name: 'Details' })
    .last()
    .click()
  await phone.getByRole('heading', { name: 'Stopped before sending' }).waitFor()
  await phone.getByRole('listitem', { name: /^TikTok: Stopped/ }).waitFor()
})

test('a post that is planned anew on the phone stays planned on the screen of the computer', async () => {
  const title = 'How to tell good bread'
  const { draftId, post } = await makePost(service, title)
  const first = await planPost(service, post)
  const { page } = await openPage(`${service.url}/#library`)
  await page.getByRole('main').getByText(title).first().click()
  await page.getByRole('button', { name: 'Publish…' }).click()
  const time = page.getByText(/^Goes out automatically: .* · Keep Radarez open and your computer awake$/)
  const before = await time.innerText()
  const { post: newer } = await makePost(service, title, { draftId })
  const second = await planPost(service, newer, 2)
  await expect.poll(() => time.innerText()).not.toBe(before)
  for (const { id } of [first, second]) await service.request(`/api/schedule/jobs/${id}/cancel`, { body: {} })
})

test('whoever unschedules a post without a connection and goes on hears that it is still planned', async () => {
  const title = 'How to tell good salt'
  const { post } = await makePost(service, title)
  await planPost(service, post)
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('main').getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  const lift = phone.getByRole('button', { name: 'Unschedule' })
  await lift.waitFor()
  await phone.context().setOffline(true)
  await lift.click()
  const panel = phone.getByRole('dialog')
  await panel.getByRole('alert').getByText('couldn’t be unscheduled').first().waitFor()
  await lift.click()
  await panel.getByRole('button', { name: 'Close' }).last().click()
  const notice = phone.getByText('couldn’t be unscheduled')
  await notice.waitFor()
  await phone.context().setOffline(false)
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await lift.click()
  await phone.getByRole('button', { name: 'Back to editing' }).waitFor()
  expect(await notice.count()).toBe(0)
})

test('a phone that has lost its connection claims of no old plan that nothing was planned since', async () => {
  const { jobs } = (await service.request('/api/schedule')).body
  for (const { id } of jobs) await service.request(`/api/schedule/jobs/${id}/cancel`, { body: {} })
  const { page: phone } = await openPhone()
  const go = (name: string) => phone.getByRole('navigation').getByRole('button', { name }).click()
  const claims = phone.getByText(/^Nothing (scheduled yet|is planned this week)/)
  await go('Plan')
  await expect.poll(() => claims.count()).toBe(2)
  await go('Home')
  await claims.first().waitFor({ state: 'detached' })
  const { post } = await makePost(service, 'How to tell good oil')
  const { id } = await planPost(service, post)
  await phone.context().setOffline(true)
  await go('Plan')
  await phone.getByRole('alert').getByText('Can’t reach Radarez on your computer').waitFor()
  expect(await claims.count()).toBe(0)
  await service.request(`/api/schedule/jobs/${id}/cancel`, { body: {} })
})

test('a post that computer and phone continue at once goes out once, and neither says that it failed', async () => {
  const outcomes = { tiktok: 'refused', instagram: 'published' } as const
  const { draftId } = await makePost(service, 'How to tell good cheese', {
    channels: ['tiktok'],
    sent: outcomes,
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#published-library`)
  await phone.getByRole('button', { name: 'Details' }).first().click()
  const goOn = phone.getByRole('button', { name: 'Continue on TikTok' })
  await goOn.waitFor()

  // The phone's wish arrives only once the computer has begun, and until then nothing tells the phone of that.
  const begun = Promise.withResolvers<void>()
  await phone.route(/\/api\/(publications|mobile-)/, async (route) => {
    await begun.promise
    await route.continue()
  })
  await goOn.click()
  const post = store.list<StoredPublication>('publication').find((one) => one.draftId === draftId)
  const confirm = CONFIRMATIONS.resume
  const wish = { fingerprint: post!.fingerprint, channels: ['tiktok'], confirm }
  const resumed = (await service.request(`/api/publications/${post!.id}/desktop-resume`, { body: wish })).body
  // By the time the computer gets to the phone's wish, its own window has sent the post.
  const sendFirst = `sendFirst${Date.now()}`
  await mac.exposeFunction(sendFirst, () =>
    sendAsDesktop(
      service,
      { ...sendRequest(resumed, 'main'), publicationId: post!.id },
      { ...outcomes, tiktok: 'published' },
    ),
  )
  await mac.evaluate((name) => {
    const page = window as unknown as Record<string, object & (() => Promise<object>)>
    Object.assign(page.vazuvedDesktop!, {
      publishPublication: async () => {
        await page[name]!()
        return { status: 'refused', code: null, error: 'Dieser Versuch läuft bereits.' }
      },
    })
  }, sendFirst)
  begun.resolve()
  await phone.getByRole('heading', { name: 'All channels confirmed' }).waitFor()
  await expect
    // The page that stands for the Mac doesn't know everything that the phone asks it.
    .poll(() =>
      store
        .list('mobile-command')
        .filter(({ method }) => method === 'publishPublication')
        .map(({ status }) => status),
    )
    .not.toContainEqual(expect.stringMatching(/queued|running|failed/))
  expect(await phone.getByText('cannot be continued').count()).toBe(0)
})

test('whoever sends a post from the phone and goes on hears that the computer could not take it, until the next try', async () => {
  await makePost(service, 'How to tell good bread', {
    channels: ['tiktok'],
    sent: { tiktok: 'refused', instagram: 'published' },
  })
  await mac.evaluate(() => {
    const refusal = {
      status: 'refused',
      code: null,
      error: 'Die App war geschlossen. Nichts wurde gesendet.',
    }
    const { vazuvedDesktop } = window as unknown as { vazuvedDesktop: object }
    Object.assign(vazuvedDesktop, { publishPublication: async () => refusal })
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#published-library`)
  await phone.getByRole('button', { name: 'Details' }).first().click()
  await phone.getByRole('button', { name: 'Continue on TikTok' }).click()
  await phone.getByRole('button', { name: 'Send now' }).waitFor()
  await phone.getByRole('button', { name: 'Plan', exact: true }).click()
  const notice = phone.getByRole('alert').filter({ hasText: 'The app was closed. Nothing was sent.' })
  await notice.getByText('How to tell good bread').waitFor()
  await mac.evaluate(() => {
    const { vazuvedDesktop } = window as unknown as { vazuvedDesktop: object }
    Object.assign(vazuvedDesktop, { publishPublication: async () => ({ status: 'publishing' }) })
  })
  await phone.goBack()
  await phone.getByRole('button', { name: 'Send now' }).click()
  await notice.waitFor({ state: 'detached' })
})
