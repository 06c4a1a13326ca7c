/*
 * Steers the pictures of a new slideshow at two moments: creatorArtPrompt writes the closing
 * instructions for the plan, and prepareCreatorSlides takes the finished plan and wraps the scene
 * of each slide in a complete image brief. Both normalize the same creatorOptions, so pass the
 * same ones to each. castOf reads the cast sentence back out of a brief by its exact wording, and
 * creatorIdentityAnchor uses the visuals chosen during preparation to tell which picture has to
 * exist first. assignCollectionPhotos replaces generation with photos. No state is kept between
 * calls.
 */
import { type JsonRecord, recordOf, recordsOf } from '../core/json.ts'
import { oneLine, textForm } from '../core/text.ts'
import { budgetDeckText } from '../slide/text-budget.ts'
import {
  CREATOR_MOODS,
  type CreatorOptions,
  creatorStyle,
  creatorStyleHasNoImages,
  normalizeCreatorOptions,
} from './creator-looks.ts'
import { isFreeformIdea, type SlideVisual } from './creator-presentation.ts'
import { creatorDeckAccent, creatorSlideLook, type SlideLook } from './creator-slide-design.ts'
import { OWN_SUBJECT } from './picture-scene.ts'

// Turns the chosen look, mood, people and scene into the words that steer the images of a new slideshow.

const phoneCamera = 'A direct phone-camera feel is allowed when it suits the chosen subject.'
/**
 * Keyed by the id of a look. A look without an entry gets phoneCamera instead, through the
 * fallback in creatorArtPrompt.
 */
const imageDirections: Readonly<Record<string, string>> = {
  box: 'Bright, clean, well-lit everyday photos; keep the top third simple behind the text boxes.',
  minimal: 'Natural light and quiet backgrounds; keep the lower third calm.',
  editorial: 'Atmospheric, low-key images with deep shadows and generous empty space in the centre.',
  bold: 'High-contrast, simple compositions with one clear subject and a plain area for large type.',
  journal: 'Use an intimate, personal visual rhythm without inventing a diary or testimony.',
  notes: 'No images: the slides are a plain notes page.',
}

/**
 * Must have an entry for each value that the people option can take, since creatorArtPrompt reads
 * it without a fallback.
 */
const peopleDirections = {
  none: 'No people or human figures in any image; use the topic-relevant places, animals or objects instead.',
  people: 'Use the SAME recurring cast in at least two scenes and preserve their identity across slides.',
  mixed:
    'Use people only when the topic or selected motif calls for them; otherwise use the relevant place, animal or object.',
}

/**
 * A look that creatorStyle doesn't find, or that has no promptName, is named by its bare id.
 */
const lookName = ({ style }: CreatorOptions) => creatorStyle(style)?.promptName ?? style

/** The last part of a plan's prompt. */
export function creatorArtPrompt(input: { creatorOptions?: unknown }): string {
  const options = normalizeCreatorOptions(input.creatorOptions)
  const { style, mood, people, characters, scene, accents } = options
  // The plan reads the label of the mood, while imageBriefOf passes on its id.
  const moodLabel = CREATOR_MOODS.find(({ id }) => id === mood)?.label
  // A description the person gave is quoted as it is. Without one the plan invents its own and
  // returns it as characters, which imageBriefOf then picks up.
  const cast = characters
    ? `Use this exact requested cast description: ${characters}.`
    : 'If people are needed, invent only the minimum fictional description required by the topic; do not add demographic or aesthetic traits by default.'
  return [
    `Deck art direction: ${lookName(options)}; keep ONE title font and ONE body font throughout. ${imageDirections[style] ?? phoneCamera} Mood: ${moodLabel}. Scene/location request: ${scene || 'Choose a credible topic-related setting or motif.'}`,
    `${peopleDirections[people]} ${cast} Return characters as ONE short reusable description only when people are used; empty string if no people. Do not change a recurring person’s identity, age, build or hair between slides. The FIRST recurring-person scene must establish the cast clearly enough to serve as an image reference; later scenes may use subsets. Describe who is present in each scene and vary actions and framing, not identities.`,
    `Accents: ${accents === 'none' ? 'No icons or decorative marks; return icon:null.' : 'Sparse meaningful accents only; use null if no icon fits.'}`,
  ].join('\n')
}

/** A slide of a new slideshow, ready for its image. */
export interface PreparedSlide extends JsonRecord {
  title: string
  body: string
  /**
   * Stays empty until a picture is assigned.
   */
  image: string
  visual: SlideVisual
  sourceIndex: null
  sourceSlide: null
  /** Empty for looks without photos. */
  imagePrompt: string
  design: SlideLook['design']
  layers: SlideLook['layers']
}

interface DeckInput {
  creatorOptions?: unknown
  topic?: unknown
  idea?: unknown
  language?: string
  format?: string
  /** The words are a person's, or known to be short: they are never cut. */
  isApproved?: boolean
}

/**
 * Counted in characters and applied to the scene alone, before briefLength cuts the joined brief.
 */
const scenePromptLength = 1400
const briefLength = 3000

/** Gives the slides of a plan their final texts, the chosen look and a description of their image. */
export function prepareCreatorSlides(plan: JsonRecord, input: DeckInput): PreparedSlide[] {
  const options = normalizeCreatorOptions(input.creatorOptions)
  // An empty topic gives way to the idea.
  const topic = textForm(input.topic || input.idea).toLowerCase()
  const planned = recordsOf(plan.slides)
  // Worked out once for the deck, so that all slides share one accent and know the same total.
  const deck = {
    creatorOptions: options,
    topic,
    accent: creatorDeckAccent(options, topic),
    total: planned.length,
    format: input.format,
    language: input.language,
  }
  // Shortening comes before the looks are chosen, because creatorSlideLook and the brief are given
  // the slide as it will be shown.
  const slides = input.isApproved ? planned : budgetDeckText(planned, { language: input.language })
  return slides.map((slide, index) => {
    const { visual, design, layers } = creatorSlideLook(slide, index, deck)
    // The spread comes first, so the fields below win over whatever the plan put under the same
    // names. imagePrompt goes in as the plan's bare scene and comes out as the whole brief;
    // preparing a slide twice would nest one brief in another.
    return {
      ...slide,
      title: textForm(slide.title),
      body: textForm(slide.body),
      image: '',
      visual,
      sourceIndex: null,
      sourceSlide: null,
      imagePrompt: creatorStyleHasNoImages(options.style) ? '' : imageBriefOf(slide, visual, options, plan),
      design,
      layers,
    }
  })
}

function imageBriefOf(
  slide: JsonRecord,
  visual: SlideVisual,
  options: CreatorOptions,
  plan: JsonRecord,
): string {
  const direction = recordOf(plan.visualDirection)
  const { people, mood, scene } = options
  // The person's own cast goes before the one the plan returned.
  const cast = options.characters || textForm(plan.characters)
  // The cast is described only on slides whose motif is a person, so a slide of a place or an
  // object isn't filled with people.
  const showsCast = visual.motif === 'everyday-person' && people !== 'none'
  // The scene stands last, so a brief of more than 3000 characters loses the end of its scene
  // first and keeps the rules before it. The cast sentence must go on starting with "Recurring
  // cast:" and ending with "not a duplicate image.", or castOf finds nothing.
  return [
    `${OWN_SUBJECT} only. NO lettering, captions, logos or interface.`,
    `Style: ${lookName(options)}.`,
    `Mood: ${mood}.`,
    scene && `Setting: ${scene}.`,
    showsCast &&
      `Recurring cast: ${cast}. If an image reference is supplied, retain the SAME people, facial features, age, body build, hair and clothes; depict the new action and framing requested here, not a duplicate image.`,
    people === 'none' && 'No people or human figures.',
    `Shared palette: ${direction.palette || 'chosen for this topic'}.`,
    `Light: ${direction.light || 'credible scene lighting'}.`,
    `Keep the ${visual.textPosition} text area visually calm.`,
    `Scene: ${textForm(slide.imagePrompt).slice(0, scenePromptLength)}`,
  ]
    .filter(Boolean)
    .join(' ')
    .slice(0, briefLength)
}

/** Who appears again, in the words of a picture's description; empty where nobody does. */
export const castOf = (imagePrompt: unknown): string =>
  /Recurring cast: .*?, not a duplicate image\./.exec(oneLine(imagePrompt))?.[0] ?? ''

/**
 * The slide whose picture comes first, as the reference for everyone who appears again; -1 where nobody does.
 */
export function creatorIdentityAnchor(
  job: { sourceId?: unknown; idea?: unknown; creatorOptions?: unknown },
  slides: readonly { visual?: unknown }[],
): number {
  if (!isFreeformIdea(job) || normalizeCreatorOptions(job.creatorOptions).people === 'none') return -1
  const isPerson = ({ visual }: { visual?: unknown }) => recordOf(visual).motif === 'everyday-person'
  // One appearance needs no reference. With people on slides 1 and 3, counted from 0, the answer
  // is 1; with a person on slide 3 alone it is -1.
  return slides.filter(isPerson).length >= 2 ? slides.findIndex(isPerson) : -1
}

/** Photos of the user's own in place of generated images, one slide after the other. */
export function assignCollectionPhotos<Slide extends JsonRecord>(
  slides: readonly Slide[],
  urls: readonly string[] = [],
): Slide[] {
  return slides.map((slide, index) => {
    const image = urls[index]
    // Slides past the end of the list, or with an empty URL, come back unchanged. Nothing repeats
    // here; a list from slidePhotos already has one photo for each slide.
    return image ? { ...slide, image, imageSource: 'collection' } : slide
  })
}
