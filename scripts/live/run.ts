import { glob, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { type Browser, chromium, type Page } from 'playwright'
import type { DesktopBridge } from '../../src/models/bridge/desktop-bridge.ts'
import { startAccountPages } from '../../tests/support/account-pages.ts'
import { startApiPlatforms } from '../../tests/support/api-platforms.ts'
import { installFakeCodex } from '../../tests/support/fake-codex.ts'
import {
  type Behaviour,
  createNewAccount,
  FAKE_KEY,
  startFakeProviders,
} from '../../tests/support/fake-providers.ts'
import { freePort } from '../../tests/support/free-port.ts'
import { HOME_ADDRESS, HOME_ROUTE, PHONE_SCREEN } from '../../tests/support/phone-door.ts'
import { createInstagram } from '../../tests/support/platforms/instagram.ts'
import { createTikTok } from '../../tests/support/platforms/tiktok.ts'
import {
  aLibraryPost,
  createTikTokLibrary,
  TIKTOK,
  TIKTOK_IMAGES,
} from '../../tests/support/platforms/tiktok-library.ts'
import { startYoutube } from '../../tests/support/platforms/youtube.ts'
import { type RunningProgram, startProgram } from '../../tests/support/start-program.ts'
import { stillOrnaments } from '../../tests/support/still-windows.ts'
import { type ModelTask, taskOf, writeAnswer } from '../../tests/support/writing-model.ts'
import { findBrowser } from '../find-browser.ts'
import { moveClock } from './moved-clock.ts'
import { startNumbers } from './numbers.ts'
import { createCups, speakInTones } from './pictures-and-speech.ts'
import { PIN_IMAGES, PINTEREST, startPinterest } from './pinterest.ts'
import { startSharedLinks } from './shared-links.ts'
import { createWebsite, WEBSITE } from './website.ts'

// The whole program, with everybody outside of it faked: to be lived with, by hand or from a script. What it is told
// arrives as code through a socket, which no web page can reach.

const inProject = (path: string) => fileURLToPath(new URL(`../../${path}`, import.meta.url))
const socket = inProject('node_modules/.cache/live.sock')
const keychain = await mkdtemp(join(tmpdir(), 'radarez-live-'))
/** How far the clocks of all programs are ahead, in milliseconds. */
const clock = join(keychain, 'clock')
const readsClock = `--import=${inProject('scripts/live/moved-clock.ts')}`

const tiktok = createTikTok()
const instagram = createInstagram()
/** TikTok's public posts, for research. */
const library = createTikTokLibrary(Array.from({ length: 40 }, (_, index) => aLibraryPost(index + 1)))
const website = createWebsite()
const [pinterest, youtube, api, providers, chatgpt] = await Promise.all([
  startPinterest(inProject('')),
  startYoutube(),
  startApiPlatforms(),
  startFakeProviders(),
  installFakeCodex(join(keychain, 'chatgpt'), { appServer: [{ writes: true }] }),
])
const numbers = await startNumbers(instagram, tiktok, youtube)
const sharedLinks = await startSharedLinks(library.posts)
const platforms = await startAccountPages(
  (host, path, handle) => (host === TIKTOK ? tiktok : instagram).page(path, handle),
  {
    hosts: [TIKTOK_IMAGES, PINTEREST, PIN_IMAGES, WEBSITE],
    answer: (host, path) =>
      host === WEBSITE
        ? website.answer(path)
        : ([PINTEREST, PIN_IMAGES].includes(host) ? pinterest : library).answer(host, path),
  },
)

/** Sign-ins come back to fixed ports, which another program may have open. */
const ownPorts: Record<string, number> = { 47321: await freePort(), 47322: await freePort() }
/** How models treat each task, what they write, and all that they were asked for. */
const waitOfNewAccount = createNewAccount()
const models = {
  mood: (_task: ModelTask): Behaviour => 'good',
  /** The mood of an account that is new at OpenAI, which draws for twenty seconds. */
  newAccount(task: ModelTask): Behaviour {
    if (task !== 'picture') return 'good'
    const seconds = Math.ceil(waitOfNewAccount() / 1000)
    if (seconds === 0) return { status: 200, until: wait(20_000) }
    const message = `Rate limit reached for gpt-image-2.5-flare (for limit gpt-image) on input-images per min: Limit 5, Used 5, Requested 1. Please try again in ${seconds}s.`
    return { status: 429, code: 'rate_limit_exceeded', message }
  },
  write: writeAnswer,
  asked: [] as ModelTask[],
}
providers.draw = await createCups()
providers.speak = speakInTones
providers.behave = (request) => {
  if (request.method === 'GET') return 'good'
  const task = taskOf(request)
  models.asked.push(task)
  providers.answer = JSON.stringify(models.write(request) ?? { ok: true })
  return models.mood(task)
}
const leadTo = (origin: string, hosts: string[]) => hosts.map((host) => [host, origin])
const AI_HOSTS = [
  ...['api.openai.com', 'api.anthropic.com', 'generativelanguage.googleapis.com', 'api.deepseek.com'],
  ...['dashscope-intl.aliyuncs.com', 'api.elevenlabs.io'],
]
const surroundings = {
  // `AI=keys npm run live` lets fake providers answer, once a key is stored; else the program answers without an AI.
  ...(process.env.AI === 'keys'
    ? {}
    : { RADAREZ_AI_STUB: '1', RADAREZ_HOOK_LAB_STUB: '1', RADAREZ_TRANSLATE_STUB: '1' }),
  RADAREZ_AUTOMATION_TICK_MS: '2000',
  RADAREZ_CODEX_BIN: chatgpt.binary,
  MOVED_CLOCK: clock,
  ...(process.env.TZ && { TZ: process.env.TZ }),
  XDG_CONFIG_HOME: keychain,
  DIVIDARO_KEYCHAIN_HELPER: inProject('tests/support/keychain.js'),
  VAZUVED_RESEARCH_DISABLE_BROWSER_WAKE: '1',
  FAKE_PROVIDERS: youtube.origin,
  RADAREZ_INSTAGRAM_APP_ID: 'app-1',
  RADAREZ_METRICS_RELAY: numbers.relay,
  FAKE_HOSTS: JSON.stringify(
    Object.fromEntries([
      ...leadTo(providers.url, AI_HOSTS),
      ...leadTo(api.origin, ['bsky.social', 'public.api.bsky.app', 'api.pinterest.com']),
      ...leadTo(api.origin, ['api.linkedin.com', 'www.linkedin.com']),
      ...leadTo(pinterest.pictures, [PIN_IMAGES]),
      ...leadTo(sharedLinks, [TIKTOK, 'www.tt.site', 'vm.tiktok.com']),
      ...leadTo(numbers.origin, ['graph.instagram.com', 'numbers.example']),
    ]),
  ),
  OWN_PORTS: JSON.stringify(ownPorts),
  FAKE_PICTURES: String(platforms.port),
  NODE_OPTIONS: ['reach-youtube.ts', 'own-ports.ts', 'home-network.ts', 'route-pictures.ts', 'keychain.js']
    .map((file) => `--import=${inProject(`tests/support/${file}`)}`)
    .concat(readsClock)
    .join(' '),
}
const start = {
  switches: [...platforms.switches, '--remote-debugging-port=0'],
  env: {
    LIVE_SERVICE: JSON.stringify(surroundings),
    MOVED_CLOCK: clock,
    NODE_OPTIONS: `--import=${inProject('scripts/live/service-surroundings.js')} ${readsClock}`,
  },
}

let program: RunningProgram
let browser: Browser
let phones: Browser | undefined
let aheadMs = 0

const pages = () => browser.contexts().flatMap((context) => context.pages())

/** Each login store of the program has a browser of its own, which notes where it can be reached. */
async function findWindow(url: string): Promise<Page | undefined> {
  for await (const file of glob('**/DevToolsActivePort', { cwd: program.home })) {
    const [port] = (await readFile(join(program.home, file), 'utf8')).split('\n')
    // Where downloads go is for the program to say, which asks its person.
    const reach = chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true })
    const candidate = await reach.catch(() => undefined)
    if (!candidate) continue
    browser = candidate
    const page = pages().find((one) => one.url().startsWith(url))
    if (page) return page
    await candidate.close()
  }
  return undefined
}

async function open(after?: RunningProgram): Promise<void> {
  // The page keeps what it remembers with its address.
  program = await startProgram({ ...start, after, port: after?.port })
  await program.opened()
  const url = `http://127.0.0.1:${program.port}`
  let page: Page | undefined
  await until(async () => {
    page = await findWindow(url)
    return page !== undefined
  })
  page?.setDefaultTimeout(15_000)
  await page?.addInitScript(stillOrnaments)
  await page?.evaluate(stillOrnaments)
  await page?.addInitScript(moveClock, aheadMs)
  await page?.evaluate(moveClock, aheadMs)
  Object.assign(world, { program, page, url })
}

/** So many hours pass at once, for the program, its service and its window, and for the platforms. */
async function later(hours: number): Promise<void> {
  aheadMs += hours * 3_600_000
  await writeFile(clock, String(aheadMs))
  moveClock(aheadMs)
  for (const page of [world.page, world.phone] as (Page | undefined)[]) {
    await page?.addInitScript(moveClock, aheadMs)
    await page?.evaluate(moveClock, aheadMs)
  }
}

/** Asks the service as a page of the brand does. */
async function ask(path: string, body?: object, workspace = 'main') {
  const headers = { 'content-type': 'application/json', 'x-dividaro-workspace': workspace }
  const reply = await fetch(`http://127.0.0.1:${program.port}${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { ...headers, origin: `http://127.0.0.1:${program.port}` },
    body: body && JSON.stringify(body),
  })
  const answer = await reply.json()
  if (!reply.ok) throw new Error(`${path}: ${reply.status} ${answer.error}`)
  return answer
}

/** Asks the desktop program as its page does. */
const call = (name: keyof DesktopBridge, ...given: unknown[]) =>
  program.atDesk(
    ({ pageAt }, code) =>
      pageAt((address) => address.startsWith('http:'))?.executeJavaScript(code, true) as Promise<
        Record<string, string>
      >,
    `vazuvedDesktop.${name}(...${JSON.stringify(given)})`,
  )

/** Signs a brand in to TikTok or Instagram. */
async function connect(platform: 'tiktok' | 'instagram', handle = 'my.shop', workspaceId = 'main') {
  const { id: profileId } = (await call('addAccountProfile', { workspaceId, platform }))!
  await call('openAccountProfile', { profileId, workspaceId })
  await program.atDesk(
    ({ pageAt }, origin, name) =>
      pageAt((address) => address.startsWith(origin))?.loadURL(`${origin}/?handle=${name}`),
    `https://www.${platform}.com`,
    handle,
  )
  await call('adoptAccountProfile', { profileId, workspaceId, handle })
  await call('closeBrowser')
}

/** Says yes on the page of Google, Pinterest or LinkedIn that was opened last in the person's own browser. */
async function allow(address?: string): Promise<void> {
  const opened = address ?? (await program.atDesk(({ desk }) => desk.openedAddresses.at(-1))) ?? ''
  const { searchParams, host } = new URL(opened)
  if (host === 'accounts.google.com') {
    const consent = await (await fetch(youtube.local(opened))).text()
    await fetch(/id="allow" href="([^"]+)"/.exec(consent)![1]!.replaceAll('&amp;', '&'))
    return
  }
  const state = searchParams.get('state') ?? ''
  const back = new URL(searchParams.get('redirect_uri') ?? '')
  // Instagram's answer travels by way of the relay.
  if (host === 'www.instagram.com') back.href = `http://127.0.0.1:${state.split('.')[0]}/metrics-callback`
  else back.port = String(ownPorts[back.port])
  await fetch(`${back}?${new URLSearchParams({ code: 'ok', state })}`)
}

async function until(isTrue: () => Promise<boolean>): Promise<void> {
  for (let tries = 0; !(await isTrue()); tries++) {
    if (tries > 100) throw new Error(`Still not: ${isTrue}`)
    await wait(100)
  }
}

/** All six channels of a brand. */
async function connectAll(workspaceId = 'main', handle = 'my.shop'): Promise<void> {
  await connect('tiktok', handle, workspaceId)
  await connect('instagram', handle, workspaceId)
  const login = { identifier: 'anna.bsky.social', appPassword: api.newAppPassword() }
  await ask('/api/api-channels/bluesky', login, workspaceId)
  for (const channel of ['pinterest', 'linkedin']) {
    const app = { channel, clientId: 'app-1234', clientSecret: 'secret-1' }
    const { id, authorizationUrl } = await ask('/api/api-channels/connect', app, workspaceId)
    await allow(authorizationUrl)
    await until(
      async () =>
        (await ask(`/api/api-channels/flow?id=${id}`, undefined, workspaceId)).status === 'connected',
    )
  }
  await ask('/api/api-channels/pinterest/board', { boardId: '5', boardName: 'Rezepte' }, workspaceId)
  const { id: flowId } = (await call('startYouTubeLogin', { workspaceId }))!
  await allow()
  const flow = { workspaceId, flowId }
  await until(async () => (await call('getYouTubeOAuthStatus', flow))?.status === 'choosing-channel')
  await call('confirmYouTubeOAuth', { ...flow, channelId: youtube.treatment.channels[0]?.id })
}

/** Saves a slideshow with photos, as the editor does. */
async function draft(title = 'Good coffee', texts = ['Smell it', 'Look at it', 'Taste it'], brand = 'main') {
  const photos = ['food-1', 'home-1', 'mindful-1', 'evening-1', 'books-01']
  const slides = []
  for (const [index, heading] of texts.entries()) {
    const photo = await readFile(inProject(`public/ui/starter/${photos[index % photos.length]}.jpg`))
    const data = `data:image/jpeg;base64,${photo.toString('base64')}`
    const { url } = await ask('/api/vault', { data, name: heading }, brand)
    slides.push({ title: heading, body: 'Fresh coffee tells.', image: url })
  }
  return ask('/api/drafts', { title, brand: 'My shop', slides }, brand)
}

/** The page of a phone that was just paired. */
async function pair(): Promise<Page> {
  const { pairingUrl } = await ask('/api/mobile-access', { action: 'enable' })
  phones ??= await chromium.launch({ executablePath: findBrowser(), args: [HOME_ROUTE] })
  const phone = await (await phones.newContext(PHONE_SCREEN)).newPage()
  phone.setDefaultTimeout(15_000)
  await phone.addInitScript(stillOrnaments)
  await phone.addInitScript(moveClock, aheadMs)
  await phone.goto(pairingUrl)
  await phone.waitForURL(`http://${HOME_ADDRESS}:*/#workspace`)
  return Object.assign(world, { phone }).phone
}

/** Quits the program, or kills it, and starts it again on the same data. */
async function restart(signal?: NodeJS.Signals): Promise<void> {
  await browser.close()
  await program.quit(signal)
  await open(program)
}

/** What each piece of code finds by its name, beside `program`, `page`, `url` and `phone`. */
const world: Record<string, unknown> = {
  ...{
    tiktok,
    instagram,
    pinterest,
    website,
    youtube,
    api,
    providers,
    models,
    chatgpt,
    platforms,
    library,
    FAKE_KEY,
  },
  ...{ pages, ask, call, connect, connectAll, allow, draft, pair, restart, wait, later, numbers },
  words: (place = 'body') => (world.page as Page).locator(place).first().innerText(),
  async shot(path = join(keychain, 'page.png')) {
    await (world.page as Page).screenshot({ path })
    return path
  },
}
await open()
// A program that was started for a test leaves its searches alone until somebody presses something.
setInterval(() => {
  const page = world.page as Page
  page.evaluate('vazuvedDesktop.runPendingResearch()').catch(() => {})
}, 12_000)

const server = createServer(async (request, response) => {
  const told: unknown[] = []
  const code = `with (world) return (async () => { ${await text(request)} })()`
  try {
    const run = new Function('world', 'log', code)
    told.push(await run(world, (...values: unknown[]) => told.push(...values)))
  } catch (error) {
    told.push(error instanceof Error ? error.stack : error)
  }
  const lines = told
    .filter((value) => value !== undefined)
    .map((value) => (typeof value === 'string' ? value : JSON.stringify(value, null, 2)))
  response.end(`${lines.join('\n')}\n`)
})
await rm(socket, { force: true })
server.listen(socket)
console.log(`The program runs: ${world.url}\nSteer it from elsewhere: npm run live 'return await words()'`)

async function end(): Promise<void> {
  server.close()
  await phones?.close()
  await browser.close()
  await program.end()
  await rm(keychain, { recursive: true, force: true })
  process.exit()
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, end)
