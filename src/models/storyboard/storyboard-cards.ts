import { AppError } from '../core/app-error.ts'
import { isRecord, type JsonRecord, listOf, recordOf, recordsOf } from '../core/json.ts'
import { randomUuid } from '../core/random-uuid.ts'
import { textForm } from '../core/text.ts'
import type { RemixSlideText } from '../remix/remix-text.ts'
import type { TextPosition } from '../slide/text-placement.ts'
import { cardSlideText, cardText } from './card-text.ts'
import type { StoryboardBrief, StoryboardKind } from './storyboard-brief.ts'

// A storyboard is a plan in words: what each slide will say, before a single image is made.

export const STORYBOARD_ROLES = Object.freeze(['hook', 'body', 'cta'] as const)
export type StoryboardRole = (typeof STORYBOARD_ROLES)[number]
export type StoryboardStatus = 'draft' | 'approved' | 'building' | 'built' | 'discarded'

export const MIN_CARDS = 2
const TITLE_LENGTH = 150
const BODY_LENGTH = 600
export const IMAGE_IDEA_LENGTH = 600

export interface StoryboardCardTexts extends JsonRecord {
  title: string
  body: string
  imageIdea: string
}

export interface OtherTexts extends StoryboardCardTexts {
  variant: 0 | 1
}

export interface StoryboardCard {
  id: string
  role: StoryboardRole
  title: string
  body: string
  imageIdea: string
  /** Address of the original slide that the card is modelled on. */
  still?: string
  /** The finer role that the planner or the template gave it. */
  sourceRole?: string
  /** Position of the original slide that a remix rewrites here. */
  sourceIndex?: number
  /** The place in the deck that a remix instruction inserts. */
  insert?: JsonRecord
  /** The words of the other text variant, where two were asked for. */
  other?: OtherTexts
  /** It says what the original says. */
  tooClose?: boolean
  /** The planner's slide, for the build. */
  raw?: JsonRecord
}

/** A storyboard as it is stored. */
export interface Storyboard {
  id: string
  workspaceId: string
  kind: StoryboardKind
  status: StoryboardStatus
  brief: StoryboardBrief
  /** As the client sent them. */
  options: JsonRecord | null
  slides: StoryboardCard[]
  /** Cards that were taken out, for another window that wrote on one. */
  removed?: StoryboardCard[]
  /** What the build needs to know from the planner. */
  plannerState: JsonRecord | null
  engine: string | null
  timings?: JsonRecord[]
  draftId?: string
  /** The creation that builds it. */
  jobId?: string | null
  /** Some were on their way when its creation ended: built again, they may be charged again. */
  droppedPictures?: boolean
  approvedAt?: string | null
  createdAt: string
  updatedAt: string
  /** When somebody last worked on it, where that isn't its last change. */
  workedAt?: string
}

/** The role that people see, from a planner's finer one. */
export function uiRole(role: unknown, index: number, count: number): StoryboardRole {
  if (index === 0 || role === 'hook') return 'hook'
  const closes = role === 'close' || role === 'payoff' || role === 'action'
  return role === 'cta' || (closes && index === count - 1) ? 'cta' : 'body'
}

/** The words of a card as they are stored. */
export function cardTexts({ title, body, imageIdea }: JsonRecord): StoryboardCardTexts {
  return {
    title: cardSlideText(title, TITLE_LENGTH),
    body: cardSlideText(body, BODY_LENGTH),
    imageIdea: cardText(imageIdea, IMAGE_IDEA_LENGTH),
  }
}

type CardOrigin = { [Field in keyof StoryboardCard]?: unknown }

function createCard(origin: CardOrigin, index: number, count: number): StoryboardCard {
  const { still, sourceRole, sourceIndex, insert, other, raw } = origin
  return {
    id: textForm(origin.id) || randomUuid().slice(0, 8),
    role: STORYBOARD_ROLES.find((known) => known === origin.role) ?? uiRole(sourceRole, index, count),
    ...cardTexts(origin),
    ...(still ? { still: textForm(still).slice(0, 300) } : {}),
    ...(sourceRole ? { sourceRole: cardText(sourceRole, 20) } : {}),
    ...(Number.isInteger(sourceIndex) ? { sourceIndex: Number(sourceIndex) } : {}),
    ...(isRecord(insert) ? { insert } : {}),
    ...(isRecord(other) ? { other: { ...cardTexts(other), variant: other.variant === 0 ? 0 : 1 } } : {}),
    ...(isRecord(raw) ? { raw } : {}),
  }
}

export function cardsFromCreatorPlan(plan: JsonRecord, stills: readonly string[] = []): StoryboardCard[] {
  const slides = recordsOf(plan.slides)
  return slides.map((slide, index) =>
    createCard(
      {
        title: slide.title,
        body: slide.body,
        imageIdea: slide.imagePrompt,
        sourceRole: slide.role,
        still: stills[index],
        raw: slide,
      },
      index,
      slides.length,
    ),
  )
}

interface RemixPlan {
  /** The order that the user's instructions ask for; without it every text stands for its original. */
  deck?: readonly JsonRecord[] | null
  /** By position of the original slide. */
  stills?: readonly (string | undefined)[]
  roles?: readonly (string | undefined)[]
}

/** Texts take the places of originals in turn; every other place is a slide of its own. */
export function cardsFromRemix(
  variants: readonly { slides: readonly RemixSlideText[] }[],
  { deck, stills = [], roles = [] }: RemixPlan = {},
): StoryboardCard[] {
  const [first, second] = variants
  const rewritten = first?.slides ?? []
  const places: readonly JsonRecord[] = deck?.length
    ? deck
    : rewritten.map((_, sourceIndex) => ({ kind: 'source', sourceIndex }))
  let written = 0
  return places.map((place, index) => {
    if (place.kind !== 'source') {
      const { title, text, body, imageDirection } = place
      const origin = { title: title || text, body, imageIdea: imageDirection, insert: place }
      return createCard(origin, index, places.length)
    }
    const [slide, other] = [rewritten[written], second?.slides[written]]
    written++
    const position = Number(place.sourceIndex)
    const imageIdeas = [slide, other].flatMap((text) => (text ? [cardTexts(textsOf(text)).imageIdea] : []))
    return createCard(
      {
        ...textsOf(slide),
        ...(other && { other: { ...textsOf(other), variant: 1 } }),
        sourceIndex: place.sourceIndex,
        sourceRole: roles[position],
        still: stills[position],
        raw: { imageDirection: textForm(place.imageDirection), imageIdeas },
      },
      index,
      places.length,
    )
  })
}

function textsOf(text: RemixSlideText | undefined): JsonRecord {
  return { title: text?.title, body: text?.body, imageIdea: text?.imageSubject }
}

/** Whether a person has said what the photo shows. What an AI proposes for it is known. */
export function hasOwnImageIdea({ imageIdea, raw }: StoryboardCard): boolean {
  const proposed = listOf(raw?.imageIdeas)
  return imageIdea !== '' && proposed.length > 0 && !proposed.includes(imageIdea)
}

/** The cards after an edit: reordered, reworded or fewer, never more. */
export function applyCardEdits(cards: readonly StoryboardCard[], edited: unknown): StoryboardCard[] {
  if (!Array.isArray(edited)) throw new AppError('Ungültiges Storyboard.')
  const edits = edited.map(recordOf)
  const byId = new Map(cards.map((card) => [card.id, card]))
  const kept = edits.flatMap(({ id }) => byId.get(textForm(id)) ?? [])
  if (kept.length < edits.length || new Set(kept).size < kept.length) {
    throw new AppError('Das Storyboard hat sich geändert. Bitte neu laden.')
  }
  if (kept.length < MIN_CARDS) throw new AppError('Ein Storyboard braucht mindestens 2 Slides.')
  return kept.map((card, index) => {
    const edit = edits[index]!
    return createCard(
      {
        ...card,
        title: edit.title ?? card.title,
        body: edit.body ?? card.body,
        imageIdea: edit.imageIdea ?? card.imageIdea,
        other: card.other && (edit.other ?? card.other),
        role: STORYBOARD_ROLES.find((known) => known === edit.role) ?? card.role,
      },
      index,
      kept.length,
    )
  })
}

/** The text variant that the cards show; null where only one was asked for. */
export function shownVariant(cards: readonly Pick<PublicCard, 'other'>[]): 0 | 1 | null {
  const other = cards.find((card) => card.other)?.other
  return other ? (other.variant === 0 ? 1 : 0) : null
}

/** The cards with the words of that variant. Those of the other one stay with them, edits included. */
export function showVariant<
  Card extends Pick<PublicCard, 'title' | 'body' | 'imageIdea' | 'other' | 'proposedIdea'>,
>(cards: readonly Card[], variant: number | null): Card[] {
  return cards.map((card) => {
    const { other, title, body, imageIdea, proposedIdea } = card
    if (other?.variant !== variant) return card
    const { variant: _, ...texts } = other
    return {
      ...card,
      ...texts,
      other: { title, body, imageIdea, variant: variant === 0 ? 1 : 0 },
      ...(proposedIdea === imageIdea && { proposedIdea: texts.imageIdea }),
    }
  })
}

/** A card as the interface sees it. */
export interface PublicCard extends Omit<StoryboardCard, 'raw' | 'insert'> {
  /** It stands in a place that a remix instruction has added. */
  inserted?: boolean
  /** As long as the idea is this one, its photo is made after the original's. */
  proposedIdea?: string
  textPosition?: TextPosition
  /** The accent that the planner proposes for the slide. */
  icon?: JsonRecord
}

export interface PublicStoryboard
  extends Omit<Storyboard, 'workspaceId' | 'plannerState' | 'removed' | 'slides'> {
  slides: PublicCard[]
}

/** What the interface gets to see: the cards, not what the planner left for the build. */
export function publicStoryboard(storyboard: Storyboard | null): PublicStoryboard | null {
  if (!storyboard) return null
  const { workspaceId: _brand, plannerState: _state, removed: _removed, slides, ...rest } = storyboard
  return { ...rest, slides: slides.map((card) => publicCard(card, keepsPhotos(storyboard))) }
}

/** Whether a version shows the photos of its original, made anew. */
export function keepsPhotos({ kind, options }: Pick<Storyboard, 'kind' | 'options'>): boolean {
  return kind === 'remix' && options?.photos !== 'mood'
}

const TEXT_POSITIONS: readonly TextPosition[] = ['upper', 'lower', 'center']

function publicCard(whole: StoryboardCard, asOriginal: boolean): PublicCard {
  const { raw, insert, ...card } = whole
  const { textPosition: given } = recordOf(raw?.visual)
  const textPosition = TEXT_POSITIONS.find((position) => position === given)
  return {
    ...card,
    ...(insert ? { inserted: true } : {}),
    ...(asOriginal && card.still && !hasOwnImageIdea(whole) ? { proposedIdea: card.imageIdea } : {}),
    ...(textPosition ? { textPosition } : {}),
    ...(isRecord(raw?.icon) ? { icon: raw.icon } : {}),
  }
}
