import { isRecord, type JsonRecord, recordOf } from '../core/json.ts'
import { isOriginalImage } from '../references/reference-files.ts'
import type { SignedDraft } from './draft-signature.ts'
import { BOTH_CHANGED, isSameDraft, isSameSlide, join, type Versions } from './join-slide.ts'
import { joinSlides } from './join-slides.ts'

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
  'pendingTranslation',
  'musicMood',
  'carouselLexicon',
  'videoMusicSelection',
  'sourceImageRightsConfirmed',
] as const

/** A stored draft also knows the photos that a creation has put into it. */
type StoredDraft = SignedDraft & { lateImages?: unknown }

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
    // A slideshow without an idea opens with its title as one.
    const read = (draft: StoredDraft) =>
      field === 'idea' && mine.idea ? draft.idea || draft.title : draft[field]
    const versions = { base: read(base), mine: read(mine), theirs: read(theirs) }
    const isSame =
      field === 'slides'
        ? isSameList
        : (one: unknown, other: unknown) => isSameDraft({ [field]: one }, { [field]: other })
    const value = join(versions, isSame)
    joined[field] =
      value === BOTH_CHANGED && field === 'slides' ? joinSlides(versions, late, mineWins) : value
    if (joined[field] !== BOTH_CHANGED) continue
    // A new title alone is no other idea.
    const isOnlyMine = field === 'idea' && !theirs.idea
    if (!mineWins && !isOnlyMine) return null
    joined[field] = mine[field]
  }
  const isWithdrawn = base.sourceImageRightsConfirmed === true && joined.sourceImageRightsConfirmed !== true
  // Originals can't be saved without the right to them: they leave with it, also those that came meanwhile.
  if (isWithdrawn && Array.isArray(joined.slides)) joined.slides = joined.slides.map(withoutOriginal)
  return joined
}

const withoutOriginal = (slide: unknown) =>
  isRecord(slide) && isOriginalImage(slide.image) ? { ...slide, image: '' } : slide

function isSameList(one: unknown, other: unknown): boolean {
  if (!Array.isArray(one) || !Array.isArray(other)) return isSameDraft({ slides: one }, { slides: other })
  return one.length === other.length && one.every((slide, index) => isSameSlide(slide, other[index]))
}
