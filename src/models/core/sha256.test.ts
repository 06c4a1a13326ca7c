import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { sha256Hex } from './sha256.ts'

const texts = [
  '',
  'abc',
  'ä€🙂',
  'x'.repeat(55),
  'x'.repeat(56),
  'x'.repeat(64),
  'Längerer Text 🧵 '.repeat(5000),
]

test('the digits equal those of the platform at every length around a block', () => {
  expect(texts.map(sha256Hex)).toEqual(texts.map((text) => createHash('sha256').update(text).digest('hex')))
})
