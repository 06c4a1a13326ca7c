import { expect, test } from 'vitest'
import { changeTime } from './change-time.ts'

test('a later change has a later time, whatever the clock says', () => {
  const noon = '2026-05-01T12:00:00.000Z'
  expect(changeTime(noon, undefined)).toBe(noon)
  expect(changeTime(noon, '2026-05-01T11:59:59.999Z')).toBe(noon)
  expect(changeTime(noon, noon)).toBe('2026-05-01T12:00:00.001Z')
  expect(changeTime(noon, '2026-05-02T12:00:00.000Z')).toBe('2026-05-02T12:00:00.001Z')
})
