// What the shell relies on, said in Electron's own API. Runs on both runtimes and prints one line per check.
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { app, BaseWindow, BrowserWindow, ipcMain, session, WebContentsView } from 'electron'

const pages: Record<string, string> = {
  '/': '<title>Home</title><h1>Home</h1><a id="away" href="/away">away</a><iframe src="/inner"></iframe>',
  '/inner': '<title>Inner</title>',
  '/away': '<title>Away</title>',
  '/login': '<title>Login</title>',
  '/composer': '<title>Composer</title><script>onbeforeunload = (event) => event.preventDefault()</script>',
  '/slow-picture': '<title>Slow</title><img src="/late">',
}
/** Pictures that nobody has been sent yet. */
const latePictures: ServerResponse[] = []

const server = createServer((request, response) => {
  const path = (request.url ?? '/').split('?')[0] ?? '/'
  if (path === '/redirect') return response.writeHead(302, { location: '/away' }).end()
  if (path === '/slow') return
  if (path === '/late') return latePictures.push(response)
  if (path === '/login') response.setHeader('set-cookie', 'session=secret; Max-Age=86400; Path=/')
  response.writeHead(pages[path] ? 200 : 404, { 'content-type': 'text/html' }).end(pages[path] ?? 'none')
})

const preload = fileURLToPath(new URL('./preload.cts', import.meta.url)).replace(
  /\.cts$/,
  import.meta.url.endsWith('.js') ? '.cjs' : '.cts',
)

/** A video of a drawing, without a file. */
const playVideo = `(async () => {
  const video = Object.assign(document.createElement('video'), { muted: false })
  const canvas = document.createElement('canvas')
  canvas.getContext('2d').fillRect(0, 0, 9, 9)
  const sound = new AudioContext()
  const tone = sound.createOscillator()
  const output = sound.createMediaStreamDestination()
  tone.connect(output)
  tone.start()
  video.srcObject = new MediaStream([...canvas.captureStream(10).getTracks(), ...output.stream.getTracks()])
  document.body.append(video)
  await video.play()
})()`

const checks: Record<string, (context: { origin: string; window: BaseWindow }) => Promise<void>> = {
  async 'a page loads, reports itself and keeps its history'({ origin, window }) {
    const { webContents } = addView(window)
    assert.equal(webContents.getURL(), '')
    const finished = once(webContents, 'did-finish-load')
    await webContents.loadURL(`${origin}/`)
    await finished
    assert.equal(webContents.getURL(), `${origin}/`)
    assert.equal(webContents.navigationHistory.canGoBack(), false)
    await webContents.loadURL(`${origin}/away`)
    assert.equal(webContents.navigationHistory.canGoBack(), true)
    const back = once(webContents, 'did-navigate')
    webContents.navigationHistory.goBack()
    await back
    assert.equal(webContents.getURL(), `${origin}/`)
    assert.equal(webContents.navigationHistory.canGoForward(), true)
    webContents.navigationHistory.clear()
    assert.equal(webContents.navigationHistory.canGoForward(), false)
    webContents.close()
  },

  async 'a refused navigation leaves the old page standing'({ origin, window }) {
    const { webContents } = addView(window)
    await webContents.loadURL(`${origin}/`)
    const asked: string[] = []
    webContents.on('will-navigate', (event, url) => {
      asked.push(url)
      event.preventDefault()
    })
    await webContents.executeJavaScript('document.getElementById("away").click()')
    await until(() => asked.length > 0)
    assert.deepEqual(asked, [`${origin}/away`])
    assert.equal(await webContents.executeJavaScript('document.title'), 'Home')
    webContents.close()
  },

  async 'a refused redirect ends the load without an error of its own'({ origin, window }) {
    const { webContents } = addView(window)
    webContents.on('will-redirect', (event) => event.preventDefault())
    await assert.rejects(webContents.loadURL(`${origin}/redirect`), /ERR_(?:ABORTED|FAILED)/)
    webContents.close()
  },

  async 'an overtaken load rejects, the newer one stands'({ origin, window }) {
    const { webContents } = addView(window)
    const slow = assert.rejects(webContents.loadURL(`${origin}/slow`), /ERR_ABORTED/)
    await wait(100)
    await webContents.loadURL(`${origin}/away`)
    await slow
    assert.equal(webContents.getURL(), `${origin}/away`)
    webContents.close()
  },

  async 'no page opens a window'({ origin, window }) {
    const { webContents } = addView(window)
    const asked: string[] = []
    webContents.setWindowOpenHandler(({ url }) => {
      asked.push(url)
      return { action: 'deny' }
    })
    await webContents.loadURL(`${origin}/`)
    const opened = await webContents.executeJavaScript(`String(window.open('${origin}/away'))`, true)
    await until(() => asked.length > 0)
    assert.deepEqual(asked, [`${origin}/away`])
    assert.equal(typeof opened, 'string')
    assert.equal(await webContents.executeJavaScript('1 + 1'), 2)
    webContents.close()
  },

  async 'the bridge answers, refuses, sends news and stays frozen'({ origin, window }) {
    ipcMain.handle('contract:echo', (event, value: unknown) => ({
      value,
      main: event.senderFrame?.parent === null,
      from: event.senderFrame?.url,
    }))
    ipcMain.handle('contract:refuse', () => {
      throw new Error('Not now.')
    })
    const { webContents } = addView(window, { preload, additionalArguments: ['--contract=yes'] })
    await webContents.loadURL(`${origin}/`)
    const run = (code: string) => webContents.executeJavaScript(code)
    assert.deepEqual(await run('contract.echo({ a: [1, "ü"] })'), {
      value: { a: [1, 'ü'] },
      main: true,
      from: `${origin}/`,
    })
    assert.match(String(await run('contract.refuse().catch((error) => error.message)')), /Not now\./)
    assert.equal(await run('contract.argument'), '--contract=yes')
    assert.equal(await run('window.toldByPreload'), true)
    assert.equal(
      await run('(() => { try { contract.extra = 1 } catch {} return "extra" in contract })()'),
      false,
    )
    assert.equal(await run('document.querySelector("iframe").contentWindow.contract === undefined'), true)
    await run('window.heard = []; window.stop = contract.onNews((news) => heard.push(news)); 0')
    webContents.send('contract:news', 'first')
    await until(async () => (await run('heard.length')) === 1)
    await run('stop(); 0')
    webContents.send('contract:news', 'second')
    await wait(100)
    assert.deepEqual(await run('heard'), ['first'])
    webContents.close()
  },

  async 'an isolated world sees the page but not its variables'({ origin, window }) {
    const { webContents } = addView(window)
    await webContents.loadURL(`${origin}/`)
    await webContents.executeJavaScript('window.secret = 1')
    const code = '[document.title, typeof window.secret, window.kept = (window.kept ?? 0) + 1]'
    assert.deepEqual(await webContents.executeJavaScriptInIsolatedWorld(84, [{ code }]), [
      'Home',
      'undefined',
      1,
    ])
    assert.deepEqual(await webContents.executeJavaScriptInIsolatedWorld(84, [{ code }]), [
      'Home',
      'undefined',
      2,
    ])
    await assert.rejects(webContents.executeJavaScript('throw new Error("broken")'))
    webContents.close()
  },

  async 'partitions keep their logins apart'({ origin, window }) {
    const { webContents } = addView(window, { partition: 'persist:one' })
    await webContents.loadURL(`${origin}/login`)
    const cookiesOf = (partition: string) =>
      session.fromPartition(partition).cookies.get({ domain: '127.0.0.1' })
    const [cookie, ...others] = await cookiesOf('persist:one')
    assert.ok((cookie?.expirationDate ?? 0) * 1000 > Date.now())
    assert.equal(others.length, 0)
    assert.equal((await cookiesOf('persist:two')).length, 0)
    await session.fromPartition('persist:one').clearStorageData()
    assert.equal((await cookiesOf('persist:one')).length, 0)
    webContents.close()
  },

  async 'the debugger speaks to the page and hears it'({ origin, window }) {
    const { webContents } = addView(window)
    await webContents.loadURL(`${origin}/`)
    webContents.debugger.attach('1.3')
    assert.equal(webContents.debugger.isAttached(), true)
    const heard: string[] = []
    webContents.debugger.on('message', (_event, method) => heard.push(method))
    await webContents.debugger.sendCommand('Network.enable')
    const { root } = await webContents.debugger.sendCommand('DOM.getDocument')
    assert.equal(root.nodeName, '#document')
    await webContents.executeJavaScript('fetch("/inner").then((reply) => reply.text())')
    await until(() => heard.includes('Network.responseReceived'))
    webContents.debugger.detach()
    assert.equal(webContents.debugger.isAttached(), false)
    webContents.close()
  },

  async 'the debugger reaches a world of its own, which a page keeps until it is left'({ origin, window }) {
    const { webContents } = addView(window)
    await webContents.loadURL(`${origin}/`)
    webContents.debugger.attach('1.3')
    const send = (method: string, params = {}) => webContents.debugger.sendCommand(method, params)
    const count = async () => {
      const { frameTree } = await send('Page.getFrameTree')
      const world = { frameId: frameTree.frame.id, worldName: 'contract' }
      const { executionContextId: contextId } = await send('Page.createIsolatedWorld', world)
      const expression = 'globalThis.visits = (globalThis.visits ?? 0) + 1'
      const { result } = await send('Runtime.evaluate', { expression, contextId, returnByValue: true })
      return result.value
    }
    assert.deepEqual([await count(), await count()], [1, 2])
    assert.equal(await webContents.executeJavaScript('typeof visits'), 'undefined')
    await webContents.loadURL(`${origin}/away`)
    assert.equal(await count(), 1)
    webContents.close()
  },

  async 'views stack, move and hide'({ window }) {
    const first = addView(window)
    const second = addView(window)
    const { contentView } = window
    contentView.addChildView(first)
    assert.equal(contentView.children.at(-1), first)
    second.setVisible(false)
    assert.equal(second.getVisible(), false)
    contentView.removeChildView(second)
    assert.equal(contentView.children.includes(second), false)
    first.webContents.close()
    second.webContents.close()
  },

  async 'a page that is closed leaves its view empty'({ origin, window }) {
    const view = addView(window)
    const { webContents } = view
    await webContents.loadURL(`${origin}/`)
    webContents.close()
    await until(() => webContents.isDestroyed())
    assert.equal(view.webContents, undefined)
    assert.throws(() => window.contentView.addChildView(view), /destroyed/)
  },

  async 'a page without scripts still tells which link was followed'() {
    const window = new BrowserWindow({
      width: 400,
      height: 300,
      show: false,
      webPreferences: { javascript: false },
    })
    const page = window.webContents
    const followed: string[] = []
    page.on('will-navigate', (event) => {
      followed.push(event.url)
      event.preventDefault()
    })
    const link = '<a href="radarez-contract://go" style="position: fixed; inset: 0">go</a>'
    await window.loadURL(`data:text/html,${encodeURIComponent(link)}`)
    page.debugger.attach('1.3')
    for (const type of ['mousePressed', 'mouseReleased']) {
      const click = { type, x: 50, y: 50, button: 'left', clickCount: 1 }
      await page.debugger.sendCommand('Input.dispatchMouseEvent', click)
    }
    await until(() => followed.length > 0)
    assert.match(followed[0] ?? '', /^radarez-contract:\/\/go\/?$/)
    window.destroy()
    assert.equal(page.isDestroyed(), true)
  },

  async 'each load may name its own user agent'({ origin, window }) {
    const { webContents } = addView(window)
    // Known before the first page.
    const usual = webContents.getUserAgent()
    await webContents.loadURL(`${origin}/`)
    assert.equal(await webContents.executeJavaScript('navigator.userAgent'), usual)
    await webContents.loadURL(`${origin}/away`, { userAgent: 'Contract/1.0' })
    assert.equal(webContents.getUserAgent(), 'Contract/1.0')
    assert.equal(await webContents.executeJavaScript('navigator.userAgent'), 'Contract/1.0')
    webContents.close()
  },

  async 'media that starts is reported'({ origin, window }) {
    const { webContents } = addView(window)
    await webContents.loadURL(`${origin}/`)
    const started = once(webContents, 'media-started-playing')
    await webContents.executeJavaScript(playVideo, true)
    await started
    webContents.close()
  },

  async 'a window may refuse to close'() {
    const window = new BaseWindow({ width: 400, height: 300, show: false })
    const refuse = (event: { preventDefault(): void }) => event.preventDefault()
    window.on('close', refuse)
    window.close()
    assert.equal(window.isDestroyed(), false)
    window.removeListener('close', refuse)
    const used = once(window, 'closed').then(() => window.getBounds())
    window.close()
    assert.equal(window.isDestroyed(), true)
    await assert.rejects(used, /destroyed/)
  },

  async 'a maximized window shows'() {
    const window = new BaseWindow({ width: 400, height: 300, show: false })
    window.maximize()
    assert.equal(window.isVisible(), true)
    window.close()
  },

  async 'a page that objects is left only when the program allows it'({ origin, window }) {
    const { webContents } = addView(window)
    await webContents.loadURL(`${origin}/composer`)
    // A page may object only once somebody has used it.
    await webContents.executeJavaScript('0', true)
    await assert.rejects(webContents.loadURL(`${origin}/away`), /ERR_(?:ABORTED|FAILED)/)
    assert.equal(await webContents.executeJavaScript('document.title'), 'Composer')
    webContents.on('will-prevent-unload', (event) => event.preventDefault())
    await webContents.loadURL(`${origin}/away`)
    assert.equal(webContents.getURL(), `${origin}/away`)
    webContents.close()
  },

  async 'a page that loads takes the keyboard, unless it is told not to'({ origin, window }) {
    window.show()
    const user = addView(window).webContents
    const quiet = addView(window, { focusOnNavigation: false }).webContents
    const loud = addView(window).webContents
    await user.loadURL(`${origin}/`)
    user.focus()
    await until(() => user.executeJavaScript('document.hasFocus()'))
    await quiet.loadURL(`${origin}/away`)
    assert.equal(await user.executeJavaScript('document.hasFocus()'), true)
    assert.equal(await quiet.executeJavaScript('document.hasFocus()'), false)
    await loud.loadURL(`${origin}/away`)
    await until(async () => !(await user.executeJavaScript('document.hasFocus()')))
    for (const page of [user, quiet, loud]) page.close()
  },

  async 'a debugger makes a page without the keyboard believe it had it'({ origin, window }) {
    const { webContents } = addView(window, { focusOnNavigation: false })
    await webContents.loadURL(`${origin}/`)
    assert.equal(await webContents.executeJavaScript('document.hasFocus()'), false)
    webContents.debugger.attach('1.3')
    await webContents.debugger.sendCommand('Emulation.setFocusEmulationEnabled', { enabled: true })
    await until(() => webContents.executeJavaScript('document.hasFocus()'))
    webContents.close()
  },

  async 'a view in no window counts as hidden and draws no frames'({ origin, window }) {
    window.show()
    const view = addView(window, { backgroundThrottling: false })
    const { webContents } = view
    const state = () => webContents.executeJavaScript('document.visibilityState')
    await webContents.loadURL(`${origin}/`)
    await until(async () => (await state()) === 'visible')
    window.contentView.removeChildView(view)
    await until(async () => (await state()) === 'hidden')
    await webContents.executeJavaScript('window.frames = 0; requestAnimationFrame(() => window.frames++); 0')
    await wait(150)
    assert.equal(await webContents.executeJavaScript('window.frames'), 0)
    window.contentView.addChildView(view)
    await until(async () => (await webContents.executeJavaScript('window.frames')) === 1)
    webContents.close()
  },

  async 'questions of a page hold it up until they are answered, or nobody may ask'({ origin, window }) {
    const mute = addView(window, { disableDialogs: true }).webContents
    await mute.loadURL(`${origin}/`)
    assert.equal(await mute.executeJavaScript('confirm("Really?")'), false)
    mute.close()

    const { webContents } = addView(window)
    await webContents.loadURL(`${origin}/`)
    webContents.debugger.attach('1.3')
    const asked: string[] = []
    webContents.debugger.on('message', (_event, method, { message }) => {
      if (method === 'Page.javascriptDialogOpening') asked.push(message)
    })
    await webContents.debugger.sendCommand('Page.enable')
    const answer = webContents.executeJavaScript('confirm("Really?")')
    await until(() => asked.length > 0)
    assert.equal(await Promise.race([answer, wait(150).then(() => 'waits')]), 'waits')
    await webContents.debugger.sendCommand('Page.handleJavaScriptDialog', { accept: true })
    assert.equal(await answer, true)
    assert.deepEqual(asked, ['Really?'])
    webContents.close()
  },

  async 'questions to a page wait for its last picture, those of a debugger do not'({ origin, window }) {
    const { webContents } = addView(window)
    const load = webContents.loadURL(`${origin}/slow-picture`)
    await once(webContents, 'dom-ready')
    let title = ''
    const question = webContents.executeJavaScript('document.title').then((answer) => {
      title = answer
    })
    webContents.debugger.attach('1.3')
    const options = { expression: 'document.title', returnByValue: true }
    const { result } = await webContents.debugger.sendCommand('Runtime.evaluate', options)
    assert.equal(result.value, 'Slow')
    await wait(100)
    assert.equal(title, '')
    for (const picture of latePictures) picture.writeHead(404).end()
    await Promise.all([load, question])
    assert.equal(title, 'Slow')
    webContents.close()
  },

  async 'a frame of another site speaks to the debugger under an id of its own'({ origin, window }) {
    const { webContents } = addView(window)
    await webContents.loadURL(`${origin}/`)
    webContents.debugger.attach('1.3')
    const frames: string[] = []
    webContents.debugger.on('message', (_event, method, { sessionId }) => {
      if (method === 'Target.attachedToTarget') frames.push(sessionId)
    })
    const attachToFrames = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true }
    await webContents.debugger.sendCommand('Target.setAutoAttach', attachToFrames)
    const other = `${origin.replace('127.0.0.1', 'localhost')}/inner`
    await webContents.executeJavaScript(`document.querySelector('iframe').src = '${other}'; 0`)
    await until(() => frames.length > 0)
    const titleOf = async (frame?: string) => {
      const question = { expression: 'document.title', returnByValue: true }
      const { result } = await webContents.debugger.sendCommand('Runtime.evaluate', question, frame)
      return result.value
    }
    await until(async () => (await titleOf(frames[0])) === 'Inner')
    assert.equal(await titleOf(), 'Home')
    webContents.close()
  },

  async 'questions to a page wait until it has loaded'({ origin, window }) {
    const { webContents } = addView(window)
    const title = webContents.executeJavaScript('document.title')
    await wait(100)
    await webContents.loadURL(`${origin}/`)
    assert.equal(await title, 'Home')
    webContents.close()
  },
}

function addView(window: BaseWindow, webPreferences: Electron.WebPreferences = {}): WebContentsView {
  const view = new WebContentsView({ webPreferences })
  view.setBounds({ x: 0, y: 0, width: 800, height: 600 })
  window.contentView.addChildView(view)
  return view
}

const wait = (durationMs: number) => new Promise((resolve) => setTimeout(resolve, durationMs))

async function until(condition: () => boolean | Promise<boolean>): Promise<void> {
  const end = Date.now() + 5000
  while (!(await condition())) {
    if (Date.now() > end) throw new Error('The expected news never came.')
    await wait(20)
  }
}

async function run(): Promise<void> {
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const window = new BaseWindow({ width: 800, height: 600, show: false })
  let failed = 0
  for (const [name, check] of Object.entries(checks)) {
    try {
      await check({ origin, window })
      console.log(`ok ${name}`)
    } catch (error) {
      failed++
      console.log(`FAILED ${name}\n${error instanceof Error ? error.stack : error}`)
    }
  }
  app.exit(failed === 0 ? 0 : 1)
}

const userData = mkdtempSync(join(tmpdir(), 'radarez-contract-'))
process.on('exit', () => rmSync(userData, { recursive: true, force: true, maxRetries: 5 }))
app.setPath('userData', userData)
// Never awaited here: Electron is ready only once this file has run.
app.whenReady().then(run)
