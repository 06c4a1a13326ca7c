/** A colour as websites write it, as `#rrggbb`. Names and everything else are none. */
export function normalizeHex(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : ''
  if (/^#[0-9a-f]{3}$/.test(text)) return text.replace(/[0-9a-f]/g, '$&$&')
  if (/^#(?:[0-9a-f]{6}|[0-9a-f]{8})$/.test(text)) return text.slice(0, 7)
  const [, ...channels] = /^rgba?\(\s*(\d{1,3})[\s,]+(\d{1,3})[\s,]+(\d{1,3})(?!\d|%|\.)/.exec(text) ?? []
  return channels.length === 3 ? hexOf(channels.map(Number)) : null
}

export function hexOf(channels: readonly number[]): string {
  const pair = (channel: number) => Math.min(255, Math.round(channel)).toString(16).padStart(2, '0')
  return `#${channels.map(pair).join('')}`
}

function channelsOf(color: string): number[] {
  return [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16))
}

/** Black, white and greys say nothing about a brand. */
export function isBrandColor(color: string): boolean {
  const channels = channelsOf(color)
  const [darkest, brightest] = [Math.min(...channels), Math.max(...channels)]
  return brightest >= 28 && darkest <= 232 && brightest - darkest >= 24
}

const fewestSteps = 48

/** Without colours that the eye takes for an earlier one. */
export function distinctColors(colors: readonly string[]): string[] {
  const kept: string[] = []
  for (const color of colors) {
    const channels = channelsOf(color)
    const isNew = kept.every((other) => {
      const steps = channelsOf(other).map((channel, index) => Math.abs(channel - channels[index]!))
      return steps.reduce((sum, step) => sum + step, 0) >= fewestSteps
    })
    if (isNew) kept.push(color)
  }
  return kept
}
