import { distinctHashtags, hashtagKey, joinGenderedWords } from '../../../src/models/core/hashtags.ts'
import { oneLine } from '../../../src/models/core/text.ts'
import { parseHashtags, SUGGESTED_HASHTAG_LIMIT } from '../../../src/models/publishing/publication-copy.ts'
import { plainText } from '../../../src/models/slide/text-spans.ts'
import { clipWords } from './clip-words.ts'

/** They beg for reach and say nothing of the post. */
const BAIT = new Set(
  '#fyp #foryou #foryoupage #fy #viral #trending #explorepage #explore #reelsviral #xyzbca'.split(' '),
)

const STOP_WORDS = new Set(
  `der die das den dem des und oder aber nicht kein keine ist sind war ein eine einer eines einem einen mit für
  von zu zum zur im in am an auf aus bei nach über unter vor wie was wer wenn dann dass weil auch nur noch schon
  sehr mehr dein deine deinen deiner deines dich dir du ich mein meine mich mir wir uns ihr sie er es man so ja nein
  unser unsere unseren unserem unserer unseres euer eure euren eurem eurer haben habt gibt beim
  hier dort diese dieser dieses jetzt immer alle alles viel viele wird werden kann können musst muss soll sollte
  the and or but not no is are was were a an of to in on at for with from by as be this that these those your you my
  our we they it its how why what when who which than then into about just more most very can will dont do does did
  have has had been being here there all every much many now always should must
  could would might because before after until while where never ever still some also only even them without
  avec dans pour sans sous vers chez mais donc nous vous elle elles leur leurs notre votre cette cela tous tout toute
  toutes plus très bien aussi comme quand sont être avoir fait faire avez avons peut même encore toujours jamais
  para como pero porque cuando donde dónde está están este esta estos estas esto todo todos toda todas nuestro nuestra
  nuestros nuestras también siempre nunca entre desde hasta sobre tiene tienen tenemos puede puedes hacer algo nadie
  come quando dove perché anche sono questo questa questi queste nostro nostra della delle degli nella nelle sempre
  tutto tutti tutte molto puoi essere você vocês nosso nossa também isso muito mais pode estão onde
  voor niet maar want onze jouw deze heel veel meer altijd geen zijn hebben kunt naar door
  przy jest jako kiedy gdzie tylko nasz nasza nasze jeśli możesz jeszcze więcej zawsze bardzo ponieważ żeby który która
  które każdy każdego tego için daha gibi kadar çünkü veya nasıl neden bizim sizin olan olarak
  inte från eller till ikke være fordi altid alltid mere`.split(/\s+/),
)

/** They say something, but hardly what a post is about. */
const VAGUE_WORDS = new Set(
  `their thing things nobody somebody everyone everybody everything nothing something another same whole really
  know knows need needs want wants like likes make makes made take takes took tell tells told keep keeps look looks
  looked find finds found give gives start starts started stop stopped turn turned learn learned moves come comes
  goes going getting having feel felt stay tastes wish write save last late long high open first three four five
  eight good great best better right back down instead whatever myself yours days exactly
  braucht brauchen brauchst weiß weißt macht machen mache machst bleibt bleiben geht gehen ging kommt kommen sagt
  gesagt habe hatte waren bist sein zieht startet schmeckt fange angefangen gelernt schreib schreibe speicher such
  ganz ganze ganzen eins zwei drei vier fünf sechs acht zehn erste ersten zuerst neue neuen gute guten guter besser
  besseren kleine kleinen lieber richtig wirklich eigentlich endlich niemand nichts etwas jeden jeder jedes meine
  meinem meinen meiner meines ohne damit worum welche warum bevor fürs heute dinge tage tagen`.split(/\s+/),
)

const isBait = (tag: string) => BAIT.has(tag.toLowerCase())

/** A short single word, as many use it; anything else names something special. */
function isBroad(tag: string): boolean {
  return tag.length <= 10 && !/[_\p{N}]/u.test(tag) && !/\p{Ll}\p{Lu}/u.test(tag)
}

/** The best of several ranked lists: at most two broad tags, as long as there are enough special ones. */
export function mixHashtags(lists: readonly unknown[], limit = SUGGESTED_HASHTAG_LIMIT): string[] {
  const ranked = lists.map((list) => parseHashtags(list).filter((tag) => !isBait(tag) && tag.length <= 31))
  const longest = Math.max(0, ...ranked.map(({ length }) => length))
  const inTurns = Array.from({ length: longest }, (_, place) => ranked.flatMap((list) => list[place] ?? []))
  const order = distinctHashtags(inTurns.flat())
  const broad = order.filter(isBroad).slice(0, 2)
  const special = order.filter((tag) => !isBroad(tag)).slice(0, Math.max(0, limit - broad.length))
  const picked = new Set([...broad, ...special])
  for (const tag of order) {
    if (picked.size >= limit) break
    picked.add(tag)
  }
  return order.filter((tag) => picked.has(tag)).slice(0, limit)
}

/** Of "doesn’t" no word would be left. */
const KEYWORD = /\p{L}\p{M}*(?:[\p{L}\p{N}]\p{M}*){3,}(?![\p{L}\p{M}\p{N}]|(?<=n)['’]t(?!\p{L}))/giu

/** "Tee" or "DIY" */
const SHORT_NAME = /^\P{L}*((?:\p{L}\p{M}*){2,3})\P{L}*$/u

interface KeywordOptions {
  brand?: string
  limit?: number
  /** Takes any word, where there is little else to say. */
  takesAny?: boolean
}

/** Hashtags from what the post is about, its name first among the texts and its brand last. */
export function keywordHashtags(
  texts: readonly string[],
  { brand = '', limit = SUGGESTED_HASHTAG_LIMIT, takesAny = false }: KeywordOptions = {},
): string[] {
  const scores = new Map<string, { word: string; score: number }>()
  for (const [index, text] of texts.entries()) {
    const line = joinGenderedWords(text.normalize('NFKC'))
    const [, name] = (index === 0 && SHORT_NAME.exec(line)) || []
    for (const word of name ? [name] : (line.match(KEYWORD) ?? [])) {
      const key = word.toLowerCase()
      if (STOP_WORDS.has(key) || (VAGUE_WORDS.has(key) && !takesAny) || word.length > 30) continue
      const known = scores.get(key) ?? { word, score: 0 }
      known.score += Math.max(1, 3 - index) + (/^\p{Lu}/u.test(word) ? 0.5 : 0)
      scores.set(key, known)
    }
  }
  const brandTag = brand.normalize('NFC').replace(/[^\p{L}\p{M}\p{N}]+/gu, '')
  const ranking = [...scores]
    .filter(([key]) => !brandTag || !areNear(key, brandTag.toLowerCase()))
    .sort(([a, { score: x }], [b, { score: y }]) => y - x || b.length - a.length)
  // Said once on a later slide, a word is hardly what the post is about, unless its first one keeps that to itself.
  const isNamed = !takesAny && ranking.some(([, { score }]) => score >= 2)
  const kept: string[] = []
  for (const [key, { word, score }] of ranking) {
    if (isNamed && score < 2) break
    if (!kept.some((other) => areNear(key, other.toLowerCase()))) kept.push(word)
  }
  const tags = kept
    .slice(0, brandTag.length >= 2 ? limit - 1 : limit)
    .map((word) => `#${word}`)
    .filter((tag) => !isBait(tag))
  const withBrand = brandTag.length >= 2 && brandTag.length <= 30 ? [...tags, `#${brandTag}`] : tags
  return distinctHashtags(withBrand).slice(0, limit)
}

/** Forms of one word, such as a singular and its plural. */
function areNear(a: string, b: string): boolean {
  return Math.abs(a.length - b.length) <= 3 && (a.startsWith(b) || b.startsWith(a))
}

const MOST_TAGS = 12
const MOST_CHARACTERS = 400

/** YouTube's own tags: words without signs, up to its limit. */
export function youtubeTagsFor({
  hashtags,
  topic = '',
  brand = '',
}: {
  hashtags: unknown
  topic?: unknown
  brand?: unknown
}): string[] {
  const candidates = [
    ...parseHashtags(hashtags).map((tag) =>
      tag
        .slice(1)
        .replaceAll('_', ' ')
        .replace(/(\p{Ll})(?=\p{Lu})/gu, '$1 '),
    ),
    clipWords(oneLine(plainText(topic)), 60),
    clipWords(oneLine(plainText(brand)), 40),
  ]
  const tags: string[] = []
  const taken = new Set<string>()
  let total = 0
  for (const candidate of candidates) {
    const tag = oneLine(candidate.replace(/[<>,"#]/g, ' '))
    if (tag.length < 2 || taken.has(hashtagKey(tag))) continue
    total += tag.length + 1
    if (tags.length === MOST_TAGS || total > MOST_CHARACTERS) break
    taken.add(hashtagKey(tag))
    tags.push(tag)
  }
  return tags
}
