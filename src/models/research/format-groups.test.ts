import { expect, test } from 'vitest'
import { strategy } from './format-groups.ts'

test('formats are ordered by what they usually reach, unmeasured ones last', () => {
  const posts = [
    { id: '1', format: 'Liste', views: 10 },
    { id: '2', views: null },
    { id: '3', format: 'Story', views: 100 },
    { id: '4', format: 'Liste', views: 21 },
    { id: '5', format: 'Liste' },
  ]
  expect(strategy(posts)).toEqual([
    { name: 'Story', posts: ['3'], views: 100, measured: 1, average: 100 },
    { name: 'Liste', posts: ['1', '4', '5'], views: 31, measured: 2, average: 16 },
    { name: 'Unsortiert', posts: ['2'], views: 0, measured: 0, average: null },
  ])
})
