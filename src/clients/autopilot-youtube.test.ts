import { expect, test } from 'vitest'
import { openStoredSlides } from '../models/slide/stored-slide.ts'
import type { MusicAdvice } from './autopilot-client.ts'
import { resolveAutopilotYoutube } from './autopilot-youtube.ts'
import type { YouTubeAccount } from './youtube-accounts-client.ts'

const kaffee: YouTubeAccount = {
  channelId: 'UCkaffee1234',
  connectionState: 'connected',
  credentialConfigured: true,
}
const track = { id: 'calm', previewUrl: '/calm', duration: 60, excerptStart: 12.3 }

interface Case {
  accounts?: YouTubeAccount[] | Error
  advice?: MusicAdvice | Error
  consented?: string
  chosen?: string
  /** Of each of its 20 slides. */
  seconds?: number
  /** Of its own film. */
  filmSeconds?: number
  /** What its owner has chosen. */
  music?: { trackId: string; excerptStart: number }
}

function resolve({
  accounts = [kaffee],
  advice = { tracks: [track] },
  consented,
  chosen,
  seconds = 3,
  filmSeconds,
  music,
}: Case) {
  const answer = async <Value>(value: Value | Error): Promise<Value> => {
    if (value instanceof Error) throw value
    return value
  }
  return resolveAutopilotYoutube({
    draft: {
      id: 'd',
      title: 'Kaffee',
      videoMusicSelection: music,
      slides: openStoredSlides(
        Array.from({ length: 20 }, () => ({ title: 'Riech daran', videoDurationSeconds: seconds })),
      ),
    },
    workspaceId: 'main',
    api: {
      youtubeAccounts: () =>
        answer(accounts instanceof Error ? accounts : { accounts, selectedChannelId: kaffee.channelId }),
      recommendMusic: () => answer(advice),
    },
    brandAccounts: { youtube: chosen },
    consentAccounts: { youtube: { channelId: consented } },
    findFilm: async () => (filmSeconds === undefined ? null : { durationMs: 1000 * filmSeconds }),
  })
}

test.each([
  [12.3, 60, 12.5],
  [29.9, 30, 29.5],
  [-3, 60, 0],
  [undefined, 60, 0],
])('a track that starts at %s of %s seconds is heard from %s', async (excerptStart, duration, start) => {
  const advice = { recommendedId: 'calm', tracks: [{ id: 'other' }, { ...track, excerptStart, duration }] }
  expect(await resolve({ advice })).toEqual({
    channelId: kaffee.channelId,
    music: { trackId: 'calm', excerptStart: start },
  })
})

const refusals: [string, Case, object][] = [
  ['accounts that can not be read', { accounts: new Error('down') }, { code: 'account-check', final: false }],
  [
    'another channel than agreed',
    { consented: 'UCtee1234567', chosen: kaffee.channelId },
    { code: 'account-changed', final: true },
  ],
  ['a channel that is gone', { accounts: [] }, { code: 'account-missing' }],
  [
    'a channel that was never signed in',
    { accounts: [{ ...kaffee, connectionState: 'pending-oauth' }] },
    { code: 'account-signin' },
  ],
  ['a video that is too long', { seconds: 10 }, { code: 'video-too-long', final: false }],
  ['a film that is too long', { filmSeconds: 181 }, { code: 'video-too-long' }],
  ['no music', { advice: { tracks: [] } }, { code: 'music-missing', final: false, retryInMs: 600_000 }],
  ['a silent catalog', { advice: new Error('down') }, { code: 'music-missing', retryInMs: 600_000 }],
]
test.each(refusals)('%s: nothing is prepared', async (_name, situation, pause) => {
  await expect(resolve(situation)).rejects.toMatchObject({ ...pause, channel: 'youtube' })
})

test('music that its owner has chosen is heard in place of what suits it', async () => {
  const advice = { recommendedId: 'calm', tracks: [track, { ...track, id: 'lively' }] }
  const music = { trackId: 'lively', excerptStart: 20.5 }
  expect(await resolve({ advice, music })).toMatchObject({ music })
})

test('a long slideshow whose film is short enough is posted', async () => {
  expect(await resolve({ seconds: 10, filmSeconds: 170 })).toMatchObject({ channelId: kaffee.channelId })
})
