import { recordsOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import { coverTitle, type DraftContentState, draftContentState } from './draft-presentation.ts'
import type { Draft } from './draft-types.ts'

type SharedFields = 'id' | 'title' | 'brand' | 'language' | 'format' | 'idea' | 'automation' | 'example'
type DraftDates = 'createdAt' | 'updatedAt' | 'archivedAt' | 'trashedAt'

/** A saved slideshow as lists show it. Whoever needs its slides reads it whole. */
export interface DraftCard extends Pick<Draft, SharedFields | DraftDates> {
  slideCount: number
  /** What the first slide says: a name for slideshows that have none. */
  firstTitle: string
  content: DraftContentState
  /** The slideshow with edits that only this device has: the service could not take them yet. */
  keptHere?: Draft
}

export function draftCard(draft: Draft): DraftCard {
  const slides = recordsOf(draft.slides)
  const { id, title, brand, language, format, idea, automation, example } = draft
  const { createdAt, updatedAt, archivedAt, trashedAt } = draft
  return {
    ...{ id, title, brand, language, format, idea, automation, example },
    ...{ createdAt, archivedAt, trashedAt },
    // Earlier versions left some without a date.
    updatedAt: textForm(updatedAt),
    slideCount: slides.length,
    firstTitle: coverTitle(slides).slice(0, 150),
    content: draftContentState({ ...draft }),
  }
}
