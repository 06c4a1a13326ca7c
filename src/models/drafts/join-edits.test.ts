import { expect, test } from 'vitest'
import { normalizeClientLayer } from '../slide/layers.ts'
import { joinEdits } from './join-edits.ts'
import { joinSlide } from './join-slide.ts'

const slide = (title: string, body = '', more = {}) => ({ title, body, design: null, layers: [], ...more })
const text = (id: string, words: string, more = {}) => normalizeClientLayer({ id, text: words, ...more })!
const photo = (name: string, design = {}) => slide('One', '', { image: name && `/media/${name}.jpg`, design })
const base = { title: 'Tea', caption: '', slides: [slide('One'), slide('Two')] }

const joined = [
  {
    name: 'different slides',
    mine: { slides: [slide('My one'), slide('Two')] },
    theirs: { slides: [slide('One'), slide('Their two')] },
    gives: { slides: [slide('My one'), slide('Their two')] },
  },
  {
    name: 'heading and text of one slide',
    mine: { slides: [slide('My one'), slide('Two')] },
    theirs: { slides: [slide('One', 'Their text'), slide('Two')] },
    gives: { slides: [slide('My one', 'Their text'), slide('Two')] },
  },
  {
    name: 'a new slide and the description',
    mine: { caption: 'Mine' },
    theirs: { slides: [...base.slides, slide('Three')] },
    gives: { caption: 'Mine', slides: [...base.slides, slide('Three')] },
  },
  {
    name: 'words, and an original picture with the right to use it',
    mine: { slides: [slide('One', 'Mine'), slide('Two')] },
    theirs: {
      slides: [slide('One'), slide('Two', '', { image: '/media/7-2.jpg' })],
      sourceImageRightsConfirmed: true,
    },
    gives: {
      slides: [slide('One', 'Mine'), slide('Two', '', { image: '/media/7-2.jpg' })],
      sourceImageRightsConfirmed: true,
    },
  },
  {
    name: 'no original picture once one has withdrawn the right to them',
    before: { ...base, sourceImageRightsConfirmed: true },
    mine: {
      slides: [slide('One'), slide('Two', '', { image: '/media/7-2.jpg' })],
      sourceImageRightsConfirmed: true,
    },
    theirs: { slides: [slide('One', 'Theirs'), slide('Two')], sourceImageRightsConfirmed: false },
    gives: {
      slides: [slide('One', 'Theirs'), slide('Two', '', { image: '' })],
      sourceImageRightsConfirmed: false,
    },
  },
  {
    name: 'words on two copies of a slide',
    before: { ...base, slides: [slide('One'), slide('Two', 'Text'), slide('Two', 'Text')] },
    mine: { slides: [slide('One'), slide('Mine', 'Text'), slide('Two', 'Text')] },
    theirs: { slides: [slide('One'), slide('Two', 'Text'), slide('Two', 'Theirs')] },
    gives: { slides: [slide('One'), slide('Mine', 'Text'), slide('Two', 'Theirs')] },
  },
  {
    name: 'words on two copies of a slide, with a new one before them',
    before: { ...base, slides: [slide('One'), slide('Two'), slide('Two'), slide('Three')] },
    mine: { slides: [slide('One'), slide('Mine'), slide('Two'), slide('Three')] },
    theirs: { slides: [slide('One'), slide('New'), slide('Two'), slide('Two', 'Theirs'), slide('3')] },
    gives: { slides: [slide('One'), slide('New'), slide('Mine'), slide('Two', 'Theirs'), slide('3')] },
  },
  {
    name: 'words, and slides in another order around a new one',
    mine: { slides: [slide('One', 'Mine'), slide('Two')] },
    theirs: { slides: [slide('Two'), slide('New'), slide('One')] },
    gives: { slides: [slide('Two'), slide('New'), slide('One', 'Mine')] },
  },
  {
    name: 'a new slide of each, and words on the others',
    mine: { slides: [slide('New'), slide('One'), slide('Two', 'Mine')] },
    theirs: { slides: [slide('Their one'), slide('Two'), slide('Three')] },
    gives: { slides: [slide('New'), slide('Their one'), slide('Two', 'Mine'), slide('Three')] },
  },
  {
    name: 'a new slide, and others in place of one',
    mine: { slides: [slide('Two'), slide('Mine'), slide('More')] },
    theirs: { slides: [slide('One'), slide('New'), slide('Two')] },
    gives: { slides: [slide('New'), slide('Two'), slide('Mine'), slide('More')] },
  },
  {
    name: 'a new slide in the same place, and words on the others',
    mine: { slides: [slide('One', 'Mine'), slide('New'), slide('Two')] },
    theirs: { slides: [slide('One'), slide('Their new'), slide('Two', 'Theirs')] },
    gives: { slides: [slide('One', 'Mine'), slide('New'), slide('Their new'), slide('Two', 'Theirs')] },
  },
  {
    name: 'another order, and words beside a deleted slide',
    before: { ...base, slides: [slide('One'), slide('Two'), slide('Three')] },
    mine: { slides: [slide('Three'), slide('One'), slide('Two')] },
    theirs: { slides: [slide('One', 'Theirs'), slide('Two')] },
    gives: { slides: [slide('One', 'Theirs'), slide('Two')] },
  },
  {
    name: 'the times that two windows of a film give its slides, beside a deleted one',
    before: { ...base, slides: [slide('One'), slide('Two'), slide('Three')] },
    mine: { slides: [slide('One', '', { videoDurationSeconds: 2 }), slide('Three')] },
    theirs: {
      slides: ['One', 'Two', 'Three'].map((title) => slide(title, '', { videoDurationSeconds: 4 })),
    },
    gives: {
      slides: [
        slide('One', '', { videoDurationSeconds: 2 }),
        slide('Three', '', { videoDurationSeconds: 4 }),
      ],
    },
  },
  {
    name: 'a slide taken out whose photo has just been made',
    mine: { slides: [slide('One')] },
    theirs: {
      slides: [slide('One'), slide('Two', '', { image: '/media/two.png' })],
      lateImages: { 'job:1': '/media/two.png' },
    },
    gives: { slides: [slide('One')] },
  },
  {
    name: 'an own photo and colour on a slide whose photo has just been made, with letters for it',
    before: { ...base, slides: [photo('', { titleColor: '#000000' })] },
    mine: { slides: [photo('mine', { titleColor: '#ff0000' })] },
    theirs: {
      slides: [photo('late', { titleColor: '#ffffff', titleShadow: true })],
      lateImages: { 'job:1': '/media/late.jpg' },
    },
    gives: { slides: [photo('mine', { titleColor: '#ff0000', titleShadow: true })] },
  },
  {
    name: 'words of an element, whose frame follows them, and its place',
    before: { ...base, slides: [slide('One', '', { layers: [text('a', 'A')] }), slide('Two')] },
    mine: { slides: [slide('One', '', { layers: [text('a', 'Mine', { height: 0.1 })] }), slide('Two')] },
    theirs: { slides: [slide('One', '', { layers: [text('a', 'A', { y: 0.3 })] }), slide('Two')] },
    gives: {
      slides: [slide('One', '', { layers: [text('a', 'Mine', { height: 0.1, y: 0.3 })] }), slide('Two')],
    },
  },
  {
    name: 'another photo, without the crop of the one before',
    before: { ...base, slides: [photo('old')] },
    mine: { slides: [photo('old', { imageCrop: { x: 0.8, y: 0.2, zoom: 3 } })] },
    theirs: { slides: [photo('new')] },
    gives: { slides: [photo('new')] },
  },
  {
    name: 'a crop and a deleted slide, where the other still shows the photos of the program itself',
    before: {
      ...base,
      slides: ['1', '2', '3'].map((place) => photo(`starter-pets-${place}-e1b3032817b9e2f3`)),
    },
    mine: {
      slides: ['1', '2', '3'].map((place) => ({ ...photo('x'), image: `/ui/starter/pets-${place}.jpg` })),
    },
    theirs: {
      slides: [
        photo('starter-pets-1-e1b3032817b9e2f3', { imageCrop: { x: 0.8, y: 0.2, zoom: 3 } }),
        photo('starter-pets-2-e1b3032817b9e2f3'),
      ],
    },
    gives: {
      slides: [
        photo('starter-pets-1-e1b3032817b9e2f3', { imageCrop: { x: 0.8, y: 0.2, zoom: 3 } }),
        photo('starter-pets-2-e1b3032817b9e2f3'),
      ],
    },
  },
  {
    name: 'elements of one slide',
    mine: { slides: [slide('One', '', { layers: [text('a', 'Mine')] }), slide('Two')] },
    theirs: { slides: [slide('One', '', { layers: [text('b', 'Theirs')] }), slide('Two')] },
    gives: {
      slides: [slide('One', '', { layers: [text('b', 'Theirs'), text('a', 'Mine')] }), slide('Two')],
    },
  },
  {
    name: 'the new title of a slideshow without an idea, which opens with the old one as its idea',
    mine: { idea: 'Tea' },
    theirs: { title: 'Thé' },
    gives: { title: 'Thé', idea: 'Thé' },
  },
  {
    name: 'its new title, and another idea for new texts',
    mine: { idea: 'Coffee' },
    theirs: { title: 'Thé' },
    gives: { title: 'Thé', idea: 'Coffee' },
  },
  {
    name: 'the same words',
    mine: { slides: [slide('Same'), slide('Two')] },
    theirs: { slides: [slide('Same', '', { schemaVersion: 2 }), slide('Two')] },
    gives: { slides: [slide('Same'), slide('Two')] },
  },
]
for (const { name, before = base, mine, theirs, gives } of joined) {
  test(`two editors keep what each did: ${name}`, () => {
    expect(joinEdits({ base: before, mine: { ...base, ...mine }, theirs: { ...base, ...theirs } })).toEqual({
      ...base,
      ...gives,
    })
  })
}

const apart = [
  {
    name: 'one heading',
    mine: { slides: [slide('Mine'), slide('Two')] },
    theirs: { slides: [slide('Theirs'), slide('Two')] },
  },
  { name: 'the description', mine: { caption: 'Mine' }, theirs: { caption: 'Theirs' } },
  {
    name: 'a slide that the other deleted',
    mine: { slides: [slide('Mine'), slide('Two')] },
    theirs: { slides: [slide('Two')] },
  },
  {
    name: 'a slide that the other replaced',
    mine: { slides: [slide('One', 'Mine'), slide('Two')] },
    theirs: { slides: [slide('Two'), slide('New')] },
  },
  {
    name: 'the colour of letters on a slide whose photo has been made meanwhile',
    before: { ...base, slides: [photo('', { titleColor: '#000000' })] },
    mine: { slides: [photo('', { titleColor: '#ff0000' })] },
    theirs: {
      slides: [photo('late', { titleColor: '#00ff00' })],
      lateImages: { 'job:1': '/media/late.jpg' },
    },
  },
  {
    name: 'a slide whose photo has been made and cropped meanwhile',
    before: { ...base, slides: [photo(''), slide('Two')] },
    mine: { slides: [slide('Two')] },
    theirs: {
      slides: [photo('late', { imageCrop: { x: 0.8, y: 0.2, zoom: 3 } }), slide('Two')],
      lateImages: { 'job:1': '/media/late.jpg' },
    },
  },
  {
    name: 'the last two slides, of which each deleted one,',
    mine: { slides: [slide('One')] },
    theirs: { slides: [slide('Two')] },
  },
]
for (const { name, before = base, mine, theirs } of apart) {
  test(`edits of ${name} by both are never mixed`, () => {
    expect(joinEdits({ base: before, mine: { ...base, ...mine }, theirs: { ...base, ...theirs } })).toBeNull()
  })
}

test('whoever takes back a slide of their own leaves the one that another has added since', () => {
  const edited = { ...base, slides: [...base.slides, slide('Mine')] }
  const theirs = { ...edited, slides: [...edited.slides, slide('Theirs')] }
  expect(joinEdits({ base: edited, mine: base, theirs, mineWins: true }).slides).toEqual([
    ...base.slides,
    slide('Theirs'),
  ])
})

test('an undo brings back a whole photo, though another one has come since', () => {
  expect(joinSlide({ base: photo(''), mine: photo('mine'), theirs: photo('theirs') }, 'undo')).toEqual(
    photo('mine'),
  )
})

/** `JOIN_RUNS=20000` for a thorough look. */
const runs = Number(process.env.JOIN_RUNS ?? 300)

test('whatever two windows do to different slides comes together in one slideshow', () => {
  let seed = 7
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  /** Each writes on slides of their own, which nobody else deletes. */
  const edit = (slides: ReturnType<typeof slide>[], who: string) => {
    let [edited, expected] = [slides, [] as string[]]
    for (let step = 0; step < 4; step++) {
      const at = random(edited.length)
      const { title, body } = edited[at]!
      const word = `${who}${step}`
      const kind = random(4)
      if (kind === 0) edited = edited.toSpliced(at, 0, slide(`${word} is new`))
      else if (kind === 1) edited = edited.toSpliced(at, 1).toSpliced(random(edited.length), 0, edited[at]!)
      else if (!title.includes(who)) continue
      else if (kind === 2) edited = edited.with(at, slide(title, `${body} ${word}`))
      else {
        expected = expected.filter((other) => !`${title} ${body}`.includes(other))
        edited = edited.toSpliced(at, 1)
        continue
      }
      if (kind !== 1) expected.push(word)
    }
    return { slides: edited, expected }
  }
  for (let run = 0; run < runs; run++) {
    const slides = ['mine', 'theirs', 'mine', 'theirs'].map((who, index) =>
      slide(`${who} ${'abcd'[index]}`, `Text ${'abcd'[index]}`),
    )
    const [mine, theirs] = [edit(slides, 'mine'), edit(slides, 'theirs')]
    const joined = joinEdits({ base: { slides }, mine, theirs })
    const isInBoth = ({ title }: { title: string }) =>
      [mine, theirs].every((edited) => edited.slides.some((other) => other.title === title))
    // Only where each deleted what the other left do they stay apart.
    if (!joined) expect(slides.some(isInBoth), `run ${run}`).toBe(false)
    const words = JSON.stringify(joined?.slides ?? []).match(/(mine|theirs)\d/g)
    expect(words?.toSorted() ?? [], `run ${run}`).toEqual([...mine.expected, ...theirs.expected].toSorted())
  }
})
