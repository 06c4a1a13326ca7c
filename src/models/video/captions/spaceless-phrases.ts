import type { CaptionWord } from '../video-project.ts'

// Japanese puts no space between its words. In captions, a phrase of it stands for a word: short enough for a line.

const SPACELESS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u
const PHRASE_LENGTH = 11
/** With what belongs to its last word. */
const LONGEST_PHRASE = 14
const SHORTEST_CLAUSE = 6
/** What never begins a phrase. */
const PARTICLE = /^\p{Script=Hiragana}{1,2}$/u
const LETTER = /[\p{L}\p{N}]/u
const OPENING = /[\p{Ps}\p{Pi}]$/u
const CLAUSE_END = /[、。，！？…][」』）]*$/u

let segmenter: Intl.Segmenter | undefined

export const isSpaceless = (text: string): boolean => SPACELESS.test(text)

/** Whether a phrase goes on with this word. */
function goesOn(phrase: string, word: string): boolean {
  if (!LETTER.test(word) && !OPENING.test(word)) return true
  if (CLAUSE_END.test(phrase) && phrase.length >= SHORTEST_CLAUSE) return false
  const length = phrase.length + word.length
  const isBound = PARTICLE.test(word) || OPENING.test(phrase)
  return length <= (isBound ? LONGEST_PHRASE : PHRASE_LENGTH)
}

/** Other words stay as they are, and so does a phrase. */
export function phrasesOf(word: string): string[] {
  if (word.length <= LONGEST_PHRASE || !isSpaceless(word)) return [word]
  segmenter ??= new Intl.Segmenter('ja', { granularity: 'word' })
  const phrases = ['']
  for (const { segment } of segmenter.segment(word)) {
    const last = phrases.at(-1)!
    if (last === '' || goesOn(last, segment)) phrases[phrases.length - 1] = last + segment
    else phrases.push(segment)
  }
  return phrases
}

/** What speech recognition hears as single words. */
export function spokenPhrases(words: readonly CaptionWord[]): CaptionWord[] {
  const phrases: CaptionWord[] = []
  for (const word of words) {
    const last = phrases.at(-1)
    const isJoined = last && isSpaceless(last.text) && (isSpaceless(word.text) || !LETTER.test(word.text))
    if (isJoined && goesOn(last.text, word.text)) {
      phrases[phrases.length - 1] = { ...last, text: last.text + word.text, endMs: word.endMs }
    } else phrases.push(word)
  }
  return phrases
}
