/*
 * Works on a copy of the pixels, so the caller's array is never written. A picture goes on only if
 * its border is almost all background and something else lies within; it is then cropped to that
 * mark. The white still connected to the edge of the crop decides the rest: a little of it is
 * cleared as corners, a lot is kept as the mark's own ground. At the end the result is centred on
 * a square. Pixels are addressed by their number, row by row, and multiplied by 4 to reach their
 * bytes.
 */
import { clamp } from '../core/numbers.ts'

/*
 * Takes the white or clear margin off a brand logo, so that it fills its avatar tile. Works on RGBA
 * pixels, four bytes each, row by row.
 */

export interface TrimmedLogo {
  data: Uint8ClampedArray<ArrayBuffer>
  width: number
  height: number
  /**
   * True whenever a mark was found inside a background border; it is not a comparison of the
   * pixels.
   */
  changed: boolean
  /** "white-page" is a mark on a large white ground, which belongs to it and stays. */
  mode: 'none' | 'trimmed' | 'white-page'
}

interface Image {
  data: Uint8ClampedArray<ArrayBuffer>
  width: number
  height: number
}

function isClear({ data }: Image, pixel: number): boolean {
  return data[pixel * 4 + 3]! < 24
}

/**
 * Wants a light and nearly grey colour: 240, 240, 250 passes, while 240, 240, 255 has a spread of
 * 15 and counts as part of the mark.
 */
function isWhite({ data }: Image, pixel: number): boolean {
  const at = pixel * 4
  const darkest = Math.min(data[at]!, data[at + 1]!, data[at + 2]!)
  const brightest = Math.max(data[at]!, data[at + 1]!, data[at + 2]!)
  return data[at + 3]! >= 24 && darkest >= 236 && brightest - darkest <= 14
}

function isBackground(image: Image, pixel: number): boolean {
  return isClear(image, pixel) || isWhite(image, pixel)
}

/**
 * The side columns leave out the first and last row, so corners are not counted twice. In a
 * picture one row high each pixel is listed twice, which leaves the share of background the same.
 */
function borderPixels({ width, height }: Image): number[] {
  const pixels: number[] = []
  for (let x = 0; x < width; x++) pixels.push(x, (height - 1) * width + x)
  for (let y = 1; y < height - 1; y++) pixels.push(y * width, y * width + width - 1)
  return pixels
}

/** The image without the rows and columns that hold nothing but background. */
function cropToMark(image: Image): Image | null {
  // These starting values lie outside the image, so the first mark pixel replaces all four. If
  // right is still -1 after the loops, there was no mark.
  let [left, top, right, bottom] = [image.width, image.height, -1, -1]
  for (let y = 0; y < image.height; y++) {
    for (let x = 0; x < image.width; x++) {
      if (isBackground(image, y * image.width + x)) continue
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = y
    }
  }
  if (right < 0) return null
  const crop = blankImage(right - left + 1, bottom - top + 1, 0)
  for (let y = 0; y < crop.height; y++) {
    const start = ((top + y) * image.width + left) * 4
    crop.data.set(image.data.subarray(start, start + crop.width * 4), y * crop.width * 4)
  }
  return crop
}

/**
 * The byte fills all four channels: 0 gives clear pixels, 255 opaque white.
 */
function blankImage(width: number, height: number, byte: number): Image {
  return { data: new Uint8ClampedArray(width * height * 4).fill(byte), width, height }
}

/** Marks the white that is connected to the border, moving straight only. */
function markOuterWhite(image: Image): { marks: Uint8Array; count: number } {
  const { width, height } = image
  const marks = new Uint8Array(width * height)
  const open: number[] = []
  let count = 0
  // A pixel is marked before it is put on the stack, so it gets there once at most and the loop
  // ends. White enclosed by the mark, as inside a letter, is not reached.
  const visit = (pixel: number) => {
    if (marks[pixel] || !isWhite(image, pixel)) return
    marks[pixel] = 1
    count++
    open.push(pixel)
  }
  borderPixels(image).forEach(visit)
  for (let pixel = open.pop(); pixel !== undefined; pixel = open.pop()) {
    const x = pixel % width
    // The checks on x keep a step to the side from landing in the neighbouring row, whose pixel
    // numbers follow on directly.
    if (x > 0) visit(pixel - 1)
    if (x < width - 1) visit(pixel + 1)
    if (pixel >= width) visit(pixel - width)
    if (pixel < width * (height - 1)) visit(pixel + width)
  }
  return { marks, count }
}

/** Whether a marked pixel lies within two pixels in both directions. */
function isNearMark(marks: Uint8Array, { width, height }: Image, pixel: number): boolean {
  const x = pixel % width
  const y = (pixel - x) / width
  for (let row = Math.max(0, y - 2); row <= Math.min(height - 1, y + 2); row++) {
    for (let column = Math.max(0, x - 2); column <= Math.min(width - 1, x + 2); column++) {
      if (marks[row * width + column]) return true
    }
  }
  return false
}

/** Clears the marked corners and takes their white out of the soft edge beside them. */
function clearCorners(image: Image, marks: Uint8Array): void {
  const { data } = image
  for (let pixel = 0; pixel < marks.length; pixel++) {
    const at = pixel * 4
    // Pixels are changed in place, which does not disturb later ones: the search for neighbours
    // reads the marks, not the colours.
    if (marks[pixel]) {
      data[at + 3] = 0
      continue
    }
    if (!isNearMark(marks, image, pixel)) continue
    const darkest = Math.min(data[at]!, data[at + 1]!, data[at + 2]!)
    // Estimates how much of the pixel is mark rather than white: a darkest channel of 165 or less
    // gives 1 and leaves it alone, 255 gives 0, and 200 gives 55/90.
    const share = clamp((255 - darkest) / 90, 0, 1)
    if (share === 1) continue
    // At 0 there is no colour to recover, and the division below would fail; such a pixel only
    // loses its alpha.
    if (share > 0) {
      for (let channel = at; channel < at + 3; channel++) {
        // Undoes the blend with white: the darkest channel comes out at 165, and a channel of 255
        // stays 255.
        data[channel] = Math.round((data[channel]! - (1 - share) * 255) / share)
      }
    }
    data[at + 3] = Math.round(data[at + 3]! * share)
  }
}

function padToSquare(image: Image, side: number, byte: number): Image {
  const square = blankImage(side, side, byte)
  // The side must be no shorter than the image. An odd remainder goes to the right and bottom.
  const left = Math.floor((side - image.width) / 2)
  const top = Math.floor((side - image.height) / 2)
  for (let y = 0; y < image.height; y++) {
    const row = image.data.subarray(y * image.width * 4, (y + 1) * image.width * 4)
    square.data.set(row, ((top + y) * side + left) * 4)
  }
  return square
}

export function trimLogoPixels(pixels: ArrayLike<number>, width: number, height: number): TrimmedLogo {
  const image: Image = { data: new Uint8ClampedArray(pixels), width, height }
  const unchanged: TrimmedLogo = { ...image, changed: false, mode: 'none' }
  if (!width || !height || pixels.length < width * height * 4) return unchanged

  const border = borderPixels(image)
  const background = border.filter((pixel) => isBackground(image, pixel)).length
  // One tenth of the border may belong to the mark: with 40 border pixels, 36 must be background.
  if (background < border.length * 0.9) return unchanged
  const crop = cropToMark(image)
  if (!crop) return unchanged

  const { marks, count } = markOuterWhite(crop)
  const isWhitePage = count > marks.length * 0.3
  const hasClearPixel = marks.some((_, pixel) => isClear(crop, pixel))
  if (!isWhitePage && count > 0) clearCorners(crop, marks)

  const longer = Math.max(crop.width, crop.height)
  // A white page that also has clear pixels gets neither the extra margin nor white filling, only
  // clear padding.
  const onWhite = isWhitePage && !hasClearPixel
  // A longer side of 10 becomes 12, one pixel of white at each end.
  const side = onWhite ? longer + Math.round(0.16 * longer) : longer
  const isSquare = side === crop.width && side === crop.height
  const trimmed = isSquare ? crop : padToSquare(crop, side, onWhite ? 255 : 0)
  return { ...trimmed, changed: true, mode: isWhitePage ? 'white-page' : 'trimmed' }
}
