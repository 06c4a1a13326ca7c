import { useEffect, useEffectEvent } from 'react'
import {
  AUTOPILOT_CHECK_EVENT,
  AUTOPILOT_EVENT,
  type AutopilotEvent,
  autopilotRunnerApi,
} from '../../clients/autopilot-client.ts'
import { desktopBridge, runsInDesktop } from '../../clients/desktop-bridge.ts'
import { WORKSPACE_CHANGED } from '../../clients/workspace-scope.ts'
import { randomUuid } from '../../models/core/random-uuid.ts'

const FIRST_PASS_MS = 8000
const NEXT_PASS_MS = 60_000
const SOON_MS = 500

const RUNNER_KEY = 'radarez:autopilot-runner'
let ownId = ''

/** A window that is reloaded, or opens another brand, goes on with what it has begun. Any other one waits for it. */
function windowRunnerId(): string {
  if (ownId) return ownId
  ownId = sessionStorage.getItem(RUNNER_KEY) ?? `ap-${randomUuid()}`
  // A window that is opened from this one gets a copy of its storage.
  sessionStorage.removeItem(RUNNER_KEY)
  window.addEventListener('pagehide', () => sessionStorage.setItem(RUNNER_KEY, ownId))
  return ownId
}

interface AutopilotRunnerOptions {
  enabled: boolean
  onEvent: (event: AutopilotEvent) => void
}

/** Plans what automations have made, while the desktop program is open. */
export function useAutopilotRunner({ enabled, onEvent }: AutopilotRunnerOptions): void {
  const tell = useEffectEvent(onEvent)
  useEffect(() => {
    if (!enabled || !runsInDesktop() || !desktopBridge()?.publishPublication) return
    const runnerId = windowRunnerId()
    let live = true
    let running = false
    /** Somebody waits for an answer since then. */
    let askedAt: string | undefined
    let timer: ReturnType<typeof setTimeout> | undefined
    const announce = (event: AutopilotEvent) => {
      tell(event)
      window.dispatchEvent(new CustomEvent(AUTOPILOT_EVENT, { detail: event }))
    }
    async function pass(): Promise<void> {
      running = true
      try {
        // Drawing slides is a part of it, which a page without automations never needs.
        const { runAutopilotPass } = await import('./autopilot-pass.ts')
        const { ran } = await runAutopilotPass({
          api: autopilotRunnerApi,
          desktop: desktopBridge(),
          runnerId,
          askedAt,
          onEvent: announce,
          isCancelled: () => !live,
        })
        running = false
        // One draft at a time, but all of them.
        if (ran && askedAt) return plan(SOON_MS)
      } catch {
        // The work list stays with the service: the next pass reads it again.
      }
      running = false
      plan(NEXT_PASS_MS)
    }
    function plan(delayMs: number): void {
      clearTimeout(timer)
      if (live) timer = setTimeout(pass, delayMs)
    }
    const soon = () => {
      if (!running && !document.hidden) plan(SOON_MS)
    }
    const soonAll = () => {
      askedAt = new Date().toISOString()
      soon()
    }
    plan(FIRST_PASS_MS)
    document.addEventListener('visibilitychange', soon)
    window.addEventListener(AUTOPILOT_CHECK_EVENT, soonAll)
    // Its requests end at once, which is no failure.
    const leave = () => {
      live = false
    }
    window.addEventListener(WORKSPACE_CHANGED, leave)
    return () => {
      leave()
      clearTimeout(timer)
      window.removeEventListener(WORKSPACE_CHANGED, leave)
      document.removeEventListener('visibilitychange', soon)
      window.removeEventListener(AUTOPILOT_CHECK_EVENT, soonAll)
    }
  }, [enabled])
}
