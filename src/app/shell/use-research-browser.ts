import { useCallback, useEffect, useState } from 'react'
import { desktopBridge, runsInDesktop } from '../../clients/desktop-bridge.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import type { BrowserState } from '../../models/bridge/desktop-bridge.ts'
import { isRecord } from '../../models/core/json.ts'

const VISIBLE_POLL_MS = 1000
const HIDDEN_POLL_MS = 5000
const START_ADDRESS = 'https://www.tiktok.com/'
const UNREACHABLE = 'Der Recherche-Browser ist gerade nicht erreichbar. Öffne ihn erneut.'

export interface ResearchBrowser {
  state: Partial<BrowserState>
  /** German text of the last failure, or empty. */
  error: string
  open: () => void
  run: (action: 'goBack' | 'goForward' | 'reload' | 'closeBrowser') => void
}

/** Undefined outside the desktop program. Every change of page closes the browser again. */
export function useResearchBrowser(page: string): ResearchBrowser | undefined {
  const [state, setState] = useState<Partial<BrowserState>>({})
  const [failure, setFailure] = useState('')

  useEffect(() => (runsInDesktop() ? followBrowser(setState) : undefined), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of page is what closes it
  useEffect(() => {
    setFailure('')
    if (runsInDesktop())
      desktopBridge()
        ?.closeBrowser?.()
        .catch(() => {})
  }, [page])

  const act = useCallback(async (action: () => Promise<unknown> | undefined) => {
    setFailure('')
    try {
      const answer = await action()
      if (isRecord(answer) && 'browserVisible' in answer) setState(answer)
    } catch (error) {
      setFailure((error instanceof Error && error.message) || UNREACHABLE)
    }
  }, [])

  if (!runsInDesktop()) return undefined
  return {
    state,
    error: failure || (state.browserVisible && state.error) || '',
    open: () =>
      void act(() =>
        desktopBridge()?.openBrowser?.(state.url || START_ADDRESS, { workspaceId: activeWorkspaceId() }),
      ),
    run: (action) => void act(() => desktopBridge()?.[action]?.()),
  }
}

/** Reads the browser's state again and again, often while it shows, and at once when the program reports a change. */
function followBrowser(onState: (state: BrowserState) => void): () => void {
  let ended = false
  let reading = false
  let delayMs = HIDDEN_POLL_MS
  let timer: ReturnType<typeof setTimeout> | undefined

  async function read(): Promise<void> {
    clearTimeout(timer)
    if (ended || reading || document.hidden) return
    reading = true
    try {
      const state = await desktopBridge()?.getState?.()
      if (state && !ended) {
        onState(state)
        delayMs = state.browserVisible ? VISIBLE_POLL_MS : HIDDEN_POLL_MS
      }
    } catch {
      // The last state stays; the next read follows.
    } finally {
      reading = false
    }
    if (!ended && !document.hidden) timer = setTimeout(read, delayMs)
  }

  const readNow = () => void read()
  const endEvents = desktopBridge()?.onBrowserStateChanged?.(readNow)
  document.addEventListener('visibilitychange', readNow)
  readNow()
  return () => {
    ended = true
    clearTimeout(timer)
    endEvents?.()
    document.removeEventListener('visibilitychange', readNow)
  }
}
