import type { Page } from 'playwright'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreStore } from '../../server/core/document-store.ts'
import type { StoredPublication } from '../../src/models/publishing/publication-record.ts'
import { makeStatus } from '../../src/models/status/status.ts'
import { makePost } from '../support/make-post.ts'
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

/** Texts that arrive late take the consent back. */
async function sendNow(phone: Page, trial = false): Promise<void> {
  const consent = phone.getByRole('checkbox', { name: /^Content, rights/ })
  const send = phone.getByRole('dialog').getByRole('button', { name: 'Send now' })
  // On a busy machine, the dialog alone may take as long as the poll waits.
  await consent.waitFor()
  await expect
    .poll(async () => {
      await consent.check()
      return send.click({ trial: true, timeout: 1500 }).then(
        () => true,
        () => false,
      )
    })
    .toBe(true)
  // Never cut short: a press that takes too long has happened all the same.
  if (!trial) await send.click()
}

/** Whoever breaks the connection sooner keeps the button from being pressed at all. */
const readyToSend = (phone: Page) => sendNow(phone, true)

/** What it takes from phones goes out from now on. */
async function letMacSend(): Promise<void> {
  await mac.evaluate(() => {
    const { vazuvedDesktop, sendPublication } = window as unknown as {
      vazuvedDesktop: object
      sendPublication: (request: object) => Promise<object>
    }
    Object.assign(vazuvedDesktop, { publishPublication: sendPublication })
  })
}

test('the computer gets no post from a phone whose owner is asked whether to discard it', async () => {
  const title = 'How to tell good jam'
  await service.request('/api/drafts', {
    // It has a film, whose times its slides carry.
    body: {
      title,
      brand: 'Loma',
      slides: [title, 'Turn the jar upside down'].map((text) => ({ title: text, videoDurationSeconds: 3 })),
    },
  })
  const { page: phone } = await openPhone()
  const button = (name: string) => phone.getByRole('button', { name, exact: true })
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await button('Publish…').click()
  await phone.getByText('Reel', { exact: true }).click()
  await phone.getByText(/^From the phone, the video is made anew/).waitFor()
  await phone.getByText('Carousel', { exact: true }).click()
  await readyToSend(phone)
  const asked = Promise.withResolvers<void>()
  const held = Promise.withResolvers<void>()
  // The page reads them now and then, too.
  await phone.route('**/api/publications*', async (route) => {
    asked.resolve()
    await held.promise
    await route.continue()
  })
  let sent = 0
  await phone.route('**/api/mobile-publications', (route) => {
    sent += 1
    return route.abort()
  })
  await sendNow(phone)
  await asked.promise
  await button('Close').click()
  await button('Discard').waitFor()
  held.resolve()
  // Long enough for a post to leave.
  await phone.waitForTimeout(2500)
  await button('Discard').click()
  await phone.getByRole('dialog').waitFor({ state: 'detached' })
  expect(sent).toBe(0)
})

test.for([
  { phoneIs: 'connected', title: 'How to tell good pepper' },
  { phoneIs: 'cut off, and closed', title: 'How to tell good paprika' },
])(
  'a post that its owner discards while the computer takes it in is not sent by a phone that is $phoneIs',
  async ({ phoneIs, title }) => {
    await service.request('/api/drafts', {
      body: { title, brand: 'Loma', slides: [{ title }, { title: 'Grind it, and smell your fingers' }] },
    })
    const { page: other } = await openPhone()
    const phone = await other.context().newPage()
    const button = (name: string) => phone.getByRole('button', { name, exact: true })
    await phone.goto(`${new URL(other.url()).origin}/#library`)
    await phone.getByRole('button', { name: title }).first().click()
    await button('Publish…').click()
    await readyToSend(phone)
    // The computer's program is busy, and its answer still on its way to the phone.
    await mac.route('**/api/mobile-commands/claim', (route) => route.fulfill({ json: { command: null } }))
    await phone.evaluate(() => {
      const { fetch } = window
      window.fetch = async (input, options) => {
        const answer = await fetch(input, options)
        return String(input).endsWith('/api/mobile-publications') ? new Promise(() => {}) : answer
      }
    })
    await sendNow(phone)
    const states = () => {
      const post = store.list<StoredPublication>('publication').find((one) => one.title === title)
      const commands = store.list<{ payload: { publicationId?: string }; status: string }>('mobile-command')
      return commands
        .filter(({ payload }) => post && payload.publicationId === post.id)
        .map((one) => one.status)
    }
    // Its slides are drawn and sent first. If this fails, the computer keeps its post, and no other phone gets an answer.
    await expect.poll(states, { timeout: 60_000 }).toEqual(['queued'])
    const isCutOff = phoneIs !== 'connected'
    await phone.context().setOffline(isCutOff)
    await button('Close').click()
    await button('Discard').click()
    await phone.getByRole('dialog').waitFor({ state: 'detached' })
    if (isCutOff) {
      // It can't promise what it can't tell the computer.
      await phone.getByText('If it already has the discarded post, that may still be sent.').waitFor()
      await phone.close()
      await other.context().setOffline(false)
      await other.reload()
    }
    await expect.poll(states).toEqual(['cancelled'])
    await mac.unroute('**/api/mobile-commands/claim')
  },
)

test('a post that is stopped on the computer is not sent by its phone, whose connection is back later', async () => {
  // At a second try, the first one's post is still there.
  const title = `How to tell good cumin, part ${Date.now()}`
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Roast it, and wait for the smell' }] },
  })
  await letMacSend()
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  await mac.route('**/api/mobile-commands/claim', (route) => route.fulfill({ json: { command: null } }))
  // For longer than anybody asks again.
  await phone.evaluate(() => {
    const { fetch } = window
    let isAway = false
    window.fetch = async (input, options) => {
      const answer = isAway ? null : await fetch(input, options)
      if (String(input).endsWith('/api/mobile-publications') && !isAway) {
        isAway = true
        setTimeout(() => {
          window.fetch = fetch
        }, 12_000)
      }
      if (isAway || !answer) throw new TypeError('Failed to fetch')
      return answer
    }
  })
  await sendNow(phone)
  const findPost = () => store.list<StoredPublication>('publication').find((post) => post.title === title)
  const findCommand = () =>
    store
      .list<{ id: string; method: string; status: string }>('mobile-command')
      .find(({ method, status }) => status === 'queued' && method === 'publishPublication')
  await expect.poll(findCommand).toBeDefined()
  const stop = { kind: 'mobile-command', id: findCommand()!.id }
  await service.request('/api/activity/stop', { body: stop })
  await mac.unroute('**/api/mobile-commands/claim')
  await phone.getByRole('button', { name: 'Publish to TikTok + Instagram now' }).waitFor({ timeout: 60_000 })
  // Long enough for a post to leave.
  await phone.waitForTimeout(2500)
  expect(findPost()?.status).toBe('ready')
})

test('a post whose phone slept before it left is not sent hours later without a word', async () => {
  const title = 'How to tell good thyme'
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Rub it, and close your eyes' }] },
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  await phone.evaluate(() => {
    const { fetch } = window
    window.fetch = async (input, options) => {
      if (!String(input).endsWith('/api/mobile-publications')) return fetch(input, options)
      window.fetch = fetch
      const morning = Date.now() + 9 * 3_600_000
      Date.now = () => morning
      throw new TypeError('Failed to fetch')
    }
  })
  await sendNow(phone)
  await phone.getByRole('alert').getByText('expired before your').waitFor()
  expect(store.list<StoredPublication>('publication').filter((post) => post.title === title)).toEqual([])
})

test('nor is one that waited, while its phone slept, for a plan that its owner had dropped', async () => {
  const title = 'How to tell good limes'
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Roll them on the table first' }] },
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  const planned = Promise.withResolvers<void>()
  const awake = Promise.withResolvers<void>()
  await phone.route('**/api/publications', async (route) => {
    if (route.request().method() === 'POST') {
      planned.resolve()
      await awake.promise
    }
    await route.continue()
  })
  await phone.getByRole('button', { name: 'Schedule', exact: true }).click()
  const times = phone.getByTestId('publish-plan-panel')
  await times.getByRole('button', { name: 'Schedule' }).click()
  await planned.promise
  await phone.goBack()
  await times.waitFor({ state: 'detached' })
  await phone.goBack()
  await phone.getByRole('button', { name: 'Discard' }).click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await sendNow(phone)
  await phone.getByText('Still preparing').waitFor()
  await phone.evaluate(() => {
    const morning = Date.now() + 9 * 3_600_000
    Date.now = () => morning
  })
  awake.resolve()
  await phone.getByText('expired before your').waitFor()
  const posts = store.list<StoredPublication>('publication').filter((post) => post.title === title)
  expect(posts.map(({ status }) => status)).toEqual(['ready'])
})

test('whoever discards a post while its time is on its way hears that it is planned, and takes that back there', async () => {
  const title = 'How to tell good plums'
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Look for the bloom on their skin' }] },
  })
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  const leaves = Promise.withResolvers<void>()
  const arrives = Promise.withResolvers<void>()
  await phone.route('**/api/schedule/jobs', async (route) => {
    leaves.resolve()
    await arrives.promise
    await route.continue()
  })
  await phone.getByRole('button', { name: 'Schedule', exact: true }).click()
  await phone.getByTestId('publish-plan-panel').getByRole('button', { name: 'Schedule' }).click()
  await leaves.promise
  await phone.getByRole('dialog', { name: 'Publish post' }).getByRole('button', { name: 'Close' }).click()
  await phone.getByRole('button', { name: 'Discard' }).click()
  await phone.getByRole('dialog').waitFor({ state: 'detached' })
  arrives.resolve()
  const notice = phone.getByRole('status').filter({ hasText: /Scheduled for/ })
  await notice.getByRole('button', { name: 'Unschedule' }).click()
  const times = () =>
    store
      .list<{ title: string; state: string }>('schedule-job')
      .filter((job) => job.title === title)
      .map(({ state }) => state)
  await expect.poll(times).toEqual(['cancelled'])
})

test('a post that one tab of the phone prepares counts as unsent once that tab has gone, also after a second press', async () => {
  const title = 'How to tell good salt'
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Taste it twice' }] },
  })
  const { page: phone } = await openPhone()
  const { origin } = new URL(phone.url())
  await phone.goto(`${origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  await readyToSend(phone)
  // Without the list of posts, nothing can be sent: only a press loses it.
  await phone.evaluate(() => {
    const { fetch } = window
    const losses = [
      async () => new Response('{}', { status: 500 }),
      // This press gets no answer, and never gives up: a busy machine may take longer for the rest.
      () => new Promise<Response>(() => {}),
    ]
    let loss: (() => Promise<Response>) | undefined
    const press = ({ target }: Event) => {
      if ((target as Element).closest('button')?.textContent === 'Send now') loss = losses.shift()
    }
    addEventListener('click', press, true)
    addEventListener('repaired', () => {
      loss = undefined
    })
    window.fetch = (input, options) =>
      loss && String(input).includes('/api/publications') ? loss() : fetch(input, options)
  })
  await sendNow(phone)
  await phone.getByText('load publishing status').waitFor()
  await phone.evaluate(() => dispatchEvent(new Event('repaired')))
  await sendNow(phone)
  // By then, the first press is forgotten.
  await phone.waitForTimeout(3500)

  const other = await phone.context().newPage()
  const notice = other.getByText('Not sent, because you closed the window before')
  await other.goto(`${origin}/?other#workspace`)
  await other.getByRole('button', { name: title }).first().waitFor()
  await other.waitForTimeout(1500)
  expect(await notice.count()).toBe(0)
  await phone.close()
  await other.reload()
  await notice.waitFor()
})

test('of two posts whose pages closed while they left the phone, only the one that never arrived is called unsent', async () => {
  await letMacSend()
  const { page: other } = await openPhone()
  const titles = { arrived: 'How to tell good vinegar', cut: 'How to tell good mustard' }
  for (const [fate, title] of Object.entries(titles)) {
    const { body: draft } = await service.request('/api/drafts', {
      body: { title, brand: 'Loma', slides: [{ title }, { title: 'Taste it twice, with some bread' }] },
    })
    const phone = await other.context().newPage()
    await phone.goto(`${new URL(other.url()).origin}/#library`)
    await phone.getByRole('button', { name: title }).first().click()
    await phone.getByRole('button', { name: 'Publish…' }).click()
    await phone.evaluate((isArriving) => {
      const { fetch } = window
      window.fetch = async (input, options) => {
        if (!String(input).endsWith('/api/mobile-publications')) return fetch(input, options)
        if (isArriving) await fetch(input, options)
        document.title = 'Left'
        return new Promise(() => {})
      }
    }, fate === 'arrived')
    await sendNow(phone)
    await expect.poll(() => phone.title()).toBe('Left')
    await phone.close()
    if (fate === 'arrived') continue
    // What the computer's own window sends to one of its channels is another post.
    const sent = { tiktok: 'published', instagram: 'published' } as const
    await makePost(service, title, { draftId: draft.id, channels: ['tiktok'], sent })
  }
  await other.reload()
  const notice = other.getByRole('status').getByText('Not sent, because you closed the window before')
  await notice.filter({ hasText: titles.cut }).first().waitFor()
  expect(await notice.filter({ hasText: titles.arrived }).count()).toBe(0)
})

test('a phone that loses its connection while it publishes shows by itself what became of the post', async () => {
  // At a second try, the same slides would be posted already.
  const title = `How to tell good butter, part ${Date.now()}`
  await service.request('/api/drafts', {
    body: { title, brand: 'Loma', slides: [{ title }, { title: 'Try it tomorrow' }] },
  })
  await letMacSend()
  const work = { id: 'post', kind: 'mobile-command', title, unified: makeStatus('waiting') }
  const { page: phone } = await openPhone()
  await phone.goto(`${new URL(phone.url()).origin}/#library`)
  await phone.getByRole('button', { name: title }).first().click()
  await phone.getByRole('button', { name: 'Publish…' }).click()
  // The request arrives. Then nothing does, for longer than anybody asks again, and the computer is still at it.
  await phone.evaluate((work) => {
    const { fetch } = window
    const early: Record<string, object> = { activity: { items: [work] }, publications: { publications: [] } }
    let phase: 'here' | 'away' | 'early' = 'here'
    window.fetch = async (input, options) => {
      const answer = phase === 'away' ? null : await fetch(input, options)
      if (String(input).endsWith('/api/mobile-publications') && phase === 'here') {
        phase = 'away'
        setTimeout(() => {
          phase = 'early'
        }, 12_000)
        setTimeout(() => {
          window.fetch = fetch
        }, 18_000)
      }
      if (phase === 'away' || !answer) throw new TypeError('Failed to fetch')
      const reply = phase === 'early' && early[/api\/(\w+)$/.exec(String(input))?.[1] ?? '']
      return reply ? Response.json(reply) : answer
    }
  }, work)
  await sendNow(phone)
  await phone.getByText(/^Your .* can't be reached right now\. What became of the post/).waitFor()
  // In its owner's pocket.
  await phone.evaluate(() => {
    const { now } = Date
    Date.now = () => now() + 1_200_000
  })
  await phone.getByRole('heading', { name: 'All channels confirmed' }).waitFor({ timeout: 60_000 })
  const posts = store.list<StoredPublication>('publication').filter((post) => post.title === title)
  expect(posts.map(({ status }) => status)).toEqual(['published'])
})
