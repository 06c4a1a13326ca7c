/** For strict readers: they refuse everything when a single emoji in it was cut in two. */
export function strictJson(value: unknown): string {
  return JSON.stringify(value, (_key, part) => (typeof part === 'string' ? part.toWellFormed() : part))
}
