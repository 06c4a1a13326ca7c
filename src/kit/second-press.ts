import { NEXT_TAP_PX, type Press, presses } from './stray-presses.ts'

/** Whoever saw nothing happen presses again after a moment. */
const AGAIN_MS = 1500

/** The press that another control got at the place of this one a moment ago. */
function pressBefore(): Press | undefined {
  const [press, ...earlier] = presses
  if (!press || performance.now() - press.at > AGAIN_MS) return
  const isHere = ({ x, y }: Press) => Math.hypot(press.x - x, press.y - y) < NEXT_TAP_PX
  return earlier.find(
    (each) => press.at - each.at < AGAIN_MS && isHere(each) && each.control !== press.control,
  )
}

/** For what a press brings in right where it was made, and must not be chosen unseen: whether this one does so. */
export const isUnseen = (): boolean => pressBefore() !== undefined

/** For the buttons of a list whose rows move up once they are done: whether this one was meant for the row before. */
export const isForRowBefore = (): boolean => {
  const before = pressBefore()
  return before !== undefined && before.label === presses[0]?.label
}
