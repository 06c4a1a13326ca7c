/*
 * Turns the words of a post into a search plan and judges picker rows against it, without touching
 * a page. planSoundQueries finds topics and a mood and mixes their searches and word lists;
 * scoreSoundRow gives a row points and, apart from them, a verdict whether it fits; pickSoundRow
 * chooses among the fitting rows. The functions keep no state: recent titles and the turn come
 * from the caller, so equal input gives equal output.
 */
import { oneLine } from '../../../src/models/core/text.ts'
import { type KnownMood, MOODS, TOPICS, type Topic } from './sound-topics.ts'

// Which sounds suit a post, by its own words alone: instrumental music on its topic, never a hit with vocals.

export const MIN_SOUND_SCORE = 20
/** Rows this close to the best one take turns. */
const VARIETY_SPREAD = 12

const DEFAULT_QUERIES = ['cinematic instrumental', 'ambient piano', 'peaceful piano']
/**
 * words can be called up here because function declarations are hoisted; an arrow function in a
 * const below could not.
 */
const DEFAULT_PREFER = words('cinematic, instrumental, ambient, piano, chill, lofi, calm, soft, inspiring')
export const GENRE = words(
  `piano, orchestral, orchestra, ambient, choir, strings, cinematic, hymn, worship, classical, violin, cello, harp,
  organ, meditation, soundtrack, acoustic, guitar, lofi, lo-fi, instrumental piano`,
)
const AVOID_PARTY = words(
  `party, club, twerk, booty, sexy, drunk, explicit, dirty, nsfw, sped up, slowed, nightcore, meme, fart, prank, troll`,
)
/**
 * Left out of a plan if its leading topic or mood allows "dark".
 */
const AVOID_DARK = words(
  'horror, creepy, scary, screaming, scream, nightmare, terror, evil, satan, demonic, murder, gore',
)
/**
 * Entries such as "depress" and "suicid" are beginnings on purpose: they are looked for as parts
 * of the text.
 */
const AVOID_SAD = words('sad, depress, crying, heartbreak, funeral, suicid, grief')
const AVOID_FUN = words('funny, comedy, cartoon, kazoo, goofy')
const MOOD_STOP_WORDS = words(
  'and, und, or, oder, with, mit, music, musik, sound, song, track, the, a, an, ein, eine',
)

/**
 * The letter checks at both ends keep "rap" from matching inside "trap" or "wrapped".
 */
const VOCAL =
  /(?<!\p{L})(?:remix|feat\.?|ft\.?|lyrics?|rap|official (?:audio|video|music video)|sped up|slowed|nightcore|a ?cappella|acapella|karaoke)(?!\p{L})/iu
const ORIGINAL_SOUND =
  /^(?:original ?sound|originalton|som original|sonido original|son original|suono originale)(?!\p{L})/iu
const DURATION = /(?<!\d)(\d{1,2}):(\d{2})(?!\d)/
const USE_LABEL = /\s(?:Use sound|Sound verwenden|Use|Verwenden|Auswählen|Select)$/i

export interface SoundPlanInput {
  caption?: string
  tiktokTitle?: string
  title?: string
  slideTexts?: readonly (string | { title?: string; body?: string })[]
  musicMood?: string | null
}

export interface SoundPlan {
  /** Strongest first. */
  topics: string[]
  mood: string | null
  queries: string[]
  prefer: string[]
  genres: string[]
  avoid: string[]
  source: 'topic' | 'mood' | 'default'
}

/** A row of the platform's sound picker. */
export interface SoundRow {
  label: string
  title?: string | null
  artist?: string | null
  durationSeconds?: number | null
  index?: number
  selectable?: boolean
}

export interface RowScore {
  /** Minus infinity when the row can't be used. */
  score: number
  reasons: string[]
  title: string
  artist: string | null
  durationSeconds: number | null
  /** A word of the search or the plan names it. */
  lexical: boolean
  fits: boolean
}

function words(list: string): string[] {
  return list.split(',').map(oneLine)
}

const lower = (text: unknown) => oneLine(text).toLowerCase()
/**
 * Keeps the first place of each item, so a search found twice stays at its stronger position.
 */
const distinct = <Item>(items: readonly Item[]) => [...new Set(items)]

/**
 * Hashtags lose their "#" and count like other words, so "#bibel#glaube" gives two.
 */
export function topicText({ tiktokTitle, title, caption, slideTexts = [] }: SoundPlanInput): string {
  const slides = slideTexts.map((slide) =>
    typeof slide === 'string' ? slide : [slide.title, slide.body].filter(Boolean).join(' '),
  )
  return oneLine([tiktokTitle, title, caption, ...slides].filter(Boolean).join(' ').replaceAll('#', ' '))
}

function findTopics(text: string): Topic[] {
  return TOPICS.map((topic) => ({ topic, score: [...text.matchAll(topic.pattern)].length * topic.weight }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, 2)
    .map(({ topic }) => topic)
}

/**
 * An exact key wins; otherwise the order of MOODS decides, not the order in the wish: "calm and
 * warm" gives "warm", which stands higher in the list.
 */
function findMood(mood: string): KnownMood | undefined {
  return MOODS.find(({ key }) => key === mood) ?? MOODS.find(({ key }) => mood.includes(key))
}

/** A mood in somebody's own words, as a search. */
function moodQuery(mood: string): string {
  // Expects lower case, as the stop words are. "a dreamy, slow synth pop" loses its comma and the
  // single letter, then is cut to "dreamy slow synth". More than 40 characters give no search at
  // all.
  const text = oneLine(mood.replace(/[^\p{L}\p{N}\s-]/gu, ' '))
  if (text.length > 40) return ''
  const parts = text.split(' ').filter((part) => part.length > 1 && !MOOD_STOP_WORDS.includes(part))
  return parts.slice(0, 3).join(' ')
}

export function planSoundQueries(input: SoundPlanInput): SoundPlan {
  const topics = findTopics(topicText(input).toLowerCase())
  const [lead, second] = topics
  const wanted = lower(input.musicMood)
  const mood = wanted ? findMood(wanted) : undefined
  const freeMood = wanted && !mood ? moodQuery(wanted) : ''
  const isOpen = !lead && !mood && !freeMood

  // For "Ein Rätsel" with the mood "epic": the topic's first search, the mood's first, then the
  // topic's other two. That fills the four places, and the mood's second is a duplicate anyway.
  const searches = distinct([
    ...(lead?.searches.slice(0, 1) ?? []),
    ...(mood?.searches.slice(0, 1) ?? (freeMood ? [freeMood] : [])),
    ...(lead?.searches.slice(1) ?? []),
    ...(second?.searches.slice(0, 1) ?? []),
    ...(mood?.searches.slice(1) ?? []),
    ...DEFAULT_QUERIES,
  ])
  const queries = searches.slice(0, 4)
  // Makes sure that one search aims at instrumental music, so a plan can hold five.
  if (!queries.some((query) => /instrumental|piano/.test(query))) queries.push('cinematic instrumental')

  // A second topic can't lift a ban; only the leading one or the mood does.
  const allows = (flag: 'dark' | 'fun') => lead?.allows === flag || mood?.allows === flag
  const maySadden = allows('dark') || mood?.key === 'sad' || lead?.id === 'grief'
  return {
    topics: topics.map(({ id }) => id),
    mood: mood?.key ?? (freeMood || null),
    queries,
    prefer: distinct([
      ...(lead?.prefer ?? []),
      ...(mood?.prefer ?? freeMood.split(' ').filter(Boolean)),
      ...(second?.prefer.slice(0, 6) ?? []),
      ...(isOpen ? DEFAULT_PREFER : []),
    ]),
    genres: distinct([...GENRE, ...topics.flatMap(({ genres }) => genres)]),
    avoid: distinct([
      ...AVOID_PARTY,
      ...(allows('dark') ? [] : AVOID_DARK),
      ...(maySadden ? [] : AVOID_SAD),
      ...(allows('fun') ? [] : AVOID_FUN),
      ...(lead?.avoid ?? []),
    ]),
    source: lead ? 'topic' : mood || freeMood ? 'mood' : 'default',
  }
}

interface SoundLabel {
  title: string
  artist: string | null
  durationSeconds: number | null
  durationText: string | null
}

/**
 * The length splits the label: title before it, artist behind it. Without a length nothing marks
 * that border, so the whole text becomes the title.
 */
export function parseSoundLabel(label: unknown): SoundLabel {
  const text = oneLine(label).replace(USE_LABEL, '')
  const found = DURATION.exec(text)
  if (!found) return { title: text, artist: null, durationSeconds: null, durationText: null }
  const rest = text.slice(found.index + found[0].length).replace(/^[\s·•|–-]+/, '')
  return {
    title: text.slice(0, found.index).trim(),
    artist: rest.trim() || null,
    durationSeconds: Number(found[1]) * 60 + Number(found[2]),
    durationText: found[0],
  }
}

export function scoreSoundRow(
  row: SoundRow | undefined,
  plan: Pick<SoundPlan, 'prefer' | 'avoid' | 'genres'>,
  { query = '', index = 0 }: { query?: string; index?: number } = {},
): RowScore {
  const parsed = parseSoundLabel(row?.label)
  // A finite length from the row goes before the one read from the label; null falls back to the
  // label.
  const seconds = Number.isFinite(row?.durationSeconds)
    ? Number(row?.durationSeconds)
    : parsed.durationSeconds
  const described = {
    title: parsed.title || (row?.title ?? ''),
    artist: row?.artist ?? parsed.artist,
    durationSeconds: seconds,
  }
  const unusable = (reason: string): RowScore => ({
    ...described,
    score: Number.NEGATIVE_INFINITY,
    reasons: [reason],
    lexical: false,
    fits: false,
  })
  if (!row || row.selectable === false) return unusable('not-selectable')
  const title = lower(row.title || parsed.title)
  if (!title) return unusable('unreadable-title')

  const haystack = `${title} ${lower(row.artist ?? parsed.artist)}`
  // Finds parts of words, which the shortened entries in the avoid lists need.
  const found = (list: readonly string[]) => list.filter((word) => haystack.includes(word))
  const reasons: string[] = []
  let score = 10
  const note = (points: number, reason: string) => {
    score += points
    reasons.push(reason)
  }

  const isOriginal = ORIGINAL_SOUND.test(title)
  if (isOriginal) note(-30, 'original-sound')
  const preferred = found(plan.prefer)
  if (preferred.length > 0) {
    // One word gives 25 points, two give 35, and three or more stop at 45, so long titles can't
    // win by piling up words.
    note(Math.min(45, 15 + 10 * preferred.length), `prefer:${preferred.slice(0, 3).join('+')}`)
  }
  // Only words of three or more characters count, and only in the title. They bring 15 points
  // together, however many match.
  const searched = lower(query)
    .split(/[^\p{L}\p{N}']+/u)
    .filter((word) => word.length > 2 && title.includes(word))
  if (searched.length > 0) note(15, `query:${searched.join('+')}`)
  const avoided = found(plan.avoid)
  if (avoided.length > 0) note(-40, `avoid:${avoided.slice(0, 3).join('+')}`)
  const genres = found(plan.genres.length > 0 ? plan.genres : GENRE)
  const isVocal = VOCAL.test(haystack)
  if (isVocal) reasons.push('vocal')
  if (genres.length > 0) reasons.push(`genre:${genres.slice(0, 2).join('+')}`)
  // Independent of the score: a high score can't make up for a vocal mark, an avoided word or a
  // missing genre.
  const fits = !isOriginal && avoided.length === 0 && !isVocal && genres.length > 0
  if (!fits) reasons.push('not-fitting')
  // An unknown length neither adds nor takes points.
  if (seconds !== null) {
    if (seconds >= 30) note(15, 'duration>=30s')
    else if (seconds >= 15) note(5, 'duration>=15s')
    else note(-20, 'duration<15s')
  }
  // The picker's own order counts a little: 8 points for index 0, 1 for index 7, none from 8 on.
  score += Math.max(0, 8 - index)
  return { ...described, score, reasons, lexical: preferred.length + searched.length > 0, fits }
}

/**
 * Lowered like the recent titles, or the two would not match.
 */
const rowKey = (row: SoundRow) => lower(row.title || parseSoundLabel(row.label).title)
/**
 * Accepts negative and broken numbers: -3.7 with two rows gives 1. A count of zero gives NaN.
 */
const turnOf = (turn: number, count: number) => Math.abs(Math.trunc(turn)) % count

export type ScoredRow<Row extends SoundRow = SoundRow> = RowScore & { row: Row }

interface PickOptions {
  query?: string
  minScore?: number
  /** Titles that the account has used lately. */
  recent?: readonly string[]
  turn?: number
}

export function pickSoundRow<Row extends SoundRow>(
  rows: readonly Row[],
  plan: SoundPlan,
  { query = '', minScore = MIN_SOUND_SCORE, recent = [], turn = 0 }: PickOptions = {},
): ScoredRow<Row> | undefined {
  const used = new Set(recent.map(lower))
  const fitting = rows
    .map((row, place) => {
      const index = Number.isInteger(row.index) ? Number(row.index) : place
      return { ...scoreSoundRow(row, plan, { query, index }), row }
    })
    .filter(({ score, fits }) => Number.isFinite(score) && fits && score >= minScore)
    .sort((a, b) => b.score - a.score)
  const unused = fitting.filter(({ row }) => !used.has(rowKey(row)))
  // If all fitting rows were used lately, repeating one beats having no music.
  const pool = unused.length > 0 ? unused : fitting
  // The pool is sorted, so its first row is the best. With 77 on top, rows from 65 up take turns.
  const close = pool.filter(({ score }) => score >= (pool[0]?.score ?? 0) - VARIETY_SPREAD)
  // With no fitting row the index is NaN, which yields undefined.
  return close[turnOf(turn, close.length)]
}

/** Each post of an account begins with another search. The last one stays last when there are more than two. */
export function rotateQueries(queries: readonly string[], turn = 0): string[] {
  const rotating = queries.length > 2 ? queries.slice(0, -1) : [...queries]
  // The minimum of 1 avoids a remainder by zero when there are no queries.
  const start = turnOf(turn, Math.max(1, rotating.length))
  return [...rotating.slice(start), ...rotating.slice(0, start), ...queries.slice(rotating.length)]
}

export function preferUnused<Item extends { row: SoundRow }>(
  items: readonly Item[],
  recent: readonly string[] = [],
): Item[] {
  const used = new Set(recent.map(lower))
  const isUsed = ({ row }: Item) => used.has(rowKey(row))
  // Drops nothing: used items move to the back, and both groups keep their order.
  return [...items.filter((item) => !isUsed(item)), ...items.filter(isUsed)]
}
