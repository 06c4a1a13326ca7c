import { getFormattingLocale } from '../../locales/translate.ts'
import {
  type DraftContentState,
  draftContentState,
  draftDisplayTitle,
  draftSearchText,
} from '../../models/drafts/draft-presentation.ts'
import type { Draft } from '../../models/drafts/draft-types.ts'

/** What a person looks for among many drafts. */
export interface DraftWish {
  search: string
  filter: 'all' | Exclude<DraftContentState['kind'], 'draft'>
  sort: 'recent' | 'title'
}

export const everyDraft: DraftWish = { search: '', filter: 'all', sort: 'recent' }

/** The drafts that fit the wish, in its order. */
export function listDrafts(drafts: readonly Draft[], { search, filter, sort }: DraftWish): Draft[] {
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
