/*
 * Checks the crop arithmetic on one photo and frame, where the height sets the scale: 1350 / 1000
 * is 1.35, more than 1080 / 2000. At zoom 1 the photo can therefore move sideways only.
 */
import { expect, test } from 'vitest'
import {
  clampCrop,
  cropFromFocal,
  cropWindow,
  imageFrame,
  imagePlacementInFrame,
  normalizeCrop,
  panCrop,
  zoomCrop,
} from './photo-crop.ts'

// A wide photo in the full frame of a slide: only its middle 800 pixels show.
const SIZES = [2000, 1000, 1080, 1350] as const
const CENTER = { x: 0.5, y: 0.5, zoom: 1 }

/**
 * Rounding removes floating-point noise, and adding 0 turns -0 into 0, which toEqual tells apart.
 */
function rounded(values: object): Record<string, number> {
  return Object.fromEntries(Object.entries(values).map(([key, value]) => [key, Number(value.toFixed(6)) + 0]))
}

test('a stored crop is brought into range, anything else is no crop', () => {
  expect(normalizeCrop({ x: 1.2, y: -0.1, zoom: 7, tilt: 3 })).toEqual({ x: 1, y: 0, zoom: 5 })
  expect(normalizeCrop({ x: 0.123456, y: 0.5, zoom: 0.5 })).toEqual({ x: 0.1235, y: 0.5, zoom: 1 })
  for (const value of [null, 'crop', [], { x: '0.5', y: 0.5, zoom: 1 }, { x: 0.5, y: 0.5 }])
    expect(normalizeCrop(value)).toBeNull()
})

test('the window fills the frame and never leaves the image', () => {
  expect(rounded(cropWindow(...SIZES, null))).toEqual({ sx: 600, sy: 0, sw: 800, sh: 1000, scale: 1.35 })
  expect(cropWindow(...SIZES, cropFromFocal('left')).sx).toBe(0)
  expect(rounded(cropWindow(...SIZES, { ...CENTER, zoom: 2 }))).toEqual({
    sx: 800,
    sy: 250,
    sw: 400,
    sh: 500,
    scale: 2.7,
  })
  // A centre at 0.05 would put the window 300 pixels outside, so it moves to 400 of 2000.
  expect(clampCrop({ x: 0.05, y: 0.5, zoom: 1 }, ...SIZES)).toEqual({ x: 0.2, y: 0.5, zoom: 1 })
})

test('dragging moves the photo with the pointer', () => {
  // 135 frame pixels are 100 image pixels, or 0.05 of the width; the centre moves against the
  // pointer.
  expect(panCrop(CENTER, 135, 0, ...SIZES)).toEqual({ x: 0.45, y: 0.5, zoom: 1 })
})

test('zooming keeps the point under the pointer', () => {
  expect(zoomCrop(CENTER, 2, ...SIZES)).toEqual({ x: 0.5, y: 0.5, zoom: 2 })
  // The window's corner stays at 600, 0 while its size halves to 400 by 500, so the centre lands
  // on 800, 250.
  expect(zoomCrop(CENTER, 2, ...SIZES, { ax: 0, ay: 0 })).toEqual({ x: 0.4, y: 0.25, zoom: 2 })
  expect(zoomCrop({ ...CENTER, zoom: 4 }, 2, ...SIZES).zoom).toBe(5)
})

test('the whole image is known around its frame', () => {
  expect(rounded(imagePlacementInFrame(...SIZES, CENTER))).toEqual({
    left: -0.75,
    top: 0,
    width: 2.5,
    height: 1,
  })
  expect(imageFrame('right')).toEqual({ x: 610 / 1080, y: 0, width: 470 / 1080, height: 1 })
  // 'constructor' is a name that plain objects inherit; it must not pass for a placement.
  expect([imageFrame('none'), imageFrame('constructor')]).toEqual([null, null])
})
