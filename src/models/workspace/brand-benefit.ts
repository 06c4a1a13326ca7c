import { firstSentence, INNER_POINT } from '../core/sentence-ends.ts'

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

const { de, en } = BENEFIT_NOTES
const audience = new RegExp(`(?:^|\\s)(?:${de[0]}|${en[0]}): (.+?)(?=\\s(?:${de[1]}|${en[1]}): |$)`, 'su')

/** Whom a brand is for, where its description has a note of it. */
export function notedAudience(benefit: string): string {
  return firstSentence(audience.exec(benefit)?.[1] ?? '')
}
