import { describe, expect, test } from 'vitest'
import { aSlide, aVideo } from '../../../tests/support/video-projects.ts'
import {
  animationState,
  animationWarnings,
  animationWindows,
  applyCombo,
  presetState,
  setAnimation,
  stateKey,
} from './text-animation.ts'
import { shotLayout } from './video-project.ts'

const move = (preset: string, durationMs: number) => ({ preset, durationMs })

test('a text has left before its slide does, and coming and going share a short time', () => {
  const [shot] = shotLayout(aVideo([{}, {}]))
  const slots = { in: move('fade', 400), out: move('fade', 300) }
  expect(animationWindows(slots, 3000, shot)).toEqual({
    inEnd: 400,
    outStart: 2200,
    outEnd: 2500,
    holdMs: 1800,
  })
  expect(animationState(slots, 2499, 3000, { transition: shot })).not.toBeNull()
  expect(animationState(slots, 2500, 3000, { transition: shot })).toBeNull()
  const hurried = { in: move('fade', 500), out: move('fade', 400) }
  expect(animationWindows(hurried, 600)).toEqual({ inEnd: 333, outStart: 334, outEnd: 600, holdMs: 1 })
})

describe('states', () => {
  const at = (preset: string, easing?: string, entering?: boolean) =>
    presetState(preset, 0.5, { easing, entering })
  test('coming and going follow their curves', () => {
    expect(at('fade').opacity).toBe(0.875)
    expect(at('rise').dy).toBe(3.5)
    expect(at('fade', 'snappy', false).opacity).toBe(0.03125)
    expect(at('fade', 'smooth', false).opacity).toBe(0.875)
    expect(presetState('rise', 0, { intensity: 3 })).toEqual(presetState('rise', 0, { intensity: 1.5 }))
  })
  test('a text that was never set to move has none, an unknown movement shows it still', () => {
    expect(animationState({}, 0, 3000)).toBeNull()
    expect(stateKey(null)).toBe('x')
    expect(stateKey(animationState({ in: move('spin', 400) }, 10, 3000))).toBe('1|0|0|1|0|1|00|0|1|0')
  })
  test('a text sways only while it rests', () => {
    const slots = { in: move('fade', 400), loop: move('float', 2400) }
    expect(animationState(slots, 200, 3000)).toMatchObject({ dy: 0, opacity: 0.875 })
    expect(animationState(slots, 1000, 3000)).toMatchObject({ dy: -5, opacity: 1 })
  })
})

test('movements are set, changed and cleared for several texts at once', () => {
  const video = aVideo([{}, {}])
  const set = setAnimation(video, 'key0', ['title', 'body'], 'in', {
    preset: 'rise',
    easing: 'smooth',
    intensity: 1.234,
  })
  const stored = { in: { preset: 'rise', durationMs: 350, intensity: 1.23 } }
  expect(set.textAnimations).toEqual({ key0: { title: stored, body: stored } })
  expect(setAnimation(set, 'key0', ['title'], 'in', move('float', 900)).textAnimations).toEqual({
    key0: { body: stored },
  })
  expect(setAnimation(set, 'key0', ['title', 'body'], 'in', null).textAnimations).toEqual({})
  const drifting = applyCombo(video, 'key0', ['title'], 'drift')
  expect(Object.keys(drifting.textAnimations.key0!.title!)).toEqual(['in', 'out', 'loop'])
  expect(Object.keys(applyCombo(drifting, 'key0', ['title'], 'calm').textAnimations.key0!.title!)).toEqual([
    'in',
    'out',
  ])
})

test('texts that nobody can read in time, and slides where two texts sway, are named once', () => {
  const slots = { in: move('fade', 400), out: move('fade', 300), loop: move('float', 2600) }
  const video = aVideo([{ durationMs: 1700, transitionMs: 500 }, {}], {
    textAnimations: { key0: { title: slots, body: slots } },
  })
  const slides = [aSlide({ title: 'Eins zwei drei', body: 'Vier fünf sechs' })]
  expect(animationWarnings(video, slides).map(({ kind, layerKey }) => [kind, layerKey])).toEqual([
    ['loops', undefined],
    ['fast', 'title'],
  ])
  video.shots[0]!.durationMs = 1800
  expect(animationWarnings(video, slides).map(({ kind }) => kind)).toEqual(['loops'])
})
