import { spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { WebPreferences } from 'electron'
import { findBrowser } from '../../scripts/find-browser.ts'
import { type BridgeNames, isolatedHalf, pageHalf } from './bridge.ts'
import { desk } from './desk.ts'
import { refusableEvent, refuseUse } from './event.ts'
import { answerInvocation } from './ipc.ts'
import type { DevtoolsPipe, Params } from './pipe.ts'
import { isSamePresence, type Presence, presenceScript } from './presence.ts'
import { program } from './program.ts'
import { type Session, session as sessions } from './session.ts'

interface Page {
  pipe: DevtoolsPipe
  targetId: string
  sessionId: string
}

interface Frame {
  readonly id: string
  url: string
  readonly parent: Frame | null
}

interface Load {
  url: string
  loaderId?: string
  resolve(): void
  reject(error: Error): void
}

interface HistoryEntry {
  id: number
  url: string
  title: string
}

interface PausedRequest {
  requestId: string
  redirectedRequestId?: string
  frameId: string
  resourceType: string
  request: { url: string }
}

interface NavigatedFrame {
  id: string
  parentId?: string
  url: string
  unreachableUrl?: string
  loaderId: string
}

interface LifecycleEvent {
  frameId: string
  loaderId: string
  name: string
}

interface ExecutionContext {
  id: number
  auxData: { frameId: string }
}

interface BindingCall {
  name: string
  payload: string
  executionContextId: number
}

interface PageDialog {
  type: 'alert' | 'confirm' | 'prompt' | 'beforeunload'
  message: string
}

type WindowOpenHandler = (details: { url: string; frameName: string; features: string }) => {
  action: 'deny' | 'allow'
}

const consoleLevels: Record<string, string> = {
  log: 'info',
  warning: 'warning',
  error: 'error',
  debug: 'debug',
}
const errorNumbers: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_FAILED: -2,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_CONNECTION_REFUSED: -102,
}
const mediaWorld = 'standin-media'
let nextId = 1
/** What pages say of themselves, known once any has opened. */
let usualAgent = ''

/** The same, for whoever asks before: the runtime answers at once, and a slow machine's first page takes seconds. */
function agentOfProgram(): string {
  const major = /\d+/.exec(spawnSync(findBrowser(), ['--version'], { encoding: 'utf8' }).stdout)?.[0]
  return `Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) HeadlessChrome/${major}.0.0.0 Safari/537.36`
}

function withoutFragment(url: string): string {
  return url.replace(/#.*$/, '')
}

/** A page of a partition. Getters answer from values that events keep up to date; commands wait for the page. */
export class WebContents extends EventEmitter {
  readonly id = nextId++
  readonly session: Session
  readonly debugger: Debugger
  readonly navigationHistory = {
    canGoBack: (): boolean => this.historyIndex > 0,
    canGoForward: (): boolean => this.historyIndex < this.historyEntries.length - 1,
    goBack: (): void => this.step(-1),
    goForward: (): void => this.step(1),
    clear: (): void => {
      this.historyEntries = this.historyEntries.slice(this.historyIndex, this.historyIndex + 1)
      this.historyIndex = 0
      this.tell('Page.resetNavigationHistory')
    },
  }
  private readonly preferences: WebPreferences
  private readonly names: BridgeNames
  private opened: Promise<Page> | undefined
  /** True while the page has no process and shows nothing. */
  private gone = false
  private readonly frames = new Map<string, Frame>()
  private readonly contexts = new Map<number, string>()
  private readonly worlds = new Map<string, Promise<number>>()
  private historyEntries: HistoryEntry[] = []
  private historyIndex = 0
  private mainFrameId = ''
  private address = ''
  private userAgent = ''
  private load: Load | undefined
  /** Scripts wait for a page that stands still. Without any page they wait for ever. */
  private stillness = Promise.withResolvers<void>()
  /** Loader of the document that finished last. */
  private lastLoaded = ''
  /** Address of the shell's own next load; `*` for a reload or history step, whose address may be anything. */
  private ownLoad: string | undefined
  private openHandler: WindowOpenHandler | undefined
  private destroyed = false
  private size = { width: 800, height: 600 }
  private zoom = 1
  /** What the page may know of its view and of the keyboard. */
  private presence: Presence = { visible: true, focused: false }
  private presenceScriptId: Promise<string> | undefined
  /** The view's way to the keyboard; a page outside of any window has none. */
  takeKeyboard: () => void = () => {}
  /** Navigation events wait for the history they changed, in order. */
  private news: Promise<unknown> = Promise.resolve()

  constructor(preferences: WebPreferences = {}) {
    super()
    this.preferences = preferences
    this.session =
      preferences.partition === undefined
        ? sessions.defaultSession
        : sessions.fromPartition(preferences.partition)
    const secret = randomBytes(12).toString('hex')
    this.names = {
      call: `c${secret}`,
      answer: `a${secret}`,
      binding: `b${secret}`,
      world: `preload-${secret}`,
    }
    this.debugger = new Debugger(
      () => this.page,
      (emulated) => this.setPresence({ emulated }),
    )
    // The page opens at once; commands wait for it.
    void this.page
  }

  private get page(): Promise<Page> {
    if (!this.opened) {
      this.opened = this.open()
      this.opened.catch(() => this.markDestroyed())
    }
    return this.opened
  }

  async loadURL(url: string, { userAgent }: { userAgent?: string } = {}): Promise<void> {
    this.abortLoad()
    this.gone = false
    const finished = new Promise<void>((resolve, reject) => {
      this.load = { url, resolve, reject }
    })
    finished.catch(() => undefined)
    const load = this.load
    if (userAgent) {
      this.userAgent = userAgent
      await this.command('Emulation.setUserAgentOverride', { userAgent })
    }
    this.ownLoad = withoutFragment(new URL(url).href)
    if (this.preferences.focusOnNavigation !== false) this.focus()
    const { loaderId, errorText } = (await this.command('Page.navigate', { url })) as {
      loaderId?: string
      errorText?: string
    }
    if (load && load === this.load) {
      load.loaderId = loaderId
      if (errorText) this.failLoad(load, errorText)
      // A load that changes only the fragment has no load event; that of a quick page has come already.
      else if (!loaderId || loaderId === this.lastLoaded) this.finishLoad()
    }
    return finished
  }

  reload(): void {
    if (this.gone) {
      this.loadURL(this.address, { userAgent: this.userAgent }).catch(() => undefined)
      return
    }
    this.ownLoad = '*'
    this.tell('Page.reload')
  }

  stop(): void {
    this.abortLoad()
    this.tell('Page.stopLoading')
  }

  getURL(): string {
    return this.address
  }

  getUserAgent(): string {
    if (this.userAgent) return this.userAgent
    usualAgent ||= agentOfProgram()
    return usualAgent
  }

  setWindowOpenHandler(handler: WindowOpenHandler): void {
    this.openHandler = handler
  }

  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    await this.stillness.promise
    return this.evaluate({ expression: code, userGesture })
  }

  async executeJavaScriptInIsolatedWorld(
    worldId: number,
    scripts: { code: string }[],
    userGesture = false,
  ): Promise<unknown> {
    await this.stillness.promise
    const contextId = await this.isolatedWorld(`world-${worldId}`)
    let result: unknown
    for (const { code } of scripts) result = await this.evaluate({ expression: code, userGesture, contextId })
    return result
  }

  send(channel: string, ...args: unknown[]): void {
    const news = JSON.stringify(structuredClone(args))
    const call = `globalThis.__deliver?.(${JSON.stringify(channel)}, ${news})`
    this.inPreload(call).catch(() => undefined)
  }

  focus(): void {
    this.takeKeyboard()
  }

  isFocused(): boolean {
    return this.presence.focused
  }

  undo(): void {
    this.editCommand('undo')
  }

  redo(): void {
    this.editCommand('redo')
  }

  getZoomFactor(): number {
    return this.zoom
  }

  setZoomFactor(factor: number): void {
    this.zoom = factor
    this.applySize()
  }

  setAudioMuted(_muted: boolean): void {}

  isDestroyed(): boolean {
    return this.destroyed
  }

  close(): void {
    this.opened
      ?.then(({ pipe, targetId }) => pipe.send('Target.closeTarget', { targetId }))
      .catch(() => undefined)
    this.markDestroyed()
  }

  /** The view tells its page how large it is. */
  resize(size: { width: number; height: number }): void {
    this.size = size
    this.applySize()
  }

  /** The view tells its page whether anybody can see it, and whether it has the keyboard. */
  setPresence(change: Partial<Presence>): void {
    const before = this.presence
    const after = { ...before, ...change }
    if (isSamePresence(before, after)) return
    this.presence = after
    if (this.destroyed) return
    if (after.focused !== before.focused) this.emit(after.focused ? 'focus' : 'blur')
    // A page that is still opening begins with what is true by then.
    if (this.presenceScriptId) this.spreadPresence().catch(() => undefined)
  }

  private async spreadPresence(): Promise<void> {
    const source = presenceScript(this.presence)
    const previous = this.presenceScriptId
    this.presenceScriptId = this.command('Page.addScriptToEvaluateOnNewDocument', { source }).then(
      ({ identifier }) => String(identifier),
    )
    this.presenceScriptId.catch(() => undefined)
    await this.command('Runtime.evaluate', { expression: source })
    await this.command('Page.removeScriptToEvaluateOnNewDocument', { identifier: await previous })
  }

  /** For pictures of the window. */
  async picture(): Promise<Buffer> {
    const { data } = (await this.command('Page.captureScreenshot', { format: 'png' })) as { data: string }
    return Buffer.from(data, 'base64')
  }

  private async open(): Promise<Page> {
    const { pipe, openPage } = await this.session.browser()
    const { targetId, sessionId } = await openPage()
    pipe.listen(sessionId, (method, params) => this.hearers[method]?.(params))
    const stopHearing = pipe.listen('', (method, params) => {
      if (method !== 'Target.detachedFromTarget' || params.sessionId !== sessionId) return
      stopHearing()
      // Pages may close themselves.
      this.markDestroyed()
    })
    pipe.exited.then(() => this.loseProcess())
    const send = (method: string, params?: Params) => pipe.send(method, params, sessionId)
    const { preload, additionalArguments = [], images, javascript } = this.preferences
    const documents = { resourceType: 'Document', requestStage: 'Request' }
    const patterns =
      images === false ? [documents, { resourceType: 'Image', requestStage: 'Request' }] : [documents]
    const presence = send('Page.addScriptToEvaluateOnNewDocument', { source: presenceScript(this.presence) })
    this.presenceScriptId = presence.then(({ identifier }) => String(identifier))
    this.presenceScriptId.catch(() => undefined)
    // The page waits, so nothing may be awaited before it runs.
    const setup = [
      send('Page.enable'),
      send('Page.setLifecycleEventsEnabled', { enabled: true }),
      send('Runtime.enable'),
      send('Inspector.enable'),
      send('Fetch.enable', { patterns }),
      send('Emulation.setDeviceMetricsOverride', this.metrics()),
      ...(javascript === false ? [send('Emulation.setScriptExecutionDisabled', { value: true })] : []),
      send('Runtime.addBinding', { name: mediaWorld.replace('-', '_'), executionContextName: mediaWorld }),
      send('Page.addScriptToEvaluateOnNewDocument', {
        worldName: mediaWorld,
        source: `addEventListener('play', () => ${mediaWorld.replace('-', '_')}(''), true)`,
      }),
      ...(preload
        ? [
            send('Runtime.addBinding', { name: this.names.binding, executionContextName: this.names.world }),
            send('Page.addScriptToEvaluateOnNewDocument', { source: pageHalf(this.names) }),
            send('Page.addScriptToEvaluateOnNewDocument', {
              source: isolatedHalf(this.names, preload, additionalArguments),
              worldName: this.names.world,
            }),
          ]
        : []),
      ...(program.pageScript
        ? [send('Page.addScriptToEvaluateOnNewDocument', { source: program.pageScript })]
        : []),
      presence,
      send('Page.getFrameTree'),
      send('Runtime.evaluate', { expression: 'navigator.userAgent', returnByValue: true }),
      send('Runtime.runIfWaitingForDebugger'),
    ]
    const answers = await Promise.all(setup)
    const tree = answers.at(-3) as { frameTree: { frame: { id: string } } }
    this.mainFrameId = tree.frameTree.frame.id
    usualAgent = String((answers.at(-2) as { result: { value: string } }).result.value)
    return { pipe, targetId, sessionId }
  }

  private async command(method: string, params: Params = {}): Promise<Params> {
    const { pipe, sessionId } = await this.page
    return pipe.send(method, params, sessionId)
  }

  private tell(method: string, params: Params = {}): void {
    this.command(method, params).catch(() => undefined)
  }

  /** What the browser tells about the page. Each event has a payload of its own form. */
  // biome-ignore lint/suspicious/noExplicitAny: one table holds handlers of different payloads
  private readonly hearers: Record<string, (payload: any) => void> = {
    'Fetch.requestPaused': (request: PausedRequest) => this.judgeRequest(request),
    'Page.frameRequestedNavigation': ({ url, frameId }: { url: string; frameId: string }) => {
      // Web addresses are judged when their request pauses; other schemes never make one.
      if (frameId === this.mainFrameId && !/^(?:https?|about|blob|data):/.test(url)) this.askToNavigate(url)
    },
    'Page.frameNavigated': ({ frame }: { frame: NavigatedFrame }) => this.frameNavigated(frame),
    'Page.frameStartedLoading': ({ frameId }: { frameId: string }) => {
      if (frameId !== this.mainFrameId) return
      const { resolve } = this.stillness
      this.stillness = Promise.withResolvers()
      // Whoever waits already goes on waiting.
      this.stillness.promise.then(resolve)
    },
    'Page.frameStoppedLoading': ({ frameId }: { frameId: string }) => {
      if (frameId === this.mainFrameId && this.address) this.stillness.resolve()
    },
    'Page.frameDetached': ({ frameId }: { frameId: string }) => this.frames.delete(frameId),
    'Page.navigatedWithinDocument': ({ frameId, url }: { frameId: string; url: string }) => {
      if (frameId !== this.mainFrameId) return
      this.address = url
      this.afterHistory(() => this.emit('did-navigate-in-page', {}, url, true))
    },
    'Page.lifecycleEvent': (event: LifecycleEvent) => this.lifecycle(event),
    'Page.windowOpen': (popup: { url: string; windowName: string; windowFeatures: string[] }) => {
      const { url, windowName, windowFeatures } = popup
      this.openHandler?.({ url, frameName: windowName, features: windowFeatures.join(',') })
    },
    'Page.javascriptDialogOpening': (dialog: PageDialog) => this.dialogOpened(dialog),
    'Runtime.executionContextCreated': ({ context }: { context: ExecutionContext }) =>
      this.contexts.set(context.id, context.auxData.frameId),
    'Runtime.bindingCalled': (call: BindingCall) => this.called(call),
    'Runtime.consoleAPICalled': (params: Params) => this.consoleMessage(params),
    'Inspector.targetCrashed': () => this.emit('render-process-gone', {}, { reason: 'crashed', exitCode: 1 }),
  }

  /** The page stands still until somebody answers. */
  private dialogOpened({ type, message }: PageDialog): void {
    const answer = (accept: boolean, promptText?: string) =>
      this.tell('Page.handleJavaScriptDialog', { accept, promptText })
    if (type === 'beforeunload') {
      const event = refusableEvent()
      this.emit('will-prevent-unload', event)
      answer(event.defaultPrevented)
    } else if (this.debugger.answersDialogs) return
    else if (this.preferences.disableDialogs) answer(false)
    else desk.pageDialogs.push({ type, message, page: this.address, answer })
  }

  private judgeRequest(paused: PausedRequest): void {
    const { requestId } = paused
    const refusal = this.refusalOf(paused)
    if (refusal) this.tell('Fetch.failRequest', { requestId, errorReason: refusal })
    else this.tell('Fetch.continueRequest', { requestId })
  }

  private refusalOf({ redirectedRequestId, frameId, resourceType, request }: PausedRequest): string | null {
    if (resourceType === 'Image') return 'BlockedByClient'
    if (frameId !== this.mainFrameId) return null
    if (redirectedRequestId) {
      const event = refusableEvent({ url: request.url, isInPlace: false, isMainFrame: true })
      this.emit('will-redirect', event, request.url, false, true)
      return event.defaultPrevented ? 'Aborted' : null
    }
    if (this.ownLoad === '*' || this.ownLoad === withoutFragment(request.url)) {
      this.ownLoad = undefined
      return null
    }
    return this.askToNavigate(request.url) ? null : 'Aborted'
  }

  private askToNavigate(url: string): boolean {
    const event = refusableEvent({ url, isSameDocument: false, isMainFrame: true })
    this.emit('will-navigate', event, url, false, true)
    return !event.defaultPrevented
  }

  private frameNavigated(frame: NavigatedFrame): void {
    const parent = frame.parentId ? (this.frames.get(frame.parentId) ?? null) : null
    this.frames.set(frame.id, { id: frame.id, url: frame.url, parent })
    if (frame.parentId) return
    this.mainFrameId = frame.id
    this.worlds.clear()
    if (frame.unreachableUrl) {
      const url = frame.unreachableUrl
      // The empty page in its place goes by the address that failed.
      this.address = url
      if (!this.load) this.afterHistory(() => this.emit('did-fail-load', {}, -2, 'ERR_FAILED', url, true))
      return
    }
    if (this.load?.loaderId && this.load.loaderId !== frame.loaderId) this.abortLoad()
    this.address = frame.url
    const { origin } = new URL(frame.url)
    if (origin !== 'null') this.session.applyPermissions(origin, this).catch(() => undefined)
    this.afterHistory(() => this.emit('did-navigate', {}, frame.url, 200, 'OK'))
  }

  private afterHistory(emit: () => void): void {
    this.news = this.news
      .then(() => this.readHistory())
      .then((history) => {
        const { currentIndex, entries } = history as { currentIndex: number; entries: HistoryEntry[] }
        // The blank page that every target begins with is no entry of Electron's.
        const first = entries[0]?.url === 'about:blank' && entries.length > 1 ? 1 : 0
        this.historyEntries = entries.slice(first)
        this.historyIndex = currentIndex - first
      })
      .catch(() => undefined)
      .then(emit)
  }

  /** While a page replaces another one, the browser refuses to tell. */
  private async readHistory(tries = 50): Promise<Params> {
    try {
      return await this.command('Page.getNavigationHistory')
    } catch (error) {
      if (tries === 0 || this.destroyed) throw error
      await wait(10)
      return this.readHistory(tries - 1)
    }
  }

  private lifecycle({ frameId, loaderId, name }: LifecycleEvent): void {
    if (frameId !== this.mainFrameId || !this.address) return
    if (name === 'DOMContentLoaded') this.news = this.news.then(() => this.emit('dom-ready', {}))
    if (name !== 'load') return
    this.news = this.news.then(() => {
      this.lastLoaded = loaderId
      this.emit('did-finish-load')
      if (this.load?.loaderId === loaderId) this.finishLoad()
    })
  }

  private finishLoad(): void {
    this.load?.resolve()
    this.load = undefined
  }

  private failLoad(load: Load, errorText: string): void {
    const code = errorText.replace(/^net::/, '')
    const errno = errorNumbers[code] ?? -2
    this.load = undefined
    if (code !== 'ERR_ABORTED') this.emit('did-fail-load', {}, errno, code, load.url, true)
    load.reject(
      Object.assign(new Error(`${code} (${errno}) loading '${load.url}'`), { code, errno, url: load.url }),
    )
  }

  private abortLoad(): void {
    if (this.load) this.failLoad(this.load, 'net::ERR_ABORTED')
  }

  private called({ name, payload, executionContextId }: BindingCall): void {
    if (name !== this.names.binding) {
      this.emit('media-started-playing')
      return
    }
    const { id, channel, args } = JSON.parse(payload) as { id: number; channel: string; args: unknown[] }
    const senderFrame = this.frames.get(this.contexts.get(executionContextId) ?? '') ?? null
    answerInvocation(channel, { sender: this, senderFrame }, args).then(({ ok, value }) => {
      const expression = `globalThis.__settle(${id}, ${ok}, ${JSON.stringify(value) ?? 'undefined'})`
      this.command('Runtime.evaluate', { expression, contextId: executionContextId }).catch(() => undefined)
    })
  }

  private consoleMessage(params: Params): void {
    const { type, args, stackTrace } = params as {
      type: string
      args: { value?: unknown; description?: string }[]
      stackTrace?: { callFrames: { url: string; lineNumber: number }[] }
    }
    const message = args.map((argument) => String(argument.value ?? argument.description ?? '')).join(' ')
    const frame = stackTrace?.callFrames[0]
    const level = consoleLevels[type] ?? 'info'
    this.emit('console-message', {
      message,
      level,
      lineNumber: (frame?.lineNumber ?? -1) + 1,
      sourceId: frame?.url ?? '',
    })
  }

  private isolatedWorld(worldName: string): Promise<number> {
    const known = this.worlds.get(worldName)
    if (known) return known
    const created = this.page
      .then(() => this.command('Page.createIsolatedWorld', { frameId: this.mainFrameId, worldName }))
      .then(({ executionContextId }) => Number(executionContextId))
    this.worlds.set(worldName, created)
    created.catch(() => this.worlds.delete(worldName))
    return created
  }

  private async inPreload(expression: string): Promise<unknown> {
    // Asking for a world that exists gives the same one.
    return this.evaluate({ expression, contextId: await this.isolatedWorld(this.names.world) })
  }

  private async evaluate(options: Params): Promise<unknown> {
    const { result, exceptionDetails } = (await this.command('Runtime.evaluate', {
      awaitPromise: true,
      returnByValue: true,
      ...options,
    })) as {
      result?: { value?: unknown }
      exceptionDetails?: { text: string; exception?: { description?: string } }
    }
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result?.value
  }

  private editCommand(command: string): void {
    this.tell('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'z', commands: [command] })
  }

  private step(by: number): void {
    const entry = this.historyEntries[this.historyIndex + by]
    if (!entry) return
    this.ownLoad = '*'
    this.tell('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  private metrics(): Params {
    const scaled = (length: number) => Math.max(1, Math.round(length / this.zoom))
    return {
      width: scaled(this.size.width),
      height: scaled(this.size.height),
      deviceScaleFactor: this.zoom,
      mobile: false,
    }
  }

  private applySize(): void {
    this.tell('Emulation.setDeviceMetricsOverride', this.metrics())
  }

  /** A browser that ends by itself takes its pages along, as a crash would in Electron. */
  private loseProcess(): void {
    if (this.session.hasEnded) this.markDestroyed()
    if (this.destroyed) return
    this.opened = undefined
    this.gone = true
    this.worlds.clear()
    this.historyEntries = []
    this.historyIndex = 0
    this.debugger.detach()
    this.abortLoad()
    this.emit('render-process-gone', {}, { reason: 'killed', exitCode: 1 })
  }

  private markDestroyed(): void {
    if (this.destroyed) return
    this.destroyed = true
    this.abortLoad()
    refuseUse(this, [
      'navigationHistory',
      'loadURL',
      'reload',
      'stop',
      'getURL',
      'getUserAgent',
      'setWindowOpenHandler',
      'executeJavaScript',
      'executeJavaScriptInIsolatedWorld',
      'send',
      'focus',
      'isFocused',
      'undo',
      'redo',
      'getZoomFactor',
      'setZoomFactor',
      'setAudioMuted',
      'close',
    ])
    this.emit('destroyed')
  }
}

interface Attached {
  pipe: DevtoolsPipe
  sessionId: string
  /** Ends hearing the page and its frames. */
  stops: (() => void)[]
}

/** A session of its own on the page, so that its domains and the stand-in's never mix. */
class Debugger extends EventEmitter {
  private readonly page: () => Promise<Page>
  private readonly emulateFocus: (emulated: boolean) => void
  private attached: Promise<Attached> | undefined
  /** Whoever hears of the page's dialogs has to answer them. */
  answersDialogs = false

  constructor(page: () => Promise<Page>, emulateFocus: (emulated: boolean) => void) {
    super()
    this.page = page
    this.emulateFocus = emulateFocus
  }

  attach(_protocolVersion?: string): void {
    if (this.attached) throw new Error('Another debugger is already attached to this target')
    this.attached = this.page().then(async ({ pipe, targetId }) => {
      const { sessionId } = (await pipe.send('Target.attachToTarget', { targetId, flatten: true })) as {
        sessionId: string
      }
      const stops: (() => void)[] = []
      // Frames of other origins have sessions of their own, known by their id; the page's own is empty.
      const hear = (heardId: string, toldId: string) =>
        stops.push(
          pipe.listen(heardId, (method, params) => {
            if (method === 'Target.attachedToTarget') hear(String(params.sessionId), String(params.sessionId))
            this.emit('message', {}, method, params, toldId)
          }),
        )
      hear(sessionId, '')
      return { pipe, sessionId, stops }
    })
    this.attached.catch(() => undefined)
  }

  isAttached(): boolean {
    return this.attached !== undefined
  }

  async sendCommand(method: string, params: Params = {}, frameSessionId?: string): Promise<Params> {
    if (!this.attached) throw new Error('No target available')
    if (method === 'Page.enable') this.answersDialogs = true
    if (method === 'Page.disable') this.answersDialogs = false
    if (method === 'Emulation.setFocusEmulationEnabled') this.emulateFocus(params.enabled === true)
    const { pipe, sessionId } = await this.attached
    return pipe.send(method, params, frameSessionId || sessionId)
  }

  detach(): void {
    const attached = this.attached
    this.attached = undefined
    this.answersDialogs = false
    this.emulateFocus(false)
    attached
      ?.then(({ pipe, sessionId, stops }) => {
        for (const stop of stops) stop()
        return pipe.send('Target.detachFromTarget', { sessionId })
      })
      .catch(() => undefined)
    if (attached) this.emit('detach', {}, 'target closed')
  }
}
