import { useEffect, useState } from 'react'
import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useAnotherTry } from '../../clients/use-another-try.ts'
import { useChangesOf } from '../../clients/use-changes.ts'
import { useYouTubeAccounts } from '../../clients/use-youtube-accounts.ts'
import { findOwnVideo, type OwnVideo } from '../../clients/video-exporter.ts'
import { workspaceFetch } from '../../clients/workspace-scope.ts'
import { type YouTubeAccount, youtubeAccountReady } from '../../clients/youtube-accounts-client.ts'
import { messageOf } from '../../models/core/app-error.ts'
import type { InstagramMediaType } from '../../models/publishing/preview-targets.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { hasStoredDuration } from '../../models/video/known-slides.ts'
import {
  slideshowTiming,
  totalSlideshowDuration,
  VIDEO_MAX_TOTAL_SECONDS,
} from '../../models/video/slide-timing.ts'
import type { MusicPickerProps } from '../music/use-music-choice.ts'
import { useMissingVoice, VOICE_MISSING } from '../video-studio/use-missing-voice.ts'
import type { PublishingPanelProps } from './PublishingPanel.tsx'
import type { AccountProjection } from './publish-blockers.ts'

interface PublishVideoOptions {
  panel: PublishingPanelProps
  workspaceId: string
  open: boolean
  /** Where its Short is wanted, if not on the channel that the brand posts with first. */
  wantedChannelId: string | null | undefined
  instagramMediaType: InstagramMediaType
  /** The content is another one than the user has confirmed. */
  onChanged: () => void
}

export interface PublishVideo {
  /** A Short goes out, too. */
  youtube: boolean
  /** Switched on by hand, whether or not a channel is connected. */
  askForYoutube: () => void
  /** Nobody knows yet whether there is a channel. */
  isChecking: boolean
  instagramMediaType: InstagramMediaType
  /** A Short or a reel is made from the slides. */
  isRequired: boolean
  seconds: number
  /** Why no video can be made. */
  problem: string
  channel: { channelId: string; connected: boolean }
  /** All YouTube channels of the brand. */
  ownChannels: readonly YouTubeAccount[]
  account: AccountProjection
  /** Of the chosen YouTube channel, when it is known. */
  channelTitle: string | undefined
  /** What stands in its place. German. */
  unnamed: string
  /** Missing where there is none to be had. */
  music: { trackId: string; excerptStart: number } | null
  isMusicReady: boolean
  /** Why the video has no music; that keeps nobody from posting it. */
  musicMissing: string
  musicPicker: Pick<MusicPickerProps, 'onPick' | 'onState' | 'initialSelection'>
  /** The draft's own video, made in the studio. It brings its music along. */
  film: OwnVideo | null
  /** It has one, which can't be sent from here. */
  isFilmElsewhere: boolean
}

function timingOf(slides: readonly Slide[], ownMs: number | null): { seconds: number; timingError: string } {
  try {
    const seconds =
      ownMs === null ? totalSlideshowDuration(slideshowTiming(slides)) : Math.round(ownMs / 100) / 10
    const isTooLong = seconds > VIDEO_MAX_TOTAL_SECONDS
    return {
      seconds,
      timingError: isTooLong
        ? `Dein Video dauert ${seconds} Sekunden. Kürze es im Video-Studio auf höchstens ${VIDEO_MAX_TOTAL_SECONDS} Sekunden.`
        : '',
    }
  } catch (error) {
    return { seconds: 0, timingError: messageOf(error) }
  }
}

/** What a post needs as a video: a Short, or a reel. */
export function usePublishVideo({
  panel,
  workspaceId,
  open,
  wantedChannelId,
  instagramMediaType,
  onChanged,
}: PublishVideoOptions): PublishVideo {
  const { slides, selectedChannels, videoMusicSelection, onVideoMusicChange } = panel
  const isNative = desktopBridge() !== undefined
  const accounts = useYouTubeAccounts(workspaceId, open && isNative)
  const [isAsked, setIsAsked] = useState(false)
  // Chosen by default, but nobody who never connected a channel has to switch it off first.
  const isThere = accounts.known === undefined || accounts.known.accounts.length > 0
  const youtube = isNative && selectedChannels.includes('youtube') && (isThere || isAsked)
  const isReel = isNative && selectedChannels.includes('instagram') && instagramMediaType === 'reel'
  const isRequired = youtube || isReel
  // A phone draws no video: the computer makes one from the slides.
  const film = useOwnVideo(open && isNative && !runsOnPhone(), panel)
  const isVoiceMissing = useMissingVoice((isRequired && film?.voiceOver) || null)
  const { seconds, timingError } = isRequired
    ? timingOf(slides, film?.durationMs ?? null)
    : { seconds: 0, timingError: '' }

  const [music, setMusic] = useState<PublishVideo['music']>(null)
  const [musicState, setMusicState] = useState<{ isReady: boolean; missing: string }>({
    isReady: false,
    missing: '',
  })
  const trackId = (film ?? { music }).music?.trackId
  // Its download takes a while: it can begin before the post does.
  useEffect(() => {
    if (!open || !isRequired || !trackId) return
    const abort = new AbortController()
    workspaceFetch(`/api/youtube-music/${trackId}/audio`, { method: 'HEAD', signal: abort.signal }).catch(
      () => {},
    )
    return () => abort.abort()
  }, [open, isRequired, trackId])

  const selectedId = accounts.known?.selectedChannelId
  const ownChannels = accounts.known?.accounts ?? []
  const account =
    ownChannels.find(({ channelId }) => channelId === wantedChannelId) ??
    ownChannels.find(({ channelId, selected }) => channelId === selectedId || selected) ??
    ownChannels[0]
  const connected = account !== undefined && youtubeAccountReady(account)

  return {
    youtube,
    askForYoutube: () => setIsAsked(true),
    isChecking: isNative && accounts.known === undefined && accounts.isLoading,
    instagramMediaType,
    isRequired,
    seconds,
    problem: isVoiceMissing ? VOICE_MISSING : timingError,
    channel: { channelId: account?.channelId ?? '', connected },
    ownChannels,
    account: youtubeProjection(account !== undefined, connected, accounts.isLoading),
    channelTitle: account?.title || undefined,
    unnamed: account ? 'Gespeicherter YouTube-Kanal' : 'Kanal auswählen',
    music,
    isMusicReady: film !== null || musicState.isReady,
    musicMissing: film ? '' : musicState.missing,
    musicPicker: {
      initialSelection: videoMusicSelection,
      onPick({ track, excerptStart }, isByUser) {
        setMusic({ trackId: track.id, excerptStart })
        if (!isByUser) return
        onChanged()
        onVideoMusicChange({ trackId: track.id, excerptStart })
      },
      onState(state, message = '') {
        setMusicState({ isReady: state !== 'loading', missing: state === 'failed' ? message : '' })
        if (state === 'failed') setMusic(null)
      },
    },
    film,
    // Slides got their times from the film.
    isFilmElsewhere: runsOnPhone() && slides.some(hasStoredDuration),
  }
}

function youtubeProjection(isKnown: boolean, isReady: boolean, isLoading: boolean): AccountProjection {
  if (isReady) return { chip: { state: 'succeeded', label: 'Bereit' } }
  if (isKnown) {
    return { chip: { state: 'needs-you', label: 'Erneut anmelden' }, action: 'connect', blocking: true }
  }
  if (isLoading) return { chip: { state: 'running', label: 'Wird geprüft …' }, checking: true }
  return { chip: { state: 'waiting', label: 'Nicht verbunden' }, action: 'connect', line: 'Noch kein Konto' }
}

function useOwnVideo(
  isNeeded: boolean,
  { draftId, slides }: Pick<PublishingPanelProps, 'draftId' | 'slides'>,
): OwnVideo | null {
  const [film, setFilm] = useState<OwnVideo | null>(null)
  const [edits, setEdits] = useState(0)
  const { attempt, missed } = useAnotherTry()
  // Its studio may be open in another window.
  useChangesOf(['video-project'], () => setEdits((count) => count + 1), isNeeded)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another slideshow has another film
  useEffect(() => setFilm(null), [isNeeded, draftId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the number of slides decides, edits, and another attempt
  useEffect(() => {
    let isCurrent = true
    if (isNeeded) findOwnVideo({ draftId, slides }).then((found) => isCurrent && setFilm(found), missed)
    return () => {
      isCurrent = false
    }
  }, [isNeeded, draftId, slides.length, edits, attempt])
  return film
}
