/*
 * Checks that reading a logo from a file keeps its full 300 by 100 size, which cutting off white
 * or transparent edges would make smaller.
 */
import { expect, test } from 'vitest'
import { readLogo } from './trimmed-logo.ts'

test('a logo keeps its white name on clear ground, which slides show', async () => {
  const canvas = new OffscreenCanvas(300, 100)
  const ctx = canvas.getContext('2d')!
  ctx.fillStyle = '#e33333'
  ctx.fillRect(10, 10, 80, 80)
  ctx.fillStyle = '#ffffff'
  ctx.fillRect(110, 30, 180, 40)
  const logo = new Image()
  logo.src = await readLogo(new File([await canvas.convertToBlob()], 'logo.png'))
  await logo.decode()
  expect([logo.naturalWidth, logo.naturalHeight]).toEqual([300, 100])
})
