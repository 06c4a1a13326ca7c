/*
 * Checks the names that safeDownloadName offers: separators become dashes, control characters
 * vanish, nothing usable gives the fallback, and 204 characters are cut to 180, extension
 * included.
 */
import { expect, test } from 'vitest'
import { safeDownloadName } from './research-view.ts'

const names = {
  'Tee & Kaffee.jpg': 'Tee & Kaffee.jpg',
  '../x': '..-x',
  '..\\..\\x': '..-..-x',
  ' .. ': 'vazuved-research-download',
  '\u0007\n\u007f': 'vazuved-research-download',
  [`${'a'.repeat(200)}.jpg`]: 'a'.repeat(180),
}
for (const [name, offered] of Object.entries(names)) {
  test(`${JSON.stringify(name.slice(0, 20))} is offered as ${offered.slice(0, 30)}`, () =>
    expect(safeDownloadName(name)).toBe(offered))
}
