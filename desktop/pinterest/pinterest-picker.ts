import { setTimeout as wait } from 'node:timers/promises'
import { type BaseWindow, BrowserWindow } from 'electron'
import { clamp } from '../../src/models/core/numbers.ts'
import {
  isLoginUrl,
  isPinterestUrl,
  isShortLink,
  normalizeBoardUrl,
  searchUrl,
} from '../../src/models/pinterest/pinterest-address.ts'
import {
  type PageReport,
  type PictureSearch,
  type Pin,
  pageResult,
} from '../../src/models/pinterest/pinterest-dom.ts'
import { fence } from '../accounts/account-views.ts'
import { chromeUserAgent } from '../accounts/browser-identity.ts'
import { withinTime } from '../bounded.ts'
import type { PicturePicker } from '../parts.ts'
import { UNSEEN_PAGE } from '../window/page-tools.ts'
import { COLLECTOR_SOURCE } from './pin-collector.ts'

const COLLECTOR_WORLD = 998
const LAST_PAGE = 7
const SETTLE_MS = 1600
/** How often a page that shows nothing new is read: a slow connection brings its pictures later. */
const MOST_READS = 5
const KEPT_MS = 10 * 60_000
const LOAD_LIMIT_MS = 30_000
const READ_LIMIT_MS = 15_000
const NO_BOARD = 'Das ist kein Pinterest-Board-Link.'
const UNREACHABLE = 'Pinterest ist gerade nicht erreichbar. Prüfe deine Internetverbindung.'
const SCROLL = 'scrollBy(0, Math.round(innerHeight * 1.6))'

interface PickerOptions {
  /** The hidden window ends with this one: it must not keep the program alive. */
  owner: BaseWindow
  /** Where the brand is signed in to the picture platform: the research view may have been another one's since. */
  partition(workspaceId: string): Promise<string>
  settleMs?: number
  keptMs?: number
}

/** Reads the pictures of a search or a board, a screen at a time, only when the user asks. */
export function createPinterestPicker(options: PickerOptions): PicturePicker {
  const { owner, partition, settleMs = SETTLE_MS, keptMs = KEPT_MS } = options
  let hidden: { window: BrowserWindow; partition: string } | undefined
  /** The loaded page, and what the user has seen of it. */
  let current: { target: string; pins: Pin[] } | undefined
  let lastSearch: Promise<unknown> = Promise.resolve()
  let newest: object | undefined
  let closing: NodeJS.Timeout | undefined

  function dispose(): void {
    if (hidden && !hidden.window.isDestroyed()) hidden.window.destroy()
    hidden = undefined
    current = undefined
  }
  owner.on('closed', dispose)

  function pageOf(wanted: string): Electron.WebContents {
    // What was still waiting would open another one, for nobody.
    if (owner.isDestroyed()) throw new Error(UNREACHABLE)
    if (hidden?.partition !== wanted || hidden.window.isDestroyed()) {
      dispose()
      hidden = { window: openHiddenWindow(wanted), partition: wanted }
    }
    return hidden.window.webContents
  }

  /** Its page goes on playing videos for nobody, and many people never quit the program. */
  function closeLater(): void {
    closing = setTimeout(dispose, keptMs).unref()
  }

  async function searchNow(request: Parameters<PicturePicker['search']>[0]) {
    const { query, boardUrl, page, workspaceId } = request
    clearTimeout(closing)
    const isShort = isShortLink(boardUrl)
    const target = isShort ? boardUrl : boardUrl ? normalizeBoardUrl(boardUrl) : searchUrl(query)
    if (!target) throw new Error(NO_BOARD)
    const contents = pageOf(await partition(workspaceId))
    const run = (code: string) =>
      reached(contents.executeJavaScriptInIsolatedWorld(COLLECTOR_WORLD, [{ code }]), READ_LIMIT_MS)

    const index = clamp(Math.trunc(page), 0, LAST_PAGE)
    let shown = index > 0 && current?.target === target ? current : undefined
    if (shown) await run(SCROLL)
    else {
      // Only a page that has come can be scrolled later.
      current = undefined
      const userAgent = chromeUserAgent(contents.getUserAgent(), process.versions.chrome)
      await reached(contents.loadURL(target, { userAgent }), LOAD_LIMIT_MS)
      const end = contents.getURL()
      if (isShort && !normalizeBoardUrl(end) && !isLoginUrl(end)) throw new Error(NO_BOARD)
      shown = { target, pins: [] }
      current = shown
    }
    const read = async () => {
      await wait(settleMs)
      return pageResult((await run(COLLECTOR_SOURCE)) as PageReport, shown.pins)
    }
    let result = await read()
    // Whoever already looks for something else doesn't wait for it.
    const isAwaited = () => newest === request && result.pins.length === 0 && !result.needsLogin
    for (let reads = 1; reads < MOST_READS && isAwaited(); reads++) result = await read()
    const { pins, needsLogin, limited } = result
    shown.pins.push(...pins)
    const more = !needsLogin && index < LAST_PAGE && pins.length > 0
    return { pins, needsLogin, limited, more }
  }

  return {
    search(request) {
      newest = request
      const search: Promise<PictureSearch> = lastSearch.then(() => searchNow(request))
      lastSearch = search.catch(() => {}).then(closeLater)
      return search
    },
  }
}

/** What the browser says of a connection that fails is for no person to read. */
async function reached<T>(page: Promise<T>, limitMs: number): Promise<T> {
  try {
    return await withinTime(page, limitMs, UNREACHABLE)
  } catch (cause) {
    throw new Error(UNREACHABLE, { cause })
  }
}

function openHiddenWindow(partition: string): BrowserWindow {
  const window = new BrowserWindow({
    show: false,
    width: 1280,
    height: 2400,
    webPreferences: {
      partition,
      offscreen: true,
      ...UNSEEN_PAGE,
    },
  })
  fence(window.webContents, (address) => isPinterestUrl(address) || isShortLink(address))
  return window
}
