/*
 * Works out the state of the create form from plain input: what the main button does, what it
 * says, why it is blocked and what a click will use. createFormState normalizes the input and
 * hands a fresh creation with a template to templateFormState; both end in blockingReason and
 * primaryAction, so they share one order of obstacles and one busy state. Usage is counted in
 * provider calls first, and usageLine and estimateCostUsd turn those counts into words and
 * dollars. The last functions choose where photos come from and in which order they are used.
 * Everything is computed from the arguments, with nothing remembered between calls.
 */
import {
  clampSlideCount,
  type IdeaCheck,
  SERIES_SIZE,
  slideLimit,
  TEMPLATE_SLIDE_LIMIT,
  validateIdea,
  wishedSlideCount,
} from './creation-wishes.ts'
import { creatorStyleHasNoImages, normalizeCreatorPhotos } from './creator-looks.ts'

// Everything the create brief decides: the screen only shows what these rules return.

/** `fresh`: a new idea; `rewrite`: slides exist; `source`: the brief of a remix. */
export type CreateMode = 'fresh' | 'rewrite' | 'source'
export type SlidePhotoSource = 'ai' | 'collection' | 'text' | 'template'
/** Whether the AI work of a click has its key. `unknown` holds nothing back. */
export type KeyStatus = 'ready' | 'missing' | 'unavailable' | 'unknown'

/** The provider calls of one click. */
export interface CreationUsage {
  textCalls: number
  images: number
}

export interface CreationScope {
  ai?: boolean
  generateImages?: boolean
  slideCount?: unknown
  series?: number
  mode?: CreateMode
}

/**
 * One text call for each draft of the series, and one image for each slide of each draft: 6 slides
 * in a series of 3 make 3 text calls and 18 images. Only a fresh creation makes images.
 */
export function creationUsage({
  ai = true,
  generateImages = true,
  slideCount = 6,
  series = 1,
  mode = 'fresh',
}: CreationScope = {}): CreationUsage {
  if (!ai) return { textCalls: 0, images: 0 }
  const makesImages = mode === 'fresh' && generateImages
  return { textCalls: series, images: makesImages ? clampSlideCount(slideCount, true) * series : 0 }
}

/**
 * The names in braces inside key match the names in values.
 */
export interface UsageLine {
  key: string
  values: Record<string, number>
}

export function usageLine(
  usage: CreationUsage | null | undefined,
  billing: 'key' | 'subscription' = 'key',
  { collection = false }: { collection?: boolean } = {},
): UsageLine | null {
  const { textCalls: text = 0, images = 0 } = usage ?? {}
  const line = (key: string, values = {}): UsageLine => ({ key, values })
  // The collection is looked at first, because its photos deserve a line even when no provider is
  // called; further down, zero calls mean no line.
  if (collection) {
    if (!text) return line('Fotos aus deiner Sammlung · kostenlos')
    return billing === 'subscription'
      ? line('Über dein ChatGPT-Abo · Fotos aus deiner Sammlung, keine Bildkosten')
      : line('Über deinen API-Key: {text}× Text · Fotos aus deiner Sammlung, keine Bildkosten', { text })
  }
  if (!text && !images) return null
  if (billing === 'subscription') return line('Über dein ChatGPT-Abo · Tariflimits gelten')
  return images
    ? line('Über deinen API-Key: {text}× Text, {images} Bilder', { text, images })
    : line('Über deinen API-Key: {text}× Text', { text })
}

/** US dollars for one click, or nothing where it would be a zero or a guess. */
export function estimateCostUsd(
  usage: CreationUsage | null | undefined,
  pricing: { text?: unknown; image?: unknown } | null | undefined,
): number | null {
  const { text, image } = pricing ?? {}
  // Both prices must be known, even if one of the counts is zero.
  if (!usage || typeof text !== 'number' || typeof image !== 'number') return null
  const sum = usage.textCalls * text + usage.images * image
  // A price of NaN or Infinity passes the type check above and is stopped here.
  return Number.isFinite(sum) && sum > 0 ? Math.round(sum * 100) / 100 : null
}

export type PrimaryActionId =
  | 'create-images'
  | 'create-text'
  | 'offline'
  | 'rewrite'
  | 'connect-ai'
  | 'template'
  | 'template-example'
  | 'none'

export interface PrimaryAction {
  action: PrimaryActionId
  label: string
  values: Record<string, number>
  disabled: boolean
  /** Why it is disabled. */
  reason: string | null
}

export interface CreateFormState {
  idea: IdeaCheck
  slideCount: number
  slideLimit: number
  /** Whether the switch for three variants applies. */
  canVary: boolean
  /**
   * How many drafts one click makes: 1 or SERIES_SIZE.
   */
  series: number
  /**
   * Null in the template form unless the click writes into the template.
   */
  usage: CreationUsage | null
  primary: PrimaryAction
  /**
   * A way on without a key, offered only while one is lacking.
   */
  secondary: { action: 'offline' | 'template-example'; label: string } | null
  needsKey: boolean
}

export interface CreateFormInput {
  topic?: unknown
  slideCount?: unknown
  /** AI writes the texts. */
  ai?: boolean
  generateImages?: boolean
  keyStatus?: KeyStatus
  variants?: boolean
  /** The interface runs away from the Mac, where nothing can be created. */
  cloud?: boolean
  /** A creation is being started. */
  busy?: boolean
  mode?: CreateMode
  photos?: SlidePhotoSource | null
  photoCount?: number
  /** The chosen photos are still on their way. */
  awaitsPhotos?: boolean
  /** A starter template is chosen. */
  template?: boolean
  /** It was deleted since. */
  templateGone?: boolean
  /** The id of the look. */
  style?: string
}

/**
 * An unknown status doesn't count as lacking, so the form doesn't ask for a key before the status
 * is known.
 */
const lacksKey = (keyStatus: KeyStatus) => keyStatus === 'missing' || keyStatus === 'unavailable'

interface Obstacles {
  cloud: boolean
  templateGone?: boolean
  idea: IdeaCheck | null
  awaitsPhotos: boolean
  needsPhotos: boolean
}

/**
 * The first obstacle in this order is the one shown, so what no input can mend comes before the
 * idea and the photos. An idea of null skips the check of the text.
 */
function blockingReason({ cloud, templateGone, idea, awaitsPhotos, needsPhotos }: Obstacles): string | null {
  if (cloud) return 'Erstellen geht in Radarez auf deinem Mac.'
  if (templateGone) return 'Diese Vorlage ist nicht mehr verfügbar.'
  // Too short and empty share one message. The 500 is written out in the text and has to follow
  // IDEA_MAX_LENGTH.
  if (idea && !idea.ok)
    return idea.error === 'long'
      ? 'Deine Idee darf höchstens 500 Zeichen haben.'
      : 'Beschreibe zuerst kurz deine Idee.'
  if (awaitsPhotos) return 'Bilder werden hochgeladen'
  return needsPhotos ? 'Füge zuerst Fotos zu deiner Sammlung hinzu.' : null
}

const CONNECT_AI = 'KI verbinden (1 Min.)'

interface PrimaryChoice {
  action: PrimaryActionId
  label: string
  values?: Record<string, number>
  busy: boolean
  reason: string | null
}

/**
 * Busy wins over every reason and label, but the action stays the same. The action 'none' is
 * disabled even without a reason.
 */
const primaryAction = ({ action, label, values = {}, busy, reason }: PrimaryChoice): PrimaryAction =>
  busy
    ? { action, label: 'Entwurf entsteht …', values: {}, disabled: true, reason: null }
    : { action, label, values, disabled: action === 'none' || reason !== null, reason }

function freshAction(ai: boolean, makesImages: boolean): PrimaryActionId {
  if (!ai) return 'offline'
  return makesImages ? 'create-images' : 'create-text'
}

/**
 * 'none' has no entry and ends up with an empty label; the template actions get theirs in
 * templateFormState.
 */
const actionLabels = new Map<PrimaryActionId, string>([
  ['create-images', 'Storyboard planen'],
  ['create-text', 'Slideshow erstellen'],
  ['offline', 'Slideshow ohne KI erstellen'],
  ['rewrite', 'Texte neu schreiben'],
  ['connect-ai', CONNECT_AI],
])

export function createFormState(input: CreateFormInput = {}): CreateFormState {
  const {
    topic = '',
    slideCount = 6,
    ai = true,
    keyStatus = 'unknown',
    variants = false,
    cloud = false,
    busy = false,
    mode = 'fresh',
    photoCount = 0,
    awaitsPhotos = false,
    template = false,
    templateGone = false,
    style = '',
  } = input
  // Inside a template the look is not asked, so it can't switch the photos off.
  const hasNoPhotos = !template && creatorStyleHasNoImages(style)
  // Treating an imageless look as 'text' keeps an empty collection from blocking it.
  const photos = hasNoPhotos ? 'text' : input.photos
  const generateImages = (input.generateImages ?? true) && input.photos !== 'collection' && !hasNoPhotos
  const idea = validateIdea(topic)
  // A template counts only for a fresh idea; rewriting and remixing pass it by.
  if (mode === 'fresh' && template) {
    const work = { keyStatus, cloud, busy, templateGone, awaitsPhotos }
    return templateFormState({ idea, topic, slideCount, photos, photoCount, ...work })
  }

  const count = clampSlideCount(slideCount, ai)
  const canVary = mode === 'fresh' && ai
  // Without AI, or when rewriting, the switch for variants is ignored and the series stays at 1.
  const series = canVary && variants ? SERIES_SIZE : 1
  const wanted = mode === 'fresh' ? freshAction(ai, generateImages) : mode === 'rewrite' ? 'rewrite' : 'none'
  const needsKey = ai && wanted !== 'none' && lacksKey(keyStatus)
  // The missing key takes over the button, whatever it would have done otherwise.
  const action = needsKey ? 'connect-ai' : wanted
  // Judged by the final action, so a form that lacks its key says how to connect AI and not how
  // many variants it would make.
  const isSeries = series > 1 && (action === 'create-images' || action === 'create-text')
  const needsPhotos = mode === 'fresh' && photos === 'collection' && photoCount === 0
  // Usage and series describe the creation itself, even while the button still asks for a key.
  // Connecting AI is not held back by a missing idea or missing photos, so it gets no blocking
  // reason.
  return {
    idea,
    slideCount: count,
    slideLimit: slideLimit(ai),
    canVary,
    series,
    usage: creationUsage({ ai, generateImages, slideCount: count, series, mode }),
    primary: primaryAction({
      action,
      label: isSeries ? '{count} Varianten erstellen' : (actionLabels.get(action) ?? ''),
      values: isSeries ? { count: series } : {},
      busy,
      reason:
        action === 'none' || action === 'connect-ai'
          ? null
          : blockingReason({ cloud, idea, awaitsPhotos, needsPhotos }),
    }),
    secondary:
      needsKey && mode === 'fresh' ? { action: 'offline', label: 'Ohne KI aus Vorlage starten' } : null,
    needsKey,
  }
}

export interface TemplateFormInput {
  topic?: unknown
  idea: IdeaCheck
  slideCount?: unknown
  keyStatus?: KeyStatus
  cloud?: boolean
  busy?: boolean
  templateGone?: boolean
  photos?: SlidePhotoSource | null
  photoCount?: number
  awaitsPhotos?: boolean
}

/** The form while a starter template is chosen: AI writes into it, or its example opens as it is. */
export function templateFormState({
  topic = '',
  idea,
  slideCount,
  keyStatus = 'unknown',
  cloud = false,
  busy = false,
  templateGone = false,
  photos,
  photoCount = 0,
  awaitsPhotos = false,
}: TemplateFormInput): CreateFormState {
  // Looser than validateIdea on purpose of the choice below: "ab" counts as an idea, so the button
  // reports that it is too short and doesn't open the example.
  const hasIdea = String(topic ?? '').trim() !== ''
  // No key is asked for when the template is gone, since a key wouldn't bring it back.
  const needsKey = hasIdea && !templateGone && lacksKey(keyStatus)
  const action = needsKey ? 'connect-ai' : hasIdea ? 'template' : 'template-example'
  const needsPhotos = photos === 'collection' && photoCount === 0
  const labels = {
    'connect-ai': CONNECT_AI,
    template: 'Mit Vorlage erstellen',
    'template-example': 'Beispiel der Vorlage öffnen',
  }
  // The idea and the photos can only block writing into the template. The example and the key
  // request ignore them, and stop just for the cloud or a deleted template.
  return {
    idea,
    slideCount: wishedSlideCount(slideCount, TEMPLATE_SLIDE_LIMIT),
    slideLimit: TEMPLATE_SLIDE_LIMIT,
    canVary: false,
    series: 1,
    usage: action === 'template' ? { textCalls: 1, images: 0 } : null,
    primary: primaryAction({
      action,
      label: labels[action],
      busy,
      reason: blockingReason({
        cloud,
        templateGone,
        ...(action === 'template'
          ? { idea, awaitsPhotos, needsPhotos }
          : { idea: null, awaitsPhotos: false, needsPhotos: false }),
      }),
    }),
    secondary: needsKey ? { action: 'template-example', label: 'Beispiel ohne KI öffnen' } : null,
    needsKey,
  }
}

/** Where the photos of a creation come from. */
export function photoSource(
  creatorOptions: { readonly photos?: unknown } | null | undefined,
  { ai = true, generateImages = true }: { ai?: boolean; generateImages?: boolean } = {},
): 'collection' | 'ai' | 'text' {
  // A valid collection wins even when AI or image generation is off.
  if (normalizeCreatorPhotos(creatorOptions?.photos)) return 'collection'
  return ai && generateImages ? 'ai' : 'text'
}

/** A collection's photos, those shown longest ago first, so that the next slideshow starts with fresh ones. */
export function collectionPhotoOrder(
  items: readonly { readonly url?: unknown }[] | null | undefined = [],
  usage: Readonly<Record<string, unknown>> | null | undefined = {},
): string[] {
  const urls = (items ?? []).map(({ url }) => url).filter((url) => typeof url === 'string' && url !== '')
  const lastUse = (url: string) => {
    // hasOwn keeps a URL that equals an inherited name, such as "constructor", from finding
    // something that isn't a use.
    const use = usage && Object.hasOwn(usage, url) ? usage[url] : undefined
    // -1 puts a photo without a usable record before one with a use of 0, and keeps NaN out of the
    // comparison.
    return typeof use === 'number' && Number.isFinite(use) ? use : -1
  }
  // The set drops repeated URLs, and the stable sort leaves photos with equal use in the order of
  // the collection.
  return [...new Set(urls as string[])].sort((a, b) => lastUse(a) - lastUse(b))
}

/** One photo for each slide; the order repeats when it is shorter. */
export function slidePhotos(order: readonly string[] = [], count = 0): string[] {
  // With no photos the modulo below would give NaN and fill the list with undefined.
  if (order.length === 0) return []
  return Array.from({ length: Math.max(0, count) }, (_, index) => order[index % order.length] as string)
}
