import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { PRODUCT_CONTACT } from '../../src/models/product/product-info.ts'
import { builtProgram } from '../support/built-program.ts'
import { type PlatformPages, startPlatformPages } from '../support/platform-pages.ts'
import { isAnyRunning, openAgain, type RunningProgram, startProgram } from '../support/start-program.ts'

let platforms: PlatformPages
let program: RunningProgram

beforeAll(async () => {
  platforms = await startPlatformPages(
    ['www.tiktok.com', 'www.pinterest.com', 'www.instagram.com'],
    (host, path, cookies) =>
      path.startsWith('/search/pins') && !cookies.includes('signedIn')
        ? '<div role="dialog"><input type="password"></div>'
        : `<title>${host}${path}</title><a id="away" href="https://example.com/">away</a>
           <a id="pins" href="https://www.pinterest.com/login/">pins</a>`,
  )
  program = await startProgram({ switches: platforms.switches })
  await program.opened()
  // The setup greets someone new; while it is open, the menu's commands wait.
  const skipSetup = () =>
    inPage(`(() => {
      const skip = document.querySelector('.setup-back')
      skip?.click()
      return skip !== null
    })()`)
  await vi.waitFor(async () => expect(await skipSetup()).toBe(true), 15_000)
})
afterAll(async () => {
  await program.end()
  platforms.close()
})

async function until(condition: () => unknown): Promise<void> {
  await expect.poll(condition, { timeout: 15_000, interval: 50 }).toBeTruthy()
}

/** Runs code in the interface's page, or in the research view. */
const run = (view: 'app' | 'research', code: string) =>
  program.atDesk(
    ({ pageAt }, local, text) =>
      pageAt((address) => address.startsWith('http:') === local)?.executeJavaScript(text),
    view === 'app',
    code,
  )
const inPage = (code: string) => run('app', code)

/** 0 while there is no service. */
async function servicePid(): Promise<number> {
  const note = await readFile(join(program.dataDir, 'local-service.json'), 'utf8').catch(() => '{"pid":0}')
  return JSON.parse(note).pid
}

/** Who reads pages for searches, as the service knows. */
const worker = () => inPage(`fetch('/api/state').then((reply) => reply.json()).then(({ bridge }) => bridge)`)

test('the program is its own research worker, and has nothing to do before somebody searches', async () => {
  await expect.poll(worker, { timeout: 15_000 }).toMatchObject({ connected: true, transport: 'desktop' })
  expect(await inPage('vazuvedDesktop.runPendingResearch()')).toEqual({
    started: false,
    reason: 'explicit-kick',
  })
})

test('a service that is killed from outside comes back by itself, and so does an interface reloaded without it', async () => {
  const pid = await servicePid()
  process.kill(pid, 'SIGKILL')
  await program.atDesk(({ desk }) => desk.clickMenu('Browser', 'Reload'))
  await until(async () => ![pid, 0].includes(await servicePid()))
  await until(async () => (await fetch(`http://127.0.0.1:${program.port}/api/health`).catch(() => null))?.ok)
  await program.opened()
  // Else a search would open another browser.
  await expect.poll(worker, { timeout: 15_000 }).toMatchObject({ transport: 'desktop' })
})

test('the service knows at once that the program is there again after its computer slept', async () => {
  const address = `http://127.0.0.1:${program.port}/api/state`
  const lastHeard = async () => Number((await fetch(address)).headers.get('X-Dividaro-Bridge-Last-Seen'))
  const before = await lastHeard()
  await program.atDesk(({ desk }) => desk.wakeUp())
  await until(async () => (await lastHeard()) > before)
})

type WindowAtHand = Record<'minimizeByHand' | 'coverByHand', () => void>
const moveAway = (how: keyof WindowAtHand) =>
  program.atDesk((desk, way) => (desk.mainWindow() as unknown as WindowAtHand)[way](), how)
const isBack = () => program.atDesk((desk) => desk.mainWindow()?.isVisible())

test('opening the program again brings its window back and leaves one program', async () => {
  await moveAway('minimizeByHand')
  expect(await openAgain(program)).toBe(0)
  await until(isBack)
  // A Mac starts no second program.
  for (const way of ['minimizeByHand', 'coverByHand'] as const) {
    await moveAway(way)
    await program.atDesk(({ app }) => app.emit('activate'))
    expect(await isBack()).toBe(true)
  }
})

test('the page reaches the program by its bridge alone, and the menu reaches the page', async () => {
  expect(await inPage('vazuvedDesktop.getAppInfo()')).toMatchObject({ name: 'Radarez', uiLocale: 'en' })
  expect(
    await inPage(`vazuvedDesktop.openBrowser('https://example.com/').catch((error) => error.message)`),
  ).toBe('Only public TikTok pages or ordinary Instagram login pages are allowed.')
  await program.atDesk(({ desk }) => desk.clickMenu('Navigation', 'My posts'))
  await until(() => inPage(`location.hash === '#library'`))
  await inPage(`vazuvedDesktop.setUILocale('de')`)
  expect(await program.atDesk(({ desk }) => desk.menu?.items.map((item) => item.label))).toContain(
    'Bearbeiten',
  )
})

test('undo belongs to the text in work, else to the slideshow', async () => {
  const undo = () => program.atDesk(({ desk }) => desk.clickMenu('Bearbeiten', 'Rückgängig'))
  await inPage('heard = []; vazuvedDesktop.onAppCommand((command) => heard.push(command)); 0')
  await undo()
  await until(() => inPage(`heard.join() === 'undo'`))
  await inPage(`field = document.createElement('input'); document.body.append(field); field.focus();
    document.execCommand('insertText', false, 'tea')`)
  await undo()
  await until(() => inPage(`field.value === ''`))
  expect(await inPage('field.remove(); heard')).toEqual(['undo'])
})

test('platform pages open in the research browser and nowhere else', async () => {
  const state = () => inPage('vazuvedDesktop.getState()') as Promise<{ url: string; browserVisible: boolean }>
  const shows = (url: string) =>
    expect.poll(state, { timeout: 15_000 }).toMatchObject({ url, browserVisible: url !== '' })

  await inPage(`window.open('https://www.tiktok.com/search?q=tea'); window.open('https://example.com/'); 0`)
  await shows('https://www.tiktok.com/search?q=tea')
  await program.atDesk(({ desk }) => desk.clickMenu('Navigation', 'Start'))
  // The address is there before the page is.
  await until(() => run('research', `document.getElementById('pins')`))
  await run('research', `document.getElementById('away').click()`)
  await run('research', `document.getElementById('pins').click()`)
  await shows('https://www.pinterest.com/login/')
  expect(await run('research', 'navigator.userAgent')).toMatch(/ Chrome\/\d+\.0\.0\.0 Safari\/537\.36$/)
  await inPage('vazuvedDesktop.closeBrowser()')
  await shows('')

  await inPage(`window.open('https://www.tiktok.com/@loma.tea/video/7300000000000000001'); 0`)
  await inPage(
    `location.href = 'mailto:someone@example.com'; location.href = 'mailto:${PRODUCT_CONTACT.email}'; 0`,
  )
  // The person is signed in there in their own browser, and comes back from it.
  const consent = 'https://www.linkedin.com/oauth/v2/authorization?client_id=tea'
  await inPage(`window.open('${consent}', '_blank', 'noopener,noreferrer'); 0`)
  await until(() => program.atDesk(({ desk }) => desk.openedAddresses.length === 3))
  expect(await program.atDesk(({ desk }) => desk.openedAddresses)).toEqual([
    'https://www.tiktok.com/@loma.tea/video/7300000000000000001',
    `mailto:${PRODUCT_CONTACT.email}`,
    consent,
  ])
  expect(platforms.requests).toEqual(['www.tiktok.com/search?q=tea', 'www.pinterest.com/login/'])
})

test('each brand is signed in for research in a place of its own, and always comes back to a page', async () => {
  const open = (brand: string, query: string) =>
    inPage(
      `vazuvedDesktop.openBrowser('https://www.tiktok.com/search?q=${query}', { workspaceId: '${brand}' })`,
    )
  await open('main', 'tea')
  await run('research', `document.cookie = 'owner=main'`)
  await inPage('vazuvedDesktop.closeBrowser()')
  // At once: the page that was left is still being given up.
  expect(await open('main', 'cups')).toMatchObject({
    url: 'https://www.tiktok.com/search?q=cups',
    canGoBack: false,
  })
  // Whoever is quicker than the page sees the last one, and no error.
  await Promise.all([open('kiln', 'pots'), open('kiln', 'clay')])
  expect(await run('research', 'document.cookie')).toBe('')
  await open('main', 'tea')
  expect(await run('research', 'document.cookie')).toBe('owner=main')
  await inPage('vazuvedDesktop.closeBrowser()')
})

test('a brand looks for pictures where it has signed in, whoever has used the research browser since', async () => {
  const open = (address: string, brand: string) =>
    inPage(`vazuvedDesktop.openBrowser('${address}', { workspaceId: '${brand}' })`)
  await open('https://www.pinterest.com/login/', 'main')
  await run('research', `document.cookie = 'signedIn=1; path=/'`)
  await open('https://www.tiktok.com/search?q=pots', 'kiln')
  await inPage('vazuvedDesktop.closeBrowser()')
  const search = (brand: string) =>
    inPage(`vazuvedDesktop.pinterestSearch({ query: 'tea', page: 0, workspaceId: '${brand}' })`)
  expect(await search('main')).toMatchObject({ needsLogin: false })
  expect(await search('kiln')).toMatchObject({ needsLogin: true })
})

test('an interface whose browser crashes comes back', async () => {
  await inPage('beforeCrash = true')
  await program.atDesk(async ({ pageAt }) => {
    const browser = await pageAt((address) => address.startsWith('http:'))?.session.browser()
    browser?.pipe.send('Browser.crash').catch(() => {})
  })
  await until(() => inPage('typeof beforeCrash === "undefined"').catch(() => false))
  await program.opened()
})

test('an editor with unsaved changes keeps the window until its user lets go, and shows it', async () => {
  await moveAway('coverByHand')
  await inPage('vazuvedDesktop.setEditorState({ dirty: true, busy: false })')
  await program.atDesk(({ app }) => app.quit())
  await until(() => program.atDesk(({ desk }) => desk.dialogs.length === 1))
  await wait(300)
  expect(await isAnyRunning([program.pid])).toBe(true)
  expect(await isBack()).toBe(true)
  await inPage('vazuvedDesktop.setEditorState({ dirty: false, busy: false })')
})

test.each([
  ['slides.zip', `URL.createObjectURL(new Blob(['slides']))`],
  // Videos come from the service.
  ['video.mp4', `'/ui/starter/food-1.jpg'`],
])('whoever saves %s where there is no room for it hears so', async (name, address) => {
  await program.atDesk(({ desk }) => {
    desk.savePath = '/nowhere/file'
  })
  await inPage(
    `Object.assign(document.createElement('a'), { href: ${address}, download: '${name}' }).click()`,
  )
  await until(() => program.atDesk(({ desk }, file) => desk.dialogs.at(-1)?.message.includes(file), name))
})

test('the release start-up test says how it went, and ends', async () => {
  const good = await startProgram({ endsByItself: true })
  expect(await good.report).toMatchObject({ ok: true, serviceHealthy: true, startupError: null })
  expect(await good.ended).toBe(0)
  const blocked = await startProgram({ endsByItself: true, port: program.port })
  const startupError = `Release startup test port ${program.port} is already in use.`
  expect(await blocked.report).toMatchObject({ ok: false, startupError })
  expect(await blocked.ended).toBe(1)
  await Promise.all([good.end(), blocked.end()])
})

test('nothing is left behind when the program quits or is killed, from sources or built', async () => {
  builtProgram('dist')
  for (const [main, signal] of [
    ['desktop/main.ts', 'SIGTERM'],
    ['dist/desktop/main.js', 'SIGKILL'],
  ] as const) {
    const other = await startProgram({ main })
    expect(await other.report).toMatchObject({ ok: true, serviceHealthy: true, heading: expect.any(String) })
    const below = await other.descendants()
    expect(below.length).toBeGreaterThan(3)
    await other.end(signal)
    await until(async () => !(await isAnyRunning(below)))
  }
})
