import sharp from 'sharp'
import { expect, test } from 'vitest'
import { findSubject, type Picture } from './subject-mask.ts'

const width = 240
const height = 300

async function draw(shapes: string): Promise<Picture> {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <defs><linearGradient id="wall" x2="0.3" y2="1"><stop stop-color="#d8cbb8"/><stop offset="1" stop-color="#a8977f"/></linearGradient>
    <filter id="soft"><feGaussianBlur stdDeviation="3"/></filter></defs>
    <rect width="100%" height="100%" fill="url(#wall)"/>${shapes}</svg>`
  const data = await sharp(Buffer.from(svg)).removeAlpha().raw().toBuffer()
  return { data, width, height }
}

/** The share that two masks have in common of all that either covers. */
function overlap(mask: Float32Array, truth: Picture): number {
  let both = 0
  let either = 0
  mask.forEach((value, pixel) => {
    const isSubject = truth.data[pixel * 3] === 0
    if (value > 0.5 && isSubject) both++
    if (value > 0.5 || isSubject) either++
  })
  return both / either
}

const cup = (body: string, print: string) => `
  <path d="M80 110 H160 L152 210 H88 Z" fill="${body}"/>
  <path d="M158 130 a24 24 0 0 1 -4 50" fill="none" stroke="${body}" stroke-width="9"/>
  <circle cx="118" cy="160" r="10" fill="${print}"/>`
const shadow = '<ellipse cx="150" cy="212" rx="70" ry="12" fill="#6d6152" opacity="0.5" filter="url(#soft)"/>'

test('a subject is cut out whole, without its shadow', async () => {
  const truth = await draw(cup('#000000', '#000000'))
  for (const [body, print] of [
    ['#b3372c', '#ffffff'],
    ['#20262e', '#d8cbb8'],
    ['#fbfbfb', '#3c78b4'],
  ] as const) {
    const mask = findSubject(await draw(shadow + cup(body, print)))
    expect(mask && overlap(mask, truth), body).toBeGreaterThan(0.88)
  }
})

test('an empty wall and a mere shadow on it have no subject', async () => {
  expect(findSubject(await draw(''))).toBeNull()
  expect(findSubject(await draw(shadow))).toBeNull()
})
