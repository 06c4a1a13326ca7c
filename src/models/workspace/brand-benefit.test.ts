import { expect, test } from 'vitest'
import { storyboardBrief } from '../storyboard/storyboard-brief.ts'
import { publicBenefit } from './brand-benefit.ts'

test.each([
  ['Libri a Bologna. Audience: lettori curiosi, es. studenti. Tone: caldo, colto.', 'Libri a Bologna.'],
  ['Tee in Ruhe! Zielgruppe: Pendler. Ton: leise. Seit 1980.', 'Tee in Ruhe! Seit 1980.'],
  ['Tee. Zielgruppe: Kunden von Dr. Klein, z. B. Eltern ab 30. Ton: leise. Seit 1980.', 'Tee. Seit 1980.'],
  ['Audience: readers. Tone: warm', ''],
  ['We set the tone: tea for a small audience.', 'We set the tone: tea for a small audience.'],
])('%s', (benefit, said) => {
  expect(publicBenefit(benefit)).toBe(said)
})

test.each([
  [
    'Tee in Ruhe. Zielgruppe: Kunden von Dr. Klein, z. B. ab 30. Ton: leise.',
    'Kunden von Dr. Klein, z. B. ab 30.',
  ],
  ['Books. Audience: curious readers\nOpen daily', 'curious readers'],
  ['For busy parents. We set the tone: calm.', 'For busy parents.'],
])('a new plan of a brand that says "%s" is for "%s"', (benefit, audience) => {
  expect(storyboardBrief({ brand: { benefit } }).audience).toBe(audience)
})
