import { getFormattingLocale } from '../../locales/translate.ts'
import {
  type DraftContentState,
  draftContentState,
  draftDisplayTitle,
  draftSearchText,
} from '../../models/drafts/draft-presentation.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'

export type DraftSort = 'recent' | 'title'
export type DraftFilter = 'all' | Exclude<DraftContentState['kind'], 'draft'>

/** The drafts that match what a person looks for, in the order they chose. */
export function listDrafts(
  drafts: readonly Draft[],
  { search, filter, sort }: { search: string; filter: DraftFilter; sort: DraftSort },
): Draft[] {
  const locale = getFormattingLocale()
  const wanted = search.trim().toLocaleLowerCase(locale)
  const found = drafts
    .map((draft) => ({ draft, record: { ...draft } }))
    .filter(({ record }) => filter === 'all' || draftContentState(record).kind === filter)
    .filter(({ record }) => !wanted || draftSearchText(record).includes(wanted))
    .map(({ draft, record }) => ({ draft, title: sort === 'title' ? draftDisplayTitle(record) : '' }))
  const byTitle = new Intl.Collator(locale, { sensitivity: 'base' })
  return found
    .sort((a, b) => byTitle.compare(a.title, b.title) || b.draft.updatedAt.localeCompare(a.draft.updatedAt))
    .map(({ draft }) => draft)
}
