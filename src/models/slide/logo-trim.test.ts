/*
 * Draws tiny logos as rows of letters and checks which of the three modes each ends in, with its
 * size and transparency. The letters are chosen to fall on either side of the colour limits in the
 * trimming code.
 */
import { describe, expect, test } from 'vitest'
import { trimLogoPixels } from './logo-trim.ts'

/**
 * The edge colour's darkest channel is 200, too dark to count as white but light enough to be
 * taken for a blend with it.
 */
const COLORS: Record<string, number[]> = {
  '.': [255, 255, 255, 0],
  w: [255, 255, 255, 255],
  b: [20, 40, 200, 255],
  // White blended into a blue edge.
  e: [200, 210, 240, 255],
}

/** One character per pixel: `.` clear, `w` white, `b` blue, `e` a soft edge. */
function logo(rows: string[]): [number[], number, number] {
  return [rows.flatMap((row) => [...row].flatMap((pixel) => COLORS[pixel]!)), rows[0]!.length, rows.length]
}

/**
 * Keeps each fourth byte, the alpha, and splits the list into rows of the given width.
 */
function alphas({ data, width }: { data: ArrayLike<number>; width: number }): number[][] {
  const alpha = Array.from(data).filter((_, index) => index % 4 === 3)
  return Array.from({ length: alpha.length / width }, (_, row) => alpha.slice(row * width, (row + 1) * width))
}

describe('a logo', () => {
  test('without a margin, or with nothing on it, stays as it is', () => {
    // Each case stops at another point: one white pixel in a border of four is too little, a
    // picture of background alone has no mark, a size of zero holds nothing, and three bytes are
    // short of one pixel.
    const unchanged = [logo(['bb', 'bw']), logo(['ww', '..']), [[], 0, 0], [[1, 2, 3], 1, 1]] as const
    for (const [pixels, width, height] of unchanged) {
      const trimmed = trimLogoPixels(pixels, width, height)
      expect(trimmed).toMatchObject({ changed: false, mode: 'none', width, height })
      expect(Array.from(trimmed.data)).toEqual(pixels)
    }
  })

  test('with a clear margin is cut to its mark and centred on a clear square', () => {
    const trimmed = trimLogoPixels(...logo(['.....', '.bbb.', '.....']))
    expect(trimmed).toMatchObject({ changed: true, mode: 'trimmed', width: 3, height: 3 })
    expect(alphas(trimmed)).toEqual([
      [0, 0, 0],
      [255, 255, 255],
      [0, 0, 0],
    ])
  })

  test('with round corners on white loses the white, its soft edge too', () => {
    const rows = [
      'wwwwwwwwww',
      'wwebbbbeww',
      'webbbbbbew',
      ...Array(4).fill('wbbbbbbbbw'),
      'webbbbbbew',
      'wwebbbbeww',
      'wwwwwwwwww',
    ]
    // The crop is 8 by 8 with one white pixel in each corner, 4 of 64, so the corners are cleared.
    // The edge pixel keeps 55/90 of its alpha, 156, and its 200 becomes 165 once the white is
    // taken out.
    const trimmed = trimLogoPixels(...logo(rows))
    expect(trimmed).toMatchObject({ mode: 'trimmed', width: 8, height: 8 })
    expect(alphas(trimmed)[0]).toEqual([0, 156, 255, 255, 255, 255, 156, 0])
    expect(Array.from(trimmed.data.slice(4, 7))).toEqual([165, 181, 230])
  })

  test('on a large white ground keeps it, with a white margin', () => {
    // The crop to the blue dots is 10 by 3 and 25 of its 30 pixels are white, so the ground stays.
    // The side grows from 10 by 16 percent, rounded to 2.
    const word = ['wwwwwwwwwwww', 'wbwwwwwwwwbw', 'wwwwwwbwwwww', 'wbwwwwwwwwbw', 'wwwwwwwwwwww']
    const trimmed = trimLogoPixels(...logo(word))
    expect(trimmed).toMatchObject({ mode: 'white-page', width: 12, height: 12 })
    expect(new Set(alphas(trimmed).flat())).toEqual(new Set([255]))
  })
})
