/*
 * Two independent functions describe the results shown: one reduces the state of the page to a
 * single origin of its posts, the other turns a point in time into a short label. Neither keeps
 * state, and the label's clock, locale and translation can be passed in.
 */
import { CLOCK_TIME, type TextValues, t as translate } from '../../locales/translate.ts'
import { calendarDays } from '../../models/core/calendar-days.ts'
import type { DiscoverScope } from './view-state.ts'

/** Where the shown posts come from. */
export type ResultsSource = 'bookmarks' | 'all' | 'link' | 'running' | 'fresh' | 'saved'

const sameTopic = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase()

export function resultsSource({
  scope,
  linkFocus,
  presetQuery,
  isTopicSearch,
  jobKeyword,
  appliedQuery,
  running,
}: {
  scope: DiscoverScope
  linkFocus: string
  presetQuery: string | null
  /** The page shows what a search on the platform found. */
  isTopicSearch: boolean
  jobKeyword: string
  appliedQuery: string
  running: boolean
}): ResultsSource {
  // The order is the rule: a saved or all scope wins even if a link focus is set, and a link wins
  // over any topic search.
  if (scope === 'saved') return 'bookmarks'
  if (scope === 'all') return 'all'
  if (linkFocus) return 'link'
  // The job must be about the query now applied; 'Tea ' and 'tea' count as the same topic. A job
  // for other words leaves the posts 'saved'.
  if (presetQuery === null && isTopicSearch && sameTopic(jobKeyword, appliedQuery)) {
    return running ? 'running' : 'fresh'
  }
  return 'saved'
}

/** "heute, 09:12", or the day. */
export function searchDateLabel(
  time: number,
  {
    now = Date.now(),
    locale = 'de-DE',
    t = translate,
    absolute = false,
  }: {
    now?: number
    locale?: string
    t?: (key: string, values?: TextValues) => string
    absolute?: boolean
  } = {},
): string {
  // NaN and infinite times give an empty label, where formatting them would print "Invalid Date".
  if (!Number.isFinite(time)) return ''
  const date = new Date(time)
  const day = date.toLocaleDateString(locale, {
    day: 'numeric',
    month: 'short',
    year: date.getFullYear() === new Date(now).getFullYear() ? undefined : 'numeric',
  })
  if (absolute) return day
  const days = calendarDays(time, now)
  const clock = date.toLocaleTimeString(locale, { ...CLOCK_TIME })
  if (days === 0) return t('heute, {time}', { time: clock })
  // Days ahead of now, like those two or more back, fall through to the plain date.
  return days === 1 ? t('gestern, {time}', { time: clock }) : day
}
