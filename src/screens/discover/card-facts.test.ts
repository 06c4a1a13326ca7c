import { expect, test } from 'vitest'
import { analysisTags, cardHeadline, isFirstFoundBy, knownMetric, parseMetricCount } from './card-facts.ts'

test('a card is named after its first slide, or after its caption when that says too little', () => {
  const withText = (visibleText: string) => ({
    caption: 'Morning walk #calm',
    analysis: { slides: [{ content: { visibleText } }] },
  })
  expect(cardHeadline(withText('Wake'))).toBe('Morning walk')
  expect(cardHeadline(withText('5 rules\n I keep'))).toBe('5 rules I keep')
  expect(cardHeadline(withText('x'.repeat(141)))).toBe(`${'x'.repeat(137)}…`)
})

test('only what somebody has read becomes a label', () => {
  const radar = { hook: 'list', hookSource: 'heuristic', format: 'lessons', formatSource: 'on-device' }
  expect(analysisTags({ radar })).toEqual(['Lektionen'])
  expect(analysisTags({ radar, templateTags: { hookType: 'question', format: null } })).toEqual(['Frage'])
})

test.each([
  { by: 'this search', raw: { researchJobId: 'today', researchJobIds: ['today'] }, isNew: true },
  { by: 'an earlier one, too', raw: { researchJobId: 'today', researchJobIds: ['before', 'today'] } },
  { by: 'an older version, for another one', raw: { researchJobId: 'before' } },
  { by: 'nobody', raw: {} },
])('a post that was found by $by is new: $isNew', ({ raw, isNew = false }) => {
  expect(isFirstFoundBy({ raw }, 'today')).toBe(isNew)
  expect(isFirstFoundBy({ raw }, '')).toBe(false)
})

test('counts are read as people write them, and an unseen one is unknown', () => {
  const texts = ['1,2k', '12.5K', '1.234', '1,234,567', '1,5', '3m', '-5', '12 k views', '']
  expect(texts.map(parseMetricCount)).toEqual([
    1200,
    12_500,
    1234,
    1_234_567,
    1.5,
    3_000_000,
    null,
    null,
    null,
  ])
  expect(knownMetric({ likes: '1,2K' }, 'likes')).toBe(1200)
  expect(knownMetric({ views: 900 }, 'views')).toBeNull()
  expect(knownMetric({ likes: 5, raw: { metrics: { likesKnown: false } } }, 'likes')).toBeNull()
})
