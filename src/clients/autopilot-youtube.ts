import { isFiniteNumber } from '../models/core/numbers.ts'
import { AutopilotPause } from '../models/planning/autopilot-state.ts'
import { normalizeMusicExcerpt } from '../models/video/music-choice.ts'
import {
  slideshowTiming,
  totalSlideshowDuration,
  VIDEO_MAX_TOTAL_SECONDS,
} from '../models/video/slide-timing.ts'
import {
  type AccountsByChannel,
  type ConsentAccounts,
  resolveAutopilotChannel,
} from './autopilot-accounts.ts'
import type { AutopilotApi, AutopilotItem } from './autopilot-client.ts'
import { musicRequest } from './music-client.ts'
import type { findOwnVideo } from './video-exporter.ts'

const NO_MUSIC_RETRY_MS = 600_000

interface ResolveYoutube {
  draft: NonNullable<AutopilotItem['draft']>
  workspaceId: string
  api: Pick<AutopilotApi, 'youtubeAccounts' | 'recommendMusic'>
  brandAccounts?: AccountsByChannel | null
  consentAccounts?: ConsentAccounts | null
  findFilm?: (request: Parameters<typeof findOwnVideo>[0]) => Promise<{ durationMs: number } | null>
}

/** The video studio is big, and most posts go without a video. */
const loadAndFindFilm: typeof findOwnVideo = async (request) =>
  (await import('./video-exporter.ts')).findOwnVideo(request)

const pause = (code: AutopilotPause['code'], retryInMs?: number) =>
  new AutopilotPause(code, { channel: 'youtube', retryInMs })

async function chooseMusic({ draft, workspaceId, api }: ResolveYoutube) {
  const { id = '', title = '', musicMood = '', slides = [] } = draft
  const request = musicRequest(id, { title, musicMood: musicMood ?? '', slides }) ?? {}
  const { tracks = [], recommendedId } = await api.recommendMusic(workspaceId, request).catch(() => {
    throw pause('music-missing', NO_MUSIC_RETRY_MS)
  })
  const playable = tracks.filter(
    (track) => track.id && track.previewUrl && isFiniteNumber(track.duration) && track.duration > 0,
  )
  const { trackId, excerptStart } = draft.videoMusicSelection ?? {}
  const chosen = playable.find((each) => each.id === trackId)
  const track = chosen ?? playable.find((each) => each.id === recommendedId) ?? playable[0]
  if (!track?.id) throw pause('music-missing', NO_MUSIC_RETRY_MS)
  const start = chosen ? excerptStart : track.excerptStart
  return { trackId: track.id, excerptStart: normalizeMusicExcerpt(start, track) }
}

/** Its owner may have made a shorter film of a long slideshow. */
async function videoSeconds({ draft, findFilm = loadAndFindFilm }: ResolveYoutube): Promise<number> {
  const { id, slides = [] } = draft
  const film = await findFilm({ draftId: id, slides })
  return film ? film.durationMs / 1000 : totalSlideshowDuration(slideshowTiming(slides))
}

export async function resolveAutopilotYoutube(request: ResolveYoutube) {
  const { workspaceId, api, brandAccounts, consentAccounts } = request
  const channelId = await resolveAutopilotChannel({
    readAccounts: () => api.youtubeAccounts(workspaceId),
    brandAccounts,
    consentAccounts,
  })
  if ((await videoSeconds(request)) > VIDEO_MAX_TOTAL_SECONDS) throw pause('video-too-long')
  return { channelId, music: await chooseMusic(request) }
}
