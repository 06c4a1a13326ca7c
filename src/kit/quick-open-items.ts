import type { IconNode } from 'lucide'
import type { TextValues } from '../locales/translate.ts'
import type { DraftCard } from '../models/drafts/draft-card.ts'
import { displayDate, draftDisplayTitle } from '../models/drafts/draft-presentation.ts'

/** One line of the palette. Labels come translated. */
export interface QuickOpenItem {
  key: string
  group: 'posts' | 'templates' | 'actions'
  label: string
  detail?: string
  thumb?: DraftCard
  icon?: IconNode
  kbd?: string
  run: () => void
}

type Translate = (german: string, values?: TextValues) => string

const mostRecent = 4
const mostFound = 6

interface DraftSearch {
  search: string
  /** Those that the service found by the words on their slides. */
  foundInTexts: ReadonlySet<string> | undefined
}

/** The newest drafts; with a search text, those that contain it. */
export function draftItems(
  drafts: readonly DraftCard[],
  { search, foundInTexts }: DraftSearch,
  { t, open }: { t: Translate; open: (draft: DraftCard) => void },
): QuickOpenItem[] {
  const isFound = (draft: DraftCard) =>
    foundInTexts?.has(draft.id) ||
    draftDisplayTitle({ ...draft })
      .toLocaleLowerCase()
      .includes(search)
  return drafts
    .filter((draft) => !search || isFound(draft))
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
    .slice(0, search ? mostFound : mostRecent)
    .map((draft) => ({
      key: `draft:${draft.id}`,
      group: 'posts',
      label: draftDisplayTitle({ ...draft }),
      detail: t('{count} Slides · {date}', {
        count: draft.slideCount,
        date: displayDate(draft.updatedAt),
      }),
      thumb: draft,
      run: () => open(draft),
    }))
}
