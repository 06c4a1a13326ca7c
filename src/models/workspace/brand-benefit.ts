import { INNER_POINT } from '../core/sentence-ends.ts'

/** A website's summary ends with these notes for the AI. */
export const BENEFIT_NOTES = { de: ['Zielgruppe', 'Ton'], en: ['Audience', 'Tone'] } as const

const notes = new RegExp(
  `(?:^|\\s+)(?:${Object.values(BENEFIT_NOTES).flat().join('|')}): .*?(?:(?!${INNER_POINT})[.!?…](?=\\s+\\p{Lu}|\\s*$)|$)`,
  'gsu',
)

/** What a brand says of itself where everybody reads it. */
export function publicBenefit(benefit: string): string {
  return benefit.replace(notes, '').trim()
}
