/*
 * These tests take the pure tab functions through opening, closing and merging, without React or
 * storage. Most states are built from an empty one by opening tabs with one-letter ids, so that
 * their order can be compared as a short string.
 */
import { expect, test } from 'vitest'
import { closeSearchTab, mergeEarlierSearches, openSearchTab, type SearchTabs } from './search-tabs.ts'

const none: SearchTabs = { tabs: [], active: null }
const open = (state: SearchTabs, id: string, at: number) => openSearchTab(state, { id, query: `q ${id}`, at })
const ids = ({ tabs }: SearchTabs) => tabs.map(({ id }) => id).join('')

test('the newest search stands first, and the ninth pushes the oldest out', () => {
  // The times run from 1 for a to 9 for i. Eight tabs fit, so a is gone.
  const nine = [...'abcdefghi'].reduce((state, id, at) => open(state, id, at + 1), none)
  expect([ids(nine), nine.active]).toEqual(['ihgfedcb', 'i'])
  const again = openSearchTab(nine, { id: 'd', query: ' new words ' })
  expect([ids(again), again.active]).toEqual(['dihgfecb', 'd'])
  // Opening d again brings new words and the first place, but its time stays 4.
  expect(again.tabs[0]).toEqual({ id: 'd', query: 'new words', at: 4 })
})

test('a pasted caption is cut between its emoji', () => {
  const { tabs } = openSearchTab(none, { id: 'a', query: `a${'🍵'.repeat(90)}` })
  // An emoji takes two UTF-16 units: 1 + 59 × 2 = 119 fits into 120, and a sixtieth would end at
  // 121.
  expect(tabs[0]?.query).toBe(`a${'🍵'.repeat(59)}`)
})

test('closing the shown search shows the first of the others', () => {
  const two = open(open(none, 'a', 1), 'b', 2)
  expect(closeSearchTab(two, 'b')).toMatchObject({ active: 'a' })
  expect(closeSearchTab(closeSearchTab(two, 'b'), 'a')).toEqual(none)
})

test('earlier searches join by their time, but closed ones stay closed', () => {
  const searches = [
    { id: 'x', query: 'older', at: 1 },
    { id: 'y', query: 'closed', at: 9 },
    { id: 'not a name', query: 'broken', at: 9 },
    { id: 'z', query: 'newer', at: 8 },
  ]
  // By time the order is z (8), a (5), x (1). The closed y and the invalid id are left out, and a
  // stays active although it is no longer first.
  const merged = mergeEarlierSearches(open(none, 'a', 5), searches, ['y'])
  expect([ids(merged), merged.active]).toEqual(['zax', 'a'])
})
