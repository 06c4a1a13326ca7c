export function clamp(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value))
}

/** Halves go towards positive infinity, so that the interface and the service round alike. */
export function roundTo(value: number, decimals: number): number {
  const factor = 10 ** decimals
  // Adding zero turns a rounded -0 into 0.
  return Math.round(value * factor) / factor + 0
}

/** Without the noise of binary fractions: 16.1 times 1000 is 16100. */
export function multiplyDecimal(value: number, factor: number): number {
  return Number((value * factor).toPrecision(15))
}

/** A numeric string is no number here. */
export function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}

/** Whether anything can be there so many times: a larger number isn't exact any more. */
export function isCount(value: number): boolean {
  return value >= 0 && value <= Number.MAX_SAFE_INTEGER
}

/** 0 below the lower edge, 1 above the upper one, a soft curve between them. */
export function smoothstep(lowerEdge: number, upperEdge: number, value: number): number {
  const position = clamp((value - lowerEdge) / (upperEdge - lowerEdge), 0, 1)
  return position * position * (3 - 2 * position)
}
