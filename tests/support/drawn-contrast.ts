/*
 * Measures how readable the texts of a slide are from its drawn pixels. The slide is drawn twice,
 * the second time with its letters in another colour, and the pixels that differ are the letters.
 * Whatever did not change counts as ground, and the ground close to letters is compared with the
 * text's colour. Each text with letters or digits gets one ratio, taken near the bad end of its
 * range.
 */
import { contrastRatio, relativeLuminance } from '../../src/models/design-check/contrast.ts'
import { slideTextItems } from '../../src/models/design-check/text-items.ts'
import type { Slide } from '../../src/models/slide/slide-types.ts'
import { drawSlide } from '../../src/render/slide-renderer.ts'

const [WIDTH, HEIGHT] = [432, 540]
/** How far around a letter its ground is looked at, in pixels. */
const REACH = 3
/** Of the pixels around the letters, this share may be harder to read. */
const TOLERATED = 0.1

async function pixelsOf(slide: Slide): Promise<Uint8ClampedArray> {
  const canvas = new OffscreenCanvas(1, 1)
  // The scale is 432 / 1080 = 0.4, so the pixel limits in this module refer to the reduced
  // drawing.
  await drawSlide(canvas, slide, 0, 2, 'photo', '', '', 'en', { scale: WIDTH / 1080 })
  return canvas.getContext('2d')!.getImageData(0, 0, WIDTH, HEIGHT).data
}

/** The same letters in a colour that no template uses. */
function recoloured(slide: Slide): Slide {
  const color = '#00ff00'
  // Strips inline colours: `[[#ff0000|word]]` becomes `word`. Left in, they would give those
  // letters the same colour in both drawings, and they would be taken for ground.
  const plain = (text: string) => text.replace(/\[\[#[^|]+\|([^\]]+)\]\]/g, '$1')
  return {
    ...slide,
    title: plain(slide.title),
    body: plain(slide.body),
    design: { ...slide.design, titleColor: color, bodyColor: color },
    layers: slide.layers.map((layer) => (layer.type === 'text' ? { ...layer, color } : layer)),
  }
}

/**
 * Kept across slides; a luminance depends on the colour alone, so entries do not go stale.
 */
const luminances = new Map<number, number>()

/** Photos and gradients have far fewer colours than pixels. */
function luminanceAt(pixels: Uint8ClampedArray, at: number): number {
  const color = (pixels[at * 4]! << 16) | (pixels[at * 4 + 1]! << 8) | pixels[at * 4 + 2]!
  const known = luminances.get(color)
  if (known !== undefined) return known
  // Padding keeps the leading zeros: pure blue is `ff` in hex and must become `#0000ff`.
  const luminance = relativeLuminance(`#${color.toString(16).padStart(6, '0')}`)!
  luminances.set(color, luminance)
  return luminance
}

export interface DrawnContrast {
  id: string
  text: string
  ratio: number
}

/** How well each text of a slide stands out from what is drawn around its letters, outlines and boxes included. */
export async function drawnContrasts(slide: Slide): Promise<DrawnContrast[]> {
  const [shown, marked] = await Promise.all([pixelsOf(slide), pixelsOf(recoloured(slide))])
  const isLetter = new Uint8Array(WIDTH * HEIGHT)
  for (let at = 0; at < isLetter.length; at++) {
    let change = 0
    for (let part = at * 4; part < at * 4 + 3; part++) change += Math.abs(shown[part]! - marked[part]!)
    // White turned to green changes by 255 + 255 = 510. An edge pixel that is one fiftieth letter
    // changes by about 10 and still counts as ground.
    if (change > 12) isLetter[at] = 1
  }
  return slideTextItems(slide).flatMap((item) => {
    const { box, color } = item
    // A text of symbols alone, such as an arrow, is not measured.
    if (!box || !/\p{L}|\p{N}/u.test(item.text)) return []
    const ink = relativeLuminance(color)!
    const ratios: number[] = []
    // The box is given in shares of the slide. The margin of 0.02 is about 9 pixels here, and the
    // clamping keeps the area inside the drawing.
    const [left, right] = [
      Math.max(0, Math.floor((box.x - 0.02) * WIDTH)),
      Math.min(WIDTH, Math.ceil((box.x + box.width + 0.02) * WIDTH)),
    ]
    const [top, bottom] = [
      Math.max(0, Math.floor((box.y - 0.01) * HEIGHT)),
      Math.min(HEIGHT, Math.ceil((box.y + box.height + 0.01) * HEIGHT)),
    ]
    for (let y = top; y < bottom; y++) {
      for (let x = left; x < right; x++) {
        const at = y * WIDTH + x
        if (isLetter[at]) continue
        let isNear = false
        // Looks left, right, up and down, not diagonally, and stops at the first letter pixel.
        for (let step = 1; step <= REACH && !isNear; step++) {
          isNear =
            isLetter[at - step] === 1 ||
            isLetter[at + step] === 1 ||
            isLetter[at - step * WIDTH] === 1 ||
            isLetter[at + step * WIDTH] === 1
        }
        if (isNear) ratios.push(contrastRatio(ink, luminanceAt(shown, at))!)
      }
    }
    ratios.sort((a, b) => a - b)
    // With 200 ratios this is index 20: the 20 lowest are tolerated and the next one counts. With
    // fewer than ten it is the lowest. Without any, the text is left out of the result.
    const ratio = ratios[Math.floor(ratios.length * TOLERATED)]
    return ratio === undefined ? [] : [{ id: item.id, text: item.text, ratio }]
  })
}
