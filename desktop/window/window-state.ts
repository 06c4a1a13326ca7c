import type { BaseWindow, Rectangle } from 'electron'
import { isRecord } from '../../src/models/core/json.ts'
import { clamp } from '../../src/models/core/numbers.ts'
import { readJson, saveJsonNow } from '../files/saved-json.ts'

export const SMALLEST_WINDOW = { width: 900, height: 600 }
const FIRST_WINDOW = { width: 1440, height: 920 }
const SAVE_DELAY_MS = 250

export interface WindowState extends Rectangle {
  maximized: boolean
}

export async function readWindowState(file: string): Promise<WindowState | undefined> {
  const saved = await readJson(file).catch(() => undefined)
  if (!isRecord(saved)) return undefined
  const { x, y, width, height, maximized } = saved
  const areNumbers = [x, y, width, height].every(Number.isFinite)
  return areNumbers ? ({ x, y, width, height, maximized: maximized === true } as WindowState) : undefined
}

interface Screen {
  displays: readonly { workArea: Rectangle }[]
  primary: { workArea: Rectangle } | undefined
}

/** Where the window opens: where it was, moved and cut so that a display that is still there shows all of it. */
export function safeWindowBounds(
  saved: Partial<Rectangle> = {},
  { displays, primary }: Screen,
): Partial<Rectangle> & { width: number; height: number } {
  const { x = 0, y = 0 } = saved
  const holds = ({ workArea: area }: { workArea: Rectangle }) =>
    x >= area.x && x < area.x + area.width && y >= area.y && y < area.y + area.height
  const area = (displays.find(holds) ?? primary ?? displays[0])?.workArea
  if (!area) return FIRST_WINDOW
  const width = clamp(saved.width ?? FIRST_WINDOW.width, SMALLEST_WINDOW.width, area.width)
  const height = clamp(saved.height ?? FIRST_WINDOW.height, SMALLEST_WINDOW.height, area.height)
  return {
    x: clamp(x, area.x, area.x + area.width - width),
    y: clamp(y, area.y, area.y + area.height - height),
    width,
    height,
  }
}

/** Remembers size and place of the window, a moment after each change and when it closes. */
export function followWindowState(window: BaseWindow, file: string): void {
  let timer: NodeJS.Timeout | undefined

  function saveNow(): void {
    clearTimeout(timer)
    if (window.isDestroyed()) return
    const maximized = window.isMaximized()
    const { x, y, width, height } = maximized ? window.getNormalBounds() : window.getBounds()
    try {
      saveJsonNow(file, { x, y, width, height, maximized } satisfies WindowState)
    } catch {
      // The disk is full or read-only.
    }
  }

  const saveSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(saveNow, SAVE_DELAY_MS)
  }
  window.on('resize', saveSoon)
  window.on('move', saveSoon)
  window.on('maximize', saveSoon)
  window.on('unmaximize', saveSoon)
  // Never put off the closing for it: a Mac that is being shut down would take that for a refusal and stay on.
  window.on('close', saveNow)
}
