/**
 * When a draft changed. After a clock was set back, new work must not look older than what it replaces: open windows
 * would miss it.
 */
export function changeTime(now: string, previous: unknown): string {
  const before = Date.parse(String(previous))
  return before >= Date.parse(now) ? new Date(before + 1).toISOString() : now
}
