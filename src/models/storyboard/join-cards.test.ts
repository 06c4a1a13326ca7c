/*
 * Checks how `joinCards` merges two edited versions of one storyboard that began from the same
 * base. The table covers order, removal and clashing words in a short notation; the other tests
 * build cards by hand for typed blanks and turned text variants.
 */
import { expect, test } from 'vitest'
import { type EditedCard, joinCards } from './join-cards.ts'

/** `a b+ c`: three cards, words were written on the second. */
const deck = (cards: string): EditedCard[] =>
  cards.split(' ').map((card) => ({
    ...{ id: card[0]!, role: 'body', title: card, body: '', imageIdea: '' },
  }))

test.each([
  { mine: 'a+ b c', theirs: 'a b c+', gives: 'a+ b c+' },
  { mine: 'b a c', theirs: 'a+ b c', gives: 'b a+ c' },
  { mine: 'a+ b c', theirs: 'c b a', gives: 'c b a+' },
  { mine: 'a c', theirs: 'a+ b c', gives: 'a+ c' },
  { mine: 'a+ b c', theirs: 'a b', gives: 'a+ b' },
  { mine: 'a c', theirs: 'a b+ c', gives: 'a b+ c' },
  { mine: 'a b+ c', theirs: 'a c', gives: 'a b+ c' },
  { mine: 'a1 b c', theirs: 'a2 b c', gives: 'a1 b c' },
])('"$mine" and "$theirs" make "$gives"', ({ mine, theirs, gives }) => {
  // The base is "a b c" for each row. The id is only the first character, so "a1" and "a2" are one
  // card with clashing titles, and mine wins.
  const joined = joinCards({ base: deck('a b c'), mine: deck(mine), theirs: deck(theirs) })
  expect(joined.map(({ title }) => title).join(' ')).toBe(gives)
})

test('a blank that was just typed stays, though it is not stored', () => {
  // Both sides store the same title here, so the join has to prefer the one on screen, or the
  // blank would vanish while somebody types.
  const [base, mine] = [deck('a b'), [{ ...deck('a')[0]!, title: 'a ' }, ...deck('b')]]
  expect(joinCards({ base, mine, theirs: deck('a b+') })[0]?.title).toBe('a ')
})

test('what was written in one text variant stays while another window, or its own person, looks at the other one', () => {
  // `variant` belongs to the hidden text: 1 means that variant 0 is in front.
  const card = (front: string, back: string, variant: 0 | 1): EditedCard => ({
    ...{ id: 'a', role: 'body', title: front, body: '', imageIdea: '' },
    other: { title: back, body: '', imageIdea: '', variant },
  })
  const base = [card('First', 'Second', 1)]
  const written = [card('First, anew', 'Second', 1)]
  const turned = [card('Second', 'First', 0)]
  const both = [card('Second', 'First, anew', 0)]
  // The side that was turned decides what is in front, whichever window it is, and the new words
  // move to the back.
  expect(joinCards({ base, mine: turned, theirs: written })).toEqual(both)
  expect(joinCards({ base, mine: written, theirs: turned })).toEqual(both)
  // Looking is no reason to bring a removed slide back.
  expect(joinCards({ base, mine: turned, theirs: [] })).toEqual([])
})
