import { deepEqual } from '../core/deep-values.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { clampLayerGeometry, MAX_LAYERS } from '../slide/layers.ts'
import { draftSignature, type SignedDraft, slideText, storedPart } from './draft-signature.ts'
import { joinWords } from './join-words.ts'

/** What people edit of a draft as a whole. */
export const EDITED_FIELDS = [
  'title',
  'idea',
  'slides',
  'format',
  'theme',
  'language',
  'brand',
  'image',
  'caption',
  'musicMood',
  'carouselLexicon',
  'videoMusicSelection',
] as const

const SLIDE_FIELDS = [
  'title',
  'body',
  'image',
  'imagePrompt',
  'design',
  'layers',
  'nativeTypography',
  'videoDurationSeconds',
  'videoTransition',
]

/** A stored draft also knows the photos that a creation has put into it. */
type StoredDraft = SignedDraft & { lateImages?: unknown }

interface Versions<Value> {
  /** What both went on from. */
  base: Value
  mine: Value
  theirs: Value
}

/**
 * Joins what two editors made of one draft. Null when both changed the same text, picture or design, or one deleted
 * what the other wrote on; with `mineWins`, mine stays there, and everything else is joined.
 */
export function joinEdits(versions: Versions<StoredDraft> & { mineWins: true }): JsonRecord
export function joinEdits(versions: Versions<StoredDraft>): JsonRecord | null
export function joinEdits({
  base,
  mine,
  theirs,
  mineWins = false,
}: Versions<StoredDraft> & { mineWins?: boolean }): JsonRecord | null {
  const joined: JsonRecord = { ...mine }
  const late = new Set(Object.values(recordOf(theirs.lateImages)))
  for (const field of EDITED_FIELDS) {
    const versions = { base: base[field], mine: mine[field], theirs: theirs[field] }
    const isSame =
      field === 'slides'
        ? isSameList
        : (one: unknown, other: unknown) => isSameDraft({ [field]: one }, { [field]: other })
    const value = join(versions, isSame)
    joined[field] =
      value === BOTH_CHANGED && field === 'slides' ? joinSlides(versions, late, mineWins) : value
    if (joined[field] !== BOTH_CHANGED) continue
    if (!mineWins) return null
    joined[field] = mine[field]
  }
  return joined
}

/** An undo takes back words, and leaves those that were written beside them since. */
type MineWins = boolean | 'undo'

const BOTH_CHANGED = Symbol('both changed')

function join<Value>(
  { base, mine, theirs }: Versions<Value>,
  isSame: (one: Value, other: Value) => boolean,
): Value | typeof BOTH_CHANGED {
  if (base === theirs || mine === theirs) return mine
  if (base === mine) return theirs
  if (isSame(base, theirs) || isSame(mine, theirs)) return mine
  return isSame(base, mine) ? theirs : BOTH_CHANGED
}

/** The texts of full slides take their time: what is the same object needs none. */
function isSameSlide(one: unknown, other: unknown): boolean {
  return one === other || slideText(one) === slideText(other)
}

function isSameList(one: unknown, other: unknown): boolean {
  if (!Array.isArray(one) || !Array.isArray(other)) return isSameDraft({ slides: one }, { slides: other })
  return one.length === other.length && one.every((slide, index) => isSameSlide(slide, other[index]))
}

function joinSlides(
  versions: Versions<unknown>,
  late: ReadonlySet<unknown>,
  mineWins: MineWins,
): unknown[] | typeof BOTH_CHANGED {
  const { base, mine, theirs } = versions
  if (!Array.isArray(base) || !Array.isArray(mine) || !Array.isArray(theirs)) return BOTH_CHANGED
  return (
    arrangeSlides(base, mine, theirs) ??
    arrangeSlides(base, theirs, mine) ??
    joinInPlace({ base, mine, theirs }, mineWins) ??
    joinLists({ base, mine, theirs }, mineWins) ??
    arrangeSlides(base, theirs, mine, late) ??
    BOTH_CHANGED
  )
}

/** The slides that one editor added, deleted or moved, with what the other wrote on them. Null when both wrote on one. */
function arrangeSlides(
  base: unknown[],
  written: unknown[],
  arranged: unknown[],
  late?: ReadonlySet<unknown>,
): unknown[] | null {
  if (written.length !== base.length) return null
  const left = new Set(base.keys())
  const find = (isKnown: (index: number) => boolean) => {
    const known = [...left].find(isKnown)
    if (known !== undefined) left.delete(known)
    return known
  }
  const untouched = arranged.map((slide) => find((index) => base[index] === slide))
  const slides = arranged.map((slide, place) => {
    const known = untouched[place] ?? find((index) => isSameSlide(base[index], slide))
    return known === undefined ? slide : written[known]
  })
  const isUnwritten = (index: number) =>
    isSameSlide(written[index], base[index]) || (late && hasOnlyCome(late, base[index], written[index]))
  return [...left].every(isUnwritten) ? slides : null
}

/** Whether nobody but a creation has touched a slide: its photo came, and its letters were made readable on it. */
function hasOnlyCome(late: ReadonlySet<unknown>, before: unknown, after: unknown): boolean {
  const { image, design } = recordOf(before)
  return (
    !image && late.has(recordOf(after).image) && isSameSlide({ ...recordOf(after), image, design }, before)
  )
}

function joinInPlace({ base, mine, theirs }: Versions<unknown[]>, mineWins: MineWins): unknown[] | null {
  if (mine.length !== base.length || theirs.length !== base.length) return null
  // What was written on one slide must not land on another.
  if (hasMoved(base, mine) || hasMoved(base, theirs)) return null
  const slides = mine.map((slide, index) =>
    joinSlide({ base: base[index], mine: slide, theirs: theirs[index] }, mineWins),
  )
  return slides.includes(null) ? null : slides
}

const GONE = Symbol('gone')

/** The slides that both have added or deleted, and what was written on the others. */
function joinLists({ base, mine, theirs }: Versions<unknown[]>, mineWins: MineWins): unknown[] | null {
  const [own, other] = [whatBecameOf(base, mine), whatBecameOf(base, theirs)]
  if (!own || !other) return null
  const slides = [...base.keys(), base.length].flatMap((index) => {
    const added = [...other.added[index]!, ...own.added[index]!]
    if (index === base.length) return added
    const versions = { base: base[index], mine: own.kept[index], theirs: other.kept[index] }
    const isGone = versions.mine === GONE || versions.theirs === GONE
    const slide = isGone ? join(versions, isSameKept) : joinSlide(versions, mineWins)
    return [...added, slide === BOTH_CHANGED ? (mineWins ? versions.mine : null) : slide]
  })
  return slides.includes(null) ? null : slides.filter((slide) => slide !== GONE)
}

const isSameKept = (one: unknown, other: unknown) => one !== GONE && other !== GONE && isSameSlide(one, other)

/** Each slide as it is now, and what was added before it. Null when that can't be told. */
function whatBecameOf(base: unknown[], edited: unknown[]): { kept: unknown[]; added: unknown[][] } | null {
  const kept: unknown[] = []
  const added: unknown[][] = [...base, null].map(() => [])
  let from = 0
  for (let index = 0; index <= base.length; index++) {
    const isUntouched = (slide: unknown, place: number) => place >= from && isSameSlide(slide, base[index])
    const at = index < base.length ? edited.findIndex(isUntouched) : edited.length
    // It was written on or deleted, which the next one tells that was not.
    if (at < 0) continue
    const between = edited.slice(from, at)
    const touched = index - kept.length
    if (touched === 0) added[index] = between
    else if (between.length === 0) kept.push(...base.slice(kept.length, index).fill(GONE))
    else if (between.length === touched) kept.push(...between)
    else return null
    if (index < base.length) kept.push(edited[at])
    from = at + 1
  }
  return { kept, added }
}

function hasMoved(base: unknown[], slides: unknown[]): boolean {
  const changed = [...base.keys()].filter((index) => !isSameSlide(base[index], slides[index]))
  return changed.some((index) => changed.some((other) => isSameSlide(base[other], slides[index])))
}

export function joinSlide({ base, mine, theirs }: Versions<unknown>, mineWins: MineWins): unknown {
  const whole = join({ base, mine, theirs }, isSameSlide)
  if (whole !== BOTH_CHANGED) return whole
  const [before, joined, other] = [recordOf(base), { ...recordOf(mine) }, recordOf(theirs)]
  for (const field of SLIDE_FIELDS) {
    const own = joined[field]
    joined[field] = join({ base: before[field], mine: own, theirs: other[field] }, (one, another) =>
      isSameDraft({ slides: [{ [field]: one }] }, { slides: [{ [field]: another }] }),
    )
    if (joined[field] !== BOTH_CHANGED) continue
    const [was, mine, theirs] = [before[field], own, other[field]].map(storedPart)
    joined[field] = joinPart({ base: was, mine, theirs }, mineWins)
    if (joined[field] === BOTH_CHANGED) return null
  }
  return joined
}

/** What both changed of one part of a slide: its elements, and the traits of each. */
function joinPart(versions: Versions<unknown>, mineWins: MineWins): unknown {
  return joinLayers(versions, mineWins) ?? joinTraits(versions, mineWins) ?? decide(versions, mineWins)
}

function decide({ base, mine, theirs }: Versions<unknown>, mineWins: MineWins): unknown {
  if (!mineWins) return BOTH_CHANGED
  const areTexts = typeof base === 'string' && typeof mine === 'string' && typeof theirs === 'string'
  return areTexts && mineWins === 'undo' ? joinWords({ base, mine, theirs }) : mine
}

/** The elements of a slide, which their ids tell apart. */
function joinLayers({ base, mine, theirs }: Versions<unknown>, mineWins: MineWins): unknown {
  if (!Array.isArray(base) || !Array.isArray(mine) || !Array.isArray(theirs)) return null
  const [before, own, other] = [base, mine, theirs].map(
    (layers) => new Map<unknown, unknown>(layers.map((layer) => [recordOf(layer).id, layer])),
  )
  const isKept = (id: unknown) => own!.has(id) && before!.has(id)
  const isArranged = !deepEqual([...own!.keys()].filter(isKept), [...before!.keys()].filter(isKept))
  const ids = new Set(isArranged ? [...own!.keys(), ...other!.keys()] : [...other!.keys(), ...own!.keys()])
  const layers = [...ids].map((id) => {
    const versions = { base: before!.get(id), mine: own!.get(id), theirs: other!.get(id) }
    const layer = join(versions, deepEqual)
    // What another has written on stays, and what another has deleted stays away.
    const isGone = versions.mine === undefined || versions.theirs === undefined
    if (layer === BOTH_CHANGED && isGone && mineWins === 'undo') return versions.theirs
    if (layer !== BOTH_CHANGED) return layer
    const traits = joinTraits(versions, mineWins)
    // One may have moved what the other has made larger.
    return isRecord(traits) ? clampLayerGeometry(traits) : (traits ?? decide(versions, mineWins))
  })
  const joined = layers.filter((layer) => layer !== undefined)
  if (joined.includes(BOTH_CHANGED)) return BOTH_CHANGED
  return joined.length > MAX_LAYERS ? decide({ base, mine, theirs }, mineWins) : joined
}

function joinTraits(
  { base, mine, theirs }: Versions<unknown>,
  mineWins: MineWins,
): JsonRecord | null | symbol {
  if (!isRecord(base) || !isRecord(mine) || !isRecord(theirs)) return null
  const keys = new Set([base, mine, theirs].flatMap(Object.keys))
  const joined = [...keys].map((key): [string, unknown] => {
    const versions = { base: base[key], mine: mine[key], theirs: theirs[key] }
    const value = join(versions, deepEqual)
    return [key, value === BOTH_CHANGED ? decide(versions, mineWins) : value]
  })
  if (joined.some(([, value]) => value === BOTH_CHANGED)) return BOTH_CHANGED
  return Object.fromEntries(joined.filter(([, value]) => value !== undefined))
}

/** Whether the service would store the same. */
function isSameDraft(one: SignedDraft, other: SignedDraft): boolean {
  return draftSignature(one) === draftSignature(other)
}
