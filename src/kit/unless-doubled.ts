import type { MouseEvent } from 'react'

/** For a button that comes under the pointer that has just begun or ended something: a double click undoes neither. */
export const unlessDoubled = (press: () => void) => (event: MouseEvent) => {
  if (event.detail < 2) press()
}
