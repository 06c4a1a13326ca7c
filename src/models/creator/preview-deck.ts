/*
 * Builds slides for previews from the sample copy, the starter photos and the design code that is
 * imported here. Options are normalized first; then the format picks the copy, the text is cut to
 * its budget, and the look is computed from the shortened text. Photos come last, because they
 * follow the motif that the look settled on. Full decks, covers, look samples and role tiles
 * return the same `PreviewSlide` shape, so one renderer can draw them all. The tables are shared
 * and frozen, and nothing is remembered between calls.
 */
import { deepFreeze } from '../core/deep-freeze.ts'
import type { SlideDesign, SlideLayer } from '../slide/slide-types.ts'
import { budgetSlideText } from '../slide/text-budget.ts'
import { placeGeneratedText } from '../slide/text-placement.ts'
import { CREATOR_FORMATS, creatorFormatSlideCount } from './creator-formats.ts'
import {
  type CreatorMood,
  type CreatorOptions,
  type CreatorPeople,
  creatorStyle,
  creatorStyleHasNoImages,
  normalizeCreatorOptions,
} from './creator-looks.ts'
import { creatorDeckAccent, creatorSlideLook, designInDeck, NOTES_TOP } from './creator-slide-design.ts'
import { KINDS, type PreviewCopy, type PreviewKind, SAMPLE_BODY, type TextPair } from './preview-copy.ts'
import { topicTitle } from './topic-title.ts'

// Shows how a format, look and mood come out before anything is generated. Nothing here waits or fetches.

/** A slide that is only shown. */
export interface PreviewSlide {
  title: string
  body: string
  /** Empty where a photo will only come later. */
  image: string
  design: SlideDesign
  layers: SlideLayer[]
  /**
   * Counted from 0 in the planned deck, not in the returned list: the fourth slide shown of a
   * six-slide deck has position 5.
   */
  position: number
  /** Slides of the planned deck. */
  total: number
  motif?: string
}

/**
 * `people` and `objects` each need at least one photo, as they are used in turn.
 */
interface MoodPhotos {
  /** The one person of a deck with a recurring cast. */
  readonly figure: string
  readonly people: readonly string[]
  readonly objects: readonly string[]
}

/** Starter photos in the light of each mood. */
export const MOOD_PHOTOS = deepFreeze<Record<CreatorMood, MoodPhotos>>({
  natural: {
    figure: 'fitness-2.jpg',
    people: ['fitness-2.jpg', 'food-2.jpg', 'skincare-2.jpg'],
    objects: ['outdoor-1.jpg', 'travel-1.jpg', 'home-2a.jpg', 'pets-1.jpg', 'food-1.jpg'],
  },
  warm: {
    figure: 'selfgrowth-1.jpg',
    people: ['selfgrowth-1.jpg', 'food-2.jpg', 'fitness-2.jpg'],
    objects: ['study-2.jpg', 'selfgrowth-2.jpg', 'home-1.jpg', 'fitness-1.jpg'],
  },
  moody: { figure: 'evening-1.jpg', people: ['evening-1.jpg'], objects: ['night-1.jpg'] },
  mystic: {
    figure: 'mindful-2.jpg',
    people: ['mindful-2.jpg'],
    objects: ['mindful-1.jpg', 'travel-1.jpg', 'travel-2.jpg'],
  },
})

/**
 * The lists overlap, for example `figure` is also the first of `people`; the set reduces 25
 * entries to 18 files.
 */
export const PREVIEW_PHOTOS: readonly string[] = Object.freeze([
  ...new Set(
    Object.values(MOOD_PHOTOS).flatMap(({ figure, people, objects }) => [figure, ...people, ...objects]),
  ),
])

/** Fills a slide whose photo doesn't exist yet. */
export const MOOD_GROUND: Readonly<Record<CreatorMood, string>> = Object.freeze({
  natural: '#26332d',
  warm: '#33271f',
  moody: '#15171c',
  mystic: '#1d2230',
})

/** A longer deck is previewed by its cover, two slides and its end. */
export const MAX_PREVIEW_SLIDES = 4

/**
 * The gaps are part of the rhythm: position 1 has no icon, position 2 has the leaf, and position 5
 * starts over with the sparkles.
 */
const icons = [
  { name: 'sparkles', placement: 'top-right' },
  null,
  { name: 'leaf', placement: 'top-left' },
  null,
  { name: 'sun', placement: 'top-right' },
]

/**
 * Accepts anything, since callers may pass a mood that was never normalized. Checking for an own
 * key keeps a word like `toString` from finding something inherited; whatever isn't in the table
 * counts as natural.
 */
const forMood = <Value>(table: Readonly<Record<CreatorMood, Value>>, mood: unknown): Value =>
  typeof mood === 'string' && Object.hasOwn(table, mood) ? table[mood as CreatorMood] : table.natural

export function moodGround(mood: unknown): string {
  return forMood(MOOD_GROUND, mood)
}

const photoUrl = (name: string | undefined, small: boolean) =>
  name ? `/ui/starter/${small ? 'thumbs/' : ''}${name}` : ''

/**
 * Needs a non-empty list and an index of 0 or more. The cast hides the `undefined` that an empty
 * list would give.
 */
const inTurn = <Value>(values: readonly Value[], index: number) => values[index % values.length] as Value

/** A starter photo for each motif. */
function starterPhotos(motifs: readonly string[], { mood, people }: CreatorOptions, offset = 0): string[] {
  // Looks the mood up without a fallback, so the options must have been normalized.
  const pool = MOOD_PHOTOS[mood]
  let persons = 0
  let objects = 0
  return motifs.map((motif) => {
    // Persons and objects are counted separately, so a person in between doesn't skip an object
    // photo. With offset 1 and the motifs object, person, object, the natural mood gives
    // `objects[1]`, `people[1]`, `objects[2]`. With `none`, persons get object photos as well.
    if (motif !== 'everyday-person' || people === 'none') return inTurn(pool.objects, offset + objects++)
    return people === 'people' ? pool.figure : inTurn(pool.people, offset + persons++)
  })
}

/**
 * In a map, the later entry wins, so the two added at the end replace whatever preview their
 * format may carry in the list.
 */
const formatKinds = new Map<unknown, PreviewKind>([
  ...CREATOR_FORMATS.map(({ value, preview }): [string, PreviewKind] => [value, preview]),
  ['Checkliste', 'check'],
  ['Mythos & Wahrheit', 'myth'],
])

/** The sample copy that stands for a format. */
export function previewKind(format: unknown): PreviewKind {
  return formatKinds.get(format) ?? 'auto'
}

/** The slides that a preview of a deck shows. */
export function previewPositions(slideCount: unknown): number[] {
  // Text that is no number, zero and negative counts all end up as one slide.
  const count = Math.max(1, Math.round(Number(slideCount)) || 1)
  return count <= MAX_PREVIEW_SLIDES
    ? Array.from({ length: count }, (_, position) => position)
    : [0, 1, 2, count - 1]
}

/**
 * At least a cover and an end, so that position 0 is never also the last. A missing count, zero or
 * text that is no number means 6, while 1 is raised to 2.
 */
const deckLength = (slideCount: unknown) => Math.max(2, Math.round(Number(slideCount)) || 6)

/**
 * Sample copy exists in two languages; any code other than exactly `de` gets the English one.
 */
const copyLanguage = (language: string) => (language === 'de' ? 'de' : 'en')

const tips = (count: number, language: string) =>
  `${count} ${language === 'de' ? 'Tipp' : 'tip'}${count === 1 ? '' : 's'}`

/**
 * A title that already begins with the word, in any case, keeps its own spelling.
 */
const asPov = (title: string, kind: PreviewKind) =>
  kind === 'pov' && !/^pov\b/i.test(title) ? `POV: ${title}` : title

export interface PreviewDeckOptions {
  format?: string
  topic?: string
  language?: string
  slideCount?: number
  creatorOptions?: unknown
  brand?: string
  withImages?: boolean
  /** Thumbnails instead of full photos. */
  small?: boolean
  photoOffset?: number
  /** The user's own photos, in the order of the slides. */
  photos?: readonly string[] | null
}

type PlaceholderValues = Readonly<Record<string, string | number>>

/**
 * The replacement is a function so that `$&` or `$1` in a brand stays as typed. A placeholder
 * without a value disappears.
 */
const fillIn = (text: string, values: PlaceholderValues) =>
  text.replace(/\{(\w+)\}/g, (_, name: string) => String(values[name] ?? ''))

interface CopyChoice {
  copy: PreviewCopy
  kind: PreviewKind
  /** What the user typed, as a title. */
  typed: string
  total: number
  language: 'de' | 'en'
  /**
   * The same for the whole deck; `n` is added for each slide.
   */
  values: PlaceholderValues
}

/**
 * Chooses by position in a fixed order: cover, last slide, then everything between. What the user
 * typed is returned unfilled, so braces in a topic stay visible.
 */
function textsAt(position: number, { copy, kind, typed, total, language, values }: CopyChoice): TextPair {
  const filled = ([title, body]: TextPair): TextPair => {
    const own = { ...values, n: position }
    return [fillIn(title, own), fillIn(body, own)]
  }
  if (position === 0) {
    if (!typed) return filled(copy.cover)
    // For a list, the count tells more than the sample's subtitle: six slides less cover and end
    // give "4 Tipps".
    const body = kind === 'list' ? tips(Number(values.count), language) : filled(copy.cover)[1]
    return [asPov(typed, kind), body]
  }
  if (position === total - 1) return filled(typed ? copy.roleEnd : copy.end)
  // The first slide after the cover has position 1 but takes the pair at index 0.
  return filled(inTurn(typed ? copy.role : copy.items, position - 1))
}

/** A sample deck in the chosen format, look and mood. */
export function createPreviewDeck({
  format = '',
  topic = '',
  language = 'de',
  slideCount = 6,
  creatorOptions,
  brand = '',
  withImages = true,
  small = false,
  photoOffset,
  photos,
}: PreviewDeckOptions = {}): PreviewSlide[] {
  const options = normalizeCreatorOptions(creatorOptions)
  const total = deckLength(slideCount)
  const kind = previewKind(format)
  const shownLanguage = copyLanguage(language)
  const choice: CopyChoice = {
    copy: KINDS[kind][shownLanguage],
    kind,
    typed: topicTitle(topic),
    total,
    language: shownLanguage,
    values: {
      count: Math.max(1, total - 2),
      brand: brand.trim() || (shownLanguage === 'de' ? 'Deine Marke' : 'Your brand'),
    },
  }
  // Worked out once from the topic and handed to each slide, so that the deck keeps one accent.
  const accent = creatorDeckAccent(options, topic)
  const planned = previewPositions(total).map((position) => {
    const [title, body] = textsAt(position, choice)
    // Has to come after the placeholders are filled, since a long brand counts toward the budget,
    // and before the look, which is computed for the words that are really shown.
    const texts = budgetSlideText({ title, body }, { hook: position === 0, language })
    // A recurring person is on each slide but the last. Otherwise odd positions show a person,
    // which in a six-slide preview means 1 and 5.
    const showsPerson = options.people === 'people' ? position < total - 1 : position % 2 === 1
    const visual = { motif: showsPerson ? 'everyday-person' : 'object-detail', textPosition: 'center' }
    const look = creatorSlideLook(
      { title: texts.title, body: texts.body, visual, icon: inTurn(icons, position) },
      position,
      { creatorOptions: options, topic, accent, total, format, language },
    )
    return { position, title: texts.title, body: texts.body, look }
  })

  // An offset of 0 is a real choice. Negative, fractional or missing ones give way to the place of
  // the format in the list, so that the cards of neighbouring formats open on different photos.
  const isOffset = typeof photoOffset === 'number' && Number.isInteger(photoOffset) && photoOffset >= 0
  const formatIndex = Math.max(
    0,
    CREATOR_FORMATS.findIndex(({ value }) => value === format),
  )
  // Read from the finished look rather than from what was asked for, so photo and design agree on
  // the motif.
  const motifs = planned.map(({ look }) => look.visual.motif)
  const starters = starterPhotos(motifs, options, isOffset ? photoOffset : formatIndex)
  // Own photos go by `position` and starter photos by `index`, since starters were chosen for the
  // shown slides alone. Own photos come first, even with `withImages` off.
  return planned.map(({ position, title, body, look }, index) => ({
    title,
    body,
    image: photos?.length ? inTurn(photos, position) : withImages ? photoUrl(starters[index], small) : '',
    design: look.design,
    layers: look.layers,
    position,
    total,
    motif: look.visual.motif,
  }))
}

/** The cover of a format's sample deck, for a small card. */
export function formatCoverSlide(
  format: string,
  options: Pick<PreviewDeckOptions, 'language' | 'creatorOptions' | 'brand' | 'withImages' | 'photos'> = {},
): PreviewSlide {
  const slideCount = creatorFormatSlideCount(format)
  // The fixed values stand after the spread, so options passed at runtime can't override them.
  const [cover] = createPreviewDeck({ ...options, format, slideCount, small: true })
  return cover as PreviewSlide
}

export interface LookSampleOptions {
  language?: string
  creatorOptions?: unknown
  photo?: string
  withImages?: boolean
  hook?: string
}

/** One slide that shows a look. */
export function lookSampleSlide(
  style: string,
  { language = 'de', creatorOptions, photo = '', withImages = true, hook = '' }: LookSampleOptions = {},
): PreviewSlide {
  // The inner call turns unknown input into an object that can be spread; the outer one checks the
  // style that was put on top.
  const options = normalizeCreatorOptions({ ...normalizeCreatorOptions(creatorOptions), style })
  const shownLanguage = copyLanguage(language)
  const title = topicTitle(hook, 48) || KINDS.auto[shownLanguage].cover[0]
  const body = SAMPLE_BODY[shownLanguage]
  const visual = { motif: 'object-detail', textPosition: 'center' }
  const { design, layers } = creatorSlideLook({ title, body, visual, icon: icons[0] }, 0, {
    creatorOptions: options,
    language,
  })
  const sample = withImages ? photoUrl(starterPhotos(['everyday-person'], options)[0], true) : ''
  // The photo of the user goes before the sample and is kept without `withImages`, but a look
  // without images drops both.
  const image = creatorStyleHasNoImages(style) ? '' : photo || sample
  return { title, body, image, design, layers, position: 0, total: 1 }
}

/** Lets the mood's colour stand in for a photo; a page of notes stays white. */
export const onGround = (design: SlideDesign, { style, mood }: CreatorOptions): SlideDesign =>
  creatorStyle(style)?.page === 'notes' ? design : { ...design, background: moodGround(mood) }

export interface StyleCoverOptions {
  format?: string
  creatorOptions?: unknown
  hook?: string
  language?: string
  slideCount?: number
  photo?: string
}

/** The cover as the chosen format and look would set it. */
export function styleCoverSlide({
  format = '',
  creatorOptions,
  hook = '',
  language = 'de',
  slideCount = 6,
  photo = '',
}: StyleCoverOptions = {}): PreviewSlide {
  const options = normalizeCreatorOptions(creatorOptions)
  const total = deckLength(slideCount)
  const kind = previewKind(format)
  const shownLanguage = copyLanguage(language)
  const typed = topicTitle(hook, 60)
  // The sample's subtitle belongs to the sample's title, so it goes once there is a hook. A list
  // shows its count either way.
  const coverBody = typed ? '' : KINDS[kind][shownLanguage].cover[1]
  const { title, body } = budgetSlideText(
    {
      title: typed ? asPov(typed, kind) : KINDS.auto[shownLanguage].cover[0],
      body: kind === 'list' ? tips(total - 2, shownLanguage) : coverBody,
    },
    { hook: true, language },
  )
  const look = creatorSlideLook({ title, body }, 0, { creatorOptions: options, total, format, language })
  const { layers } = look
  const design = designInDeck(look.design, 0, { creatorOptions: options, total })
  const image = creatorStyleHasNoImages(options.style) ? '' : photo
  // No starter photo steps in here: without a photo of the user, the cover stands on the mood's
  // colour.
  return {
    title,
    body,
    image,
    design: image ? design : onGround(design, options),
    layers,
    position: 0,
    total,
  }
}

export interface RoleStripOptions {
  format?: string
  creatorOptions?: unknown
  slideCount?: number
  language?: string
  /** One word for each slide, the cover included. */
  roles?: readonly string[]
}

/** Small tiles that name what the slides after the cover are for. */
export function roleStripSlides({
  format = '',
  creatorOptions,
  slideCount = 6,
  language = 'de',
  roles = [],
}: RoleStripOptions = {}): PreviewSlide[] {
  const options = normalizeCreatorOptions(creatorOptions)
  const total = deckLength(slideCount)
  const isNotes = creatorStyle(options.style)?.page === 'notes'
  // Drops the cover's role and any roles beyond the deck; fewer roles simply give fewer tiles.
  return roles.slice(1, total).map((title, index) => {
    const position = index + 1
    const visual = { motif: 'object-detail', textPosition: 'center' }
    const look = creatorSlideLook({ title, body: '', visual }, position, {
      creatorOptions: options,
      total,
      format,
      language,
    })
    // The tiles are about 50 pixels wide.
    const titleFontSize = Math.round((look.design.titleFontSize ?? 0) * 2.6)
    // The look placed its text for the normal size, so the enlarged title has to be placed again,
    // from the same anchor. On a page of notes it must also stay below the top margin.
    const { design } = placeGeneratedText(
      { title, body: '', design: { ...look.design, titleFontSize } },
      { anchor: look.anchor, minTop: isNotes ? NOTES_TOP : 0 },
    )
    return {
      title,
      body: '',
      image: '',
      design: onGround(design, options),
      layers: look.layers,
      position,
      total,
    }
  })
}

/** A photo and the accent colour that stand for a mood. */
export function moodSwatch(mood: unknown, topic = ''): { image: string; accent: string } {
  return {
    image: photoUrl(forMood(MOOD_PHOTOS, mood).figure, true),
    accent: creatorDeckAccent({ mood }, topic),
  }
}

/** Two photos that show what a choice of people means. */
export function peopleChoicePhotos(people: CreatorPeople, mood: unknown): [string, string] {
  const { figure, people: persons, objects } = forMood(MOOD_PHOTOS, mood)
  const small = (name: string | undefined) => photoUrl(name, true)
  // Twice the same photo on purpose: it stands for one person who recurs.
  if (people === 'people') return [small(figure), small(figure)]
  // A mood with a single object photo shows it twice rather than leaving an empty picture.
  return people === 'none'
    ? [small(objects[0]), small(objects[1] ?? objects[0])]
    : [small(persons[0]), small(objects[0])]
}
