import { textForm } from '../../src/models/core/text.ts'

/** Words that don't tell one search from another. */
const filler = new Set(
  `viral trending trend best top new popular the a an for of on in to and und der die das fur fuer mit beste neue
  tiktok slideshow slideshows carousel carousels`.split(/\s+/),
)

/** The words that a search is about. */
function queryTokens(keyword: unknown): string[] {
  const words = foldedWords(textForm(keyword)).filter((word) => !filler.has(word))
  return [...new Set(words.map((word) => (word.length > 4 ? word.replace(/s$/, '') : word)))]
}

function foldedWords(text: string): string[] {
  const plain = text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
  return plain.split(/[^\p{L}\p{N}]+/u).filter(Boolean)
}

/** Whether two searches name the same topic, give or take one word. */
export function similarResearchQuery(left: unknown, right: unknown): boolean {
  const [smaller, larger] = [queryTokens(left), queryTokens(right)].sort((a, b) => a.length - b.length)
  if (!smaller?.length || !larger) return false
  const enough = smaller.length >= Math.min(2, larger.length) && larger.length <= smaller.length + 1
  return enough && smaller.every((word) => larger.includes(word))
}
