import { expect, test } from 'vitest'
import { pictureOrder, readableIdea, withPlannedWords } from '../../src/models/creator/picture-scene.ts'
import { imageBrief, imageIdea } from '../../src/models/drafts/source-snapshot.ts'
import { wordsToShow } from '../../src/models/slide/slide-words.ts'
import { remixImagePrompt, sourceRecreationPrompt, styledInsertPrompt } from './image-prompts.ts'

test.each([
  ['a slide of its own', styledInsertPrompt({ subject: 'A grey cat', imageDirection: 'Only blue tones' })],
  ['a picture taken anew', sourceRecreationPrompt({ imageDirection: 'A grey cat. Only blue tones' })],
])('a new picture without its original still shows what was wished for %s', (_case, imagePrompt) => {
  const idea = imageIdea({ title: 'Abends', imagePrompt }, 0, 'Nook')
  expect(idea).toMatch(/Visual subject: Abends.*A grey cat.*Only blue tones/)
  expect(idea).not.toContain('reference image')
})

test('a picture in a chosen style shows what its slide says by now, also in added texts alone', () => {
  const imagePrompt = imageBrief({}, 0, 'Nook', 'Cinematic still life')
  expect(imageIdea({ title: 'Rad flicken', body: 'Im Hof', imagePrompt }, 0, 'Nook')).toMatch(
    /Cinematic still life.*Visual subject: Rad flicken Context: Im Hof Background/,
  )
  const slides = [
    { title: 'Balkon' },
    { title: '', layers: [{ type: 'text', text: 'Tomaten ziehen' }] },
    { layers: [{ type: 'text', text: '@fina' }] },
  ]
  expect(slides.map((slide) => wordsToShow(slide, slides))).toEqual([
    { title: 'Balkon', body: '' },
    { title: 'Tomaten ziehen', body: '' },
    { title: 'Balkon', body: '' },
  ])
})

test('a picture is ordered with the idea that its person has written since, as after a refusal', () => {
  const planned = { title: 'Messer', body: '', imagePrompt: 'A knife on a table' }
  const style = imageBrief({}, 0, 'Nook', 'Cinematic still life')
  const orders = ['A knife on a table', 'Fresh herbs', style].map((imagePrompt) =>
    pictureOrder(planned, { title: 'Messer', body: '', imagePrompt }),
  )
  expect(orders).toEqual([
    'A knife on a table',
    'Fresh herbs',
    expect.stringMatching(/still life.*subject: Messer/),
  ])
})

test('a reworded slide is told to its picture, unless that shows what the photo of a template does', () => {
  const order = (idea: string) =>
    pictureOrder({ title: 'Brot backen', body: '', imagePrompt: idea }, { title: 'Rad flicken', body: '' })
  expect(order(remixImagePrompt({ subject: 'A loaf of bread' }))).toContain('Rad flicken')
  const recreated = sourceRecreationPrompt({})
  expect(order(recreated)).toBe(recreated)

  const scene = remixImagePrompt({ subject: 'A loaf of bread' })
  const { imagePrompt } = withPlannedWords({ title: 'Brot backen', body: '', imagePrompt: scene })
  const orderOf = (title: string) => pictureOrder({ title, body: '', imagePrompt }, { title, body: '' })
  expect([orderOf('Brot backen'), orderOf('Rad flicken')]).toEqual([
    scene,
    expect.stringContaining('Rad flicken'),
  ])
  expect(readableIdea(imagePrompt)).toBe(scene)
  // No slide keeps more than 3,000 letters of it.
  const long = withPlannedWords({ title: 'Brot', body: '', imagePrompt: scene.padEnd(3000, 'x') })
  expect([long.imagePrompt.length, readableIdea(long.imagePrompt)]).toEqual([
    3000,
    expect.stringMatching(/x$/),
  ])
})
