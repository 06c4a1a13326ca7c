// The topics that a post can have, and the moods that people name, with the sounds that suit them.

export interface Topic {
  /**
   * Also tested by name: planSoundQueries lets sad music through when the leading topic is
   * "grief", so renaming that id changes the plan.
   */
  id: string
  /**
   * Points for each matching word. "Gym workout and a morning routine" gives fitness 2 × 3 = 6 and
   * calm 2 × 1 = 2, so fitness leads and calm comes second.
   */
  weight: number
  /** Words that would be out of place elsewhere. */
  allows?: 'dark' | 'fun'
  /**
   * Order matters: a leading topic's first search opens the plan and its others follow the mood's
   * first one, while a second topic adds only its first.
   */
  searches: string[]
  /**
   * Looked for as plain parts of a row's title and artist, so a short entry also matches inside
   * longer words. Put the strongest first, because a second topic passes on only six.
   */
  prefer: string[]
  /**
   * Counts only for the leading topic. One of these in a row's title or artist is enough to make
   * it unfit, whatever its score.
   */
  avoid: string[]
  /**
   * Added to the general genre words for both topics. A row needs at least one genre word to fit,
   * so these widen the choice and don't narrow it.
   */
  genres: string[]
  /** Matches each word of a text that belongs to the topic. */
  pattern: RegExp
}

/**
 * Used when the wish for a mood equals or contains the key. A wish that matches no key becomes a
 * search in its own words instead.
 */
export interface KnownMood {
  /**
   * Has to be lower case, since the wish is lowered before it is compared.
   */
  key: string
  /**
   * The first goes right behind the leading topic's first search. The second comes after all topic
   * searches, so it drops out once four are found.
   */
  searches: string[]
  prefer: string[]
  /**
   * Lifts a ban for the whole plan: "dark" takes out the lists of dark and sad words, "fun" the
   * list of funny ones. The mood can do this even if the topic doesn't.
   */
  allows?: 'dark' | 'fun'
}

/**
 * The short form in which the table below is written. Each list is one string, which is split when
 * the module loads, so a mistake in a separator yields one long entry and no error.
 */
interface TopicRow {
  id: string
  weight: number
  allows?: 'dark' | 'fun'
  /**
   * Split at "; " and not at ", " like the other lists.
   */
  searches: string
  prefer: string
  /**
   * Left out, it becomes an empty list, so readers of Topic need no check for it.
   */
  avoid?: string
  /**
   * A topic without its own, such as "faith", relies on the general genre words alone.
   */
  genres?: string
  /** Beginnings of words; one with a "." ends there, and one in brackets may be missing. */
  stems: string
}

/**
 * Cuts at the exact separator and doesn't trim: "a,b" without the space stays one entry. Empty
 * pieces are dropped, so a missing text gives an empty list.
 */
const list = (text = '', separator = ', ') => text.split(separator).filter(Boolean)

/** Words are runs of letters, digits and underscores. */
function patternFor(stems: string): RegExp {
  // Stems go into the expression unescaped, so other special characters would act as syntax.
  // "app(s)." becomes "apps?", which finds "app" and "apps" but not "apple"; "true crime" allows
  // any run of white space between its words.
  const choices = list(stems).map((stem) => {
    // Without the final dot the rest of the word is open, so "myster" finds "mystery" and
    // "mysterious". The dot keeps short stems apart from longer words: "ki." doesn't find "kind".
    const end = stem.endsWith('.') ? '' : String.raw`[\p{L}\p{N}_]*`
    return (
      stem
        .replace('.', '')
        .replace(/\((\w)\)/g, '$1?')
        .replaceAll(' ', String.raw`\s+`) + end
    )
  })
  // The borders are spelled out because \b doesn't treat letters such as "ä" as part of a word.
  // The g flag is required by matchAll, which works on a copy; calling test or exec on the shared
  // pattern would move its lastIndex and make results depend on earlier calls.
  return new RegExp(String.raw`(?<![\p{L}\p{N}_])(?:${choices.join('|')})(?![\p{L}\p{N}_])`, 'giu')
}

/**
 * The order of the topics decides ties: findTopics sorts by score with a stable sort, so of two
 * equal topics the upper one leads.
 */
const rows: TopicRow[] = [
  {
    id: 'faith',
    weight: 3,
    searches: 'epic biblical; worship instrumental; cinematic choir; peaceful piano',
    prefer:
      'epic, biblical, bible, cinematic, choir, worship, orchestral, sacred, hymn, holy, divine, heaven, gospel, reflection, ambient, piano, strings, spiritual, faith, prayer, grace',
    avoid: 'phonk, trap, drill, gangsta, gta, hip hop, hip-hop, twerk',
    stems:
      'bibel, bible, biblical, biblisch, gebet, beten, prayer, pray, gott., gottes., god., jesus, christ, glaube, faith, kirche, church, psalm, scripture, schrift, worship, lobpreis, holy, heilig, gospel, evangeli, revelation, offenbarung, segen, blessing, devotion, andacht, theolog, apostel, apostle, prophet, genesis, exodus, eden, noah, moses, mose',
  },
  {
    id: 'mystery',
    weight: 2,
    searches: 'mysterious cinematic; dark ambient cinematic; epic orchestral',
    prefer:
      'mystery, mysterious, cinematic, epic, ambient, orchestral, suspense, ancient, dark, enigma, secret, tension, drama',
    genres: 'suspense, tension, trailer',
    stems:
      'myster, geheimnis, rätsel, raetsel, riddle, secret, hidden, verborgen, ancient, antik, uralt, legend, legende, history, geschichte, archaeolog, archäolog, unexplained, unerklär, enigma',
  },
  {
    id: 'fitness',
    weight: 3,
    searches: 'workout phonk; gym motivation; hard phonk',
    prefer: 'phonk, gym, workout, beast, hard, drift, power, motivation, bass, energy, trap, aggressive',
    avoid: 'sad, piano, calm, lofi, sleep',
    genres: 'phonk, drift, bass, beat, edm, trap',
    stems:
      'gym, workout, fitness, training, trainier, muskel, muscle, kraft, strength, lauf, laufen, running, runner, sport, cardio, joggen, bodybuild, push-up(s), pushup(s), squat, hiit',
  },
  {
    id: 'horror',
    weight: 3,
    allows: 'dark',
    searches: 'dark ambient; creepy suspense; horror cinematic',
    prefer: 'dark, creepy, horror, suspense, scary, eerie, tension, ambient, haunting',
    genres: 'suspense, tension, eerie, drone',
    stems:
      'horror, creepy, scary, gruselig, ghost, geist, spuk, haunted, true crime, mord, murder, serial killer, paranormal, dämon, demon, exorcis',
  },
  {
    id: 'grief',
    weight: 2,
    searches: 'emotional piano; hopeful ambient; soft strings',
    prefer: 'emotional, piano, hopeful, soft, strings, gentle, heal, calm, ambient, tender, hope',
    genres: 'melancholic, emotional',
    stems:
      'trauer, verlust, grief, loss, abschied, farewell, schmerz, pain, heal, heilung, healing, trauma, anxiety, angst, depress, lonely, einsam, burnout, tears, tränen',
  },
  {
    id: 'love',
    weight: 2,
    searches: 'romantic piano; warm acoustic; soft guitar',
    prefer: 'romantic, love, warm, acoustic, soft, guitar, piano, tender, heart, sweet',
    genres: 'romantic',
    stems:
      'liebe, love, beziehung, relationship, partner, ehe, marriage, hochzeit, wedding, familie, family, freundschaft, friendship, romantic, romantisch, date, dating, valentin',
  },
  {
    id: 'motivation',
    weight: 2,
    searches: 'epic motivational; cinematic inspiring; motivational piano',
    prefer:
      'epic, motivational, inspiring, inspirational, cinematic, rise, power, triumph, uplifting, orchestral, victory',
    genres: 'trailer, uplifting, inspiring',
    stems:
      'motivation, motivier, erfolg, success, disziplin, discipline, ziel, ziele, goal, goals, mindset, stoic, stoisch, winner, gewinner, grind, hustle, unstoppable, champion, ambition',
  },
  {
    id: 'calm',
    weight: 1,
    searches: 'lofi chill; calm piano; soft ambient',
    prefer: 'lofi, lo-fi, chill, calm, piano, soft, ambient, relax, peaceful, cozy, study, gentle, mellow',
    avoid: 'phonk, hard, party, club',
    genres: 'chill, relax',
    stems:
      'tipp(s), tip(s), habit, habits, gewohnheit, routine, productiv, produktiv, fokus, focus, lernen, study, studying, morgen, morning, achtsam, mindful, meditat, ruhe, calm, entspann, relax, schlaf, sleep, journal, selfcare, self-care, slow living, minimal',
  },
  {
    id: 'food',
    weight: 1,
    searches: 'upbeat acoustic; happy ukulele; cooking jazz',
    prefer: 'upbeat, acoustic, happy, ukulele, jazz, sunny, fun, bright, swing, bossa',
    genres: 'jazz, bossa, ukulele, swing',
    stems:
      'rezept, recipe, kochen, cooking, cook, essen, food, foodie, zucker, sugar, backen, baking, bake, frühstück, breakfast, dinner, lunch, snack, vegan, protein, meal, küche, kitchen, kaffee, coffee',
  },
  {
    id: 'travel',
    weight: 1,
    searches: 'summer indie; tropical chill; travel upbeat',
    prefer: 'summer, indie, tropical, chill, travel, adventure, upbeat, sunny, wander, road',
    genres: 'indie, tropical, chill',
    stems:
      'reise, reisen, travel, traveling, urlaub, vacation, holiday, trip, roadtrip, city, stadt, strand, beach, island, insel, flight, flug, hotel, wander, hiking, explore',
  },
  {
    id: 'business',
    weight: 1,
    searches: 'corporate upbeat; motivational beat; ambient tech',
    prefer: 'corporate, upbeat, motivational, beat, tech, ambient, modern, minimal, clean, inspiring',
    genres: 'corporate, beat, upbeat',
    stems:
      'business, geld, money, finanz, finance, invest, startup, marketing, verkauf, sales, karriere, career, job, entrepreneur, unternehm, ecommerce, e-commerce, umsatz, revenue, budget, sparen, saving',
  },
  {
    id: 'tech',
    weight: 1,
    searches: 'ambient tech; future bass chill; synthwave',
    prefer: 'tech, ambient, future, synth, synthwave, electronic, digital, modern, minimal, chill',
    genres: 'synth, synthwave, electronic, future bass',
    stems:
      'ki., ai., app(s)., software, coding, tech, digital, gadget, smartphone, iphone, android, robot, automation, automatis, chatgpt, future, zukunft',
  },
  {
    id: 'nature',
    weight: 1,
    searches: 'nature ambient; acoustic folk; calm guitar',
    prefer: 'nature, ambient, acoustic, folk, calm, guitar, peaceful, forest, river, wind',
    genres: 'folk, nature',
    stems:
      'natur, nature, wald, forest, berg, berge, mountain, garten, garden, ocean, ozean, meer, sea, lake, fluss, river, tiere, wildlife, sonnenaufgang, sunrise, sonnenuntergang, sunset, outdoor',
  },
  {
    id: 'fun',
    weight: 1,
    allows: 'fun',
    searches: 'funny upbeat; quirky playful; happy whistle',
    prefer: 'funny, upbeat, quirky, playful, happy, whistle, fun, silly, bouncy, cute',
    genres: 'whistle, ukulele, quirky, playful',
    stems:
      'lustig, funny, witzig, haustier, pet(s), hund, hunde, dog, dogs, katze, katzen, cat, cats, kids, kinder, baby, meme, memes, prank, comedy, joke, witz',
  },
  {
    id: 'style',
    weight: 1,
    searches: 'aesthetic chill; luxury lounge; fashion house',
    prefer: 'aesthetic, chill, luxury, lounge, fashion, house, smooth, elegant, vogue, deep',
    genres: 'lounge, house, deep house',
    stems:
      'fashion, outfit, outfits, beauty, skincare, makeup, make-up, luxus, luxury, aesthetic, ästhetik, style, styling, interior, wohnung, home decor, deko',
  },
]

/**
 * Built once on import, so a stem that makes an invalid expression fails there and not during a
 * post. The rest carries id, weight and allows over unchanged, while stems live on only as the
 * pattern.
 */
export const TOPICS: readonly Topic[] = rows.map(({ searches, prefer, avoid, genres, stems, ...topic }) => ({
  ...topic,
  searches: list(searches, '; '),
  prefer: list(prefer),
  avoid: list(avoid),
  genres: list(genres),
  pattern: patternFor(stems),
}))

/** In the order in which a text is searched for them. */
export const MOODS: readonly KnownMood[] = [
  {
    key: 'peaceful',
    searches: ['calm piano', 'soft ambient'],
    prefer: ['calm', 'peaceful', 'soft', 'ambient', 'piano', 'gentle'],
  },
  {
    key: 'hopeful',
    searches: ['hopeful cinematic', 'uplifting piano'],
    prefer: ['hopeful', 'hope', 'uplifting', 'inspiring', 'cinematic', 'piano', 'light'],
  },
  {
    key: 'emotional',
    searches: ['emotional piano', 'soft strings'],
    prefer: ['emotional', 'piano', 'strings', 'soft', 'tender'],
  },
  {
    key: 'warm',
    searches: ['warm acoustic', 'soft guitar'],
    prefer: ['warm', 'acoustic', 'guitar', 'soft', 'cozy'],
  },
  {
    key: 'energetic',
    searches: ['upbeat energetic', 'workout phonk'],
    prefer: ['upbeat', 'energetic', 'phonk', 'power', 'drive'],
  },
  {
    key: 'playful',
    searches: ['playful upbeat', 'happy whistle'],
    prefer: ['playful', 'upbeat', 'happy', 'fun', 'whistle'],
    allows: 'fun',
  },
  {
    key: 'uplifting',
    searches: ['uplifting inspiring', 'epic motivational'],
    prefer: ['uplifting', 'inspiring', 'epic', 'motivational', 'rise'],
  },
  {
    key: 'chill',
    searches: ['lofi chill', 'chill beats'],
    prefer: ['lofi', 'chill', 'beats', 'mellow', 'relax'],
  },
  {
    key: 'epic',
    searches: ['epic cinematic', 'epic orchestral'],
    prefer: ['epic', 'cinematic', 'orchestral', 'trailer', 'powerful'],
  },
  {
    key: 'calm',
    searches: ['calm piano', 'soft ambient'],
    prefer: ['calm', 'soft', 'ambient', 'piano'],
  },
  {
    key: 'sad',
    searches: ['emotional piano', 'sad piano'],
    prefer: ['emotional', 'sad', 'piano', 'melancholic'],
    allows: 'dark',
  },
]
