import { expect, test } from 'vitest'
import { fitToRange, readNumber, roundToStep } from './step-numbers.ts'

const rounded = [
  { value: 24 * 0.05, step: 0.05, gives: 1.2 },
  { value: 1.23, step: 0.05, gives: 1.25 },
  { value: 2.5, step: 1, gives: 3 },
  { value: -2.5, step: 1, gives: -2 },
  { value: 42, step: 5, gives: 40 },
  { value: 1, step: 0.75, gives: 0.8 },
]
for (const { value, step, gives } of rounded) {
  test(`${value} in steps of ${step} is ${gives}`, () => expect(roundToStep(value, step)).toBe(gives))
}

test('a missing bound does not hold a value back', () => {
  expect(fitToRange(500, { step: 1, min: 2 })).toBe(500)
  expect(fitToRange(-5, { step: 1, min: 2 })).toBe(2)
})

test('typed numbers may have a comma', () => {
  expect([' 1,5 ', '-3', '', 'abc', '1.2.3'].map(readNumber)).toEqual([1.5, -3, null, null, null])
})
