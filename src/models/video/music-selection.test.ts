import { expect, test } from 'vitest'
import { normalizeVideoMusicSelection } from './music-selection.ts'

test('a music choice is reduced to its track and a start in half seconds', () => {
  expect(normalizeVideoMusicSelection()).toEqual({ trackId: null, excerptStart: null })
  expect(normalizeVideoMusicSelection({ trackId: ' calm-piano ', excerptStart: '12.5', name: 'x' })).toEqual({
    trackId: 'calm-piano',
    excerptStart: 12.5,
  })
  for (const trackId of ['Piano', '../x', 7, '-a']) {
    expect(() => normalizeVideoMusicSelection({ trackId })).toThrow('Die Musik-ID ist ungültig.')
  }
  for (const excerptStart of [-1, 0.25, 3600.5, 'bald', true]) {
    expect(() => normalizeVideoMusicSelection({ excerptStart })).toThrow('in halben Sekunden')
  }
})
