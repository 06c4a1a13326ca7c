/** Red, green and blue from 0 to 255, row by row. */
export interface Picture {
  data: Uint8Array
  width: number
  height: number
}

/** One value per pixel. */
export type Plane = Float32Array

interface Colours {
  width: number
  height: number
  lightness: Plane
  /** Hue and strength of the colour on two axes. They hardly change where a shadow falls. */
  redness: Plane
  yellowness: Plane
}

const lightnessRange = 40

/** Draws a mask that was found on a small picture along the true outlines of a larger one. */
export function refineMask(roughMask: Plane, picture: Picture): Plane {
  // Rounds the steps that enlarging left.
  const mask = blur(roughMask, picture, 3)
  const guide = guideTo(mask, readColours(picture))
  const reach = Math.max(2, Math.round(Math.max(picture.width, picture.height) * 0.006))
  const mean = (plane: Plane) => blur(plane, picture, reach)
  const guideMean = mean(guide)
  const maskMean = mean(mask)
  const both = mean(guide.map((value, pixel) => value * mask[pixel]!))
  const squares = mean(guide.map((value) => value * value))
  const slope = both.map((value, pixel) => {
    const spread = squares[pixel]! - guideMean[pixel]! ** 2
    return (value - guideMean[pixel]! * maskMean[pixel]!) / (spread + 2)
  })
  const slopeMean = mean(slope)
  const offsetMean = mean(maskMean.map((value, pixel) => value - slope[pixel]! * guideMean[pixel]!))
  const outlined = guide.map((value, pixel) => {
    const share = slopeMean[pixel]! * value + offsetMean[pixel]!
    // The outermost pixels still carry the colour of the ground.
    const tight = Math.max(0, Math.min(1, (share - 0.3) / 0.5))
    return tight * tight * (3 - 2 * tight)
  })
  return blur(outlined, picture, 1)
}

/** The mix of lightness and colour that tells the subject from its ground best. */
function guideTo(mask: Plane, { lightness, redness, yellowness }: Colours): Plane {
  const inside = sumOf(mask)
  const weights = [lightness, redness, yellowness].map((plane) => {
    const all = sumOf(plane)
    const own = sumOf(plane.map((value, pixel) => value * mask[pixel]!))
    return own / inside - (all - own) / (mask.length - inside)
  })
  const [light = 0, red = 0, yellow = 0] = weights.map((weight) => weight / (Math.hypot(...weights) + 1e-6))
  return lightness.map((value, pixel) => light * value + red * redness[pixel]! + yellow * yellowness[pixel]!)
}

const sumOf = (plane: Plane) => plane.reduce((sum, value) => sum + value, 0)

function readColours({ data, width, height }: Picture): Colours {
  const linear = Float32Array.from({ length: 256 }, (_, value) => {
    const channel = value / 255
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
  })
  const count = width * height
  const lightness = new Float32Array(count)
  const redness = new Float32Array(count)
  const yellowness = new Float32Array(count)
  for (let pixel = 0; pixel < count; pixel++) {
    const red = linear[data[pixel * 3]!]!
    const green = linear[data[pixel * 3 + 1]!]!
    const blue = linear[data[pixel * 3 + 2]!]!
    // The Oklab colour space.
    const l = Math.cbrt(0.4122214708 * red + 0.5363325363 * green + 0.0514459929 * blue)
    const m = Math.cbrt(0.2119034982 * red + 0.6806995451 * green + 0.1073969566 * blue)
    const s = Math.cbrt(0.0883024619 * red + 0.2817188376 * green + 0.6299787005 * blue)
    const light = 0.2104542553 * l + 0.793617785 * m - 0.0040720468 * s
    const strength = 220 / (light + 0.2)
    lightness[pixel] = lightnessRange * light
    redness[pixel] = strength * (1.9779984951 * l - 2.428592205 * m + 0.4505937099 * s)
    yellowness[pixel] = strength * (0.0259040371 * l + 0.7827717662 * m - 0.808675766 * s)
  }
  return { width, height, lightness, redness, yellowness }
}

interface Size {
  width: number
  height: number
}

/** The mean of a square around each pixel. */
function blur(plane: Plane, { width, height }: Size, reach: number): Plane {
  const alongRows = blurLines(plane, { lines: height, length: width, lineStep: width, step: 1 }, reach)
  return blurLines(alongRows, { lines: width, length: height, lineStep: 1, step: width }, reach)
}

interface Lines {
  lines: number
  length: number
  /** From the start of one line to that of the next. */
  lineStep: number
  step: number
}

function blurLines(plane: Plane, { lines, length, lineStep, step }: Lines, reach: number): Plane {
  const blurred = new Float32Array(plane.length)
  for (let line = 0; line < lines; line++) {
    const start = line * lineStep
    let sum = 0
    for (let end = 0; end < length + reach; end++) {
      if (end < length) sum += plane[start + end * step]!
      const gone = end - 2 * reach - 1
      if (gone >= 0) sum -= plane[start + gone * step]!
      const place = end - reach
      if (place < 0) continue
      const count = Math.min(length - 1, end) - Math.max(0, gone + 1) + 1
      blurred[start + place * step] = sum / count
    }
  }
  return blurred
}
