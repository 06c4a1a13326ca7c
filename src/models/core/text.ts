import { isRecord } from './json.ts'

/** Any value as text; absent values and records, which have no text of their own, give the empty text. */
export function textForm(value: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined || value === null || isRecord(value)) return ''
  try {
    return String(value)
  } catch {
    return ''
  }
}

/** Any value as text without line breaks and doubled blanks. */
export function oneLine(value: unknown): string {
  return textForm(value).replace(/\s+/g, ' ').trim()
}

/** Without the marks that turn the direction of what follows: they would turn a page's own words behind a name, too. */
export function withoutTurns(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '')
}

/** Text without doubled blanks, in the lines that it has: a list stays one. */
export function inOwnLines(value: unknown): string {
  return textForm(value)
    .replace(/[^\S\n]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .trim()
}

/** Line breaks that no page shows, so that the words around them look glued: in presentations a vertical tab. */
export function withShownLineBreaks(text: string): string {
  return text.replace(/[\v\u0085\u2028\u2029]/g, '\n')
}

/** Text of another program, whose lines may end in ways of their own. */
export function withOwnLineBreaks(text: string): string {
  return withShownLineBreaks(text.replace(/\r\n?/g, '\n'))
}

/**
 * Small letters without accents, so that "Müsli" and "musli" are the same, and "Łódź" and "lodz". Phones and AI write
 * "don’t", keyboards "don't", and websites hide hyphens in long words.
 */
export function foldText(text: string): string {
  return text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f\u00ad]/g, '')
    .replace(/[‘’]/g, "'")
    .replaceAll('ł', 'l')
    .replaceAll('ı', 'i')
}
