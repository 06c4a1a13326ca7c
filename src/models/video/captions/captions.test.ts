import { describe, expect, test } from 'vitest'
import { aSlide, aVideo } from '../../../../tests/support/video-projects.ts'
import { notesHeader } from '../../slide/notes-header.ts'
import { normalizeProject } from '../project-normalizer.ts'
import { leftOutSlides, projectFromSlides, reconcileWithSlides, takeBackSlide } from '../project-reconcile.ts'
import { removeShot } from '../timeline-operations.ts'
import { type CaptionItem, textKey, type VideoProject } from '../video-project.ts'
import { withVoiceStart } from '../voice-alone.ts'
import { addCaption, addCaptionNear, editCaptionText, setCaptionEdge, splitCaption } from './caption-edits.ts'
import { captionsFromSlides, captionsFromTranscript, normalizeTranscript } from './caption-sources.ts'
import {
  captionText,
  chunkWords,
  keywordIndex,
  readingMs,
  slideCaptionText,
  timeWords,
} from './caption-text.ts'
import { outdatedCaptionSlides, retakeSlideTexts } from './followed-captions.ts'
import { polishWords } from './polish-words.ts'
import {
  captionFrame,
  captionWarnings,
  resolveCaptions,
  retimeCaptions,
  staleCaptionShots,
} from './resolved-captions.ts'
import { parseSrt, subtitleFile, toSrt } from './srt.ts'

const times = (items: readonly { startMs: number; endMs: number }[]) =>
  items.map(({ startMs, endMs }) => [startMs, endMs])
const lines = (items: readonly CaptionItem[]) => items.map(({ text }) => text)

function spoken(text: string, startMs: number, endMs: number, id = text): CaptionItem {
  return { id, anchor: 'audio', text, startMs, endMs, words: timeWords(text.split(' '), startMs, endMs) }
}

function videoWith(...items: CaptionItem[]): VideoProject {
  const video = aVideo([{}, {}, {}])
  return { ...video, captions: { ...video.captions, enabled: true, items } }
}

describe('words', () => {
  test('only what can be read aloud is left of a text', () => {
    expect(captionText('[[#ff0000|Mehr]] **Ruhe** [hier](https://a.b) <b>jetzt</b> https://x.y/z')).toBe(
      'Mehr Ruhe hier jetzt',
    )
    expect(captionText('Unter <5 g Zucker, Eiweiß >20 g')).toBe('Unter <5 g Zucker, Eiweiß 20 g')
  })
  test('a page of notes is read without its way back', () => {
    const layers = notesHeader({ maker: 'creator', number: 1, language: 'en', color: '#7d5d00' })
    expect(slideCaptionText({ title: 'Less is more', layers })).toBe('Less is more')
  })

  test('long words take longer', () => {
    expect(times(timeWords(['Hallo', 'du', 'Welt'], 0, 1000))).toEqual([
      [0, 429],
      [429, 643],
      [643, 1000],
    ])
    expect([1, 2, 4].map(readingMs)).toEqual([600, 667, 1333])
  })
  for (const { text, size, gives } of [
    { text: 'a b c d e', size: 4, gives: [5] },
    { text: 'a b c d e f g h i', size: 4, gives: [4, 5] },
    { text: 'a b c d e. f g', size: 4, gives: [5, 2] },
    { text: 'a b c', size: 1, gives: [1, 1, 1] },
    { text: '3. a b. c', size: 4, gives: [3, 1] },
    { text: 'Am 24. Dezember backt Dr. Meier. Komm', size: 4, gives: [4, 2, 1] },
    { text: 'Obst, z. B. Äpfel. In der Hauptstr. 5 um 8', size: 8, gives: [4, 6] },
  ]) {
    test(`"${text}" in lines of ${size}`, () => {
      expect(chunkWords(text.split(' '), size).map((line) => line.length)).toEqual(gives)
    })
  }
  test('a number is the keyword before any word', () => {
    const keyword = (text: string) => keywordIndex(text.split(' '))
    expect(['Nur 3 Minuten täglich', 'Schlafqualität verbessern', 'Mehr Ruhe'].map(keyword)).toEqual([
      1, 0, -1,
    ])
  })
  test('recognised speech is written as a person would', () => {
    const polish = (text: string, language = 'de') =>
      lines([
        {
          ...spoken(text, 0, 900),
          text: polishWords(timeWords(text.split(' '), 0, 900), { language })
            .map((word) => word.text)
            .join(' '),
        },
      ])[0]
    expect(polish('3 Tipps am 3. oktober mit 13 Ideen 12. Tipp')).toBe(
      'drei Tipps am 3. oktober mit 13 Ideen zwölf. Tipp',
    )
    expect(polish('Ab 3. Oktober backen wir zum 1. Mal um 8.')).toBe(
      'Ab 3. Oktober backen wir zum 1. Mal um acht.',
    )
    expect(polish('3 tips from radar Ez! and RADAREZ.', 'en')).toBe('3 tips from Radarez! and Radarez.')
  })
})

describe('from slides', () => {
  const slides = [aSlide({ title: 'Drei schnelle Tipps für guten Schlaf' }), aSlide()]
  function captioned(shots: Parameters<typeof aVideo>[0]) {
    const video = aVideo(shots)
    const items = captionsFromSlides(video, slides)
    return { ...video, captions: { ...video.captions, enabled: true, items } }
  }
  test('lines share the time until their slide leaves', () => {
    const { items } = captioned([{}, {}]).captions
    expect(lines(items)).toEqual(['Drei schnelle Tipps für', 'guten Schlaf'])
    expect(times(items)).toEqual([
      [0, 1570],
      [1570, 2500],
    ])
    expect(times(items[0]!.words)).toEqual([
      [0, 327],
      [327, 916],
      [916, 1308],
      [1308, 1570],
    ])
  })
  test('two shots of one slide share its captions', () => {
    const { items } = captioned([{ transition: 'cut' }, { slideIndex: 0 }]).captions
    expect(items.at(-1)).toMatchObject({ shotId: 'A', endMs: 6000 })
  })
  test('a caption begins with its slide at the earliest, as it is stored', () => {
    const video = captioned([{ slideIndex: 1 }, { slideIndex: 0 }])
    const earlier = setCaptionEdge(video, video.captions.items[0]!.id, 'start', 0)
    expect(earlier.captions.items[0]!.startMs).toBe(0)
  })
  test('captions follow a new length when asked, and end with a shorter slide until then', () => {
    const video = captioned([{}, {}])
    const withLength = (durationMs: number) => ({
      ...video,
      shots: [{ ...video.shots[0]!, durationMs }, video.shots[1]!],
    })
    const longer = withLength(4000)
    expect(staleCaptionShots(longer)).toEqual(['A'])
    const retimed = retimeCaptions(longer)
    expect(times(retimed.captions.items)).toEqual([
      [0, 2198],
      [2198, 3500],
    ])
    expect(retimeCaptions(retimed)).toBe(retimed)
    expect(times(resolveCaptions(withLength(2000)))).toEqual([
      [0, 1570],
      [1570, 2000],
    ])
    expect(resolveCaptions(withLength(1600))).toHaveLength(1)
  })
})

describe('after a slide was corrected', () => {
  const slides = [
    aSlide({ title: 'Drei schnelle Tips für guten Schlaf' }),
    aSlide({ title: 'Licht aus', image: '/media/a.png' }),
  ]
  const made = projectFromSlides(slides)
  const items = captionsFromSlides(made, slides)
  const video = { ...made, captions: { ...made.captions, enabled: true, items } }
  const now = [aSlide({ title: 'Drei schnelle Tipps für guten Schlaf' }), slides[1]!]

  test('its captions say the same, with the lines that they had', () => {
    const longer = setCaptionEdge(video, items[0]!.id, 'end', 1000)
    const followed = reconcileWithSlides(longer, now).captions.items
    expect(lines(followed)).toEqual(['Drei schnelle Tipps für', 'guten Schlaf', 'Licht aus'])
    expect(times(followed)[0]).toEqual([0, 1000])
    const anew = reconcileWithSlides(video, [aSlide({ title: 'Zwei schnelle Tipps' }), slides[1]!])
    expect(lines(anew.captions.items)).toEqual(['Zwei schnelle Tipps', 'Licht aus'])
    // Somebody may be writing on one right now.
    expect(anew.captions.items.map(({ id }) => id)).toEqual([items[0]!.id, items[2]!.id])
  })
  test('a new slide is captioned like the others, and so is one that was taken back', () => {
    const source = { ...video, captions: { ...video.captions, source: 'slides' as const } }
    const more = [...slides, aSlide({ title: 'Gute Nacht' })]
    const followed = reconcileWithSlides(source, more)
    expect(lines(resolveCaptions(followed)).at(-1)).toBe('Gute Nacht')
    const shortened = removeShot(followed, followed.shots[1]!.id)
    expect(lines(resolveCaptions(shortened))).not.toContain('Licht aus')
    expect(leftOutSlides(shortened, more)).toEqual([1])
    expect(lines(resolveCaptions(takeBackSlide(shortened, more, 1)))).toContain('Licht aus')
  })
  test('a slide that was deleted before the others were captioned has captions once it is back', () => {
    const shorter = reconcileWithSlides(made, [slides[1]!])
    const added = captionsFromSlides(shorter, [slides[1]!])
    const captions = { ...shorter.captions, source: 'slides' as const, items: added }
    const { items: all } = reconcileWithSlides({ ...shorter, captions }, slides).captions
    expect(lines(all).sort()).toEqual(lines(items).sort())
  })
  test('a slide whose captions were taken away has none either once its deletion is taken back', () => {
    const own = items.filter((item) => item.anchor === 'shot' && item.shotId !== made.shots[0]!.id)
    const silent = { ...made, captions: { ...made.captions, source: 'slides' as const, items: own } }
    const shorter = normalizeProject(reconcileWithSlides(silent, [slides[1]!]))
    expect(lines(reconcileWithSlides(shorter, slides).captions.items)).toEqual(lines(own))
  })
  test('a copy whose correction is taken back has its captions once', () => {
    const source = { ...video, captions: { ...video.captions, source: 'slides' as const } }
    const copied = [slides[0]!, ...slides]
    const corrected = copied.with(1, now[0]!)
    const said = lines(items.slice(0, 2))
    const followed = [copied, corrected, copied].reduce<VideoProject>(
      (film, shown) => reconcileWithSlides(film, shown),
      source,
    )
    expect(lines(resolveCaptions(followed))).toEqual([...said, ...said, 'Licht aus'])
  })
  test('what somebody wrote stays, until the new text is wanted', () => {
    const written = editCaptionText(video, items[0]!.id, 'Drei Tricks für')
    expect(outdatedCaptionSlides(written, slides)).toEqual([])
    const followed = reconcileWithSlides(written, now)
    expect(lines(followed.captions.items)).toEqual(['Drei Tricks für', 'guten Schlaf', 'Licht aus'])
    expect(outdatedCaptionSlides(followed, now)).toEqual([0])
    const retaken = retakeSlideTexts(followed, now, [0])
    expect(lines(resolveCaptions(retaken))).toEqual(['Drei schnelle Tipps für', 'guten Schlaf', 'Licht aus'])
    expect(outdatedCaptionSlides(retaken, now)).toEqual([])
  })
})

test('Japanese, which has no spaces, is read phrase by phrase, from slides and from a voice', () => {
  const slides = [
    aSlide({
      title: '朝の習慣',
      body: '毎朝コップ一杯の水を飲むと、頭もすっきりして、一日を気持ちよく始められます。',
    }),
    aSlide({ title: '水' }),
  ]
  const made = projectFromSlides(slides)
  const items = captionsFromSlides(made, slides)
  const phrases = ['毎朝コップ一杯の水を', '飲むと、頭もすっきりして、', '一日を気持ちよく始められます。']
  expect(lines(items)).toEqual(['朝の習慣', ...phrases, '水'])
  // Nobody has written on them: they follow their slide.
  const film = { ...made, captions: { ...made.captions, enabled: true, source: 'slides' as const, items } }
  const corrected = [aSlide({ title: '夜の習慣', body: '早く寝る' }), aSlide({ title: '水' })]
  expect(lines(reconcileWithSlides(film, corrected).captions.items)).toEqual(['夜の習慣', '早く寝る', '水'])

  // Before there were phrases, a sentence was one line.
  const sentence = `${slides[0]?.title} ${slides[0]?.body}`
  for (const text of [sentence, '朝に飲む']) {
    const line = { ...items[0]!, text, saidKey: textKey(sentence) }
    const earlier = { ...film, captions: { ...film.captions, items: [line] } }
    expect(outdatedCaptionSlides(earlier, slides)).toEqual([])
    expect(outdatedCaptionSlides(earlier, corrected)).toEqual([0])
  }

  const heard = ['毎朝', 'コップ', '一杯', 'の', '水', 'を', '飲む', 'と', '、', '頭', 'も']
  const words = heard.map((text, index) => ({ text, start: index * 200, end: index * 200 + 200 }))
  const voice = captionsFromTranscript([{ start: 0, end: 2200, text: heard.join(''), words }], {
    language: 'ja',
  })
  expect(lines(voice)).toEqual(['毎朝コップ一杯の水を', '飲むと、頭も'])
  expect(times(voice)).toEqual([
    [0, 1200],
    [1200, 2200],
  ])
})

test('a transcript counts on the clock of the video', () => {
  const words = [
    { text: 'Hallo', start: 0.5, end: 0.9 },
    { text: 'Welt', start: 1, end: 1.4 },
  ]
  const answer = { text: 'Ja', start: 1.6, end: 1.8 }
  const heard = { start: 2500, end: 3400, text: 'Hallo Welt', words: [{ start: 2500 }, { start: 3000 }] }
  const segments = [{ start: 0.5, end: 1.4, text: 'Hallo Welt' }]
  const transcript = normalizeTranscript({ words: [...words, answer], segments: [...segments, answer] }, 2000)
  expect(transcript).toMatchObject({ segments: [heard, { text: 'Ja', words: [{ start: 3600 }] }] })
  expect(normalizeTranscript({ words }, 2000)).toMatchObject({ segments: [heard] })
  const items = captionsFromTranscript(
    [
      { start: 0, end: 2, text: 'Hallo Welt' },
      { start: 2, end: 2.1, text: 'Ja' },
      { start: 4, end: 3, text: 'Nie' },
    ],
    { unit: 's' },
  )
  expect(times(items)).toEqual([
    [0, 2000],
    [2000, 2200],
  ])
})

test('captions of a voice go where the voice goes, and none before it', () => {
  const items = captionsFromTranscript([{ start: 1200, end: 2200, text: 'Hallo Welt' }])
  const voiceOver = { fileId: 'take', name: 'Take.wav', durationMs: 4000, offsetMs: 1000, media: null }
  const { audio, captions } = aVideo([])
  const spoken = aVideo([{}, {}], {
    audio: { ...audio, voiceOver },
    captions: { ...captions, enabled: true, source: 'voiceover', items },
  })
  const moved = withVoiceStart(addCaption(spoken, 0, 'Titel'), 3000)
  expect(moved.audio.voiceOver?.offsetMs).toBe(3000)
  expect(times(resolveCaptions(moved))).toEqual([
    [0, expect.any(Number)],
    [3200, 4200],
  ])
  expect(moved.captions.items[0]?.words.map(({ startMs }) => startMs)).toEqual(
    items[0]?.words.map(({ startMs }) => startMs + 2000),
  )
})

test('captions travel as SRT', () => {
  const srt = toSrt(resolveCaptions(videoWith(spoken('Hallo', 3_723_456, 3_724_000))))
  expect(srt).toBe('1\n01:02:03,456 --> 01:02:04,000\nHallo\n')
  const file =
    '\uFEFF1\r\n00:00:01.5 --> 00:00:04,000\r\n{\\an8}Eins zwei drei vier fünf sechs\r\n \r\n2\r\nohne Zeit\r\n\r\n3\r\n00:00:05,000 --> 00:00:05,000\r\nleer'
  expect(times(parseSrt(file))).toEqual([[1500, 4000]])
  const cut = parseSrt(file.replace('01.5', '01,0'), { wordsPerLine: 4 })
  expect(lines(cut)).toEqual(['Eins zwei drei vier', 'fünf sechs'])
  expect(times(cut)).toEqual([
    [1000, 3000],
    [3000, 4000],
  ])
  const rolling = `00:00:00,000 --> 00:00:04,800
Hello and welcome to my little kitchen

00:00:02,400 --> 00:00:06,400
where we make coffee every single morning`
  expect(lines(parseSrt(rolling, { wordsPerLine: 4 })).join(' ')).toBe(
    'Hello and welcome to my little kitchen where we make coffee every single morning',
  )
  expect(times(parseSrt(rolling))).toEqual([
    [0, 2400],
    [2400, 6400],
  ])
  const fromWeb = '1\n00:00:01,000 --> 00:00:02,000\n&gt;&gt; Don&#39;t stop: I &lt;3 rock &amp; roll'
  expect(lines(parseSrt(fromWeb))).toEqual(["Don't stop: I <3 rock & roll"])
  const withArrow =
    '1\n00:00:01,000 --> 00:00:02,000\nMüde --> wach\n\n2\n00:00:02,000 --> 00:00:03,000\nzwei'
  expect(lines(parseSrt(withArrow))).toEqual([expect.stringMatching(/^Müde.*wach$/), 'zwei'])
})

test('captions that are not shown in a film still get their file beside it', () => {
  const video = videoWith(spoken('Hallo', 1000, 2000))
  const hidden = { ...video, captions: { ...video.captions, enabled: false } }
  expect(subtitleFile({ ...hidden, export: { ...video.export, srt: true } })).toContain('Hallo')
  expect(subtitleFile(hidden)).toBeNull()
})

const subtitles = '1\n00:00:01,000 --> 00:00:02,000\n \n10\n\n2\n00:00:02,000 --> 00:00:03,000\nzwei 3'

test.each([
  ['a blank one before its words', subtitles],
  ['no empty lines', subtitles.replace('\n\n', '\n')],
  ['line ends that were written twice', subtitles.replaceAll('\n', '\r\r\n')],
  ['no numbers but those that are said', subtitles.replace(/^\d\n/gm, '')],
])('a subtitle file with %s keeps its lines apart', (_what, file) => {
  expect(lines(parseSrt(file))).toEqual(['10', 'zwei 3'])
})

test('words appear, are marked or stand there from the start', () => {
  const caption = spoken('Mehr Ruhe', 1000, 2000)
  caption.words = [
    { text: 'Mehr', startMs: 1000, endMs: 1400 },
    { text: 'Ruhe', startMs: 1400, endMs: 2000 },
  ]
  const captions = resolveCaptions(videoWith(caption))
  expect(captionFrame(captions, 1450, 'word')).toMatchObject({ visibleCount: 2, activeIndex: 1, pop: 0.375 })
  expect(captionFrame(captions, 1050, 'line', { enterMs: 250 })).toMatchObject({
    visibleCount: 2,
    activeIndex: -1,
    pop: 1,
    enter: 0.1875,
  })
  expect(captionFrame(captions, 2000)).toBeNull()
  const hurried = [spoken('a b c d', 0, 700), spoken('e f g h', 700, 1500)]
  expect(captionWarnings(resolveCaptions(videoWith(...hurried)))).toEqual(['a b c d'])
})

describe('editing', () => {
  const video = videoWith(spoken('Eins zwei drei vier', 1000, 3000, 'a'), spoken('Ende', 4000, 5000, 'b'))
  test('an edge stops at its neighbour and leaves something of the caption', () => {
    const edges = (edge: 'start' | 'end', ms: number) =>
      times(setCaptionEdge(video, 'a', edge, ms).captions.items)[0]
    expect(edges('end', 9000)).toEqual([1000, 4000])
    expect(edges('end', 0)).toEqual([1000, 1200])
    expect(edges('start', -50)).toEqual([0, 3000])
  })
  test('an overlapping caption never loses its last moment', () => {
    const overlapping = videoWith(spoken('eins', 1000, 3000, 'a'), spoken('zwei', 1000, 4000, 'b'))
    expect(setCaptionEdge(overlapping, 'a', 'end', 2500)).toBe(overlapping)
  })
  test('a caption is cut before a word', () => {
    const { items } = splitCaption(video, 'a', 2).captions
    expect(lines(items)).toEqual(['Eins zwei', 'drei vier', 'Ende'])
    expect(items[0]!.endMs).toBe(items[1]!.startMs)
    for (const index of [0, 4]) expect(splitCaption(video, 'a', index)).toBe(video)
  })
  test('an emptied caption is gone', () => {
    expect(lines(editCaptionText(video, 'a', ' ').captions.items)).toEqual(['Ende'])
  })
  test('a new caption ends before the next', () => {
    const added = (startMs: number) => addCaption(video, startMs, 'eins zwei drei')
    expect(times(added(5000).captions.items).at(-1)).toEqual([5000, 6000])
    expect(times(added(3500).captions.items).at(-1)).toEqual([3500, 4000])
    expect(added(5000).captions.source).toBe('srt')
    expect(added(3900)).toBe(video)
  })
  test('a new caption stands in the film, though the next one or the end of the film is too close', () => {
    const added = (ms: number) => times(addCaptionNear(video, ms, 'eins zwei drei').captions.items).at(-1)
    expect([3500, 3900, 9000].map(added)).toEqual([
      [3500, 4000],
      [4000, 5000],
      [8000, 9000],
    ])
  })
})
