import { AppError } from '../core/app-error.ts'
import { isRecord, type JsonRecord, recordOf, recordsOf } from '../core/json.ts'
import { randomUuid } from '../core/random-uuid.ts'
import { textForm } from '../core/text.ts'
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
  /** What the build needs to know from the planner. */
  plannerState: JsonRecord | null
  engine: string | null
  timings?: JsonRecord[]
  draftId?: string
  /** The creation that builds it. */
  jobId?: string | null
  approvedAt?: string | null
  createdAt: string
  updatedAt: string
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
  const { still, sourceRole, sourceIndex, insert, raw } = origin
  return {
    id: textForm(origin.id) || randomUuid().slice(0, 8),
    role: STORYBOARD_ROLES.find((known) => known === origin.role) ?? uiRole(sourceRole, index, count),
    ...cardTexts(origin),
    ...(still ? { still: textForm(still).slice(0, 300) } : {}),
    ...(sourceRole ? { sourceRole: cardText(sourceRole, 20) } : {}),
    ...(Number.isInteger(sourceIndex) ? { sourceIndex: Number(sourceIndex) } : {}),
    ...(isRecord(insert) ? { insert } : {}),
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
  texts: JsonRecord,
  { deck, stills = [], roles = [] }: RemixPlan = {},
): StoryboardCard[] {
  const rewritten = recordsOf(texts.slides)
  const places: readonly JsonRecord[] = deck?.length
    ? deck
    : rewritten.map((_, sourceIndex) => ({ kind: 'source', sourceIndex }))
  const next = rewritten.values()
  return places.map((place, index) => {
    if (place.kind !== 'source') {
      const { title, text, body, imageDirection } = place
      const origin = { title: title || text, body, imageIdea: imageDirection, insert: place }
      return createCard(origin, index, places.length)
    }
    const slide = next.next().value ?? {}
    const position = Number(place.sourceIndex)
    return createCard(
      {
        title: slide.title,
        body: slide.body,
        imageIdea: slide.imageSubject,
        sourceIndex: place.sourceIndex,
        sourceRole: roles[position],
        still: stills[position],
        raw: { imageDirection: textForm(place.imageDirection) },
      },
      index,
      places.length,
    )
  })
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
        role: STORYBOARD_ROLES.find((known) => known === edit.role) ?? card.role,
      },
      index,
      kept.length,
    )
  })
}

/** A card as the interface sees it. */
export interface PublicCard extends Omit<StoryboardCard, 'raw' | 'insert'> {
  /** It stands in a place that a remix instruction has added. */
  inserted?: boolean
  textPosition?: TextPosition
}

export interface PublicStoryboard extends Omit<Storyboard, 'workspaceId' | 'plannerState' | 'slides'> {
  slides: PublicCard[]
}

/** What the interface gets to see: the cards, not what the planner left for the build. */
export function publicStoryboard(storyboard: Storyboard | null): PublicStoryboard | null {
  if (!storyboard) return null
  const { workspaceId: _brand, plannerState: _state, slides, ...rest } = storyboard
  return { ...rest, slides: slides.map(publicCard) }
}

const TEXT_POSITIONS: readonly TextPosition[] = ['upper', 'lower', 'center']

function publicCard({ raw, insert, ...card }: StoryboardCard): PublicCard {
  const { textPosition: given } = recordOf(raw?.visual)
  const textPosition = TEXT_POSITIONS.find((position) => position === given)
  return { ...card, ...(insert ? { inserted: true } : {}), ...(textPosition ? { textPosition } : {}) }
}
