/*
 * Checks the timeline's edits on small made-up projects: zoom, timecodes, snapping, lengths,
 * order, cuts, transitions, copied styles and playback keys. Shots are called A, B, C in their
 * first order and last 3000 ms unless a test says otherwise. Comparisons with toBe matter as much
 * as the values: an edit without effect has to return the very same object, since undo and saving
 * depend on that.
 */
import { describe, expect, test } from 'vitest'
import { aVideo } from '../../../tests/support/video-projects.ts'
import { staleCaptionShots } from './captions/resolved-captions.ts'
import { toLegacySlides } from './project-reconcile.ts'
import { slideshowTiming, totalSlideshowDuration } from './slide-timing.ts'
import {
  adjacentEdge,
  canSplitAt,
  clampZoom,
  copyStyle,
  formatTimecode,
  inSlideOrder,
  moveShot,
  pasteStyle,
  removeShot,
  rippleResize,
  rulerStepMs,
  setTransition,
  shortenToLimit,
  shuttle,
  snapTime,
  splitAt,
  trimToPlayhead,
  zoomBy,
} from './timeline-operations.ts'
import type { VideoProject } from './video-project.ts'

/**
 * Shared by several tests, which works because edits return a new project and leave this one as it
 * was.
 */
const three = aVideo([{ transition: 'fade' }, { transition: 'push' }, {}])
const track = ({ shots }: VideoProject) => shots.map(({ id, transition }) => `${id} ${transition}`)
const lengths = ({ shots }: VideoProject) => shots.map(({ durationMs }) => durationMs)

test('zoom stays between the whole video and 600 pixels a second', () => {
  // The whole video fits at 800 / 10,000 = 0.08, which is the lower bound here; 0.6 is the upper
  // one.
  expect(clampZoom(5, 10_000, 800)).toBe(0.6)
  expect(clampZoom(0.001, 10_000, 800)).toBe(0.08)
  // Fitting counts a video as at least 1000 ms long, which gives 800 / 1000 = 0.8. Where the two
  // bounds cross like this, the fit wins over the maximum of 0.6.
  expect(clampZoom(0.1, 500, 800)).toBe(0.8)
  expect(zoomBy(0.12, -1, 10_000, 800)).toBe(0.08)
  // Labels need 70 pixels between them. At 0.1 a step of 500 ms gives only 50, so 1000 is taken;
  // at 0.001 even a minute gives just 60, and the largest step serves as fallback.
  expect([0.6, 0.1, 0.05, 0.001].map(rulerStepMs)).toEqual([250, 1000, 2000, 60_000])
})

test('timecodes cut tenths and frames', () => {
  expect(formatTimecode(59_999)).toBe('0:59.9')
  // 456 ms at 30 frames a second are 13.68 frames, cut to 13. Rounding up could show a frame that
  // has not begun.
  expect(formatTimecode(83_456, { frames: true })).toBe('1:23:13')
  expect(formatTimecode(83_456, { frames: true, fps: 60 })).toBe('1:23:27')
  expect(formatTimecode(-5)).toBe('0:00.0')
})

test('a dragged time snaps to the nearest target, at equal distance to the stronger one', () => {
  const targets = [
    { ms: 1010, kind: 'slide' },
    { ms: 1005, kind: 'beat' },
    { ms: 2000, kind: 'slide' },
    { ms: 2000, kind: 'playhead' },
  ] as const
  // The beat is 2.5 pixels away and the slide 5, so distance decides before rank does.
  expect(snapTime(1000, targets, { pxPerMs: 0.5 }).target?.kind).toBe('beat')
  // Both targets are 4 pixels away. The slide comes first in the list, yet the playhead replaces
  // it by rank.
  expect(snapTime(2004, targets, { pxPerMs: 1 }).target?.kind).toBe('playhead')
  expect(snapTime(1500, targets, { pxPerMs: 1 })).toEqual({ ms: 1500, target: null })
  // The held key reverses the setting, so snapping works when exactly one of the two is true.
  const snaps = (enabled: boolean, override: boolean) =>
    snapTime(1000, targets, { pxPerMs: 1, enabled, override }).target !== null
  expect([snaps(true, false), snaps(false, true), snaps(true, true), snaps(false, false)]).toEqual([
    true,
    true,
    false,
    false,
  ])
})

test('a shot keeps to its limits and to those of the whole video', () => {
  expect(lengths(rippleResize(three, 'B', 200))).toEqual([3000, 500, 3000])
  expect(lengths(rippleResize(three, 'B', 40_000))).toEqual([3000, 30_000, 3000])
  const long = aVideo([{ durationMs: 170_000 }, {}])
  // The first shot leaves 180,000 - 170,000 = 10,000 ms of the whole video's limit, less than the
  // 20,000 asked for.
  expect(lengths(rippleResize(long, 'B', 20_000))).toEqual([170_000, 10_000])
  expect(rippleResize(three, 'B', 3000)).toBe(three)
})

describe('moving a shot', () => {
  // The target counts the gaps before the shot is taken out, so 3 means behind C. C leaves the
  // last place and takes over B's push, while whichever shot ends up last gets a cut.
  for (const { id, to, gives } of [
    { id: 'C', to: 0, gives: ['C push', 'A fade', 'B cut'] },
    { id: 'A', to: 3, gives: ['B push', 'C cut', 'A cut'] },
  ]) {
    test(`${id} to ${to}`, () => expect(track(moveShot(three, id, to))).toEqual(gives))
  }
  test('all of them into the order of their slides', () => {
    // B moves to the front first, then C leaves the end and takes the push from A, which now
    // stands before it. A is last by then and ends with a cut.
    const moved = aVideo([{ slideIndex: 2, transition: 'push' }, { slideIndex: 0 }, { slideIndex: 1 }])
    expect(track(inSlideOrder(moved))).toEqual(['B fade', 'C push', 'A cut'])
    expect(inSlideOrder(three)).toBe(three)
  })
  // Gap 1 lies right behind A, so taking A out and putting it back there leads to the same place.
  test('onto its own place changes nothing', () => expect(moveShot(three, 'A', 1)).toBe(three))
})

test('a cut shot keeps its way on at the end, and later captions go with the second half', () => {
  const caption = { id: 'c', anchor: 'shot', shotId: 'A', spanMs: 2500, text: 'Ruhe' } as const
  const video = aVideo([{}, {}])
  video.captions.items = [
    { ...caption, startMs: 0, endMs: 1500, words: [] },
    { ...caption, startMs: 1500, endMs: 2500, words: [{ text: 'Ruhe', startMs: 1500, endMs: 2500 }] },
  ]
  // The cut falls inside A, which starts at 0: 1200 ms stay on the left and 1800 go to the new
  // shot.
  const split = splitAt(video, 1200)
  const second = split.shots[1]!
  expect(lengths(split)).toEqual([1200, 1800, 3000])
  expect(track(split)).toEqual(['A cut', `${second.id} fade`, 'B cut'])
  // It ends behind the cut but begins before it, and only the beginning decides.
  expect(split.captions.items[0]).toBe(video.captions.items[0])
  // Times count from the start of the shot, so caption and words both move back by 1200.
  expect(split.captions.items[1]).toMatchObject({
    shotId: second.id,
    startMs: 300,
    endMs: 1300,
    words: [{ startMs: 300, endMs: 1300 }],
  })
  // Each half still has the time that its captions were made for.
  for (const film of [split, removeShot(split, second.id)]) expect(staleCaptionShots(film)).toEqual([])
  // 400 and 2600 would leave a half of 400 ms, below the minimum of 500; 3000 is an edge, which
  // lies inside no shot.
  for (const time of [400, 2600, 3000]) {
    expect(splitAt(video, time)).toBe(video)
    expect(canSplitAt(video, time)).toBe(false)
  }
  expect(canSplitAt(video, 1200)).toBe(true)
})

test('what stands on one side of the playhead is kept', () => {
  expect(lengths(trimToPlayhead(three, 1000, 'left'))[0]).toBe(2000)
  expect(lengths(trimToPlayhead(three, 1000, 'right'))[0]).toBe(1000)
})

test('a film that is too long gets shorter as a whole', () => {
  const shortened = (slideMs: number[]) =>
    shortenToLimit(aVideo(slideMs.map((durationMs) => ({ durationMs }))))
  const long = Array(10).fill(30_000)
  // Two seconds of each shot are kept, 24,000 ms in all. The remaining 312,000 must fit into
  // 156,000, so each gives up half of the rest: 18,000 becomes 2000 + 8000.
  expect(lengths(shortened([18_000, 18_000, ...long]))).toEqual([10_000, 10_000, ...Array(10).fill(16_000)])

  // Its slides, which a phone makes its video of, last no longer. None of them can be shorter than two seconds.
  for (const slideMs of [Array(33).fill(8500), [...Array(5).fill(2000), ...Array(30).fill(8500)]]) {
    // Shares such as 5454.5 ms don't fall on half seconds. The remainder is carried to the next
    // shot, so the sum still comes to 180 seconds.
    const film = shortened(slideMs)
    const slides = toLegacySlides(
      film,
      slideMs.map(() => ({})),
    )
    expect(totalSlideshowDuration(slideshowTiming(slides))).toBe(180)
  }
})

test('a short video keeps its slides, and a removed last shot leaves a cut', () => {
  const two = aVideo([{}, {}])
  expect(removeShot(two, 'A')).toBe(two)
  // Both shots show slide 0, so the slide remains in the video without A.
  expect(track(removeShot(aVideo([{}, { slideIndex: 0 }]), 'A'))).toEqual(['B cut'])
  expect(track(removeShot(three, 'C'))).toEqual(['A fade', 'B cut'])
})

test('a shot too short for its transition gets longer', () => {
  const short = aVideo([{ durationMs: 600, transition: 'cut' }, {}])
  // A transition needs its own length plus 300 ms: 500 + 300 = 800. Below, 1500 is first limited
  // to 1200.
  expect(setTransition(short, ['A'], 'fade').shots[0]).toMatchObject({ durationMs: 800, transitionMs: 500 })
  expect(setTransition(short, ['A'], 'fade', 1500).shots[0]).toMatchObject({
    durationMs: 1500,
    transitionMs: 1200,
  })
  expect(setTransition(short, ['A'], 'cut').shots[0]!.durationMs).toBe(600)
})

test('a pasted style moves the texts that both slides have, else all texts', () => {
  const slots = { in: { preset: 'fade', durationMs: 400 } }
  const animated = (layer: string) => aVideo([{}, {}], { textAnimations: { key0: { [layer]: slots } } })
  const pasted = (layer: string) => {
    const video = animated(layer)
    return pasteStyle(video, ['B'], copyStyle(video, 'A')).textAnimations.key1
  }
  expect(pasted('title')).toEqual({ title: slots })
  // 'layer-1' is not among the target's texts, so title and body both take its movement.
  expect(pasted('layer-1')).toEqual({ title: slots, body: slots })
  expect(pasteStyle(three, ['A'], null)).toBe(three)
})

test('the playhead goes from edge to edge, and J K L run it', () => {
  const two = aVideo([{}, { durationMs: 2000 }])
  expect(adjacentEdge(two, 3000, 1)).toBe(5000)
  // An edge within 1 ms counts as the current place; otherwise the playhead would be stuck at
  // 3000.
  expect(adjacentEdge(two, 3000.5, -1)).toBe(0)
  const pressed = (keys: string) => [...keys].reduce(shuttle, 0)
  // A press in the other direction starts at single speed instead of slowing down, and an unknown
  // key changes nothing.
  expect(['l', 'llll', 'llj', 'jjjj', 'lk', 'lx'].map(pressed)).toEqual([1, 4, -1, -4, 0, 1])
})
