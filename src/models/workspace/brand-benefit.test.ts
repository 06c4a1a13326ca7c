import { expect, test } from 'vitest'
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
