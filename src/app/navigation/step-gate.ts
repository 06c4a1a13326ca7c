import { knownPlace, wasAskedFor } from '../../clients/page-history.ts'
import { closeTopLayer, isLayerOpen } from '../../kit/floating/layer-stack.ts'
import { closeDialogs, isModalOpen } from '../../kit/modal-stack.ts'

/** Longer than a busy browser needs for a step through its history. */
const LONGEST_STEP_MS = 5000

const nextTask = () => new Promise<false>((resolve) => setTimeout(() => resolve(false)))

/**
 * The browser's "Back" closes what lies over the page, one layer after the other, and the page stays. Any other step is
 * taken back while a dialog asks about it, and made again once all are closed.
 */
export function createStepGate(lead: () => void, onEnd: () => void) {
  let isAsking = false
  /** Where the window is about to be again. */
  let home: { place: number; reached: () => void } | null = null

  function follow(): void {
    lead()
    onEnd()
  }

  function takeBack(steps: number): Promise<void> {
    return new Promise((resolve) => {
      const wanted = {
        place: knownPlace() - steps,
        reached() {
          if (home === wanted) home = null
          resolve()
        },
      }
      home = wanted
      setTimeout(wanted.reached, LONGEST_STEP_MS)
      history.go(-steps)
    })
  }

  async function closeTop(): Promise<void> {
    isAsking = true
    await Promise.all([closeTopLayer(), takeBack(-1)])
    isAsking = false
    onEnd()
  }

  async function askDialogs(steps: number): Promise<void> {
    isAsking = true
    const closing = closeDialogs()
    const nothingToAsk = await Promise.race([closing, nextTask()])
    const [isClosed] = await Promise.all([closing, !nothingToAsk && takeBack(steps)])
    isAsking = false
    if (nothingToAsk) follow()
    else if (isClosed) history.go(steps)
  }

  function take(steps: number): void {
    const isOwn = wasAskedFor(knownPlace())
    if (home?.place === knownPlace()) home.reached()
    else if (isAsking) {
      // A busy browser may tell of the same step once more, much later.
      if (steps !== 0) void takeBack(steps)
    } else if (steps === -1 && !isOwn && isLayerOpen()) void closeTop()
    // A dialog that lies over a page whose own button leads back has opened since: it is what the button was for.
    else if (steps !== 0 && !isOwn && isModalOpen()) void askDialogs(steps)
    else follow()
  }

  /** While it is under way, the window stands where it won't stay. */
  return { take, isUnderWay: () => isAsking }
}
