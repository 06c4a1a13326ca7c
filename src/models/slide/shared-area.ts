import type { Frame } from './slide-types.ts'

/** How wide and how high two frames overlap; 0 where they lie apart. */
export function sharedArea(a: Frame, b: Frame): { width: number; height: number } {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return { width: Math.max(0, width), height: Math.max(0, height) }
}
