import { runsInDesktop } from '../../clients/desktop-bridge.ts'
import { addCatcher, knownPlace, leaveCatcher, standsOnCatcher } from '../../clients/page-history.ts'
import { isLayerOpen, subscribeLayers } from '../../kit/floating/layer-stack.ts'

/** Whoever leads elsewhere from a layer does so at once. */
const CALM_MS = 300

/**
 * "Back" closes what lies over the page, also where no page came before: there, an entry of its own catches the step.
 * It goes with the last layer, else the next step would do nothing.
 */
export function createBackCatcher(page: () => string, isStepUnderWay: () => boolean) {
  let calm = 0
  let leaving: (() => void) | null = null

  function look(calmMs = CALM_MS): void {
    clearTimeout(calm)
    // The desktop program takes the step itself.
    if (leaving || isStepUnderWay() || runsInDesktop()) return
    if (isLayerOpen()) addCatcher(page())
    else if (standsOnCatcher()) {
      calm = window.setTimeout(() => {
        // A page that opened meanwhile stands here now.
        if (!standsOnCatcher()) return
        leaving = leaveCatcher()
      }, calmMs)
    }
  }

  const endLayers = subscribeLayers(() => look())
  return {
    /** Once a step has ended where it leads to. */
    look,
    /** True when the step was this one's own, and nobody's wish. */
    arrived(): boolean {
      // The step ends on the first entry. Any other one is somebody's wish, who was faster.
      if (!leaving || knownPlace() !== 0) return false
      leaving()
      leaving = null
      look()
      return true
    },
    end(): void {
      clearTimeout(calm)
      endLayers()
    },
  }
}
