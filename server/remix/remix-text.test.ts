/*
 * Checks the length guard and the rewriting of chosen slides against generators that answer from
 * memory. The first group runs a whole generation and reads the minimum word count from the second
 * question, which is asked only when the first answer is flagged. The last test rewrites single
 * slides and checks selection, order and what stays untouched.
 */
import { expect, test, vi } from 'vitest'
import type { AiRequest } from '../../src/models/ai/structured-task.ts'
import type { RemixTextRequest } from '../../src/models/remix/remix-text.ts'
import { generateRemixText, rewriteRemixSlides } from './remix-text.ts'

/**
 * Numbered, so words(2, 'alt') gives "alt0 alt1"; old and new texts share no word, which leaves
 * length as the only ground for a rewrite.
 */
const words = (count: number, word: string) => Array.from({ length: count }, (_, n) => word + n).join(' ')

/** Everything that a text is written from, as far as the guard looks at it. */
const request = (sourceTexts: string[], fields: Partial<RemixTextRequest> = {}) =>
  ({
    task: 'remix-slides',
    workspaceId: 'main',
    language: 'de',
    mode: 'format',
    structure: sourceTexts.map((_, sourceIndex) => ({ sourceIndex, role: 'value', job: '' })),
    sourceTexts,
    ...fields,
  }) as RemixTextRequest

const slide = (body: string) => ({ title: '', body, imageSubject: '' })

/**
 * For 40 words, 0.6 gives 24, but the slide budget caps it at 12. Faithful mode has no cap: 13 is
 * below 0.7 × 20 = 14, and 0.85 × 20 asks for 17.
 */
const lengths: { source: number; written: number; fields?: Partial<RemixTextRequest>; asks?: number }[] = [
  { source: 40, written: 11, asks: 12 },
  { source: 40, written: 12 },
  { source: 10, written: 4, asks: 6 },
  { source: 4, written: 1 },
  { source: 20, written: 13, fields: { mode: 'faithful' }, asks: 17 },
  { source: 20, written: 1, fields: { language: 'ja' } },
]
for (const { source, written, fields, asks } of lengths) {
  const name = `${written} words for ${source} (${fields?.mode ?? fields?.language ?? 'format'})`
  test(`${name} ${asks ? `are too few: ${asks} are asked for` : 'are enough'}`, async () => {
    const asked: AiRequest[] = []
    await generateRemixText({
      request: request([words(source, 'alt')], fields),
      async generate(question) {
        asked.push(question)
        return { variants: [{ slides: [slide(words(written, 'neu'))] }] }
      },
    })
    // Without a second question both sides are undefined.
    expect(asked[1]?.slides).toEqual(asks && [expect.objectContaining({ minWords: asks })])
  })
}

test('only the chosen slides are written again, in their order', async () => {
  const before = ['a', 'b', 'c', 'd'].map(slide)
  const generate = vi.fn(async ({ slides }: AiRequest) => ({
    slides: (slides as { key: string }[]).map(({ key }) => ({ key, title: `Neu ${key}`, body: '' })),
  }))
  const variants = [{ slides: before }]
  const source = request(['A', 'B', 'C', 'D'])
  const { results, variants: after } = await rewriteRemixSlides({
    request: source,
    generate,
    variants,
    slides: [3, 1, '1', -1, 99],
  })
  // '1' becomes 1 and merges with its duplicate; -1 and 99 are out of range.
  expect(results.map(({ index, ok, text }) => [index, ok, text])).toEqual([
    [1, true, 'Neu 0:1'],
    [3, true, 'Neu 0:3'],
  ])
  // Same object, not merely equal text.
  expect(after[0]?.slides[0]).toBe(before[0])
  expect(before[1]?.body).toBe('b')
  // An empty answer is no success.
  const silent = async () => ({ slides: [] })
  await expect(
    rewriteRemixSlides({ request: source, generate: silent, variants, slides: [0] }),
  ).rejects.toThrow('konnten nicht neu geschrieben werden')
})
