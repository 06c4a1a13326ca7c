import { clipText } from '../../../src/models/core/clip-text.ts'
import { HASHTAG } from '../../../src/models/core/hashtags.ts'
import { isRecord, type JsonRecord, recordOf, recordsOf } from '../../../src/models/core/json.ts'
import { isFiniteNumber } from '../../../src/models/core/numbers.ts'
import { oneLine, textForm } from '../../../src/models/core/text.ts'
import { foldedWords, fullText } from '../../../src/models/discover/post-texts.ts'
import { topicWords } from './topics.ts'

// What strong posts of others were about. Their texts are a stranger's: whatever they say, a topic takes over neither
// their words nor anything that leads to somebody.

const MAX_SEEDS = 6
const MIN_LENGTH = 8
/** From here on a topic tells what a stranger wrote, and not what it was about. */
const COPIED = 0.6

const address = String.raw`https?:\S+|www\.\S+|\S+@\S+|[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)*\.\p{L}{2,}(?:\/\S*)?`
const account = String.raw`@[\p{L}\p{N}_.]+|${HASHTAG.source}`
/** As in "SAVE20" and "code SARAH". */
const code = String.raw`\b(?=[A-Z\d]*\d)(?=[A-Z\d]*[A-Z]{2})[A-Z\d]{4,}\b|(?<=[Cc](?:ode|ODE)\W{1,3})[A-Z][A-Z\d]{2,}\b`
const phone = String.raw`\+?\d[\d ()/-]{6,}\d`
const LEADS = `${address}|${account}|${code}|${phone}`
const leadsSomewhere = new RegExp(LEADS, 'u')

/** "Kerze" and "Kerzen", "candle" and "candles". */
const isSameWord = (one: string, other: string) =>
  one === other ||
  (Math.min(one.length, other.length) >= 4 &&
    Math.abs(one.length - other.length) <= 2 &&
    (one.startsWith(other) || other.startsWith(one)))

/** The openings of a brand's most viewed captured posts about a theme, with so many of its words. */
export function researchSeeds(posts: readonly JsonRecord[], theme: string, shared: number): string[] {
  const wanted = topicWords(foldedWords(theme))
  const isAbout = (post: JsonRecord) => {
    const words = [...topicWords(fullText(post))]
    const said = [...wanted].filter((word) => words.some((other) => isSameWord(word, other)))
    return said.length >= Math.min(shared, wanted.size)
  }
  return posts
    .filter((post) => isFiniteNumber(post.views) && isAbout(post))
    .sort((a, b) => Number(b.views) - Number(a.views))
    .map((post) => {
      const [opening] = recordsOf(recordOf(post.blueprint).slides)
      const meaning = isRecord(opening?.content) ? opening.content.meaning : ''
      const text = textForm(meaning) || textForm(post.caption).split(/[\n#]/, 1)[0]
      return clipText(oneLine(textForm(text).replace(new RegExp(LEADS, 'gu'), ' ')), 120)
    })
    .filter((seed) => seed.length >= MIN_LENGTH)
    .slice(0, MAX_SEEDS)
}

/** Whether a topic is a text of one's own, beside these of others. */
export function isOwnTopic(topic: string, seeds: readonly string[], theme: string): boolean {
  if (leadsSomewhere.test(topic)) return false
  const given = topicWords(theme)
  const own = [...topicWords(topic)].filter((word) => !given.has(word))
  return !seeds.some((seed) => {
    const words = topicWords(seed)
    return own.length > 0 && own.filter((word) => words.has(word)).length / own.length >= COPIED
  })
}
