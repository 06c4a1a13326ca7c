/*
 * Decides how a post is built, such as a list of tips or a comparison, and uses that to order and
 * count posts. conceptOf goes through the evidence from strongest to weakest and names the source
 * that decided; conceptFromText is its step for plain words. mixByConcept and conceptCounts use a
 * concept stored on the post before they work one out. conceptOptions turns such counts into
 * choices, after foldSmallConcepts has moved rare concepts to "other". The tables at module level
 * are only read, so no call affects the next.
 */
import { HASHTAG } from '../core/hashtags.ts'
import { type JsonRecord, listOf, recordOf, recordsOf } from '../core/json.ts'
import { textForm } from '../core/text.ts'
import {
  CONCEPT_TYPES,
  type Concept,
  type ConceptType,
  conceptHint,
  conceptLabel,
  creatorFormatForConcept,
  isConcept,
} from './concept-types.ts'
import { foldedWords, hookText, onDeviceLabelsOf } from './post-texts.ts'
import {
  type Decision,
  type DecisionSource,
  type FormatType,
  formatTypeOf,
  type HookType,
  hookTypeOf,
} from './radar-taxonomy.ts'

/** A concept with fewer posts than this gets no choice of its own. */
export const MIN_CONCEPT_POSTS = 2
/** A label that an AI gave under another version counts for nothing. */
export const CONCEPT_LABEL_VERSION = 2

/** By format of an analysis, in the words of every analysis there is. */
const conceptOfFormat = new Map<unknown, ConceptType>([
  ['listicle', 'tips'],
  ['tutorial', 'tips'],
  ['lessons', 'tips'],
  ['storytime', 'story'],
  ['transformation', 'before-after'],
  ['comparison', 'compare'],
  ['choice-poll', 'compare'],
  ['pov-meme', 'pov'],
  ['product-reveal', 'promo'],
  ['aesthetic', 'aesthetic'],
  ['moodboard', 'aesthetic'],
])

/**
 * Read for a detected hook and, as the last resort, for the hook type of a breakdown or template.
 * A type that isn't listed gives undefined, and conceptOf moves on.
 */
const conceptOfHook = new Map<unknown, ConceptType>([
  ['pov', 'pov'],
  ['relatable-pov', 'pov'],
  ['list', 'tips'],
  ['numbered-list', 'tips'],
  ['mistake', 'tips'],
  ['before-after', 'before-after'],
  ['story', 'story'],
  ['story-tease', 'story'],
  ['result', 'story'],
  ['result-proof', 'story'],
  ['contrarian', 'myth'],
  ['question', 'explain'],
])

// The word rules match folded text. Of equal scores the first wins, so the narrow ones stand above the wide ones.
const rules: readonly [ConceptType, RegExp][] = [
  [
    'before-after',
    /\b(?:before\s*(?:&|and|\/|vs\.?|or|\+)?\s*after|beforeandafter|before vs|vorher\s*(?:\/|und|vs\.?|oder|&)?\s*nachher|vorhernachher|transformation|glow ?up|then vs\.? now|damals vs\.? heute|day 1 vs|tag 1 vs|(?:a )?year apart)\b/u,
  ],
  [
    'promo',
    /\b(?:download|app ?store|play ?store|apps\.apple\.com|link in (?:my )?bio|app (?:is )?called|the app (?:is|name)|app name|this app|diese app|meine app|my app|our app|unsere app|the tracker is|use (?:my )?code|rabattcode|promo ?code|discount|gutschein|free trial|kostenlos testen|available (?:now )?on|sponsored|anzeige|werbung|shop now|jetzt (?:laden|bestellen))\b|(?:^|\s)#(?:ad|anzeige|werbung|sponsored|appreview|apprecommendation|apprecommendations|iosapp|iosapps|appstore|newapp|productivityapp)\b|\b(?:recommend|empfehle)\w*\b.{0,40}\bapps?\b/u,
  ],
  [
    'myth',
    /\b(?:myths?|mythos|mythen|myth vs|fact vs|facts? check|irrtum|irrtumer|misconceptions?|truth about|wahrheit uber|nobody tells you|no one tells you|keiner sagt dir|unpopular opinion|unbeliebte meinung)\b/u,
  ],
  ['compare', /\b(?:vs\.?|versus|which one|this or that|im vergleich|vergleich|rate (?:my|these|this))\b/u],
  [
    'pov',
    /^\s*pov\b|\bpov\s*:|(?:^|\s)#(?:pov|relatable|meme|memes|funny|humor|comedy)\b|\b(?:when you|wenn du|that moment when|dieser moment wenn|me when|me after|ich wenn|be like|nobody:|relatable|starter pack|does this resonate|who else|tell me you|iykyk|memes?|lol|lmao)\b|[😂🤣💀😭]/u,
  ],
  [
    'tips',
    /\b(?:tips|tipps|hacks|how to|anleitung|ways to|steps|step by step|guide|checkliste?|checklist|things (?:i|you|to|that|nobody)|dinge die|reasons (?:to|why)|signs (?:you|that)|rules? (?:i|for)|habits|swipe (?:for|to)|save (?:this|for later)|speicher dir)\b|^\s*(?:top\s*)?\d{1,2}\b(?![.,:]\d)(?!\s*(?:\+\s*)?(?:days?|weeks?|months?|years?|hours?|tage?n?|wochen|monate?n?|jahre?n?|stunden)\b)|(?:^|\s)#(?:tips|lifehacks?|howto|tipps)\b/u,
  ],
  [
    'day',
    /\b(?:day in (?:my|the) life|dayinmylife|dayinthelife|ditl|a day of|spend the (?:day|evening|morning|night) with me|week in my life|routine|tagesablauf|mein alltag|morgenroutine|abendroutine|vlogs?|\d{1,2}(?::\d{2})?\s?(?:am|pm|uhr))\b|(?:^|\s)#(?:dayinmylife|spendthedaywithme|spendtheeveningwithme|morningroutine|nightroutine|vlog)\b/u,
  ],
  [
    'story',
    /\b(?:storytime|story time|my story|meine geschichte|my journey|meine reise|i (?:thought|used to|didn.?t|never|was|had|have been|quit|stopped|started|lost|gained|decided|remember|wish i)|my first|\d+ (?:days?|weeks?|months?|years?) (?:sober|clean|free|alcohol ?free|smoke ?free)|(?:days?|months?|years?) sober|day \d+|tag \d+|ich (?:dachte|war|habe|hatte|wollte)|being sober has|sobriety (?:gave|has given|taught)|how i|wie ich|testimony|part \d|teil \d)\b|(?:^|\s)#(?:storytime|myjourney|mystory)\b/u,
  ],
  [
    'explain',
    /^\s*(?:why|warum|wieso|what|was|how|wie|did you know|wusstest du)\b.*\?|\b(?:did you know|wusstest du|what happens|was passiert|science|studies show|study shows|research shows|the reason (?:why|is)|effects? of|benefits? of|explained|erklart|here.?s why|your (?:body|brain|liver|skin|sleep|gut))\b/u,
  ],
  [
    'quote',
    /\b(?:quotes?|zitate?|spruch|spruche|sprueche|affirmations?|daily reminder|reminder|verses?|bibelvers\w*|words to live by|you deserve|you are (?:not|enough|allowed|worthy|doing)|you don.?t have to|you.?re (?:not alone|allowed|doing)|allow(?:ing)? yourself|proud of you|keep going|one day at a time|du bist|du darfst|du schaffst)\b|(?:^|\s)#(?:quotes?|motivation|affirmations?|mindset|selflove)\b/u,
  ],
  [
    'aesthetic',
    /\b(?:aesthetic|asthetik|aesthetik|moodboard|inspo|vibes?|faceless|photo ?dump|pinterest)\b|(?:^|\s)#(?:aesthetic|photodump|moodboard|vibes)\b/u,
  ],
]

/** Hashtags that are written as one word with something before them. */
const compoundTags: readonly [ConceptType, RegExp][] = [
  ['quote', /#\w+quotes?\b/],
  ['tips', /#\w+(?:tips|advice|hacks)\b/],
  ['promo', /#\w+app\b|(?:^|\s)@\w*app\b/],
  ['before-after', /#\w+(?:transformation|beforeandafter|glowup)\b/],
  ['story', /#\w*storytime\b/],
  ['pov', /#\w+memes?\b/],
]

const asksAround = /\bis it just me\b|\banyone else\b/
/**
 * Needs a dot or bracket and then a space: "1. Wasser" and "2) Licht" count, "5 tips" and "1.5
 * liter" do not.
 */
const numberedSlide = /^\s*\d{1,2}[.)]\s/
/**
 * "app" has to end a part of the name, so "habitapp" matches and "apple" does not.
 */
const appLikeName = /(?:^|[\s._])(?:\w*app|apps|\w+app_?)(?:$|[\s._])/

/**
 * Scores the post's words per concept and returns the best one, or null if none reaches a full
 * point. A rule is worth 3 on the cover, 2 in the caption, 1 in the hashtags and 1 on the later
 * slides together. A cover and a caption that both match give 5.
 */
export function conceptFromText(
  given: JsonRecord | null | undefined,
): { value: ConceptType; score: number } | null {
  const post = recordOf(given)
  // The cover is the first text found, not strictly the first slide, because slides without text
  // have been dropped.
  const [cover = '', ...later] = slideTexts(post)
  const caption = captionText(post)
  const hashtags = hashtagText(post)
  const scores = new Map<ConceptType, number>()
  const add = (concept: ConceptType, points: number) =>
    scores.set(concept, (scores.get(concept) ?? 0) + points)

  for (const [concept, pattern] of rules) {
    if (cover && pattern.test(cover)) add(concept, 3)
    // One point however many slides match, so a long slideshow can't outweigh its cover.
    if (later.some((text) => pattern.test(text))) add(concept, 1)
    if (caption && pattern.test(caption)) add(concept, 2)
    if (hashtags && pattern.test(hashtags)) add(concept, 1)
  }
  for (const [concept, pattern] of compoundTags) {
    // A single point, whether the tags, the caption or both match.
    if (pattern.test(hashtags) || pattern.test(caption)) add(concept, 1)
  }
  if (asksAround.test(caption)) add('pov', 2)
  // Two numbered slides after the cover make a list even if no word says so: "Morgens", "1.
  // Wasser", "2. Licht".
  if (later.length >= 2 && later.filter((text) => numberedSlide.test(text)).length >= 2) add('tips', 3)
  // Decides only together with other evidence.
  if (appLikeName.test(creatorText(post))) add('promo', 0.5)
  // For a post without slide text whose caption has an emoji but no two letters in a row. A lone
  // "😂" gets this point too, but pov already has 2 for it and wins.
  if (!cover && !/\p{L}{2,}/u.test(caption) && /\p{Extended_Pictographic}/u.test(caption)) add('aesthetic', 1)

  let best: { value: ConceptType; score: number } | null = null
  // Goes through the rules rather than the scores, because their order settles ties: only a higher
  // score replaces an earlier one. A concept without an entry in the rules could never be chosen.
  for (const [value] of rules) {
    const score = scores.get(value) ?? 0
    // The minimum of 1 keeps the half point for an app-like name from deciding alone. It can still
    // tip the balance, as 2.5 against 2.
    if (score >= 1 && score > (best?.score ?? 0)) best = { value, score }
  }
  return best
}

function slideTexts(post: JsonRecord): string[] {
  // The first of the three that is present is used, even if it has no slides; the next one isn't
  // tried then.
  const { slides } = recordOf(post.breakdown ?? post.analysis ?? post.blueprint)
  const texts = recordsOf(slides)
    .map((slide) => textForm(recordOf(slide.content).visibleText) || textForm(slide.text))
    .filter(Boolean)
  const seen = textForm(onDeviceLabelsOf(post).slideText)
  // The text read on the device is a single string, so it serves as the cover and leaves no later
  // slides.
  return (texts.length > 0 ? texts : [seen].filter(Boolean)).map(foldedWords)
}

/**
 * Hashtags are taken out here because hashtagText scores them separately; left in, one tag could
 * earn points twice.
 */
function captionText(post: JsonRecord): string {
  // The fields are joined before the cut at "created by", so those words in the title also drop
  // the caption and description after it.
  const text = [post.title, post.caption, post.description].map(textForm).filter(Boolean).join(' \n')
  // The platform's image descriptions end with the names of creator and sound.
  return foldedWords(text.replace(/\bcreated by\b[\s\S]*$/i, ' ').replace(HASHTAG, ' '))
}

function hashtagText(post: JsonRecord): string {
  const own = listOf(post.hashtags)
  const { hashtags: captured } = recordOf(post.raw)
  // The post's own tags come first, then the captured ones, then those written in the caption. A
  // captured list that is empty still counts as an answer, and the caption isn't searched.
  const tags =
    own.length > 0 ? own : Array.isArray(captured) ? captured : textForm(post.caption).match(HASHTAG)
  // A leading "#" is removed before one is added, so tags stored with or without it come out
  // alike. The rules need it to tell a tag from a word.
  return listOf(tags)
    .map((tag) => `#${foldedWords(tag).replace(/^#/, '')}`)
    .join(' ')
}

function handleInAddress(post: JsonRecord): string {
  return /\/@([\w.]+)\//.exec(textForm(post.url))?.[1] ?? ''
}

function creatorText(post: JsonRecord): string {
  return foldedWords(
    [post.handle, post.displayName, handleInAddress(post)].map(textForm).filter(Boolean).join(' '),
  )
}

export interface ConceptDecision {
  value: Concept
  source: 'breakdown' | 'ai' | DecisionSource
}

/** What the radar has found out already. */
interface KnownTypes {
  /**
   * Both are optional. Passing them in saves conceptOf from working out the same types again.
   */
  hook?: Decision<HookType>
  format?: Decision<FormatType>
}

/**
 * The first evidence that answers wins: the format of a breakdown or template, the AI label, a
 * format that was read from the post, the word rules, a hook that was read, and last the hook type
 * of the template. Changing this order changes the concept of posts whose evidence disagrees.
 */
export function conceptOf(given: JsonRecord | null | undefined, types: KnownTypes = {}): ConceptDecision {
  const post = recordOf(given)
  const template = recordOf(post.breakdown ?? post.templateTags)
  const built = conceptOfFormat.get(template.format)
  if (built) return { value: built, source: 'breakdown' }

  const label = recordOf(post.conceptLabel)
  // "other" is a valid label as well and ends the search here. An unknown word such as "lists" or
  // an older version lets it go on.
  if (label.version === CONCEPT_LABEL_VERSION && isConcept(label.value)) {
    return { value: label.value, source: 'ai' }
  }
  const format = types.format ?? formatTypeOf(post)
  // A format found by any other source than an analysis or the device is passed over, so the word
  // rules below get their turn.
  const byFormat = isRead(format) && conceptOfFormat.get(format.value)
  if (byFormat) return { value: byFormat, source: format.source }

  const written = conceptFromText(post)
  if (written) return { value: written.value, source: 'heuristic' }

  const hook = types.hook ?? hookTypeOf(post)
  const byHook = isRead(hook) && conceptOfHook.get(hook.value)
  if (byHook) return { value: byHook, source: hook.source }
  // Reached only if neither words nor a detected hook decided. A template with the hook type
  // "contrarian" still gives myth.
  const opening = conceptOfHook.get(template.hookType)
  return opening ? { value: opening, source: 'breakdown' } : { value: 'other', source: 'none' }
}

/** The word rules of the radar are too coarse to decide a concept. */
const isRead = ({ source }: Decision<string>) => source === 'analysis' || source === 'on-device'

/** The shape of a post's first line: "Day 12: 5 habits that changed me" gives "day # # habits". */
export function hookPattern(post: JsonRecord): string {
  // Numbers are replaced first, so "Day 12" and "Day 13" of a series get the same shape.
  const words =
    hookText(post)
      .replace(/\d+/g, '#')
      .match(/[\p{L}#]+/gu) ?? []
  // A single word is too little to call two hooks alike, so it gives the empty text, which
  // likenessKeys ignores.
  return words.length >= 2 ? words.slice(0, 4).join(' ') : ''
}

/**
 * Tags that say nothing about the topic. They are compared after folding, so entries are written
 * in lower case and without "#".
 */
const emptyTags = new Set([
  'fyp',
  'foryou',
  'foryoupage',
  'fy',
  'fypage',
  'viral',
  'trending',
  'tiktok',
  'slideshow',
  'carousel',
  'photo',
  'photomode',
  'explore',
  'explorepage',
  'xyzbca',
  'capcut',
  'trend',
  'trends',
  'reels',
])

/** Two words that stand for what a post's pictures are about, or the empty text. */
export function themeKey(post: JsonRecord, queryTerms: readonly string[] = []): string {
  // Results of one search tend to share its words, so these would make unrelated posts look alike.
  const terms = queryTerms.map(foldedWords).filter(Boolean)
  const caption = textForm(post.caption)
  const own = listOf(post.hashtags)
  // A tag is dropped if it merely contains a search term: "morning" removes "morningroutine".
  const tags = (own.length > 0 ? own : (caption.match(HASHTAG) ?? []))
    .map((tag) => foldedWords(tag).replace(/^#/, ''))
    .filter((tag) => tag.length >= 3 && !emptyTags.has(tag) && !terms.some((term) => tag.includes(term)))
  // The words of the caption step in when no tag is left, even if there were some before the
  // filter. They need five letters, and here only an exact match with a search term is dropped.
  const candidates =
    tags.length > 0
      ? tags
      : (foldedWords(caption.replace(HASHTAG, ' ')).match(/\p{L}{5,}/gu) ?? []).filter(
          (word) => !terms.includes(word),
        )
  // Takes the first two different words and sorts them afterwards, so the order in which a post
  // names them makes no difference to the key.
  return [...new Set(candidates)].slice(0, 2).sort().join('+')
}

/**
 * The handle and the name in the address are brought to the same form, so a creator is recognised
 * from either one.
 */
const creatorOf = (post: JsonRecord) =>
  foldedWords((textForm(post.handle) || handleInAddress(post)).replace(/^@/, ''))

/** Posts that share two of these look alike. */
export interface Likeness {
  /**
   * Each of these may be empty, which means unknown and never counts as something shared.
   */
  creator: string
  hook: string
  theme: string
}

export function likenessOf(post: JsonRecord, queryTerms: readonly string[] = []): Likeness {
  return { creator: creatorOf(post), hook: hookPattern(post), theme: themeKey(post, queryTerms) }
}

type ConceptFor<Post> = (post: Post) => string | null | undefined
/**
 * A stored concept is taken as it is, without a check against the known ones; only without it is
 * the post examined.
 */
const storedConcept = (post: JsonRecord) =>
  textForm(recordOf(recordOf(post).radar).concept) || conceptOf(post).value

/** Concepts take turns, a creator shows once a turn, and what looks like an earlier post goes last. */
export function mixByConcept<Post extends JsonRecord>(
  posts: readonly Post[],
  {
    conceptFor = storedConcept,
    queryTerms = [],
    likenessFor = (post) => likenessOf(post, queryTerms),
  }: {
    conceptFor?: ConceptFor<Post>
    queryTerms?: readonly string[]
    likenessFor?: (post: Post) => Likeness
  } = {},
): Post[] {
  const seen = new Set<string>()
  const similar: Post[] = []
  const groups = new Map<string, { post: Post; creator: string }[]>()
  let open = 0
  for (const post of posts) {
    const likeness = likenessFor(post)
    const { creator } = likeness
    const keys = likenessKeys(likeness)
    // Compared with the posts placed so far. The keys of a post set aside are not remembered, so a
    // later post that resembles only that one still gets a regular place.
    if (keys.some((key) => seen.has(key))) {
      similar.push(post)
      continue
    }
    for (const key of keys) seen.add(key)
    const concept = conceptFor(post) || 'other'
    const group = groups.get(concept) ?? []
    group.push({ post, creator })
    groups.set(concept, group)
    open++
  }

  const mixed: Post[] = []
  // Ends because each turn places at least one post: no creator is shown yet when it starts, so
  // the first group that isn't empty can always give one.
  while (mixed.length < open) {
    const shown = new Set<string>()
    for (const group of groups.values()) {
      // May reach past earlier posts of a creator already shown this turn; they keep their place
      // for the next one. An emptied group gives -1 as well and is skipped.
      const next = group.findIndex(({ creator }) => !shown.has(creator))
      if (next < 0) continue
      // Shortens only the group built above; the list that was passed in stays untouched.
      const [taken] = group.splice(next, 1)
      shown.add(taken!.creator)
      mixed.push(taken!.post)
    }
  }
  return [...mixed, ...similar]
}

/**
 * One key for each pair of known properties, so sharing just a creator or just a theme isn't
 * enough. The letters in front keep a hook from being mistaken for an equal theme.
 */
function likenessKeys({ creator, hook, theme }: Likeness): string[] {
  return [
    creator && hook && `c:${creator}|h:${hook}`,
    creator && theme && `c:${creator}|t:${theme}`,
    hook && theme && `h:${hook}|t:${theme}`,
  ].filter(Boolean)
}

export type ConceptCounts = Record<string, number>

export function conceptCounts<Post extends JsonRecord>(
  posts: readonly Post[],
  conceptFor: ConceptFor<Post> = storedConcept,
): ConceptCounts {
  const counts: ConceptCounts = {}
  for (const post of posts) {
    // Posts without a concept count as "other", so the counts add up to the number of posts.
    const concept = conceptFor(post) || 'other'
    counts[concept] = (counts[concept] ?? 0) + 1
  }
  return counts
}

export interface FoldedConcepts {
  counts: ConceptCounts
  /** Concepts that now count as "other". */
  minor: Set<string>
  /** The concept under which a post of this one is found. */
  effective: (concept: string | null | undefined) => string
}

/**
 * Moves concepts below the minimum to "other" and keeps the total: { pov: 1, day: 1, tips: 4 }
 * becomes { other: 2, tips: 4 }. "other" itself stays, however small it is.
 */
export function foldSmallConcepts(counts: ConceptCounts, minimum = MIN_CONCEPT_POSTS): FoldedConcepts {
  const minor = new Set<string>()
  const folded: ConceptCounts = {}
  for (const [concept, count] of Object.entries(counts)) {
    const isMinor = concept !== 'other' && count < minimum
    if (isMinor) minor.add(concept)
    const kept = isMinor ? 'other' : concept
    // Adds instead of setting, because several small concepts and "other" itself can land on the
    // same key in any order.
    folded[kept] = (folded[kept] ?? 0) + count
  }
  return {
    counts: folded,
    minor,
    // Knows only the concepts in the given counts. One that wasn't counted comes back unchanged,
    // and a missing one becomes "other".
    effective: (concept) => (!concept || minor.has(concept) ? 'other' : concept),
  }
}

export interface ConceptOption {
  value: Concept
  label: string
  hint: string
  count: number
  format: string | null
}

export function conceptOptions(
  counts: ConceptCounts,
  { min = MIN_CONCEPT_POSTS }: { min?: number } = {},
): ConceptOption[] {
  const folded = foldSmallConcepts(counts, min).counts
  // The order is that of the concept table with "other" at the end, not that of the counts. A
  // counted key that isn't a known concept gets no option.
  return [...CONCEPT_TYPES, 'other' as const]
    .map((value) => ({
      value,
      label: conceptLabel(value),
      hint: conceptHint(value),
      count: folded[value] ?? 0,
      format: creatorFormatForConcept(value),
    }))
    .filter(({ count }) => count > 0)
}
