import { historyPosition, recordPage } from '../../clients/page-history.ts'
import { isPhoneLayout } from '../../kit/floating/media-queries.ts'
import { isModalOpen, subscribeModals } from '../../kit/modal-stack.ts'
import { recordOf } from '../../models/core/json.ts'

/** Whoever leads elsewhere from a dialog does so at once. */
const CALM_MS = 300

/**
 * On a phone, the gesture that closes a dialog would leave the app where no page came before. An entry of its own
 * catches it there, and goes with the last dialog: else the next gesture would do nothing.
 */
export function createGestureCatcher(page: () => string) {
  let calm = 0
  /** The gesture itself steps off it, and back while a dialog asks. */
  let isThere = false
  let isLeaving = false
  const standsOnIt = () => recordOf(history.state).catchesGesture === true

  function leaveSoon(): void {
    clearTimeout(calm)
    if (isModalOpen() || !standsOnIt()) return
    calm = window.setTimeout(() => {
      isLeaving = true
      history.back()
    }, CALM_MS)
  }

  const endModals = subscribeModals(() => {
    leaveSoon()
    if (!isModalOpen() || isThere || !isPhoneLayout() || historyPosition().canBack) return
    recordPage(page(), { hash: location.hash })
    history.replaceState({ ...history.state, catchesGesture: true }, '')
    isThere = true
  })
  return {
    /** After each step through the history. True when it was this one's own, and nobody's wish. */
    arrived(): boolean {
      const isOwn = isLeaving && !standsOnIt()
      isLeaving = false
      if (!isModalOpen()) isThere = standsOnIt()
      leaveSoon()
      return isOwn
    },
    end(): void {
      clearTimeout(calm)
      endModals()
    },
  }
}
