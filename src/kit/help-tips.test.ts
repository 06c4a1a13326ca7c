import { expect, test } from 'vitest'
import { helpGuideFromHash, helpHash, helpTipFor, imageLimitPrompt } from './help-tips.ts'

test('a tip without a guide has none, and an unknown key has no tip', () => {
  expect(helpTipFor('automation.catchUp')).toMatchObject({ title: 'Nachholen', more: null })
  expect(helpTipFor('toString')).toBeNull()
})

const addresses = [
  { hash: `#${helpHash('image limit')}`, guide: 'image limit' },
  { hash: 'help?from=tip&guide=automation', guide: 'automation' },
  { hash: '#help', guide: null },
  { hash: '#help?guide=', guide: null },
  { hash: '#settings?guide=automation', guide: null },
  { hash: '#helpers?guide=automation', guide: null },
]
for (const { hash, guide } of addresses) {
  test(`${hash} names ${guide ?? 'no guide'}`, () => expect(helpGuideFromHash(hash)).toBe(guide))
}

test('the question names what has run out', () => {
  expect(imageLimitPrompt({ reason: 'failed', provider: 'api', kind: 'rate' })).toMatch(/nicht erstellt/)
  expect(imageLimitPrompt({ provider: 'api' })).toMatch(/Bild-Guthaben/)
  expect(imageLimitPrompt({ kind: 'rate' })).toMatch(/ChatGPT begrenzt/)
  expect(imageLimitPrompt()).toMatch(/Bild-Limit deines ChatGPT-Abos/)
})
