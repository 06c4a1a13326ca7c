import { expect, test, vi } from 'vitest'
import { projectFromSlides } from '../models/video/project-reconcile.ts'
import { saveKeptFilms } from './unsaved-films.ts'

test('a film that a closed window left waits for the service, but not once its slideshow was deleted for good', async () => {
  const film = projectFromSlides([])
  const key = 'radarez:unsaved-films:v1'
  localStorage.setItem(key, JSON.stringify([{ draftId: 'd1', project: film, base: film, keptBy: 'gone' }]))
  const refusal = { status: 503, code: '' }
  vi.stubGlobal('fetch', async (_address: string, { method = 'GET' }: RequestInit = {}) =>
    method === 'GET'
      ? Response.json({ project: null })
      : Response.json({ error: 'Nein.', code: refusal.code }, { status: refusal.status }),
  )
  await saveKeptFilms()
  expect(localStorage.getItem(key)).not.toBe(null)
  Object.assign(refusal, { status: 409, code: 'draft-purged' })
  await saveKeptFilms()
  expect(localStorage.getItem(key)).toBe(null)
})
