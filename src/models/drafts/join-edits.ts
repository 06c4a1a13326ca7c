import { type JsonRecord, recordOf } from '../core/json.ts'
import { draftSignature, type SignedDraft, slideText } from './draft-signature.ts'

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

interface Versions<Value> {
  /** What both went on from. */
  base: Value
  mine: Value
  theirs: Value
}

/**
 * Joins what two editors made of one draft. Null when both changed the same text, picture or design, or one deleted
 * what the other wrote on.
 */
export function joinEdits({ base, mine, theirs }: Versions<SignedDraft>): JsonRecord | null {
  const joined: JsonRecord = { ...mine }
  for (const field of EDITED_FIELDS) {
    const versions = { base: base[field], mine: mine[field], theirs: theirs[field] }
    const value = join(versions, (one, other) => isSameDraft({ [field]: one }, { [field]: other }))
    joined[field] = value === BOTH_CHANGED && field === 'slides' ? joinSlides(versions) : value
    if (joined[field] === BOTH_CHANGED) return null
  }
  return joined
}

const BOTH_CHANGED = Symbol('both changed')

function join<Value>(
  { base, mine, theirs }: Versions<Value>,
  isSame: (one: Value, other: Value) => boolean,
): Value | typeof BOTH_CHANGED {
  if (isSame(base, theirs) || isSame(mine, theirs)) return mine
  return isSame(base, mine) ? theirs : BOTH_CHANGED
}

function joinSlides(versions: Versions<unknown>): unknown[] | typeof BOTH_CHANGED {
  const { base, mine, theirs } = versions
  if (!Array.isArray(base) || !Array.isArray(mine) || !Array.isArray(theirs)) return BOTH_CHANGED
  return (
    arrangeSlides(base, mine, theirs) ??
    arrangeSlides(base, theirs, mine) ??
    joinInPlace({ base, mine, theirs }) ??
    BOTH_CHANGED
  )
}

/** The slides that one editor added, deleted or moved, with what the other wrote on them. Null when both wrote on one. */
function arrangeSlides(base: unknown[], written: unknown[], arranged: unknown[]): unknown[] | null {
  if (written.length !== base.length) return null
  const left = new Map(base.map((slide, index) => [index, slideText(slide)]))
  const slides = arranged.map((slide) => {
    const text = slideText(slide)
    const known = [...left].find(([, other]) => other === text)
    if (!known) return slide
    left.delete(known[0])
    return written[known[0]]
  })
  return [...left].every(([index, text]) => slideText(written[index]) === text) ? slides : null
}

function joinInPlace({ base, mine, theirs }: Versions<unknown[]>): unknown[] | null {
  if (mine.length !== base.length || theirs.length !== base.length) return null
  const texts = base.map(slideText)
  const isMoved = (slide: unknown, index: number) => {
    const text = slideText(slide)
    return text !== texts[index] && texts.includes(text)
  }
  // What was written on one slide must not land on another.
  if (mine.some(isMoved) || theirs.some(isMoved)) return null
  const slides = mine.map((slide, index) =>
    joinSlide({ base: base[index], mine: slide, theirs: theirs[index] }),
  )
  return slides.includes(null) ? null : slides
}

function joinSlide({ base, mine, theirs }: Versions<unknown>): JsonRecord | null {
  const [before, joined, other] = [recordOf(base), { ...recordOf(mine) }, recordOf(theirs)]
  for (const field of SLIDE_FIELDS) {
    joined[field] = join({ base: before[field], mine: joined[field], theirs: other[field] }, (one, another) =>
      isSameDraft({ slides: [{ [field]: one }] }, { slides: [{ [field]: another }] }),
    )
    if (joined[field] === BOTH_CHANGED) return null
  }
  return joined
}

/** Whether the service would store the same. */
function isSameDraft(one: SignedDraft, other: SignedDraft): boolean {
  return draftSignature(one) === draftSignature(other)
}
