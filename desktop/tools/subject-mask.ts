// Finds the subject of a photo without any learned model: what differs in colour from the edges of the picture
// and is set off from them by an outline.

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

/** Differences of colour beyond this say nothing more. */
const clearDifference = 14
const lightnessRange = 40
const rounds = 5

/** How much each pixel belongs to the subject, from 0 to 1. Null when nothing stands out. */
export function findSubject(picture: Picture): Plane | null {
  const colours = readColours(picture)
  const salience = measureSalience(colours)
  const threshold = Math.max(0.6 * splitInTwo(salience), 0.3 * clearDifference)
  const bins = countBins(colours)
  const outlines = weighOutlines(colours)
  let mask: Plane = salience.map((value) => (value > threshold ? 1 : 0))
  for (let round = 0; round < rounds; round++) {
    const subject = colourShares(bins, mask)
    const ground = colourShares(
      bins,
      mask.map((value) => 1 - value),
    )
    const cost = salience.map((value, pixel) => {
      const bin = bins[pixel]!
      const byColour = Math.log((ground[bin]! + 1e-5) / (subject[bin]! + 1e-5))
      const byPlace = (1.2 * (threshold - value)) / threshold
      return 0.25 * (0.4 * within(byColour, 4) + within(byPlace, 1.5))
    })
    mask = smoothSplit(cost, outlines, picture)
  }
  const subject = keepMainShapes(closeGaps(mask, picture), salience, picture, threshold)
  return isConvincing(subject, salience, colours) ? subject : null
}

/** Whether there is a subject at all, and not just a shadow or one side of a soft gradient. */
function isConvincing(mask: Plane, salience: Plane, colours: Colours): boolean {
  const area = sumOf(mask)
  const share = area / mask.length
  if (share < 0.004 || share > 0.92) return false
  const meanSalience = sumOf(mask.map((value, pixel) => value * salience[pixel]!)) / area
  return meanSalience > 0.18 * clearDifference && contrastAcrossOutline(mask, colours) > 3
}

function contrastAcrossOutline(mask: Plane, colours: Colours): number {
  const { width } = colours
  const span = 4
  const isInside = (pixel: number) => mask[pixel]! > 0.5
  let sum = 0
  let count = 0
  for (let pixel = 0; pixel < mask.length - span * width; pixel++) {
    if (pixel % width >= width - span) continue
    for (const other of [pixel + span, pixel + span * width]) {
      if (isInside(pixel) === isInside(other)) continue
      sum += differenceBetween(colours, pixel, other)
      count++
    }
  }
  return count > 0 ? sum / count : 0
}

const sumOf = (plane: Plane) => plane.reduce((sum, value) => sum + value, 0)

const within = (value: number, limit: number) => Math.max(-limit, Math.min(limit, value))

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

function measureSalience(colours: Colours): Plane {
  const { width, height } = colours
  const fromEdges = differenceFromEdges(colours)
  const outlined = crossedOutlines(colours)
  return fromEdges.map((difference, pixel) => {
    const value =
      0.8 * Math.min(difference, clearDifference) + 0.4 * Math.min(outlined[pixel]!, clearDifference)
    const x = ((pixel % width) / width - 0.5) / 0.42
    const y = (Math.floor(pixel / width) / height - 0.55) / 0.42
    // People put what they photograph into the middle.
    return value * (0.35 + 0.65 * Math.exp(-(x * x + y * y) / 2))
  })
}

type Colour = [lightness: number, redness: number, yellowness: number]

/** How far each pixel's colour is from all that its row and column show at the edges of the picture. */
function differenceFromEdges({ width, height, lightness, redness, yellowness }: Colours): Plane {
  const depth = Math.max(2, Math.round(Math.min(width, height) * 0.015))
  const meanOf = (left: number, top: number, right: number, bottom: number): Colour => {
    const mean: Colour = [0, 0, 0]
    let count = 0
    for (let y = Math.max(0, top); y < Math.min(height, bottom); y++) {
      for (let x = Math.max(0, left); x < Math.min(width, right); x++) {
        const pixel = y * width + x
        mean[0] += lightness[pixel]!
        mean[1] += redness[pixel]!
        mean[2] += yellowness[pixel]!
        count++
      }
    }
    return mean.map((sum) => sum / count) as Colour
  }
  const rows = Array.from({ length: height }, (_, y) => [
    meanOf(0, y - 2, depth, y + 3),
    meanOf(width - depth, y - 2, width, y + 3),
  ])
  const columns = Array.from({ length: width }, (_, x) => [
    meanOf(x - 2, 0, x + 3, depth),
    // A subject often stands on the lower edge, but seldom in its corners.
    ...(x < width * 0.2 || x > width * 0.8 ? [meanOf(x - 2, height - depth, x + 3, height)] : []),
  ])
  const reach = Math.round(height * 0.03)
  const around = (edges: readonly Colour[][]) =>
    edges.map((_, index) => edges.slice(Math.max(0, index - reach), index + reach + 1).flat())
  const besideRow = around(rows)
  const besideColumn = around(columns)
  const leastOf = (pixel: number, edges: readonly Colour[]) => {
    const light = lightness[pixel]!
    let least = Number.POSITIVE_INFINITY
    // Neighbouring samples are nearly the same, so every third will do.
    for (let index = 0; index < edges.length; index += 3) {
      const [edgeLight, edgeRed, edgeYellow] = edges[index]!
      const lighter = (light - edgeLight) * shadowDoubt(light / (edgeLight + 1e-3))
      const redder = redness[pixel]! - edgeRed
      const yellower = yellowness[pixel]! - edgeYellow
      least = Math.min(least, lighter * lighter + redder * redder + yellower * yellower)
    }
    return least
  }
  return lightness.map((_, pixel) => {
    const ofRow = leastOf(pixel, besideRow[Math.floor(pixel / width)]!)
    return Math.sqrt(Math.min(ofRow, leastOf(pixel, besideColumn[pixel % width]!)))
  })
}

/** What is only somewhat darker is more likely the ground in a shadow than something else. */
function shadowDoubt(ratio: number): number {
  if (ratio >= 1) return 1
  return 1 - 0.7 * Math.max(0, Math.min(1, (ratio - 0.5) / 0.2))
}

/** How strong the outlines are that lie between each pixel and the edges of the picture, on the easiest way. */
function crossedOutlines(colours: Colours): Plane {
  const { width, height } = colours
  const soft = 1.5
  const distance = new Float32Array(width * height).fill(Number.POSITIVE_INFINITY)
  const reachFrom = (pixel: number, neighbour: number) => {
    const way = distance[neighbour]! + Math.max(0, differenceBetween(colours, pixel, neighbour) - soft)
    if (way < distance[pixel]!) distance[pixel] = way
  }
  const sweep = (isDown: boolean, isRight: boolean) => {
    for (let row = 0; row < height; row++) {
      const y = isDown ? row : height - 1 - row
      for (let column = 0; column < width; column++) {
        const x = isRight ? column : width - 1 - column
        const pixel = y * width + x
        if (x === 0 || y === 0 || x === width - 1 || y === height - 1) distance[pixel] = 0
        else {
          reachFrom(pixel, isRight ? pixel - 1 : pixel + 1)
          reachFrom(pixel, isDown ? pixel - width : pixel + width)
        }
      }
    }
  }
  for (let round = 0; round < 3; round++) {
    sweep(true, true)
    sweep(false, false)
    sweep(true, false)
    sweep(false, true)
  }
  return distance
}

function differenceBetween({ lightness, redness, yellowness }: Colours, a: number, b: number): number {
  return Math.hypot(lightness[a]! - lightness[b]!, redness[a]! - redness[b]!, yellowness[a]! - yellowness[b]!)
}

/** The value that parts the plane best into low and high ones. */
function splitInTwo(plane: Plane): number {
  const highest = plane.reduce((a, b) => Math.max(a, b), 1e-6)
  const counts = new Float64Array(256)
  for (const value of plane) counts[Math.min(255, Math.floor((value / highest) * 255))]!++
  const total = counts.reduce((sum, count, level) => sum + count * level, 0)
  let below = 0
  let sumBelow = 0
  let best = { spread: 0, level: 0 }
  counts.forEach((count, level) => {
    below += count
    sumBelow += count * level
    const above = plane.length - below
    if (below === 0 || above === 0) return
    const spread = below * above * (sumBelow / below - (total - sumBelow) / above) ** 2
    if (spread > best.spread) best = { spread, level }
  })
  return ((best.level + 0.5) / 255) * highest
}

const levels = 20

/** Similar colours share a number. */
function countBins({ lightness, redness, yellowness }: Colours): Int32Array {
  const level = (value: number, from: number, to: number) =>
    Math.max(0, Math.min(levels - 1, Math.floor(((value - from) / (to - from)) * levels)))
  return Int32Array.from(
    lightness,
    (light, pixel) =>
      (level(light, 0, lightnessRange) * levels + level(redness[pixel]!, -40, 50)) * levels +
      level(yellowness[pixel]!, -50, 50),
  )
}

/** How common each colour is where the mask lies, its neighbours counted in. */
function colourShares(bins: Int32Array, mask: Plane): Plane {
  let shares = new Float32Array(levels ** 3)
  let total = 1e-6
  mask.forEach((weight, pixel) => {
    shares[bins[pixel]!]! += weight
    total += weight
  })
  for (const stride of [1, levels, levels ** 2]) {
    shares = shares.map((share, bin) => {
      const level = Math.floor(bin / stride) % levels
      const lower = level > 0 ? shares[bin - stride]! : share
      const upper = level < levels - 1 ? shares[bin + stride]! : share
      return (2 * share + lower + upper) / 4
    })
  }
  return shares.map((share) => share / total)
}

/** Where the mask may end: cheap on outlines, dear on even ground. */
function weighOutlines(colours: Colours): Plane {
  const { width, height, lightness } = colours
  const steps = lightness.map((_, pixel) => {
    const right = pixel % width < width - 1 ? differenceBetween(colours, pixel, pixel + 1) : 0
    const below = pixel < width * (height - 1) ? differenceBetween(colours, pixel, pixel + width) : 0
    return right ** 2 + below ** 2
  })
  const mean = sumOf(steps) / steps.length
  return steps.map((step) => 0.06 + Math.exp(-step / (2 * mean + 1e-6)))
}

/** The mask with the least cost inside and the shortest, best placed outline, found step by step. */
function smoothSplit(cost: Plane, outlines: Plane, { width, height }: Picture): Plane {
  const mask = cost.map((value) => (value < 0 ? 1 : 0))
  const ahead = Float32Array.from(mask)
  const flowX = new Float32Array(mask.length)
  const flowY = new Float32Array(mask.length)
  const pace = 0.35
  for (let step = 0; step < 120; step++) {
    for (let y = 0, pixel = 0; y < height; y++) {
      for (let x = 0; x < width; x++, pixel++) {
        const here = ahead[pixel]!
        const toRight = flowX[pixel]! + (x < width - 1 ? pace * (ahead[pixel + 1]! - here) : 0)
        const toBelow = flowY[pixel]! + (y < height - 1 ? pace * (ahead[pixel + width]! - here) : 0)
        const excess = Math.max(1, Math.sqrt(toRight * toRight + toBelow * toBelow) / outlines[pixel]!)
        flowX[pixel] = toRight / excess
        flowY[pixel] = toBelow / excess
      }
    }
    for (let y = 0, pixel = 0; y < height; y++) {
      for (let x = 0; x < width; x++, pixel++) {
        const gainX = flowX[pixel]! - (x > 0 ? flowX[pixel - 1]! : 0)
        const gainY = flowY[pixel]! - (y > 0 ? flowY[pixel - width]! : 0)
        const before = mask[pixel]!
        const value = Math.max(0, Math.min(1, before + pace * (gainX + gainY - cost[pixel]!)))
        ahead[pixel] = 2 * value - before
        mask[pixel] = value
      }
    }
  }
  return mask
}

/** Joins what only a thin line parts, such as the print on a cup. */
function closeGaps(mask: Plane, { width, height }: Picture): Plane {
  const reach = Math.max(1, Math.round(Math.max(width, height) * 0.008))
  const wide = blur(mask, { width, height }, reach).map((value) => (value > 0.02 ? 1 : 0))
  const closed = blur(wide, { width, height }, reach).map((value) => (value > 0.98 ? 1 : 0))
  return mask.map((value, pixel) => Math.max(value, closed[pixel]!))
}

/** Fills small holes and drops what lies about beside the subject. */
function keepMainShapes(mask: Plane, salience: Plane, { width }: Picture, threshold: number): Plane {
  const kept = Float32Array.from(mask)
  const weigh = (shape: number[]) => shape.reduce((sum, pixel) => sum + salience[pixel]!, 0)
  const isInside = mask.map((value) => (value > 0.5 ? 1 : 0))
  const area = sumOf(isInside)
  for (const hole of findShapes(isInside, 0, width)) {
    const isOpen = hole.some((pixel) => {
      const x = pixel % width
      return x === 0 || x === width - 1 || pixel < width || pixel >= mask.length - width
    })
    const isFilled = hole.length < area * 0.01 || weigh(hole) / hole.length > threshold / 2
    if (!isOpen && isFilled) for (const pixel of hole) kept[pixel] = 1
  }
  const shapes = findShapes(isInside, 1, width).map((shape) => ({ shape, weight: weigh(shape) }))
  const heaviest = shapes.reduce((most, { weight }) => Math.max(most, weight), 0)
  for (const { shape, weight } of shapes) {
    if (weight < heaviest * 0.15) for (const pixel of shape) kept[pixel] = 0
  }
  return kept
}

/** The pixels of every connected shape that has this value. */
function findShapes(plane: Plane, value: 0 | 1, width: number): number[][] {
  const seen = plane.map((other) => (other === value ? 0 : 1))
  const shapes: number[][] = []
  for (let start = seen.indexOf(0); start >= 0; start = seen.indexOf(0, start)) {
    const shape = [start]
    seen[start] = 1
    // Grows while it is walked through.
    for (const pixel of shape) {
      const x = pixel % width
      const neighbours = [
        x > 0 ? pixel - 1 : -1,
        x < width - 1 ? pixel + 1 : -1,
        pixel - width,
        pixel + width,
      ]
      for (const neighbour of neighbours) {
        if (seen[neighbour] !== 0) continue
        seen[neighbour] = 1
        shape.push(neighbour)
      }
    }
    shapes.push(shape)
  }
  return shapes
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
