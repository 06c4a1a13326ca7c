import { HASHTAG, HASHTAG_LETTER } from '../../../src/models/core/hashtags.ts'
import { latePattern } from '../../../src/models/core/late-pattern.ts'
import { oneLine } from '../../../src/models/core/text.ts'
import { draftTopic } from '../../../src/models/drafts/draft-presentation.ts'
import type { Draft } from '../../../src/models/drafts/draft-types.ts'
import { hasEngagementBait } from '../../../src/models/publishing/post-text-rules.ts'
import {
  CAPTION_MIN_LENGTH,
  composeCaption,
  TITLE_MAX_LENGTH,
  TITLE_MIN_LENGTH,
} from '../../../src/models/publishing/publication-copy.ts'
import { mainWords } from '../../../src/models/slide/slide-words.ts'
import { plainText } from '../../../src/models/slide/text-spans.ts'
import { clipWords } from './clip-words.ts'
import { keywordHashtags } from './copy-hashtags.ts'

/** What a post says besides its slides. */
export interface CopyTexts {
  title: string
  instagram: string
  tiktok: string
  hashtags: string[]
}

const cleanLine = (value: unknown) => oneLine(plainText(value))

const clipWithDots = (text: string, limit: number) =>
  text.length > limit ? `${clipWords(text, limit - 1)}…` : text

/** With the word that leads to it: "Was sich ab 2026 ändert", "Best films of 2026". */
const YEAR =
  /(?:(?<!\p{L})(?:ab|seit|bis|für|im jahr|am|zum|vom|in|of|since|until|by|from|for|on)\s+)?\S*(?<!\d)20\d\d(?!\d)[^\s:?!]*/giu

/** A title as TikTok takes it: without hashtags, years and promises of reach. */
export function cleanTitle(value: unknown): string {
  const title = cleanLine(value)
    .replace(HASHTAG, ' ')
    // "2000 €" is no year, and neither are "$2000" and "2000 steps".
    .replace(/(?<![\d.,])2(0\d\d)(?=(?:,\d\d)?\s?(?:€|(?:euro|kalorien|kcal|schritte)(?!\p{L})))/giu, '2.$1')
    .replace(/(?<=\p{Sc}\s?)2(?=0\d\d(?!\d))|(?<![\d.,])2(?=000 (?:calories|steps|dollars))/giu, '2,')
    .replace(YEAR, ' ')
    .replace(/\bviral\b/gi, ' ')
    .replace(/\s+/g, ' ')
    .replace(/\s+([,.!?:;])/g, '$1')
    .trim()
    .replace(/^[-–—:,.;\s]+/, '')
    .replace(/[-–—:,;\s]+$/, '')
  return clipWithDots(title, TITLE_MAX_LENGTH)
}

/** "#3" is a place in a list, and no hashtag. */
const PLACE = new RegExp(`#(?=\\p{N}+(?!${HASHTAG_LETTER}))`, 'gu')

/** With a mark of any script, which a quotation may close behind, or with an emoji. "To my love," goes on. */
const ENDED = latePattern(() => /(?:[\p{Sentence_Terminal}…:,][\p{Pe}\p{Pf}\p{Pi}"]*|\p{RGI_Emoji})$/v)

const withoutHashtags = (value: unknown) => oneLine(cleanLine(value).replace(PLACE, '').replace(HASHTAG, ' '))

function sentence(value: unknown): string {
  const text = withoutHashtags(value)
  return !text || ENDED.test(text) ? text : `${text}.`
}

/** "Less is more: Three will do", but a question stays one, and "8 p.m." keeps its point. */
const joined = (title: string, body: string) =>
  /[?!？！]$/.test(title)
    ? `${title} ${body}`
    : `${title.replace(/(?<!\.\p{L}|(?<!\p{L})(?:Inc|Ltd|Co))[.,;…:。]+$/u, '')}: ${body}`

/** Adds as many points as fit behind the lead. */
function gather(lead: string, points: readonly string[], limit: number, joiner: string): string {
  let text = clipWithDots(lead, limit)
  for (const point of points) {
    const longer = text ? `${text}${joiner}${point}` : point
    if (longer.length > limit) break
    text = longer
  }
  return text
}

/** Of a slide that only counts, or shows three dots, nothing is left to say. */
const SAYS_SOMETHING = /\p{L}/u

/** Copy made of the slides' own words, for as long as no AI has written any. */
export function fallbackPublishCopy(draft: Pick<Draft, 'title' | 'brand' | 'slides' | 'idea'>): CopyTexts {
  const topic = cleanLine(draftTopic({ ...draft }))
  // The first words of a longer idea are a wish to the AI, and no name.
  const idea = cleanLine(draft.idea)
  const name = topic.endsWith('…') || (idea !== topic && idea.startsWith(topic)) ? '' : topic
  const brand = cleanLine(draft.brand)
  const [first, ...others] = draft.slides.map((slide) => {
    const { title, body } = mainWords(slide, draft.slides)
    return { title: cleanLine(title), body: cleanLine(body) }
  })
  const hook = first?.title || first?.body || topic
  const points = others
    .map(({ title, body }) => sentence(title && body ? joined(title, body) : title || body))
    // What no post may say would hold it up.
    .filter((point) => SAYS_SOMETHING.test(point) && !hasEngagementBait(point))

  let title = cleanTitle(hook)
  // Without a title of some length, no automation could post it.
  const extras = [name, brand, ...others.map((slide) => slide.title || slide.body)].map(cleanTitle)
  for (const extra of extras.filter((text) => SAYS_SOMETHING.test(text))) {
    if (title.length >= TITLE_MIN_LENGTH || title.toLowerCase().includes(extra.toLowerCase())) continue
    const longer = cleanTitle(title ? `${title} – ${extra}` : extra)
    if (!hasEngagementBait(longer)) title = longer
  }
  const lead = sentence(hook) || sentence(topic)
  const isNews = !lead.toLowerCase().includes(withoutHashtags(name).toLowerCase())
  const told = isNews ? [...points, sentence(name)] : points
  const tiktok = gather(lead, told, 300, ' ')
  const about = [name, hook, ...points]
  const hashtags = keywordHashtags(about, { brand })
  // Below its shortest length, a post would wait for its owner to add something.
  const isShort = composeCaption(tiktok, hashtags).length < CAPTION_MIN_LENGTH
  return {
    title,
    tiktok,
    instagram: gather(lead, told, 600, '\n\n'),
    hashtags: isShort ? keywordHashtags(about, { brand, takesAny: true }) : hashtags,
  }
}
