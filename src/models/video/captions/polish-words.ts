import { INNER_POINT } from '../../core/sentence-ends.ts'
import type { CaptionWord } from '../video-project.ts'

const NAME = 'Radarez'
/** Speech recognition hears the product's name as two words. */
const NAME_PARTS = ['radar', 'ez'] as const

// biome-ignore format: one row
const NUMBER_WORDS = ['null', 'eins', 'zwei', 'drei', 'vier', 'fünf', 'sechs', 'sieben', 'acht', 'neun', 'zehn', 'elf', 'zwölf']

/** Writes recognised speech as a person would: the product's name, and small German numbers in words. */
export function polishWords(
  words: readonly CaptionWord[],
  { language = 'de' }: { language?: string } = {},
): CaptionWord[] {
  const polished: CaptionWord[] = []
  for (let i = 0; i < words.length; i++) {
    const word = words[i]!
    const next = words[i + 1]
    const rest = next && restAfter(next.text, NAME_PARTS[1])
    if (next && rest !== undefined && word.text.toLowerCase() === NAME_PARTS[0]) {
      polished.push({ ...word, text: NAME + rest, endMs: next.endMs })
      i++
      continue
    }
    const afterName = restAfter(word.text, NAME)
    let text = afterName === undefined ? word.text : NAME + afterName
    if (language === 'de') text = numberInWords(text, next?.text, words[i - 1]?.text)
    polished.push({ ...word, text })
  }
  return polished
}

/** The marks behind a word; nothing when the text is another word. */
function restAfter(text: string, word: string): string | undefined {
  const rest = text.slice(word.length)
  return text.toLowerCase().startsWith(word.toLowerCase()) && /^\W*$/.test(rest) ? rest : undefined
}

/** "3. Oktober" is a date, and "zum 1. Mal" counts. */
const DATE = new RegExp(String.raw`^\d+(?:${INNER_POINT})`, 'u')
const BEFORE_ORDINAL =
  /^(?:d(?:as|ie|e[mnrs])|[ai]m|vom|beim|zu[mr]|jede[mnrs]?|.?eine?[mnrs]?|unsere?[mnrs]?)$/i

function numberInWords(text: string, next = '', before = ''): string {
  const [, digits, mark = ''] = text.match(/^([0-9]{1,2})([.,!?…:;]?)$/) ?? []
  const word = digits && NUMBER_WORDS[Number(digits)]
  const isOrdinal = mark === '.' && (DATE.test(`${text} ${next}`) || BEFORE_ORDINAL.test(before))
  return word && !isOrdinal ? word + mark : text
}
