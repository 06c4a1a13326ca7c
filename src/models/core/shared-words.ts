/** How many words two texts share, whatever their order: 0 to 1. */
export function sharedWords(a: string, b: string): number {
  const left = a.split(' ').filter(Boolean)
  const right = b.split(' ').filter(Boolean)
  if (left.length + right.length === 0) return 1
  const open = new Map<string, number>()
  for (const word of left) open.set(word, (open.get(word) ?? 0) + 1)
  let matched = 0
  for (const word of right) {
    const count = open.get(word) ?? 0
    if (count === 0) continue
    open.set(word, count - 1)
    matched++
  }
  return (2 * matched) / (left.length + right.length)
}

/** Whether most of what a slideshow said has made way for something else. */
export const saysOtherThings = (before: string, now: string): boolean => sharedWords(before, now) < 0.5
