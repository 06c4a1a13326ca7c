import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { normalizeProject } from '../../src/models/video/project-normalizer.ts'
import { projectFromSlides } from '../../src/models/video/project-reconcile.ts'
import { aSlide } from '../../tests/support/video-projects.ts'
import { createVideoProjectStore } from './project-store.ts'

test('what belongs to a slide of the film stays with it when the slideshow is translated, then put in another order', async () => {
  const data = await mkdtemp(join(tmpdir(), 'projects-'))
  const projects = createVideoProjectStore({ data })
  const deck = (...titles: string[]) => titles.map((title) => aSlide({ title }))
  const film = projectFromSlides(deck('Die Mühle', 'Das Rathaus', 'Der Brand'))
  const lengths = [2000, 3000, 4000]
  const shots = film.shots.map((shot, index) => ({ ...shot, durationMs: lengths[index]! }))
  await projects.save('deck', { ...film, shots }, 0)
  const translated = deck('An old mill', 'Town hall', 'Everything burns')
  await projects.follow({ id: 'deck', slides: translated }, deck('Die Mühle', 'Das Rathaus', 'Der Brand'))
  const moved = normalizeProject(
    await projects.read('deck'),
    deck('Everything burns', 'An old mill', 'Town hall'),
  )
  const bySlide = moved.shots.toSorted((a, b) => a.slideIndex - b.slideIndex)
  expect(bySlide.map(({ durationMs }) => durationMs)).toEqual([4000, 2000, 3000])
  await rm(data, { recursive: true })
})

test('a slideshow that lost a slide and was translated before anybody opened its film again keeps what belongs to the others', async () => {
  const data = await mkdtemp(join(tmpdir(), 'projects-'))
  const projects = createVideoProjectStore({ data })
  const deck = (...titles: string[]) => titles.map((title) => aSlide({ title }))
  const film = projectFromSlides(deck('Die Mühle', 'Das Rathaus', 'Der Brand', 'Der Hafen'))
  const shots = film.shots.map((shot, index) => ({ ...shot, durationMs: 1000 * (index + 1) }))
  await projects.save('deck', { ...film, shots }, 0)
  const translated = deck('Town hall', 'Everything burns', 'By the sea')
  await projects.follow({ id: 'deck', slides: translated }, deck('Das Rathaus', 'Der Brand', 'Der Hafen'))
  const found = normalizeProject(await projects.read('deck'), translated)
  expect(found.shots.map(({ durationMs }) => durationMs)).toEqual([2000, 3000, 4000])
  await rm(data, { recursive: true })
})
