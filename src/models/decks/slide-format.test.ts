import { expect, test } from 'vitest'
import { formatFromSlides, formatLook, formatRules } from './slide-format.ts'

const source = { kind: 'draft', id: 'd' } as const
const slide = (name: string, design = {}) => ({ title: name, body: 'Text', image: name, design })

test('a format always gives at least three slides to take the look from', () => {
  const two = formatFromSlides([slide('a', { background: '#111111' }), slide('b')], { source })
  expect(formatLook(two)).toEqual([
    { design: { background: '#111111' }, image: 'a' },
    { design: {}, image: 'b' },
    { design: {}, image: '' },
  ])
  const withEnd = formatFromSlides([slide('a'), slide('b'), slide('c')], { source, ctaLast: true })
  expect(formatLook(withEnd).map(({ image }) => image)).toEqual(['a', 'b', 'c'])
})

test('prompts hear how long the texts are and where they stand', () => {
  const format = formatFromSlides([slide('a'), slide('b', { bodyVisible: false })], { source })
  format.roles.hook.direction = 'Ask a question'
  expect(formatRules(format)).toBe(
    'Slide 1 (hook): 5-10 words. Ask a question. Body slides: 10-20 words in the title, body empty.',
  )
  format.roles.body = { ...format.roles.body, titleOnly: false, words: '20-30' }
  expect(formatRules(format, { hook: 9, body: 16 })).toBe(
    'Slide 1 (hook): 3-9 words. Ask a question. Body slides: 10-16 words per slide (title + body).',
  )
})
