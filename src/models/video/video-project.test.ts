import { describe, expect, test } from 'vitest'
import { normalizeProject } from './project-normalizer.ts'
import { projectFromSlides, reconcileWithSlides, toLegacySlides } from './project-reconcile.ts'
import {
  beatsOf,
  type CaptionItem,
  captionStyleOf,
  commit,
  emptyProject,
  slideFingerprint,
  type VideoProject,
} from './video-project.ts'

const slide = (title: string, more: object = {}) => ({ title, body: '', layers: [], ...more })
const deck = (titles: string) => [...titles].map((title) => slide(title))
const played = (project: VideoProject) => project.shots.map(({ slideIndex }) => slideIndex)
const stored = (fields: object) => ({ ...emptyProject(), ...fields })

test('a fingerprint names the texts of a slide and nothing else', () => {
  expect(slideFingerprint(slide(''))).toBe('4ufoi5')
  const abc = slide('abc', { image: '/media/a.png', layers: [{ type: 'image', id: 'x' }] })
  expect(slideFingerprint(abc)).toBe('zoy5c3')
  expect(slideFingerprint(slide('abc', { layers: [{ type: 'text', text: 'd' }] }))).not.toBe('zoy5c3')
})

describe('the first project of a draft', () => {
  test('takes over stored lengths and transitions', () => {
    const { shots } = projectFromSlides([
      slide('A', { videoDurationSeconds: 2.5, videoTransition: 'wipeup' }),
      slide('B', { videoDurationSeconds: 4 }),
      slide('C', { videoTransition: 'fade' }),
    ])
    expect(
      shots.map(({ durationMs, transition, transitionMs }) => [durationMs, transition, transitionMs]),
    ).toEqual([
      [2500, 'wipeup', 300],
      [4000, 'cut', 500],
      [5000, 'cut', 300],
    ])
  })
  test('else gives every slide time to be read, but never less than three seconds', () => {
    const { shots } = projectFromSlides([slide('kurz'), slide(Array(17).fill('Wort').join(' ')), slide('')])
    expect(shots.map(({ durationMs, transition }) => [durationMs, transition])).toEqual([
      [3000, 'fade'],
      [6500, 'fade'],
      [3000, 'cut'],
    ])
  })
})

describe('whatever was stored becomes a valid project', () => {
  for (const value of [null, 7, {}, { schema: 'other', shots: [{ slideIndex: 0 }] }]) {
    test(`${JSON.stringify(value)} starts afresh`, () => {
      expect(normalizeProject(value)).toEqual(emptyProject())
      expect(played(normalizeProject(value, deck('AB')))).toEqual([0, 1])
    })
  }

  test('shots', () => {
    const shots = [
      { slideIndex: 0, transition: 'dissolve', transitionMs: 0, durationMs: 'abc' },
      { slideIndex: 1.5 },
      { slideIndex: '2' },
      { slideIndex: 1, transition: 'whip', durationMs: 1234.5 },
      { slideIndex: 2, transition: 'fade', transitionMs: 5000, durationMs: 45_000 },
    ]
    const { shots: repaired } = normalizeProject(stored({ shots }))
    expect(repaired.map(({ id, slideKey, ...shot }) => shot)).toEqual([
      { slideIndex: 0, durationMs: 500, transition: 'fade', transitionMs: 500 },
      { slideIndex: 1, durationMs: 1235, transition: 'whip', transitionMs: 250 },
      { slideIndex: 2, durationMs: 30_000, transition: 'cut', transitionMs: 1200 },
    ])
    const many = Array.from({ length: 75 }, (_, index) => ({ slideIndex: index === 3 ? -1 : index }))
    expect(normalizeProject(stored({ shots: many })).shots).toHaveLength(69)
  })

  test('captions and their styles', () => {
    const items = [
      { text: '  zwei \n Zeilen ', startMs: 5000, endMs: 4000, anchor: 'slide', style: { box: 'frame' } },
      { text: '   ' },
      {
        text: 'fett',
        anchor: 'shot',
        shotId: 's',
        style: { weight: 1000, color: 'url(x)', accent: 'rgba(1,2,3,.5)' },
      },
    ]
    const project = normalizeProject(stored({ captions: { enabled: true, styleId: 'pop', items } }))
    expect(project.captions.items).toMatchObject([
      { anchor: 'audio', text: 'zwei Zeilen', startMs: 5000, endMs: 5100 },
      { anchor: 'shot', shotId: 's', spanMs: 0, style: { weight: 900, accent: 'rgba(1,2,3,.5)' } },
    ])
    expect(project.captions.items[0]).not.toHaveProperty('style')
    expect(captionStyleOf(project, project.captions.items[1])).toMatchObject({
      id: 'pop',
      weight: 900,
      color: '#ffe14d',
    })
  })

  test('sound, fades and export', () => {
    const project = normalizeProject(
      stored({
        audio: {
          voiceOver: { fileId: '../a b-1', offsetMs: 999_999, media: '/media/vo-a/../../x' },
          beats: { markersMs: [300, 100, -5] },
          mix: { musicDb: -90, voiceDb: '3.5' },
        },
        export: { preset: 'youtube', fps: '60' },
        fades: { audioInMs: 5000 },
      }),
    )
    expect(project.audio).toEqual({
      music: null,
      voiceOver: { fileId: 'ab-1', name: '', durationMs: 0, offsetMs: 180_000, media: null },
      beats: { bpm: 0, sourceKey: '', markersMs: [0, 100, 300] },
      mix: { musicDb: -30, voiceDb: 3.5, normalize: true },
    })
    expect(project.export).toEqual({ preset: 'tiktok', fps: 30, srt: false })
    expect(project.fades).toEqual({ videoInMs: 0, videoOutMs: 0, audioInMs: 3000, audioOutMs: 300 })
  })

  test('a second repair changes nothing', () => {
    const textAnimations = JSON.parse(
      '{"k":{"title":{"in":{"preset":"rise","intensity":9},"out":{"preset":"none"}}},"__proto__":{"title":{"in":{"preset":"fade"}}}}',
    )
    const once = normalizeProject(stored({ shots: [{ slideIndex: 0 }], textAnimations }))
    expect(once.textAnimations.k).toEqual({
      title: { in: { preset: 'rise', durationMs: 350, intensity: 1.5 } },
    })
    expect(normalizeProject(JSON.parse(JSON.stringify(once)))).toEqual(once)
  })
})

describe('shots stay with their slides', () => {
  const project = projectFromSlides(deck('ABC'))
  for (const { now, gives, why } of [
    { now: 'CBA', gives: [2, 1, 0], why: 'the film keeps its order when slides move' },
    { now: 'BC', gives: [0, 1], why: 'a deleted slide takes its shot along' },
    { now: 'ANBC', gives: [0, 1, 2, 3], why: 'a new slide is shown after the one before it' },
    { now: 'AXC', gives: [0, 1, 2], why: 'an edited slide keeps its shot' },
    { now: '', gives: [], why: 'no slides, no shots' },
  ]) {
    test(why, () => expect(played(reconcileWithSlides(project, deck(now)))).toEqual(gives))
  }

  test('captions of a deleted slide go, those of the others and of the sound stay', () => {
    const [a, b] = project.shots
    const captions = {
      items: [
        { text: 'weg', anchor: 'shot', shotId: a?.id },
        { text: 'bleibt', anchor: 'shot', shotId: b?.id },
        { text: 'Ton', anchor: 'audio' },
      ],
    }
    const { captions: kept, shots } = normalizeProject({ ...project, captions }, deck('BC'))
    expect(kept.items.map(({ text }) => text)).toEqual(['bleibt', 'Ton'])
    expect(shots[0]).toEqual({ ...b, slideIndex: 0 })
  })
})

describe('a shot belongs to its slide', () => {
  const photo = (name: string, title = '') => slide(title, { image: `/media/${name}.png` })
  const habits = ['Früh aufstehen und lüften', 'Ein Glas Wasser trinken', 'Zehn Minuten lesen', 'Licht aus']
  const without = (project: VideoProject, index: number) =>
    commit(project, { shots: project.shots.filter(({ slideIndex }) => slideIndex !== index) })
  /** What stands in the film, by the length that each shot had from the start. */
  const film = (before: object[], now: object[], leftOut?: number) => {
    const made = projectFromSlides(before)
    const shots = made.shots.map((shot, index) => ({ ...shot, durationMs: 1000 * (index + 1) }))
    const timed = { ...made, shots }
    const stored = JSON.parse(JSON.stringify(leftOut === undefined ? timed : without(timed, leftOut)))
    return normalizeProject(stored, now).shots.map(
      ({ slideIndex, durationMs }) => `${slideIndex}:${durationMs / 1000}`,
    )
  }
  const texts = habits.map((title) => slide(title))
  const photos = ['a', 'b', 'c', 'd'].map((name) => photo(name))
  const twins = ['a', 'b', 'c', 'd'].map((name) => photo(name, 'Gleich'))
  const outfits = (...names: string[]) =>
    names.map((name, index) => photo(name, `Mein Outfit Nummer ${index + 1}`))
  const corrected = slide('Zehn Minuten lang lesen')
  const [first, second, third, last] = texts as [object, object, object, object]
  for (const { why, before, now, leftOut, gives } of [
    { why: 'deleted photos', before: photos, now: photos.slice(1), gives: ['0:2', '1:3', '2:4'] },
    { why: 'deleted among equal texts', before: twins, now: twins.slice(1), gives: ['0:2', '1:3', '2:4'] },
    {
      why: 'photos swapped between slides that say nearly the same, and one of them corrected',
      before: [
        photo('a', 'Fehler beim Kaffee: falsche Müle'),
        photo('b', 'Fehler beim Kaffee: altes Wasser'),
      ],
      now: [photo('b', 'Fehler beim Kaffee: falsche Mühle'), photo('a', 'Fehler beim Kaffee: altes Wasser')],
      gives: ['0:1', '1:2'],
    },
    {
      why: 'one deleted, and all numbered anew',
      before: outfits('a', 'b', 'c', 'd'),
      now: outfits('a', 'c', 'd'),
      gives: ['0:1', '1:3', '2:4'],
    },
    {
      why: 'one deleted, a new one added, and all numbered anew',
      before: outfits('a', 'b', 'c', 'd'),
      now: outfits('a', 'c', 'd', 'new').map((shown, index) =>
        index === 3 ? shown : { ...shown, videoDurationSeconds: 7 },
      ),
      gives: ['0:1', '1:3', '2:4', '3:3'],
    },
    {
      why: 'photos swapped in a numbered list, which is still told from the first to the last',
      before: outfits('a', 'b', 'c', 'd'),
      now: outfits('a', 'c', 'b', 'd'),
      gives: ['0:1', '1:2', '2:3', '3:4'],
    },
    {
      why: 'photos swapped in a numbered list, and one shown twice',
      before: ['a', 'b', 'c', 'd'].map((name, index) => photo(name, `Tag ${index + 1} von 4`)),
      now: ['b', 'a', 'd', 'd'].map((name, index) => photo(name, `Tag ${index + 1} von 4`)),
      gives: ['0:1', '1:2', '2:3', '3:4'],
    },
    {
      why: 'one corrected, the one before it deleted',
      before: texts,
      now: [first, corrected, last],
      gives: ['0:1', '1:3', '2:4'],
    },
    { why: 'left out', before: texts, now: texts, leftOut: 1, gives: ['0:1', '2:3', '3:4'] },
    {
      why: 'one deleted, and one of the others copied, written anew and moved',
      before: texts,
      now: [slide('Kalt duschen', { videoDurationSeconds: 7 }), first, second, last],
      gives: ['0:7', '1:1', '2:2', '3:4'],
    },
    {
      why: 'one deleted, and a new one added elsewhere',
      before: texts,
      now: [first, slide('Kalt duschen'), second, last],
      gives: ['0:1', '1:3', '2:2', '3:4'],
    },
    {
      why: 'one deleted, and a new one put in its place',
      before: texts,
      now: texts.with(1, slide('Kalt duschen')).map((shown, index) => ({
        ...shown,
        ...(index === 1 ? {} : { videoDurationSeconds: 7 }),
      })),
      gives: ['0:1', '1:3', '2:3', '3:4'],
    },
    {
      why: 'one deleted, and another copied',
      before: texts,
      now: [first, first, second, last].map((shown) => ({ ...shown, videoDurationSeconds: 7 })),
      gives: ['0:1', '1:7', '2:2', '3:4'],
    },
    {
      why: 'one deleted, and another copied and written anew',
      before: photos,
      now: [photos[0]!, photo('a', 'Kalt duschen'), photos[1]!, photos[3]!].map((shown) => ({
        ...shown,
        videoDurationSeconds: 7,
      })),
      gives: ['0:1', '1:7', '2:2', '3:4'],
    },
    {
      why: 'one deleted, and the one before it copied and written anew',
      before: photos,
      now: [photos[0]!, photo('a', 'Kalt duschen'), photos[2]!, photos[3]!].map((shown) => ({
        ...shown,
        videoDurationSeconds: 7,
      })),
      gives: ['0:1', '1:7', '2:3', '3:4'],
    },
    {
      why: 'one deleted, and another copied and written anew, all on one photo',
      before: habits.map((title) => photo('a', title)),
      now: [habits[0], 'Kalt duschen', habits[1], habits[3]].map((title) => photo('a', title)),
      gives: ['0:1', '1:3', '2:2', '3:4'],
    },
    {
      why: 'one deleted, and another copied and corrected, in a list of alike lines',
      before: ['Montag', 'Dienstag', 'Mittwoch', 'Freitag'].map((day) => slide(`Am ${day} ein Glas Wasser`)),
      now: ['Montag', 'Sonntag', 'Dienstag', 'Freitag'].map((day) => slide(`Am ${day} ein Glas Wasser`)),
      gives: ['0:1', '1:3', '2:2', '3:4'],
    },
    {
      why: 'a new one added, and then all translated without a picture',
      before: texts,
      now: ['Get up early', 'Drink water', 'New', 'Read', 'Lights out'].map((title) =>
        slide(title, title === 'New' ? {} : { videoDurationSeconds: 7 }),
      ),
      gives: ['0:1', '1:2', '2:3', '3:3', '4:4'],
    },
    {
      why: 'left out, corrected and moved',
      before: texts,
      now: [corrected, first, second, last],
      leftOut: 2,
      gives: ['1:1', '2:2', '3:4'],
    },
    {
      why: 'left out, and then something else',
      before: texts,
      now: [first, slide('Kalt duschen'), third, last],
      leftOut: 1,
      gives: ['0:1', '1:3', '2:3', '3:4'],
    },
    {
      why: 'left out, and translated',
      before: [photo('a', 'Licht aus'), photo('b', 'Handy weg'), photo('c', 'Tief atmen')],
      now: [photo('a', 'Lights out'), photo('b', 'Phone away'), photo('c', 'Breathe')],
      leftOut: 1,
      gives: ['0:1', '2:3'],
    },
    {
      why: 'left out, and translated without a picture of its own',
      before: [slide('Licht aus'), slide('Handy weg'), slide('Tief atmen')],
      now: [slide('Lights out'), slide('Phone away'), slide('Breathe')],
      leftOut: 1,
      gives: ['0:1', '2:3'],
    },
    {
      why: 'left out, and translated without a picture, when the others have their times',
      before: texts,
      now: ['Get up early', 'Drink water', 'Read', 'Lights out'].map((title, index) =>
        slide(title, index === 1 ? {} : { videoDurationSeconds: 7 }),
      ),
      leftOut: 1,
      gives: ['0:1', '2:3', '3:4'],
    },
    {
      why: 'no film of one slide',
      before: texts.slice(0, 3),
      now: [first, second],
      leftOut: 1,
      gives: ['0:1', '1:3'],
    },
  ]) {
    test(why, () => expect(film(before, now, leftOut)).toEqual(gives))
  }

  test('a slide whose deletion is taken back has its scene and captions again, though the film was edited meanwhile', () => {
    const made = projectFromSlides(texts)
    const [one, two, three] = made.shots.map((shot, index) => ({
      ...shot,
      durationMs: 1000 * (index + 1),
    }))
    const line = (id: string, shotId: string) => ({ id, text: id, anchor: 'shot', shotId })
    const film = normalizeProject({
      ...made,
      // In an order of its own, the third slide twice and the last one left out.
      shots: [three, one, two, { ...three, id: 'again' }],
      captions: { enabled: true, source: 'slides', items: [line('by hand', two!.id), line('also', 'again')] },
    })
    const edited = (project: VideoProject, slides: object[]) => {
      const shown = normalizeProject(project, slides)
      return normalizeProject(
        JSON.parse(JSON.stringify(commit(shown, { fades: { ...shown.fades, videoInMs: 500 } }))),
      )
    }
    const shorter = edited(film, [first, third, last])
    expect(played(shorter)).toEqual([1, 0, 1])
    const { shots: found, captions, gone } = normalizeProject(edited(shorter, [first]), texts)
    expect(found).toEqual(film.shots)
    expect(captions.items.map(({ text }) => text).sort()).toEqual(['also', 'by hand'])
    expect(gone).toBeUndefined()
    // One after the other, they come back to their places, too.
    const ends = edited(projectFromSlides(texts), [second, third])
    expect(played(normalizeProject(edited(ends, [first, second, third]), texts))).toEqual([0, 1, 2, 3])
    // Also behind one that was corrected meanwhile, which is taken back with it.
    const beside = edited(projectFromSlides(texts), [first, slide(`${habits[1]} jetzt`), last])
    expect(played(normalizeProject(beside, texts))).toEqual([0, 1, 2, 3])
    // The film never saw how it was corrected before it was deleted. Another one in its place is new.
    const without = edited(film, [first, third, last])
    const timesWith = (added: object) =>
      normalizeProject(without, [first, added, third, last]).shots.map(({ durationMs }) => durationMs)
    expect(timesWith({ ...second, title: `${habits[1]} gleich` })).toEqual([3000, 1000, 2000, 3000])
    expect(timesWith(slide('Kalt duschen'))).not.toContain(2000)
    // Where all say nearly the same, its photo tells.
    const radios = ['a', 'b', 'c'].map((name) => photo(name, `Radio vom Flohmarkt ${name}`))
    const longer = projectFromSlides(radios)
    const shots = longer.shots.map((shot, index) => ({ ...shot, durationMs: 1000 * (index + 1) }))
    const corrected = radios.with(1, photo('b', 'Altes Radio vom Flohmarkt'))
    const back = normalizeProject(edited({ ...longer, shots }, [radios[0]!, radios[2]!]), corrected)
    expect(back.shots.map(({ durationMs }) => durationMs)).toEqual([1000, 2000, 3000])
  })

  test('projects of earlier versions keep their gaps, and take in what is new', () => {
    const { slides: _, ...earlier } = without(projectFromSlides(texts), 1)
    expect(played(normalizeProject(earlier, texts))).toEqual([0, 2, 3])
    expect(played(normalizeProject(earlier, [first, second, slide('Neu'), third, last]))).toEqual([
      0, 1, 2, 3, 4,
    ])
    const { slides: _all, ...shorter } = without(projectFromSlides(texts), 3)
    const timed = toLegacySlides(projectFromSlides(texts), texts)
    expect(played(normalizeProject(shorter, timed))).toEqual([0, 1, 2])
    expect(played(normalizeProject(shorter, [...timed, slide('Neu')]))).toEqual([0, 1, 2, 4])
  })

  test('text animations stay after a correction, and one slide alone has them', () => {
    const made = projectFromSlides(twins)
    const animated = { ...made, textAnimations: { [made.shots[1]!.slideKey]: { title: {} } } }
    const now = twins.with(1, photo('b', 'Etwas ganz anderes'))
    const { shots, textAnimations } = reconcileWithSlides(animated, now)
    expect(shots.map(({ slideKey }) => slideKey in textAnimations)).toEqual([false, true, false, false])
  })
})

describe('whoever writes on after a look at the film', () => {
  const letter = 'Ein Glas Wasser am Morgen macht wacher als der erste Kaffee. '.repeat(3)
  const made = projectFromSlides(deck('ABC'))
  // With their times from the film, as soon as anything was changed there. The last one was copied.
  const written = deck('ABCD').map((shown, index) => ({
    ...shown,
    body: index % 2 ? letter : '',
    videoDurationSeconds: 3,
  }))
  const untimed = written.map(({ videoDurationSeconds: _, ...shown }) => shown)
  const lengths = (project: VideoProject, slides: object[]) =>
    normalizeProject(project, slides).shots.map(({ durationMs }) => durationMs)
  const voiceOver = { fileId: 'take', name: '', durationMs: 9000, offsetMs: 0, media: null }
  const line: CaptionItem = { id: 'a', anchor: 'audio', startMs: 0, endMs: 900, text: 'Riech', words: [] }

  test('gives the new words the time to be read, and takes it back with them', () => {
    for (const slides of [written, untimed]) {
      expect(lengths(made, slides)).toEqual([3000, 11_500, 3000, 11_500])
    }
    const saved = commit(normalizeProject(made, written), { fades: { ...made.fades, videoInMs: 500 } })
    expect(lengths(saved, deck('ABC'))).toEqual([3000, 3000, 3000])
  })

  test.each<[string, Partial<VideoProject>]>([
    ['times that somebody has set', { shots: made.shots.with(2, { ...made.shots[2]!, durationMs: 2500 }) }],
    ['what goes with a recording', { audio: { ...made.audio, voiceOver } }],
    ['what goes with subtitles', { captions: { ...made.captions, items: [line] } }],
  ])('keeps %s', (_what, fields) => {
    expect(lengths({ ...made, ...fields }, written).slice(0, 2)).toEqual([3000, 3000])
  })

  test('keeps the time of captions that somebody wrote, whose words are taken off the slide', () => {
    const film = projectFromSlides(written.map(({ videoDurationSeconds: _, ...shown }) => shown))
    const { id: shotId } = film.shots[1]!
    const items: CaptionItem[] = [{ ...line, anchor: 'shot', shotId, spanMs: 11_000, saidKey: 'other' }]
    const captioned = commit(film, { captions: { ...film.captions, items } })
    const shorter = normalizeProject(captioned, deck('ABCD'))
    expect(lengths(shorter, deck('ABCD'))).toEqual([3000, 11_500, 3000, 3000])
    // The others still follow their words.
    const longer = deck('ABCD').map((shown) => ({ ...shown, body: letter }))
    expect(lengths(commit(shorter, {}), longer)).toEqual([11_500, 11_500, 11_500, 11_500])
  })
})

test('slides get back the nearest timing they can store', () => {
  const shot = (slideIndex: number, durationMs: number, transition = 'fade') => ({
    slideIndex,
    durationMs,
    transition,
  })
  const slides = deck('ABCD')
  const project = normalizeProject(
    stored({
      shots: [shot(0, 2250), shot(0, 1000, 'whip'), shot(1, 20_000), shot(1, 20_000, 'zoom'), shot(3, 1000)],
    }),
  )
  const [a, b, c, d] = toLegacySlides(project, slides)
  expect(a).toMatchObject({ videoDurationSeconds: 3.5, videoTransition: 'wipeleft' })
  expect(b).toMatchObject({ videoDurationSeconds: 30, videoTransition: 'fade' })
  expect(c).toBe(slides[2])
  expect(d).toMatchObject({ videoDurationSeconds: 2, videoTransition: 'cut' })
})

test('every change is one revision further and leaves the last shot a cut', () => {
  const project = projectFromSlides(deck('ABC'))
  const next = commit(project, { revision: 99, shots: project.shots.slice(0, 2) })
  expect(next.revision).toBe(1)
  expect(next.shots.map(({ transition }) => transition)).toEqual(['fade', 'cut'])
  expect(project.shots).toHaveLength(3)
})

test('beats of a recording begin with it, those of the music with the film', () => {
  const voiceOver = { fileId: 'take', name: '', durationMs: 9000, offsetMs: 300, media: null }
  const heard = (sourceKey: string) => {
    const beats = { bpm: 120, sourceKey, markersMs: [0, 500] }
    return beatsOf({ audio: { ...emptyProject().audio, voiceOver, beats } })
  }
  expect([heard('take:0'), heard('paper-boats:0')]).toEqual([
    [300, 800],
    [0, 500],
  ])
})
