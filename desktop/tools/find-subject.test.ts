import sharp from 'sharp'
import { expect, test } from 'vitest'
import { findSubject, SUBJECT_SIDE } from './find-subject.ts'

const photos = {
  wall: () => draw('#cbbda6'),
  night: () => draw('#101418'),
}
const draw = (colour: string) =>
  sharp({ create: { width: 400, height: 500, channels: 3, background: colour } })
    .png()
    .toBuffer()

const bottle = `<svg xmlns="http://www.w3.org/2000/svg" width="400" height="500">
  <rect width="400" height="500" fill="#d8cbb8"/>
  <path d="M150 200 q0-30 30-40 v-50 h40 v50 q30 10 30 40 v200 h-100 z" fill="#2b4a3a"/>
  <rect x="160" y="250" width="80" height="80" fill="#f5efe2"/>
</svg>`

test('a subject is found whole, with what is printed on it', async () => {
  const mask = await findSubject(Buffer.from(bottle))
  const at = (x: number, y: number) =>
    mask?.[Math.round((y / 500) * SUBJECT_SIDE) * SUBJECT_SIDE + Math.round((x / 400) * SUBJECT_SIDE)]
  expect(at(200, 220)).toBeGreaterThan(0.8)
  expect(at(200, 290)).toBeGreaterThan(0.8)
  expect(at(40, 60)).toBeLessThan(0.1)
})

test.each(Object.entries(photos))('an empty %s has no subject', async (_, photo) => {
  expect(await findSubject(await photo())).toBeNull()
})
