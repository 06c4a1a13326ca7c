/** Any value as text; absent values, and records that refuse to become text, give the empty text. */
export function textForm(value: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined || value === null) return ''
  try {
    return String(value)
  } catch {
    return ''
  }
}
