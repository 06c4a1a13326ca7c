import { type JsonRecord, recordOf } from '../core/json.ts'
import { draftSignature, type SignedDraft } from './draft-signature.ts'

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
 * Joins what two editors made of one draft. Null when both changed the same text, picture or design, or when slides
 * came or went beside other edits.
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

function joinSlides({ base, mine, theirs }: Versions<unknown>): JsonRecord[] | typeof BOTH_CHANGED {
  if (!Array.isArray(base) || !Array.isArray(mine) || !Array.isArray(theirs)) return BOTH_CHANGED
  if (mine.length !== base.length || theirs.length !== base.length) return BOTH_CHANGED
  const slides: JsonRecord[] = []
  for (const [index, slide] of mine.entries()) {
    const joined = { ...recordOf(slide) }
    for (const field of SLIDE_FIELDS) {
      const [before, other] = [recordOf(base[index]), recordOf(theirs[index])]
      joined[field] = join(
        { base: before[field], mine: joined[field], theirs: other[field] },
        (one, another) => isSameDraft({ slides: [{ [field]: one }] }, { slides: [{ [field]: another }] }),
      )
      if (joined[field] === BOTH_CHANGED) return BOTH_CHANGED
    }
    slides.push(joined)
  }
  return slides
}

/** Whether the service would store the same. */
function isSameDraft(one: SignedDraft, other: SignedDraft): boolean {
  return draftSignature(one) === draftSignature(other)
}
