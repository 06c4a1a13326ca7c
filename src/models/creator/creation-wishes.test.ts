/*
 * Checks the limits for the idea and the slide count.
 */
import { expect, test } from 'vitest'
import { clampSlideCount, validateIdea } from './creation-wishes.ts'

/**
 * The last one has 499 letters but 501 characters: blanks count towards the maximum, not the
 * minimum.
 */
const ideas = [
  { topic: '  ', error: 'empty' },
  { topic: ' ab ', error: 'short' },
  { topic: 'abc', error: null },
  { topic: `${'x'.repeat(499)}  `, error: 'long' },
]
for (const { topic, error } of ideas) {
  test(`${topic.length} characters of an idea are ${error ?? 'fine'}`, () => {
    expect(validateIdea(topic)).toMatchObject({ ok: error === null, error })
  })
}

test('the slide count stays within what its texts can come from', () => {
  // 1.4 rounds to 1 and rises to 2; a word becomes the minimum.
  expect([40, 1.4, 2.6, 'viele'].map((count) => clampSlideCount(count, true))).toEqual([35, 2, 3, 2])
  expect(clampSlideCount(40, false)).toBe(5)
})
