import { EventEmitter } from 'node:events'
import { copyFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { desk } from './desk.ts'
import { refusableEvent } from './event.ts'
import { DevtoolsPipe, type Params } from './pipe.ts'
import { program } from './program.ts'

interface Attached {
  sessionId: string
  targetInfo: { targetId: string; openerId?: string; type: string }
}

/** The running browser of one partition. */
export interface PartitionBrowser {
  pipe: DevtoolsPipe
  /** Tells its login store from others in the same browser. */
  store: Params
  /** Opens a page that waits for its set-up: its script runs only after `Runtime.runIfWaitingForDebugger`. */
  openPage(store?: Params): Promise<{ targetId: string; sessionId: string }>
}

type PermissionRequestHandler = (
  contents: unknown,
  permission: string,
  callback: (granted: boolean) => void,
  details: unknown,
) => void
type PermissionCheckHandler = (
  contents: unknown,
  permission: string,
  origin: string,
  details: unknown,
) => boolean

// Permissions that a page can ask for, as Chromium and as Electron name them.
const permissions = [
  ['geolocation', 'geolocation'],
  ['notifications', 'notifications'],
  ['audioCapture', 'media'],
  ['videoCapture', 'media'],
  ['clipboardReadWrite', 'clipboard-read'],
  ['storageAccess', 'storage-access'],
  ['topLevelStorageAccess', 'top-level-storage-access'],
] as const

/** Starts a browser whose pages wait for their set-up, and which opens no others. */
async function startBrowser(folder: string): Promise<Pick<PartitionBrowser, 'pipe' | 'openPage'>> {
  const pipe = new DevtoolsPipe(folder)
  const attached = new Map<string, string>()
  const waiting = new Map<string, (sessionId: string) => void>()
  const ours = new Set<string>()
  let opening = 0

  const closePopup = (targetId: string, sessionId: string) => {
    // Sent without waiting between: closing a paused popup alone would hang its opener.
    pipe.send('Fetch.enable', {}, sessionId).catch(() => undefined)
    pipe.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => undefined)
    pipe.send('Target.closeTarget', { targetId }).catch(() => undefined)
  }

  pipe.listen('', (method, params) => {
    if (method !== 'Target.attachedToTarget') return
    const { sessionId, targetInfo } = params as unknown as Attached
    const { targetId, openerId } = targetInfo
    attached.set(targetId, sessionId)
    waiting.get(targetId)?.(sessionId)
    if (openerId) closePopup(targetId, sessionId)
    else if (opening === 0 && !ours.has(targetId)) {
      pipe.send('Runtime.runIfWaitingForDebugger', {}, sessionId).catch(() => undefined)
    }
  })
  await pipe.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: 'page' }],
  })
  return {
    pipe,
    async openPage(store) {
      opening++
      const { targetId } = (await pipe.send('Target.createTarget', { url: 'about:blank', ...store })) as {
        targetId: string
      }
      ours.add(targetId)
      const known = attached.get(targetId)
      const sessionId = known ?? (await new Promise<string>((resolve) => waiting.set(targetId, resolve)))
      waiting.delete(targetId)
      opening--
      return { targetId, sessionId }
    },
  }
}

class Cookies {
  private readonly owner: Session

  constructor(owner: Session) {
    this.owner = owner
  }

  async get({ domain }: { domain?: string }): Promise<Params[]> {
    const { pipe, store } = await this.owner.browser()
    const { cookies } = (await pipe.send('Storage.getCookies', store)) as {
      cookies: { domain: string; expires: number }[]
    }
    const wanted = domain?.replace(/^\./, '')
    const matching = cookies.filter((cookie) => {
      const own = cookie.domain.replace(/^\./, '')
      return !wanted || own === wanted || own.endsWith(`.${wanted}`)
    })
    // A cookie that ends with the session has no date.
    return matching.map(({ expires, ...cookie }) =>
      expires > 0 ? { ...cookie, expirationDate: expires } : cookie,
    )
  }
}

/** One login store: a data directory with a browser of its own, or a part of the main browser that is forgotten with it. */
export class Session extends EventEmitter {
  readonly cookies: Cookies = new Cookies(this)
  private readonly partition: string
  private running: Promise<PartitionBrowser> | undefined
  private checkPermission: PermissionCheckHandler | null = null
  /** True once the program has ended the browser. */
  hasEnded = false

  constructor(partition: string) {
    super()
    this.partition = partition
  }

  browser(): Promise<PartitionBrowser> {
    this.running ??= this.start()
    return this.running
  }

  setPermissionRequestHandler(_handler: PermissionRequestHandler | null): void {
    // Everything is denied before a page could ask.
  }

  setPermissionCheckHandler(handler: PermissionCheckHandler | null): void {
    this.checkPermission = handler
  }

  async clearCache(): Promise<void> {
    const { pipe, openPage } = await this.browser()
    const { sessionId, targetId } = await openPage()
    await pipe.send('Network.clearBrowserCache', {}, sessionId)
    await pipe.send('Target.closeTarget', { targetId })
  }

  async clearCodeCaches(_options: { urls?: string[] }): Promise<void> {}

  async clearStorageData(): Promise<void> {
    const { pipe, store, openPage } = await this.browser()
    await pipe.send('Storage.clearCookies', store)
    const { sessionId, targetId } = await openPage()
    await pipe.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' }, sessionId)
    await pipe.send('Target.closeTarget', { targetId })
  }

  /** Asks the check handler what a page that has just loaded may use, as Electron would on each use. */
  async applyPermissions(origin: string, contents: unknown): Promise<void> {
    const { pipe, store } = await this.browser()
    await Promise.all(
      permissions.map(([name, electronName]) => {
        const granted = this.checkPermission?.(contents, electronName, origin, {
          requestingUrl: origin,
          isMainFrame: true,
        })
        const setting = granted ? 'granted' : 'denied'
        return pipe
          .send('Browser.setPermission', { permission: { name }, setting, origin, ...store })
          .catch(() => undefined)
      }),
    )
  }

  /** Ends the browser in order, so that no cookie of the last seconds is lost. */
  async end(): Promise<void> {
    this.hasEnded = true
    if (!this.running) return
    const { pipe } = await this.running
    await pipe.send('Browser.close').catch(() => undefined)
    await pipe.exited
  }

  private async start(): Promise<PartitionBrowser> {
    const name = this.partition.replace(/^persist:/, '')
    const hasBrowser = name === '' || (name !== this.partition && program.keepsLogins)
    const folder = join(
      program.path('userData'),
      name ? join('Partitions', encodeURIComponent(name)) : 'Default',
    )
    const { pipe, openPage } = hasBrowser
      ? await startBrowser(folder)
      : await session.defaultSession.browser()
    pipe.exited.then(() => {
      // One that ends by itself is started again with the next page.
      if (!this.hasEnded) this.running = undefined
    })
    const store = hasBrowser ? {} : await pipe.send('Target.createBrowserContext')
    // Each hears of its own downloads alone.
    const { sessionId } = (await pipe.send('Target.attachToBrowserTarget')) as { sessionId: string }
    pipe.listen(sessionId, (method, params) => {
      if (method.startsWith('Browser.download')) this.trackDownload(method, params, pipe)
    })
    this.downloadDir = join(folder, 'unfinished-downloads')
    const downloads = { behavior: 'allowAndName', downloadPath: this.downloadDir, eventsEnabled: true }
    await pipe.send('Browser.setDownloadBehavior', { ...downloads, ...store }, sessionId)
    if (!hasBrowser && !program.isolatesSites) {
      // An empty page that stays open keeps the process for all that follow: starting one costs more than most pages.
      const kept = await openPage(store)
      await pipe.send('Runtime.runIfWaitingForDebugger', {}, kept.sessionId)
    }
    return { pipe, store, openPage: (other = store) => openPage(other) }
  }

  private downloadDir = ''
  private readonly downloads = new Map<string, DownloadItem>()

  private trackDownload(method: string, params: Params, pipe: DevtoolsPipe): void {
    const guid = String(params.guid)
    if (method === 'Browser.downloadWillBegin') {
      const item = new DownloadItem(String(params.url), String(params.suggestedFilename))
      const event = refusableEvent()
      this.emit('will-download', event, item, undefined)
      if (event.defaultPrevented || desk.savePath === null)
        pipe.send('Browser.cancelDownload', { guid }).catch(() => undefined)
      this.downloads.set(guid, item)
    }
    const item = this.downloads.get(guid)
    if (method !== 'Browser.downloadProgress' || !item || params.state === 'inProgress') return
    this.downloads.delete(guid)
    if (params.state !== 'completed' || desk.savePath === null) {
      item.emit('done', {}, 'cancelled')
      return
    }
    const received = join(this.downloadDir, guid)
    try {
      copyFileSync(received, desk.savePath)
      item.emit('done', {}, 'completed')
    } catch {
      // Its disk is full, or gone. What comes from a server could be asked for once more.
      item.emit(item.getURL().startsWith('http') ? 'updated' : 'done', {}, 'interrupted')
    }
    rmSync(received, { force: true })
  }
}

class DownloadItem extends EventEmitter {
  saveDialogOptions: object = {}
  private readonly address: string
  private readonly filename: string

  constructor(address: string, filename: string) {
    super()
    this.address = address
    this.filename = filename
  }

  getURL(): string {
    return this.address
  }

  getFilename(): string {
    return this.filename
  }

  cancel(): void {
    this.emit('done', {}, 'cancelled')
  }

  setSaveDialogOptions(options: object): void {
    this.saveDialogOptions = options
  }
}

const sessions = new Map<string, Session>()

export const session = {
  fromPartition(partition: string): Session {
    program.requireReady()
    const known = sessions.get(partition) ?? new Session(partition)
    sessions.set(partition, known)
    return known
  },
  get defaultSession(): Session {
    return session.fromPartition('')
  },
}

export async function endSessions(): Promise<void> {
  await Promise.all([...sessions.values()].map((known) => known.end()))
}
