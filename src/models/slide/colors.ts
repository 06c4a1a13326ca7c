/** A stored colour: `#rrggbb` in either case. */
export function isColor(value: unknown): value is string {
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value)
}

export function lowerCaseColor(value: unknown): string | null {
  return isColor(value) ? value.toLowerCase() : null
}

/** The first colour that can be drawn, white without one. */
export function firstColor(...colors: unknown[]): string {
  return colors.find(isColor) ?? '#ffffff'
}
