import { expect, test, vi } from 'vitest'
import { analyzeWebsite, applyReview, changeCount, reviewFields, settleAnalysis } from './brand-website.ts'

const review = (brand: object, proposal: object) =>
  reviewFields({ ...brand }, { ...proposal }).map(({ key, changed, include }) => ({ key, changed, include }))

const reviews = [
  { brand: { topics: ['A', 'B'] }, proposal: { topics: [] }, gives: [] },
  {
    brand: { topics: 'A, B' },
    proposal: { topics: 'b\na' },
    gives: [{ key: 'topics', changed: true, include: true }],
  },
  {
    brand: { topics: 'A, B' },
    proposal: { topics: ['a', 'b'] },
    gives: [{ key: 'topics', changed: false, include: false }],
  },
  {
    brand: { language: 'de' },
    proposal: { language: 'en' },
    gives: [{ key: 'language', changed: true, include: false }],
  },
  { brand: {}, proposal: { language: 'en' }, gives: [{ key: 'language', changed: true, include: true }] },
]
for (const { brand, proposal, gives } of reviews) {
  test(`${JSON.stringify(proposal)} beside ${JSON.stringify(brand)} is offered rightly`, () =>
    expect(review(brand, proposal)).toEqual(gives))
}

test('only what the user chose is written, cleaned up', () => {
  const rows = reviewFields({}, { name: ' Loma  Tea ', colors: ['#FFaa00'], topics: ['Tea'], language: 'en' })
  const chosen = rows.map((row) => ({ ...row, include: row.key !== 'topics' }))
  const patch = applyReview({ logo: '/media/a.png' }, chosen, { colors: '#FFAA00, #ffaa00, red' }, null)
  expect(patch).toEqual({
    brand: 'Loma Tea',
    name: 'Loma Tea',
    colors: ['#ffaa00'],
    contentLanguage: 'en',
    logo: null,
  })
  expect(changeCount(patch)).toBe(4)
})

test('what was found on a website is paid for once until it is used or old, unless the AI had failed or no logo came', async () => {
  const logos = [{ url: '/media/logo.png' }]
  const answers = [
    { ai: { status: 'failed' }, logos },
    { ai: { status: 'ok' }, logos: [] },
    { ai: { status: 'ok' }, logos },
    { ai: { status: 'ok' }, logos },
    { ai: { status: 'ok' }, logos },
  ].map((answer) => Response.json(answer))
  const ask = vi.fn(async () => answers.shift())
  vi.stubGlobal('fetch', ask)
  const url = 'https://loma.example'
  await analyzeWebsite(url)
  await analyzeWebsite(url)
  // Whoever looked elsewhere, or closed it by mistake, asks again.
  await Promise.all([analyzeWebsite(url), analyzeWebsite(url)])
  await analyzeWebsite(url)
  expect(ask).toHaveBeenCalledTimes(3)
  settleAnalysis(url)
  await analyzeWebsite(url)
  expect(ask).toHaveBeenCalledTimes(4)
  vi.setSystemTime(Date.now() + 7_200_000)
  // Nobody has seen that answer yet.
  await analyzeWebsite(url, true)
  expect(ask).toHaveBeenCalledTimes(4)
  await analyzeWebsite(url)
  expect(ask).toHaveBeenCalledTimes(5)
  vi.useRealTimers()
  vi.unstubAllGlobals()
})
