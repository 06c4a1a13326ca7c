export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}

/** Halves go towards positive infinity, so that the interface and the service round alike. */
export function roundTo(value: number, decimals: number): number {
  const factor = 10 ** decimals
  // Adding zero turns a rounded -0 into 0.
  return Math.round(value * factor) / factor + 0
}

/** A numeric string is no number here. */
export function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}
