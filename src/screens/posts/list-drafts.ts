import { getFormattingLocale } from '../../locales/translate.ts'
import { foldText } from '../../models/core/text.ts'
import type { DraftCard } from '../../models/drafts/draft-card.ts'
import { type DraftContentState, draftDisplayTitle } from '../../models/drafts/draft-presentation.ts'

/** What a person looks for among many drafts. */
export interface DraftWish {
  search: string
  filter: 'all' | Exclude<DraftContentState['kind'], 'draft'>
  sort: 'recent' | 'title'
}

export const everyDraft: DraftWish = { search: '', filter: 'all', sort: 'recent' }

/** The drafts that fit the wish, in its order. `foundInTexts` holds those that the service found by their slides. */
export function listDrafts(
  drafts: readonly DraftCard[],
  { search, filter, sort }: DraftWish,
  foundInTexts?: ReadonlySet<string>,
): DraftCard[] {
  const locale = getFormattingLocale()
  const wanted = foldText(search.trim())
  const fitting = drafts.filter(({ content }) => filter === 'all' || content.kind === filter)
  // Whoever looks for an old one in the trash has mostly just thrown it away.
  const timeOf = ({ trashedAt, updatedAt }: DraftCard) => trashedAt || updatedAt
  const recent = (a: DraftCard, b: DraftCard) =>
    timeOf(a) === timeOf(b) ? 0 : timeOf(a) < timeOf(b) ? 1 : -1
  // Titles of hundreds take long to put together, and most often nobody asks for them.
  if (!wanted && sort === 'recent') return fitting.sort(recent)

  const found = fitting
    .map((draft) => ({ draft, title: draftDisplayTitle({ ...draft }) }))
    .filter(({ draft, title }) => !wanted || foundInTexts?.has(draft.id) || foldText(title).includes(wanted))
  const byTitle = new Intl.Collator(locale, { sensitivity: 'base' })
  return found
    .sort((a, b) => (sort === 'title' && byTitle.compare(a.title, b.title)) || recent(a.draft, b.draft))
    .map(({ draft }) => draft)
}
