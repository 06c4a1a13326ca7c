import { deepEqual } from '../core/deep-values.ts'
import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { clampLayerGeometry, MAX_LAYERS } from '../slide/layers.ts'
import { draftSignature, type SignedDraft, slideHash, storedPart } from './draft-signature.ts'
import { joinWords } from './join-words.ts'

const SLIDE_FIELDS = ['title', 'body', 'image', 'imagePrompt', 'design', 'layers', 'nativeTypography']

/** What people write. Of an address, a font or a colour, parts of two make none. */
const WRITTEN = ['title', 'body', 'imagePrompt', 'text']

/** Its film and its creation know them best, and write them down again. */
const NOTES = ['videoDurationSeconds', 'videoTransition', 'imagePending']

export interface Versions<Value> {
  /** What both went on from. */
  base: Value
  mine: Value
  theirs: Value
}

/** An undo takes back words, and leaves those that were written beside them since. */
export type MineWins = boolean | 'undo'

export const BOTH_CHANGED = Symbol('both changed')

export function join<Value>(
  { base, mine, theirs }: Versions<Value>,
  isSame: (one: Value, other: Value) => boolean,
): Value | typeof BOTH_CHANGED {
  if (base === theirs || mine === theirs) return mine
  if (base === mine) return theirs
  if (isSame(base, theirs) || isSame(mine, theirs)) return mine
  return isSame(base, mine) ? theirs : BOTH_CHANGED
}

/** The texts of full slides take their time: what is the same object needs none. */
export function isSameSlide(one: unknown, other: unknown): boolean {
  if (one === other) return true
  // One that no longer waits for its picture has had it, though that may be removed by now.
  return recordOf(one).imagePending === recordOf(other).imagePending && slideHash(one) === slideHash(other)
}

/** Null when both changed the same of a slide. */
export function joinSlide({ base, mine, theirs }: Versions<unknown>, mineWins: MineWins): unknown {
  const whole = join({ base, mine, theirs }, isSameSlide)
  if (whole !== BOTH_CHANGED) return whole
  const [before, joined, other] = [recordOf(base), { ...recordOf(mine) }, recordOf(theirs)]
  for (const field of NOTES) {
    const note = join({ base: before[field], mine: joined[field], theirs: other[field] }, Object.is)
    if (note !== BOTH_CHANGED) joined[field] = note
  }
  // Whoever takes their own photo back waits again for the one that it stood in for.
  if (before.image && !recordOf(mine).image) joined.imagePending = recordOf(mine).imagePending
  for (const field of SLIDE_FIELDS) {
    const own = joined[field]
    joined[field] = join({ base: before[field], mine: own, theirs: other[field] }, (one, another) =>
      isSameDraft({ slides: [{ [field]: one }] }, { slides: [{ [field]: another }] }),
    )
    if (joined[field] !== BOTH_CHANGED) continue
    const [was, mine, theirs] = [before[field], own, other[field]].map(storedPart)
    joined[field] = joinPart({ base: was, mine, theirs }, mineWins, field)
    if (joined[field] === BOTH_CHANGED) return null
  }
  return withItsCrop(joined, recordOf(mine), other)
}

/** A photo comes with the crop that was made for it. */
function withItsCrop(joined: JsonRecord, mine: JsonRecord, theirs: JsonRecord): JsonRecord {
  const isSamePhoto = isSameSlide({ image: mine.image }, { image: theirs.image })
  if (!isRecord(joined.design) || isSamePhoto) return joined
  const { imageCrop: _, ...design } = joined.design
  const { imageCrop } = recordOf((joined.image === mine.image ? mine : theirs).design)
  return { ...joined, design: imageCrop ? { ...design, imageCrop } : design }
}

/** What both changed of one part of a slide: its elements, and the traits of each. */
function joinPart(versions: Versions<unknown>, mineWins: MineWins, field: string): unknown {
  return joinLayers(versions, mineWins) ?? joinTraits(versions, mineWins) ?? decide(versions, mineWins, field)
}

function decide({ base, mine, theirs }: Versions<unknown>, mineWins: MineWins, field = ''): unknown {
  if (!mineWins) return BOTH_CHANGED
  const areTexts =
    WRITTEN.includes(field) &&
    typeof base === 'string' &&
    typeof mine === 'string' &&
    typeof theirs === 'string'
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
    return [key, value === BOTH_CHANGED ? decide(versions, mineWins, key) : value]
  })
  if (joined.some(([, value]) => value === BOTH_CHANGED)) return BOTH_CHANGED
  return Object.fromEntries(joined.filter(([, value]) => value !== undefined))
}

/** Whether the service would store the same. */
export function isSameDraft(one: SignedDraft, other: SignedDraft): boolean {
  return draftSignature(one) === draftSignature(other)
}
