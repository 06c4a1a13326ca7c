import { knownPlace } from '../../clients/page-history.ts'
import { isPhoneLayout } from '../../kit/floating/media-queries.ts'
import { closeDialogs, closeTopDialog, isModalOpen } from '../../kit/modal-stack.ts'

/** Longer than a busy browser needs for a step through its history. */
const LONGEST_STEP_MS = 5000

const nextTask = () => new Promise<false>((resolve) => setTimeout(() => resolve(false)))

/**
 * A step through the history is taken back while a dialog asks about it, and made again once all are closed. On a phone
 * it is the gesture that closes them, one by one.
 */
export function createStepGate(follow: () => void): (steps: number) => void {
  let isAsking = false
  /** Where the window is about to be again. */
  let home: { place: number; reached: () => void } | null = null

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

  async function askDialogs(steps: number): Promise<void> {
    isAsking = true
    const isGesture = steps < 0 && isPhoneLayout()
    const closing = isGesture ? closeTopDialog() : closeDialogs()
    const nothingToAsk = !isGesture && (await Promise.race([closing, nextTask()]))
    const [isClosed] = await Promise.all([closing, !nothingToAsk && takeBack(steps)])
    isAsking = false
    if (nothingToAsk) follow()
    else if (isClosed && !isGesture) history.go(steps)
  }

  return (steps) => {
    if (home?.place === knownPlace()) home.reached()
    else if (isAsking) {
      // A busy browser may tell of the same step once more, much later.
      if (steps !== 0) void takeBack(steps)
    } else if (steps !== 0 && isModalOpen()) void askDialogs(steps)
    else follow()
  }
}
