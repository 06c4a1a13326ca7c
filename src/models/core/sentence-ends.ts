/** "Wir öffnen um 9. Komm vorbei" and "Hauptstr. 5. Bis bald" are two sentences: nothing is counted there. */
const NO_ORDINAL = String.raw`(?<!(?:(?<!\p{L})(?:um|at|until|nur|only)|[Ss]tr(?:aße|\.)) \d{1,2})`

/** The point in a price, a time, an address, a German date or an abbreviation such as "ca." or "z. B." ends none. */
export const INNER_POINT = [
  String.raw`(?<=(?<!\p{L})(?:[Cc]a|[Aa]pprox|max|[Gg]gf|[Ee]vtl|[Ii]nkl|exkl|zzgl|bzw|bzgl|[Ll]t|[Vv]gl|Fa|Hr|Ing|Nr|Tel|Pck|Mio|Mrd|Prof|Dr|med|St|Mt|Pty|Mrs?|Ms|vs|\p{L}\.\s?(?!m)\p{L}))\.`,
  String.raw`(?<=(?<!\p{L})(?:Mo|Di|Mi|Do|Fr|Sa|So|Std|Max|[Mm]ind?|No|Co|Art|MwSt|Pers|[Mm]tl|[Tt]ägl|[Vv]orm|[Nn]achm|usw|etc|[ap]\.\s?m|\p{L}*[Ss]tr))\.(?=\s(?:\d|\p{Ll}))`,
  // "Closed Dec. 24", "8 oz. flour" and "The fine is Rs. 5,000" go on.
  String.raw`(?<=(?<!\p{L})(?:Jan|Feb|Mar|Apr|Aug|Sept?|O[ck]t|Nov|De[cz]|Mon|Tues?|Wed|Thurs?|Fri|Sat|Sun|Inc|Ltd|Corp|Bros|[JS]r|Ave|Blvd|Rd|Rs|[Ee]st|oz|lbs?|tbsp|tsp|hrs?))\.(?=\s(?:\d|\p{Ll}))`,
  // "gem. § 35a Abs. 3 EStG", but neither "a hidden gem." nor "Abs. Legs. Arms."
  String.raw`(?<=(?<!\p{L})[Gg]em)\.(?=\s(?:§|Art\.))|(?<=(?:§|Art\.)\s?\d+\s?\p{Ll}?\sAbs)\.`,
  String.raw`(?<=(?<!\p{L})\p{L})\.(?=\s\p{L}\.)`,
  String.raw`(?<=\d)\.(?=\d|\s(?:\p{Ll}|Jan|Feb|Mär|Apr|Mai|Jun|Jul|Aug|Sep|Okt|Nov|Dez))`,
  String.raw`${NO_ORDINAL}(?<=\S[^\S\n]\d{1,2})\.(?=[^\S\n])`,
  String.raw`(?<=\p{L})\.(?=[\p{L},;:/–-])`,
].join('|')

/** "1. Breathe" and "am 1. Advent" go on after their number: a text that is cut there says nothing. "At 6:30." ends. */
const AFTER_NUMBER = String.raw`${NO_ORDINAL}(?<=(?<![\p{L}\p{Sc}\d.,:])\d{1,2})\.\s`

/** Where a text may be cut. */
export const SENTENCE_END = new RegExp(
  String.raw`(?:(?!${INNER_POINT}|${AFTER_NUMBER})[.!?…])+["“”»«')]*(?=\s|$)|\n+`,
  'gu',
)

/** With a point, unless there is one: "More from Rosie’s Bakery, Inc." */
export const endSentence = (text: string): string => (text.endsWith('.') ? text : `${text}.`)

export function firstSentence(text: string): string {
  const written = text.trim()
  const end = written.matchAll(SENTENCE_END).next().value
  return end ? written.slice(0, end.index + end[0].length).trim() : written
}

/** Which words of a text end a sentence. */
export function endingWords(words: readonly string[]): boolean[] {
  const ends = new Set(
    Array.from(words.join(' ').matchAll(SENTENCE_END), ({ index, 0: marks }) => index + marks.length),
  )
  let read = -1
  return words.map((word) => {
    read += word.length + 1
    return ends.has(read)
  })
}
