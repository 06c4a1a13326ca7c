/** The point in a price, a time, an address, a German date or an abbreviation such as "ca." or "z. B." ends none. */
export const INNER_POINT = [
  String.raw`(?<=(?<!\p{L})(?:ca|approx|[Mm]ax|[Gg]gf|[Ee]vtl|Nr|Dr|bzw|inkl|Mrs?|Ms|vs|[a-z]\.\s?\p{L}))\.`,
  String.raw`(?<=(?<!\p{L})[a-z])\.(?=\s\p{L}\.)`,
  String.raw`(?<=\d)\.(?=\d|\s(?:\p{Ll}|Jan|Feb|Mär|Apr|Mai|Jun|Jul|Aug|Sep|Okt|Nov|Dez))`,
  String.raw`(?<=\p{L})\.(?=\p{L})`,
].join('|')

/** "1. Breathe" and "am 1. Advent" go on after their number: a text that is cut there says nothing. */
const AFTER_NUMBER = String.raw`(?<=(?<!\d)\d{1,2})\.\s`

/** Where a text may be cut. */
export const SENTENCE_END = new RegExp(
  String.raw`(?:(?!${INNER_POINT}|${AFTER_NUMBER})[.!?…])+["“”»«')]*(?=\s|$)|\n+`,
  'gu',
)
