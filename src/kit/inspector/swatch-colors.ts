import { isColor } from '../../models/slide/colors.ts'

/** `#rrggbb` in lower case from six or three digits, with or without "#"; null for anything else. */
export function parseHexColor(text: string): string | null {
  const digits = text.trim().replace(/^#/, '').toLowerCase()
  if (/^[0-9a-f]{6}$/.test(digits)) return `#${digits}`
  if (/^[0-9a-f]{3}$/.test(digits)) return `#${[...digits].map((digit) => digit + digit).join('')}`
  return null
}

const nearness = 36
const mostSwatches = 7

function areNear(a: string, b: string): boolean {
  const difference = [1, 3, 5].map((at) =>
    Math.abs(Number.parseInt(a.slice(at, at + 2), 16) - Number.parseInt(b.slice(at, at + 2), 16)),
  )
  return difference.reduce((sum, part) => sum + part) < nearness
}

/** A slide's colours to pick from: a white, a near-black, then whatever looks different. */
export function colorSwatches(colors: readonly unknown[] = []): string[] {
  const own = [...new Set(colors.filter(isColor).map((color) => color.toLowerCase()))]
  const swatches = ['#ffffff', '#111111'].map((base) => own.find((color) => areNear(color, base)) ?? base)
  for (const color of own) if (!swatches.some((swatch) => areNear(swatch, color))) swatches.push(color)
  return swatches.slice(0, mostSwatches)
}
