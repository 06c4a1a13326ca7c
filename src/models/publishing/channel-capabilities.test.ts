import { expect, test } from 'vitest'
import {
  API_CHANNELS,
  CHANNEL_CAPABILITIES,
  captionLimits,
  channelCapabilities,
  SLIDESHOW_CHANNELS,
} from './channel-capabilities.ts'

test('nobody can change what a channel accepts', () => {
  const before = JSON.stringify(CHANNEL_CAPABILITIES)
  const writable = CHANNEL_CAPABILITIES as unknown as Record<
    string,
    { images: { max: number }; formats: string[] }
  >
  expect(() => {
    writable.bluesky!.images.max = 40
  }).toThrow(TypeError)
  expect(() => writable.instagram!.formats.push('story')).toThrow(TypeError)
  expect(JSON.stringify(CHANNEL_CAPABILITIES)).toBe(before)
})

test('channels are listed in the order of sending', () => {
  expect(SLIDESHOW_CHANNELS).toEqual(['instagram', 'tiktok'])
  expect(API_CHANNELS).toEqual(['bluesky', 'pinterest', 'linkedin'])
  expect(Object.entries(captionLimits())).toEqual([
    ['instagram', 2200],
    ['tiktok', 4000],
  ])
})

test('an id that is no channel has no entry', () => {
  expect(channelCapabilities('instagram')).toBe(CHANNEL_CAPABILITIES.instagram)
  for (const id of ['', 'toString', 'threads', null]) expect(channelCapabilities(id)).toBeNull()
})
