import type { MouseEvent } from 'react'
import { pressCount } from './stray-presses.ts'

/** For a button that becomes another one as soon as it is pressed, in the same element: a double click means the first alone. */
export const unlessDoubled = (press: () => void) => (event: MouseEvent) => {
  if (pressCount(event) < 2) press()
}

/** For a button that adds or removes one thing: a double click means one, and whoever goes on pressing means more. */
export const unlessSecond = (press: () => void) => (event: MouseEvent) => {
  if (pressCount(event) !== 2) press()
}
