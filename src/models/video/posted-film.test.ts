import { expect, test } from 'vitest'
import type { Slide } from '../slide/slide-types.ts'
import { captionsFromSlides } from './captions/caption-sources.ts'
import { isSamePostedFilm, postedFilm } from './posted-film.ts'
import { normalizeProject } from './project-normalizer.ts'
import { projectFromSlides, takeBackSlide } from './project-reconcile.ts'
import { removeShot } from './timeline-operations.ts'
import { commit, type VideoProject } from './video-project.ts'

const slides = ['Riech daran', 'Schau ihn an'].map((title) => ({ title, body: '', layers: [] }))
const film = projectFromSlides(slides)
const items = captionsFromSlides(film, slides as unknown as Slide[])
const captions = { ...film.captions, enabled: true, source: 'slides' as const, items }
const rewritten = [slides[0]!, { ...slides[1]!, body: 'Er ist so alt wie er glänzt. '.repeat(60) }]
const music = { trackId: 'late-coffee', excerptStartMs: 0 }

const nameOf = (project: VideoProject | null, shown: object[], trackId?: string) =>
  postedFilm(project, { slides: shown as Slide[], videoMusicSelection: { trackId, excerptStart: 0 } })

const cases: { what: string; planned: VideoProject | null; shown: object[] }[] = [
  { what: 'a slideshow that has none yet', planned: null, shown: slides },
  { what: 'a film that has no music yet', planned: film, shown: slides },
  { what: 'captions of a slide that was rewritten since', planned: { ...film, captions }, shown: rewritten },
]
test.each(cases)('whoever only looks at $what leaves its planned posts as they are', ({ planned, shown }) => {
  const opened = normalizeProject(planned, shown)
  const saved = normalizeProject(commit(opened, { audio: { ...opened.audio, music } }))
  expect(isSamePostedFilm(nameOf(planned, shown), nameOf(saved, shown))).toBe(true)
  const changed = commit(saved, { fades: { ...saved.fades, videoOutMs: 1000 } })
  expect(isSamePostedFilm(nameOf(planned, shown), nameOf(changed, shown))).toBe(false)
})

test('a post that was planned without a film waits once the studio plays other music than was chosen for it', () => {
  const withMusic = { ...film, audio: { ...film.audio, music } }
  const planned = (trackId: string) => nameOf(null, slides, trackId)
  expect(isSamePostedFilm(planned('late-coffee'), nameOf(withMusic, slides))).toBe(true)
  expect(isSamePostedFilm(planned('paper-boats'), nameOf(withMusic, slides))).toBe(false)
  // Tried in the publishing panel, and discarded.
  expect(isSamePostedFilm(planned('paper-boats'), planned('late-coffee'))).toBe(true)
})

test('a deletion that is taken back while the film is open leaves its planned posts as they are', () => {
  const planned = normalizeProject({ ...film, captions }, slides)
  const shorter = normalizeProject(planned, slides.slice(1))
  expect(nameOf(normalizeProject(shorter, slides), slides)).toBe(nameOf(planned, slides))
})

test.each([0, 1, 2, 3])('scene %s of four, taken out and back, leaves planned posts as they are', (index) => {
  const four = [...slides, ...['Probier ihn', 'Und du?'].map((title) => ({ title, body: '', layers: [] }))]
  const plain = projectFromSlides(four)
  const lines = captionsFromSlides(plain, four as unknown as Slide[])
  const planned = { ...plain, captions: { ...captions, items: lines } }
  const shorter = removeShot(planned, planned.shots[index]!.id)
  expect(nameOf(shorter, four)).not.toBe(nameOf(planned, four))
  expect(nameOf(takeBackSlide(shorter, four, index), four)).toBe(nameOf(planned, four))
})

test('a post keeps its time that was planned while a new slide still showed for three seconds', () => {
  const planned = '71af59c8d3164cb9e8281abd1e196e011296a3d1e9c53f90fd65db80627aae83:'
  const written = [...rewritten, slides[0]!]
  const own = { ...film, captions }
  expect(isSamePostedFilm(planned, nameOf(own, written))).toBe(true)
  expect(isSamePostedFilm(planned, nameOf(own, slides))).toBe(false)
})

test('a post keeps its time that was planned while slides of a numbered list took the scenes of those before them', () => {
  const planned = 'eb600fccd2823e9f10c5964f10e04b4432bd6331826d7a7e90ef5e3081896979:'
  const outfits = (...names: string[]) =>
    names.map((name, index) => ({ title: `Mein Outfit Nummer ${index + 1}`, image: `/media/${name}.png` }))
  const made = projectFromSlides(outfits('a', 'b', 'c', 'd'))
  const own = {
    ...made,
    shots: made.shots.map((shot, index) => ({ ...shot, durationMs: 4000 + 500 * index })),
  }
  expect(isSamePostedFilm(planned, nameOf(own, outfits('a', 'c', 'd')))).toBe(true)
  expect(isSamePostedFilm(planned, nameOf(own, outfits('a', 'b', 'c', 'd')))).toBe(false)
})
