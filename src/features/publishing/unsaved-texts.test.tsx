import { afterEach, expect, test, vi } from 'vitest'
import { saveKeptTexts } from './unsaved-texts.ts'

afterEach(() => vi.restoreAllMocks())

test('a text from the way waits for its slideshow, which may come back from the trash', async () => {
  let isTrashed = true
  const taken: unknown[] = []
  vi.spyOn(window, 'fetch').mockImplementation(async (_, { body } = {}) => {
    if (isTrashed) return Response.json({ error: 'Papierkorb.', code: 'draft-trashed' }, { status: 409 })
    taken.push(JSON.parse(String(body)).edit)
    return Response.json({})
  })
  const typed = { tiktok: { text: 'Typed in a tunnel', at: Date.now() } }
  localStorage.setItem('radarez:unsaved-texts:corn', JSON.stringify(typed))
  await saveKeptTexts()
  isTrashed = false
  await saveKeptTexts()
  await saveKeptTexts()
  expect(taken).toEqual([{ tiktok: 'Typed in a tunnel' }])
})
