/*
 * Checks which entries of a post count as saved originals, and that a picture's key ignores host,
 * size and query.
 */
import { expect, test } from 'vitest'
import { referenceFiles, slideImageKey } from './reference-files.ts'

test('lists local originals in slide order and leaves out everything else', () => {
  // The remote address and the one with a space fail the `/media/` pattern; index 2 stands before
  // 1 to exercise the sorting.
  const files = [
    { index: 2, url: '/media/7123-2.jpg' },
    { index: 3, url: 'https://cdn.example/3.jpg' },
    { index: 4, url: '/media/a b.jpg' },
    { index: 1, url: '/media/7123-1.jpg' },
    null,
  ]
  expect(referenceFiles({ files }).map((file) => file.index)).toEqual([1, 2])
  expect(referenceFiles(null)).toEqual([])
})

test('one picture is the same picture on every host and in every size', () => {
  expect(slideImageKey('https://p16.example/obj/abc~tplv-1.jpeg?x=1')).toBe('abc')
  expect(slideImageKey('https://p19.example/img/abc~tplv-2.webp')).toBe('abc')
  expect(slideImageKey('no address')).toBe('no address')
})
