/*
 * Turns a draft into a mood by word rules and ranks tracks by it. A mood that was asked for is
 * read first, then the draft's own title and slides, and "peaceful" is left when nothing matches.
 * The ranking asks twice, with and without the wish, so a track can score for both, and settles
 * ties by a hash, so the same draft and history give the same order.
 */
import { createHash } from 'node:crypto'
import { type JsonRecord, recordOf, recordsOf } from '../../src/models/core/json.ts'
import { textForm } from '../../src/models/core/text.ts'
import { plainText } from '../../src/models/slide/text-spans.ts'

// Which music goes with a slideshow. Words also count inside longer ones, unless `\b` says otherwise.

const topics: readonly (readonly [mood: string, words: RegExp])[] = [
  ['energetic', /sport|fitness|gym|workout|training|joggen|laufen|kraft|power|running/i],
  ['playful', /lustig|witzig|haustier|hund|katze|kinder|funny|\bfun\b|pets?\b|dogs?\b|cats?\b|kids/i],
  ['hopeful', /hoffnung|neuanfang|mut\b|stark|freude|dankbar|hope|joy|courage/i],
  [
    'hopeful',
    /sucht|süchtig|craving|nüchtern|clean|rückfall|entzug|alkohol|drogen|abhängig|addict|sober|relapse|recovery|alcohol|drugs?\b/i,
  ],
  ['emotional', /trauer|verlust|schmerz|vermiss|abschied|grief|loss|sad/i],
  [
    'peaceful',
    /gebet|beten|gott|jesus|christ|bibel|glaube|kirche|katholisch|psalm|bibelvers|\bvers\b|ruhe|frieden|achtsam|prayer|pray|faith|bible|scripture|catholic|church|god\b|peace/i,
  ],
  ['warm', /liebe|familie|freund|beziehung|herz|love|family|friend/i],
  [
    'uplifting',
    /motivation|ziel|erfolg|disziplin|gewohnheit|goals?\b|success|discipline|habits?\b|productiv/i,
  ],
  ['chill', /kaffee|entspann|chill|gemütlich|reise|urlaub|coffee|relax|cozy|travel/i],
]

/**
 * For a wish in free words. The order of the rules decides when several match: "dark epic" gives
 * "emotional", since that rule stands before "epic".
 */
const moodWords: readonly (readonly [mood: string, words: RegExp])[] = [
  [
    'emotional',
    /dark|haunting|somber|sombre|sad|melanchol|grief|bittersweet|moody|emotional|reflective|introspective|düster|traurig|melancholisch|nachdenklich/i,
  ],
  [
    'peaceful',
    /calm|peaceful|serene|ambient|meditat|prayer|worship|sacred|hymn|gentle|soft piano|ruhig|sanft|andächtig|besinnlich/i,
  ],
  ['hopeful', /hope|hopeful|healing|recovery|redemption|hoffnung/i],
  ['uplifting', /uplift|inspir|motivat|triumph|empower|aufbauend|motivierend/i],
  ['epic', /epic|heroic|anthem|episch/i],
  ['cinematic', /cinematic|orchestral|dramatic|filmisch|orchester/i],
  ['energetic', /energetic|upbeat|driving|fast|workout|intense|power|energisch|treibend/i],
  ['playful', /playful|fun|quirky|happy|cheerful|bouncy|verspielt|fröhlich/i],
  ['chill', /chill|lofi|lo-fi|relax|cozy|laid.?back|entspannt|gemütlich/i],
  ['warm', /warm|acoustic|folk|nostalg|tender|cozy|herzlich/i],
]

const moodIn = (rules: typeof topics, text: string) => rules.find(([, words]) => words.test(text))?.[0]

/** The mood that was asked for, in whatever words, else the one that the texts suggest. */
export function musicMood(draft: unknown): string {
  const { musicMood: wanted, title, slides } = recordOf(draft)
  const stated = typeof wanted === 'string' ? wanted.trim().toLowerCase() : ''
  if (stated) {
    // A mood named exactly wins, then the words for moods, then those for topics: "fitness"
    // matches no mood word and becomes "energetic" as a topic. A wish that matches nothing falls
    // through to the texts.
    const named = topics.find(([mood]) => mood === stated)?.[0]
    const mood = named ?? moodIn(moodWords, stated) ?? moodIn(topics, stated)
    if (mood) return mood
  }
  const texts = [title, ...recordsOf(slides).flatMap((slide) => [slide.title, slide.body])]
  return moodIn(topics, texts.filter(Boolean).map(plainText).join(' ')) ?? 'peaceful'
}

interface RankedTrack {
  id: string
  moods: readonly string[]
}

interface Occasion {
  draft?: JsonRecord
  /** The brand's publications. */
  history?: readonly object[]
}

/** Fitting tracks first, those of the last posts later; the rest is a matter of the draft, not of chance. */
export function rankMusic<Track extends RankedTrack>(
  tracks: readonly Track[],
  { draft = {}, history = [] }: Occasion = {},
): Track[] {
  // Posts without a start time or a music id are dropped before the cut, so these are the three
  // newest that had music. The times are compared as text, which gives the right order as long as
  // they share one sortable format.
  const recent = history
    .map(recordOf)
    .map(({ startedAt, youtubeMusic }) => ({
      at: textForm(startedAt),
      id: textForm(recordOf(youtubeMusic).id),
    }))
    .filter(({ at, id }) => at && id)
    .sort((a, b) => (a.at < b.at ? 1 : a.at > b.at ? -1 : 0))
    .slice(0, 3)
    .map(({ id }) => id)
  const mood = musicMood(draft)
  const topic = musicMood({ ...draft, musicMood: undefined })
  // The recent tracks are part of the seed, so ties can fall differently after a new post with
  // music. The title stands in for a missing id.
  const seed = `${textForm(draft.id) || textForm(draft.title)}:${recent.join(',')}`
  // The wish counts 2 and a different topic 1: for "epic" over a text on prayer, a track with
  // "epic" and "peaceful" gets 3, one with "epic" alone 2. A recent track only falls behind others
  // of equal fit.
  return tracks
    .map((track) => ({
      track,
      fit: (track.moods.includes(mood) ? 2 : 0) + (topic !== mood && track.moods.includes(topic) ? 1 : 0),
      isRecent: recent.includes(track.id),
      lot: createHash('sha256')
        .update(seed + track.id)
        .digest('hex'),
    }))
    .sort((a, b) => b.fit - a.fit || Number(a.isRecent) - Number(b.isRecent) || (a.lot < b.lot ? -1 : 1))
    .map(({ track }) => track)
}
