import { deepEqual } from '../core/deep-values.ts'
import type { JsonRecord } from '../core/json.ts'
import { cardTexts, type PublicCard, shownVariant, showVariant } from './storyboard-cards.ts'

/** A card as far as people edit it. */
export type EditedCard = Pick<PublicCard, 'id' | 'role' | 'title' | 'body' | 'imageIdea' | 'other'>

interface Versions<Card> {
  /** What both went on from. */
  base: readonly EditedCard[]
  mine: readonly Card[]
  theirs: readonly Card[]
}

const FIELDS = ['role', 'title', 'body', 'imageIdea', 'other'] as const

/**
 * Joins what two windows made of one storyboard, card by card. Where both wrote on the same line, mine stays; a card
 * that one has removed stays when the other wrote on it.
 */
export function joinCards<Card extends EditedCard>({ base, mine, theirs }: Versions<Card>): Card[] {
  const before = new Map(base.map((card) => [card.id, card]))
  const [edited, current] = [mine, theirs].map((cards) => new Map(cards.map((card) => [card.id, card])))
  const joined = (id: string): Card[] => {
    const [card, stored, was] = inOneVariant(edited!.get(id), current!.get(id), before.get(id))
    if (!card || !stored) {
      const left = card ?? stored
      return left && !isSame(left, was) ? [left] : []
    }
    const own = FIELDS.filter((field) => !isSame(card, was, field) || isSame(card, stored, field))
    return [{ ...stored, ...Object.fromEntries(own.map((field) => [field, card[field]])) }]
  }
  const known = new Set(mine.map(({ id }) => id))
  const wasInOrder = base.filter(({ id }) => known.has(id)).every(({ id }, index) => mine[index]?.id === id)
  const [first, second] = wasInOrder ? [theirs, mine] : [mine, theirs]
  const order = first.map(({ id }) => id)
  for (const [index, { id }] of second.entries()) if (!order.includes(id)) order.splice(index, 0, id)
  return order.flatMap(joined)
}

/** Whoever looks at the other text variant has written nothing: what is compared has the same one in front. */
function inOneVariant<Card extends EditedCard>(mine?: Card, theirs?: Card, base?: EditedCard) {
  const [own, others, former] = [mine, theirs, base].map((card) => card && shownVariant([card]))
  const front = (own === former ? others : own) ?? own ?? others ?? null
  const turned = <Each extends EditedCard>(card?: Each) => card && showVariant([card], front)[0]
  return [turned(mine), turned(theirs), turned(base)] as const
}

/** Whether both show the same words in the same order. */
export function areSameCards(one: readonly PublicCard[], other: readonly PublicCard[]): boolean {
  return (
    one.length === other.length &&
    one.every((card, index) => card.id === other[index]?.id && isSame(card, other[index]))
  )
}

/** What the service needs to join an edit: whole cards only where something was written. */
export function cardEdits(base: readonly PublicCard[], cards: readonly PublicCard[]) {
  const short = (versions: readonly PublicCard[], others: readonly PublicCard[]) =>
    versions.map((card) => {
      const { id, role, title, body, imageIdea, other } = card
      const isUntouched = isSame(
        card,
        others.find((each) => each.id === id),
      )
      return isUntouched ? { id } : { id, role, title, body, imageIdea, other }
    })
  return { slides: short(cards, base), base: short(base, cards) }
}

/** Whether the service would store the same. */
function isSame(card: EditedCard, other: EditedCard | undefined, field?: (typeof FIELDS)[number]): boolean {
  const [one, another] = [card, other].map((version) => version && stored(version))
  return field ? deepEqual(one?.[field], another?.[field]) : deepEqual(one, another)
}

function stored({ role, other, ...card }: EditedCard): JsonRecord {
  return { role, ...cardTexts(card), other: other && { ...cardTexts(other), variant: other.variant } }
}
