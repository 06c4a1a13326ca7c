import type { IconNode } from 'lucide'
import type { TextValues } from '../locales/translate.ts'
import { displayDate, draftDisplayTitle, draftSearchText } from '../models/drafts/draft-presentation.ts'
import type { Draft } from '../models/drafts/draft-types.ts'

/** One line of the palette. Labels come translated. */
export interface QuickOpenItem {
  key: string
  group: 'posts' | 'templates' | 'actions'
  label: string
  detail?: string
  thumb?: Draft
  icon?: IconNode
  kbd?: string
  run: () => void
}

type Translate = (german: string, values?: TextValues) => string

const mostRecent = 4
const mostFound = 6

/** The newest drafts; with a search text, those that contain it. */
export function draftItems(
  drafts: readonly Draft[],
  search: string,
  { t, open }: { t: Translate; open: (draft: Draft) => void },
): QuickOpenItem[] {
  return drafts
    .filter((draft) => !search || draftSearchText({ ...draft }).includes(search))
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
    .slice(0, search ? mostFound : mostRecent)
    .map((draft) => ({
      key: `draft:${draft.id}`,
      group: 'posts',
      label: draftDisplayTitle({ ...draft }),
      detail: t('{count} Slides · {date}', {
        count: draft.slides.length,
        date: displayDate(draft.updatedAt),
      }),
      thumb: draft,
      run: () => open(draft),
    }))
}
