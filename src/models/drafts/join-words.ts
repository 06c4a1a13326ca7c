import {
  type ColorStyle,
  markupFromModel,
  modelFromMarkup,
  normalizeRuns,
  runAt,
} from '../slide/rich-text.ts'

interface Sign {
  text: string
  style: ColorStyle
  key: string | symbol
}

interface Word {
  signs: Sign[]
  key: string | symbol
  /** Spaces and the like are the same in any text. */
  isWordLike: boolean | undefined
}

interface Versions<Value> {
  base: Value
  mine: Value
  theirs: Value
}

/** Both changes of a text, with its colours. Where both wrote in the same place, mine stay. */
export function joinWords({ base, mine, theirs }: Versions<string>): string {
  const [before, own, other] = [wordsOf(base), wordsOf(mine), wordsOf(theirs)]
  const signs = joinLists({
    base: before,
    mine: isAnotherText(before, own) ? own.map(asNew) : own,
    theirs: other,
  })
  let text = ''
  const runs = signs.flatMap((sign) => {
    const start = text.length
    text += sign.text
    return sign.style ? [{ ...sign.style, start, end: text.length }] : []
  })
  return markupFromModel({ text, runs: normalizeRuns(runs, text.length) })
}

function wordsOf(markup: string): Word[] {
  const model = modelFromMarkup(markup)
  // What people see as one sign can be several characters.
  const signs = new Intl.Segmenter(undefined, { granularity: 'grapheme' })
  return Array.from(
    new Intl.Segmenter(undefined, { granularity: 'word' }).segment(model.text),
    ({ segment, index, isWordLike }) => {
      const ofWord = Array.from(signs.segment(segment), (sign): Sign => {
        const { color, stroke } = runAt(model, index + sign.index) ?? {}
        const style = color ? { color, ...(stroke && { stroke }) } : null
        return { text: sign.segment, style, key: `${sign.segment}${color}${stroke}` }
      })
      return { signs: ofWord, key: ofWord.map(({ key }) => key).join(), isWordLike }
    },
  )
}

/** As a translation is. A number or a name that both have is no place for what was written into one of them. */
function isAnotherText(before: readonly Word[], after: readonly Word[]): boolean {
  const [words, others] = [textsOf(before), textsOf(after)]
  const kept = words.filter((word) => others.includes(word))
  return kept.length < Math.min(words.length, others.length) / 2
}

const textsOf = (words: readonly Word[]) =>
  words.filter(({ isWordLike }) => isWordLike).map(({ signs }) => signs.map(({ text }) => text).join(''))

const asNew = (word: Word): Word => ({
  ...word,
  signs: word.signs.map((sign) => ({ ...sign, key: Symbol() })),
  key: Symbol(),
})

function joinLists({ base, mine, theirs }: Versions<Word[]>): Sign[] {
  const [own, other] = [placesOf(base, mine), placesOf(base, theirs)]
  const joined: Sign[] = []
  const from = { base: 0, mine: 0, theirs: 0 }
  for (let index = 0; index <= base.length; index++) {
    const isEnd = index === base.length
    const to = { mine: isEnd ? mine.length : own[index], theirs: isEnd ? theirs.length : other[index] }
    if (to.mine === undefined || to.theirs === undefined) continue
    const between = {
      base: base.slice(from.base, index).flatMap(({ signs }) => signs),
      mine: mine.slice(from.mine, to.mine).flatMap(({ signs }) => signs),
      theirs: theirs.slice(from.theirs, to.theirs).flatMap(({ signs }) => signs),
    }
    joined.push(...joinBetween(between), ...(base[index]?.signs ?? []))
    Object.assign(from, { base: index + 1, mine: to.mine + 1, theirs: to.theirs + 1 })
  }
  return joined
}

/** Where each word is in another version of its text: in the same order, and as many as can be. */
function placesOf(base: readonly Word[], edited: readonly Word[]): (number | undefined)[] {
  const same = [...base, null].map(() => new Uint16Array(edited.length + 1))
  for (let at = base.length - 1; at >= 0; at--) {
    for (let to = edited.length - 1; to >= 0; to--) {
      same[at]![to] =
        base[at]!.key === edited[to]!.key
          ? same[at + 1]![to + 1]! + 1
          : Math.max(same[at + 1]![to]!, same[at]![to + 1]!)
    }
  }
  let to = 0
  return base.map((word, at) => {
    while (to < edited.length && word.key !== edited[to]!.key && same[at]![to + 1] === same[at]![to]) to++
    return word.key === edited[to]?.key ? to++ : undefined
  })
}

function joinBetween({ base, mine, theirs }: Versions<Sign[]>): Sign[] {
  const changes = [changeOf(base, mine), changeOf(base, theirs)]
  const [first, last] = changes.sort((a, b) => a.start - b.start || a.end - b.end)
  const isSame = mine.length === theirs.length && mine.every(({ key }, index) => key === theirs[index]!.key)
  if (isSame || first!.end > last!.start) return mine
  return [
    ...base.slice(0, first!.start),
    ...first!.signs,
    ...base.slice(first!.end, last!.start),
    ...last!.signs,
    ...base.slice(last!.end),
  ]
}

function changeOf(
  base: readonly Sign[],
  edited: readonly Sign[],
): { start: number; end: number; signs: readonly Sign[] } {
  const shorter = Math.min(base.length, edited.length)
  let start = 0
  while (start < shorter && base[start]!.key === edited[start]!.key) start++
  let same = 0
  while (same < shorter - start && base.at(-1 - same)!.key === edited.at(-1 - same)!.key) same++
  return { start, end: base.length - same, signs: edited.slice(start, edited.length - same) }
}
