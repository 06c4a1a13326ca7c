import { HASHTAG_LETTER } from '../core/hashtags.ts'
import { TITLE_MAX_LENGTH, TITLE_MIN_LENGTH } from './publication-copy.ts'

// What no post may say, however long it is. The panel says so before anything is drawn, and the service refuses it.

/** Tags and phrases that beg for reach. */
const engagementBait = [
  new RegExp(`#(?:fyp|trending|explorepage|reelsviral)(?!${HASHTAG_LETTER})`, 'iu'),
  /download now|comment amen/i,
  /\bshare\b.*blessing/i,
  /(?<![\p{L}\p{N}_])kommentier\p{L}*\s+[„"']?amen/iu,
  // Neither "Vorteile", "Käsegenuss", "kein Wunder" nor "wunderbar" is meant.
  /(?<!\p{L})teile.*(?:segen(?![eiou])|(?<!kein )wunder(?!\p{L}))/iu,
  /garantiert.*(?:viral|reichweite)/i,
]

/** The same for whoever is asked to write a post. */
export const BAIT_FOR_PROMPTS =
  'Refused are the tags #fyp, #trending, #explorepage and #reelsviral, "download now", "comment amen", and in one text "share" before "blessing", "teile" before "Segen" or "Wunder", and "garantiert" before "viral" or "Reichweite".'

export const TITLE_RULE = 'TikTok-Titel: 15–70 Zeichen, ohne Hashtags, Datum oder Viralitätsversprechen.'
export const BAIT_RULE = 'Keine Reichweitenversprechen oder Engagement-Bait in Beschreibungen.'

export function hasEngagementBait(text: string): boolean {
  return engagementBait.some((pattern) => pattern.test(text))
}

export const isPostTitle = (title: string): boolean =>
  title.length >= TITLE_MIN_LENGTH &&
  title.length <= TITLE_MAX_LENGTH &&
  !/#|\bviral\b|(?<!\d)20\d\d(?!\d)|[\r\n]/i.test(title) &&
  !hasEngagementBait(title)
