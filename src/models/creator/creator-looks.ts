import { clipText } from '../core/clip-text.ts'
import { deepFreeze } from '../core/deep-freeze.ts'
import { recordOf } from '../core/json.ts'
import type { FontStyleId, SlideDesign, TextLook } from '../slide/slide-types.ts'

/** `editorial` stands for the serif that the design of a generated slide picks. */
export interface CreatorStyle {
  readonly id: string
  readonly label: string
  readonly description: string
  readonly sample: string
  /** English, as image prompts name the look. */
  readonly promptName: string
  readonly titleFont: FontStyleId
  readonly bodyFont: FontStyleId
  readonly weights?: { readonly title: number; readonly body: number }
  /** Upper limits in pixels of the canvas; longer text is drawn smaller. `hook` is the title of slide 1. */
  readonly type: TypeScale
  readonly look?: TextLook
  readonly boxColor?: string
  readonly shadow?: true
  readonly overlay?: NonNullable<SlideDesign['overlay']>
  readonly accents?: 'topic'
  readonly titleTextTransform?: 'uppercase'
  /** Each slide is a page of a phone's notes instead of text on a photo. */
  readonly page?: 'notes'
  readonly noImages?: true
  /** Not offered, but accepted wherever it is stored or sent. */
  readonly hidden?: true
  /** The look that pickers show in place of a hidden one. */
  readonly alias?: string
}

interface TypeScale {
  readonly hook: number
  readonly title: number
  readonly body: number
}

const styles: [CreatorStyle, ...CreatorStyle[]] = [
  {
    id: 'ugc',
    label: 'Kontur',
    description: 'Weiße Schrift mit schwarzer Kontur',
    sample: 'Dein echter Alltag',
    promptName: 'outlined social text',
    titleFont: 'social-outline',
    bodyFont: 'social-outline',
    weights: { title: 700, body: 600 },
    type: { hook: 66, title: 56, body: 40 },
  },
  {
    id: 'box',
    label: 'Textbox',
    description: 'Schwarze Schrift in weißen Textboxen',
    sample: 'So klappt es',
    promptName: 'white caption boxes',
    titleFont: 'inter',
    bodyFont: 'inter',
    weights: { title: 700, body: 600 },
    type: { hook: 62, title: 56, body: 38 },
    look: 'tiktok-box',
    boxColor: '#ffffff',
  },
  {
    id: 'minimal',
    label: 'Klar',
    description: 'Geradlinig, mit viel Ruhe',
    sample: 'Weniger. Klarer.',
    promptName: 'clean minimal',
    titleFont: 'inter',
    bodyFont: 'inter',
    type: { hook: 64, title: 54, body: 38 },
    shadow: true,
    overlay: 'medium',
  },
  {
    id: 'editorial',
    label: 'Serif',
    description: 'Ruhige Serifenschrift, feine Akzente',
    sample: 'Ein neuer Blick.',
    promptName: 'editorial serif',
    titleFont: 'editorial',
    bodyFont: 'inter',
    type: { hook: 72, title: 60, body: 38 },
    shadow: true,
    overlay: 'medium',
    accents: 'topic',
  },
  {
    id: 'bold',
    label: 'Groß',
    description: 'Große Großbuchstaben, wenige Worte',
    sample: 'Mach es einfach',
    promptName: 'big bold type',
    titleFont: 'oswald',
    bodyFont: 'inter',
    weights: { title: 700, body: 600 },
    type: { hook: 104, title: 88, body: 40 },
    shadow: true,
    overlay: 'medium',
    titleTextTransform: 'uppercase',
  },
  {
    id: 'journal',
    label: 'Handschrift',
    description: 'Handschrift wie eine kleine Notiz',
    sample: 'Ein Gedanke für dich',
    promptName: 'handwritten journal',
    titleFont: 'handwriting',
    bodyFont: 'inter',
    type: { hook: 76, title: 64, body: 38 },
    shadow: true,
    overlay: 'medium',
    accents: 'topic',
  },
  {
    id: 'notes',
    label: 'Notiz',
    description: 'Wie eine Handy-Notiz, ohne Fotos',
    sample: 'Was ich gelernt habe',
    promptName: 'phone notes page',
    titleFont: 'inter',
    bodyFont: 'inter',
    weights: { title: 700, body: 500 },
    type: { hook: 72, title: 62, body: 40 },
    page: 'notes',
    noImages: true,
  },
  {
    id: 'tiktok',
    label: 'Kontur',
    description: 'Wie echter TikTok-Text: weiß mit schwarzer Kontur',
    sample: 'POV: du hast es geschafft',
    promptName: 'outlined social text',
    titleFont: 'inter',
    bodyFont: 'inter',
    type: { hook: 60, title: 52, body: 40 },
    look: 'tiktok-classic',
    hidden: true,
    alias: 'ugc',
  },
]

const [DEFAULT_STYLE] = styles

/** The looks of generated slides, in the order of the pickers. */
export const CREATOR_STYLES: readonly CreatorStyle[] = deepFreeze(styles)

export const DEFAULT_TYPE: TypeScale = Object.freeze({ hook: 64, title: 56, body: 38 })

export type CreatorMood = 'natural' | 'warm' | 'moody' | 'mystic'

export const CREATOR_MOODS = deepFreeze<{ id: CreatorMood; label: string }[]>([
  { id: 'natural', label: 'Natürlich & alltäglich' },
  { id: 'warm', label: 'Warm & gemütlich' },
  { id: 'moody', label: 'Dunkel & atmosphärisch' },
  { id: 'mystic', label: 'Mystisch & ruhig' },
])

const people = ['mixed', 'people', 'none'] as const
export type CreatorPeople = (typeof people)[number]

/** Where the photos of an image collection came from. */
export const PHOTO_ORIGINS = Object.freeze(['pinterest', 'upload', 'collection'] as const)
export type PhotoOrigin = (typeof PHOTO_ORIGINS)[number]

/** The style tiles of the create screen. */
export const STYLE_PRESET_IDS = Object.freeze([
  'passend',
  'liste',
  'story',
  'zitat',
  'notiz',
  'produkt',
] as const)
export type StylePresetId = (typeof STYLE_PRESET_IDS)[number]

export interface CreatorPhotos {
  source: 'collection'
  collectionId: string
  origin: PhotoOrigin
}

/** The look choices that every creation carries. */
export interface CreatorOptions {
  style: string
  mood: CreatorMood
  /** `mixed`: only where the topic calls for people; `people`: one recurring cast. */
  people: CreatorPeople
  characters: string
  scene: string
  /** Always the look's own. */
  accents: 'topic' | 'none'
  /** Absent for generated images and for decks of text alone. */
  photos?: CreatorPhotos
  preset?: StylePresetId
}

/** The look with this id, hidden ones included. */
export function creatorStyle(id: unknown): CreatorStyle | undefined {
  return styles.find((style) => style.id === id)
}

export function visibleCreatorStyles(without: readonly string[] = []): CreatorStyle[] {
  return styles.filter(({ id, hidden }) => !hidden && !without.includes(id))
}

/** The look that pickers mark for a stored one. */
export function creatorStyleShownAs(id: unknown): string {
  const style = creatorStyle(id) ?? DEFAULT_STYLE
  return style.alias ?? style.id
}

export function creatorStyleHasNoImages(id: unknown): boolean {
  return creatorStyle(id)?.noImages === true
}

/** Requested font sizes of a slide in pixels of the canvas. */
export function creatorTypeScale(id: unknown, slideIndex = 1): { title: number; body: number } {
  const { hook, title, body } = creatorStyle(id)?.type ?? DEFAULT_TYPE
  return { title: slideIndex === 0 ? hook : title, body }
}

const oneOf = <Value extends string>(values: readonly Value[], value: unknown): Value | undefined =>
  values.find((known) => known === value)

export function normalizeCreatorPhotos(value: unknown): CreatorPhotos | null {
  const { source, collectionId, origin } = recordOf(value)
  if (source !== 'collection' || typeof collectionId !== 'string') return null
  if (!/^ic-[A-Za-z0-9_-]{1,80}$/.test(collectionId)) return null
  return { source, collectionId, origin: oneOf(PHOTO_ORIGINS, origin) ?? 'collection' }
}

const shortText = (value: unknown) => (typeof value === 'string' ? clipText(value.trim(), 700) : '')

/** Repairs stored or sent look choices field by field. */
export function normalizeCreatorOptions(value: unknown = {}): CreatorOptions {
  const given = recordOf(value)
  const style = creatorStyle(given.style) ?? DEFAULT_STYLE
  const photos = normalizeCreatorPhotos(given.photos)
  const preset = oneOf(STYLE_PRESET_IDS, given.preset)
  return {
    style: style.id,
    mood: CREATOR_MOODS.find(({ id }) => id === given.mood)?.id ?? 'natural',
    people: oneOf(people, given.people) ?? 'mixed',
    characters: shortText(given.characters),
    scene: shortText(given.scene),
    accents: style.accents ?? 'none',
    ...(photos && { photos }),
    ...(preset && { preset }),
  }
}
