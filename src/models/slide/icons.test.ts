/*
 * Checks that groups, names and drawings of the icons agree, and how stored icon styles are
 * normalized.
 */
import { expect, test } from 'vitest'
import { iconNodes } from './icon-drawings.ts'
import { ICON_GROUPS, ICON_NAMES, normalizeIconLayer } from './icons.ts'

test('every icon is offered once and can be drawn', () => {
  // Both sides are sorted copies, so an icon in two groups or in none makes them differ.
  expect(ICON_GROUPS.flatMap((group) => group.icons).toSorted()).toEqual(ICON_NAMES.toSorted())
  for (const name of ICON_NAMES) expect(iconNodes(name).length, name).toBeGreaterThan(0)
})

test('an unknown icon becomes the default one, its style is brought into range', () => {
  expect(normalizeIconLayer({ name: 'Heart', strokeWidth: 10, color: '#ABCDEF', fill: 'red' })).toEqual({
    name: 'sparkles',
    strokeWidth: 4,
    color: '#ABCDEF',
    fill: 'none',
  })
  // Every object inherits `toString`, so this name passes only a check of own keys.
  expect(normalizeIconLayer({ name: 'toString', strokeWidth: '3' })).toMatchObject({
    name: 'sparkles',
    strokeWidth: 1.8,
  })
  expect(iconNodes('rocket')).toBe(iconNodes('sparkles'))
})
