import type { MouseEvent } from 'react'

/** For a button that comes under the pointer that has just pressed another: a double click means the first alone. */
export const unlessDoubled = (press: () => void) => (event: MouseEvent) => {
  if (event.detail < 2) press()
}
