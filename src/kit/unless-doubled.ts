import type { MouseEvent } from 'react'

/** For a button that appears under the pointer that has just begun something: a double click ends nothing again. */
export const unlessDoubled = (press: () => void) => (event: MouseEvent) => {
  if (event.detail < 2) press()
}
