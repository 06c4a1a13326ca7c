/** A title such as "#3 Lissabon": the rank is drawn apart, only the rest is fitted as the title. */
export function rankTitle(title: unknown): { rank: string; rest: string } | null {
  const match = typeof title === 'string' ? /^#([1-9]\d?)\s+([^\n]+)$/.exec(title) : null
  return match ? { rank: match[1]!, rest: match[2]! } : null
}
