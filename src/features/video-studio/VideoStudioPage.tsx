/*
 * Runs the video studio: it joins the project session, undo steps, playback, stills and music, and
 * hands their results to the preview, the transport, the inspector and the timeline. Edits go
 * through looks.change or the session, and the new project comes back as state.present. The
 * position lives in one playhead shared by playback and the views. Music picked in the library
 * reaches the project through an effect, not directly from the click. A slideshow with fewer than
 * two slides gets a plain notice instead.
 */
import './VideoStudioPage.css'
import { ArrowLeft, Info, SlidersHorizontal, TriangleAlert } from 'lucide'
import { type JSX, type ReactNode, useEffect, useEffectEvent, useState } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { usePageWish } from '../../clients/page-wishes.ts'
import { usePublicationHistory } from '../../clients/publication-history-client.ts'
import { voiceOverUrl } from '../../clients/video-studio-client.ts'
import { Button } from '../../kit/Button.tsx'
import { BottomSheet } from '../../kit/floating/BottomSheet.tsx'
import { useMediaQuery } from '../../kit/floating/media-queries.ts'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import { LinkButton } from '../../kit/TextLink.tsx'
import { takesSpace } from '../../kit/takes-space.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { isOutdated } from '../../models/publishing/post-steps.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { retimeCaptions, staleCaptionShots } from '../../models/video/captions/resolved-captions.ts'
import { animationWarnings } from '../../models/video/text-animation.ts'
import { inSlideOrder, isReordered, shortenToLimit, shuttle } from '../../models/video/timeline-operations.ts'
import {
  commit,
  PROJECT_MAX_MS,
  projectDurationMs,
  shotLayout,
  type VideoProject,
} from '../../models/video/video-project.ts'
import { isVoiceAlone, withVoiceAlone } from '../../models/video/voice-alone.ts'
import type { SlideLook } from '../../render/video/slide-assets.ts'
import { AssistantSlot } from '../frame/AssistantSlot.tsx'
import type { Setter } from '../frame/screen-props.ts'
import type { FilmSound } from '../music/MusicLibrary.tsx'
import type { MusicPick } from '../music/use-music-choice.ts'
import { createPlayhead, usePlayhead } from './playhead.ts'
import type { ProjectSession } from './project-autosave.ts'
import { StudioHeader } from './StudioHeader.tsx'
import { type Studio, StudioContext } from './studio-context.ts'
import { type StudioSelection, selectedCaptionId, selectedShotId } from './studio-selection.ts'
import { TimelineView } from './TimelineView.tsx'
import { Transport } from './Transport.tsx'
import { useAudioAnalysis } from './use-audio-analysis.ts'
import { useChoicePreview } from './use-choice-preview.ts'
import { useLookSteps, type WithLook } from './use-look-steps.ts'
import { useMissingVoice, VOICE_MISSING } from './use-missing-voice.ts'
import { usePlayback } from './use-playback.ts'
import { useProjectSession } from './use-project-session.ts'
import { useStills } from './use-stills.ts'
import { shotAt } from './use-timeline-drag.ts'
import { type InspectorTab, VideoInspector } from './VideoInspector.tsx'
import { VideoPreview } from './VideoPreview.tsx'

interface VideoStudioPageProps {
  title: string
  /**
   * VideoStudio passes its filmId here, not its draftId. The project session and the notice about
   * waiting posts both go by this id.
   */
  draftId: string | null
  look: SlideLook & { slides: Slide[] }
  setSlides: Setter<Slide[]>
  /**
   * Given to the project session as its way to write slides, whereas setSlides goes to the look
   * steps. Swapping the two would send changes down the wrong path.
   */
  setTimes: (slides: Slide[]) => void
  withLook: WithLook
  saveDraft: () => void
  /** Each choice of the person is a new object. */
  music: (MusicPick & { isByUser: boolean }) | null
  isMusicReady: boolean
  /**
   * A function and not an element, because the library needs to know whether the film is playing
   * and how to stop it, and that is known further down in StudioPage.
   */
  musicLibrary: (film: FilmSound) => ReactNode
  onBack: () => void
  onReview: (planned: ListedPublication) => void
}

/**
 * Two separate components, so the session, playback and other hooks of StudioPage run only with
 * enough slides. Dropping below two slides unmounts StudioPage and with it the selection, the tab
 * and the playhead.
 */
export function VideoStudioPage(props: VideoStudioPageProps): JSX.Element {
  const reason = 'Mindestens 2 Slides für ein Video'
  return props.look.slides.length < 2 ? <NoFilm {...props} reason={reason} /> : <StudioPage {...props} />
}

/**
 * Stands in for the studio both when there are too few slides and while the project is awaited. It
 * keeps the way back to the editor in either case.
 */
function NoFilm({ onBack, reason }: VideoStudioPageProps & { reason: string }): JSX.Element {
  const { t } = useLocale()
  return (
    <section className="video-studio" aria-label={t('Video-Studio')}>
      <header className="video-head">
        <IconButton icon={ArrowLeft} label={t('Zurück zum Editor')} tipSide="bottom" onClick={onBack} />
        <h1>{t('Video')}</h1>
        <span className="video-head-gap" />
        <AssistantSlot />
      </header>
      <p role="status" className="video-too-few">
        {t(reason)}
      </p>
    </section>
  )
}

/**
 * Also compared with the reason while rendering, to decide whether the button that shortens all
 * slides appears. Use this constant rather than a copy of the text.
 */
const TOO_LONG = 'Höchstens 3 Minuten · kürze die Dauer'

/**
 * Returns the first obstacle that applies, or an empty string when there is none, which hides the
 * notice. The number of shots is checked here although the page has checked the slides, since the
 * project keeps its own list of shots. Loading music comes last, so a film that is too long says
 * so even while music loads.
 */
function blockReason(project: VideoProject, isMusicReady: boolean): string {
  if (project.shots.length < 2) return 'Mindestens 2 Slides für ein Video'
  if (projectDurationMs(project) > PROJECT_MAX_MS) return TOO_LONG
  return isMusicReady ? '' : 'Musik wird noch geladen …'
}

/** The video that the slideshow becomes: its preview, its timeline, and what can be changed about it. */
function StudioPage(props: VideoStudioPageProps): JSX.Element {
  const { draftId, look, setSlides, setTimes, withLook, saveDraft, music, isMusicReady, musicLibrary } = props
  const { slides } = look
  const { t } = useLocale()
  const isPhone = useMediaQuery('(max-width: 760px)')
  const { session, state } = useProjectSession({ draftId, slides, setSlides: setTimes, saveDraft })
  const project = state.present
  const looks = useLookSteps({ session, film: state, slides, setSlides, withLook })
  // Effect events see the latest undo and redo, so the app command listener further down can
  // subscribe once with an empty dependency list and still not act on an old state.
  const undo = useEffectEvent(looks.undo)
  const redo = useEffectEvent(looks.redo)
  // createPlayhead is passed, not called, so React runs it for the initial state and the same
  // playhead stays for the life of the page.
  const [playhead] = useState(createPlayhead)
  const [selection, setSelection] = useState<StudioSelection>(null)
  const [tab, setTab] = useState<InspectorTab>('slide')
  const [isSheetOpen, setIsSheetOpen] = useState(false)
  // A count and not a flag: asking for the shortcuts a second time still changes the value.
  const [shortcutRequest, setShortcutRequest] = useState(0)

  const totalMs = projectDurationMs(project)
  const { voiceOver, mix } = project.audio
  // Needs both music in the project and a pick from the library, because the project knows the
  // track by its id while the pick brings the URL and the duration. If either is missing, playback
  // gets no music.
  const heard = project.audio.music && music
  const playback = usePlayback(playhead, totalMs, {
    music: heard && {
      url: heard.track.previewUrl,
      excerptStart: heard.excerptStart,
      duration: heard.track.duration,
    },
    voiceOver,
    mix,
  })
  const hover = useChoicePreview(playhead, () => playback.setRate(0))
  // A choice being tried out reaches just the stills and the preview. The timeline, the transport
  // and every edit below keep to the real project, so trying something does not change it.
  const shown = hover.choice?.project ?? project
  const stills = useStills(shown, look)
  const isVoiceMissing = useMissingVoice(voiceOver)
  const waveform = useAudioAnalysis(project, session)
  usePickedMusic(session, music, project)
  useSpaceBar(playback.toggle)
  // Whatever onAppCommand returns becomes the cleanup of the effect. Without a desktop bridge
  // nothing is subscribed.
  useEffect(
    () =>
      desktopBridge()?.onAppCommand?.((command) => {
        if (command === 'undo') undo()
        if (command === 'redo') redo()
      }),
    [],
  )

  const shotId = selectedShotId(selection)
  // A resting position from the hover preview goes before the moving one. It is tested with ??
  // because 0 ms is a valid position.
  const passedId = usePlayhead(playhead, (ms) => shotAt(project, hover.restingMs ?? ms)?.id ?? null)
  const shots = shotLayout(project)
  // The selected shot wins, then the one under the playhead, then the first. An id whose shot has
  // since been removed simply falls through to the next choice, and a project without shots gives
  // undefined.
  const inspected =
    shots.find(({ id }) => id === shotId) ?? shots.find(({ id }) => id === passedId) ?? shots[0]

  // Clearing the selection leaves the tab as it is. On a phone the sheet opens only for a
  // selection marked open, so that merely selecting something does not cover the timeline.
  const select = (next: StudioSelection) => {
    setSelection(next)
    if (next) setTab('captionId' in next ? 'captions' : 'slide')
    if (isPhone && next?.open) setIsSheetOpen(true)
  }
  // Shared by the page wish, the notice about a missing voice and the timeline's way to add music.
  const showMusic = () => {
    setTab('audio')
    if (isPhone) setIsSheetOpen(true)
  }
  usePageWish('video', () => {
    showMusic()
    return true
  })
  const studio: Studio = {
    project,
    slides,
    playhead,
    isVoiceMissing,
    language: look.language,
    change: looks.change,
    gesture: session.gesture,
    preview: hover.preview,
    setLook: looks.setLook,
  }
  // Placed either in the bottom sheet or beside the stage, never in both. Crossing the phone width
  // gives it another parent and so mounts it anew.
  const inspector = (
    <VideoInspector
      tab={tab}
      onTab={setTab}
      shot={inspected}
      captionId={selectedCaptionId(selection)}
      music={musicLibrary({
        isUnused: isVoiceAlone(project),
        isFilmPlaying: playback.rate !== 0,
        // Listening to a track in the library stops the film, so the two are not heard together.
        onListen: () => playback.setRate(0),
      })}
    />
  )
  // Has to stay below the last hook, since React needs the same hooks in the same order on each
  // render.
  if (state.isAwaited) return <NoFilm {...props} reason="Video wird vorbereitet …" />
  const reason = blockReason(project, isMusicReady)
  const warnings = animationWarnings(project, slides).length
  return (
    <StudioContext value={studio}>
      <section className="video-studio" aria-label={t('Video-Studio')}>
        <StudioHeader
          {...props}
          state={state}
          steps={looks}
          reason={reason}
          onShortcuts={() => setShortcutRequest((count) => count + 1)}
        />
        <div className="video-bench">
          <div className="video-stage">
            {reason && (
              <p role="status" className="video-reason">
                {t(reason)}{' '}
                {reason === TOO_LONG && (
                  <LinkButton onClick={() => looks.change(shortenToLimit(project))}>
                    {t('Alle Slides kürzen')}
                  </LinkButton>
                )}
              </p>
            )}
            <VideoPreview project={shown} stills={stills} playhead={playhead} />
            {stills.rendering > 0 && stills.assets.size > 0 && (
              <p role="status" className="video-rendering">
                {t('Vorschau wird aktualisiert …')}
              </p>
            )}
            <Transport
              project={project}
              playhead={playhead}
              isPlaying={playback.rate !== 0}
              isReady={stills.assets.size > 0}
              onToggle={playback.toggle}
              onSeek={playback.seek}
            />
            {isPhone && (
              <Button icon={SlidersHorizontal} onClick={() => setIsSheetOpen(true)}>
                {t('Bearbeiten')}
              </Button>
            )}
          </div>
          {isPhone ? (
            <BottomSheet
              open={isSheetOpen}
              title={t('Bearbeiten')}
              keepMounted
              onClose={() => setIsSheetOpen(false)}
            >
              {inspector}
            </BottomSheet>
          ) : (
            inspector
          )}
        </div>
        {warnings > 0 && (
          <p role="status" className="video-readability">
            <Icon icon={TriangleAlert} size={14} />
            {t('{v0} Hinweise zur Lesbarkeit', { v0: warnings })}
          </p>
        )}
        {isVoiceMissing && (
          <p role="status" className="video-readability">
            <Icon icon={TriangleAlert} size={14} />
            {t(VOICE_MISSING)}
            <Button size="compact" onClick={showMusic}>
              {t('Zur Aufnahme')}
            </Button>
          </p>
        )}
        {isReordered(shots.map(({ slideIndex }) => slideIndex)) && (
          <p role="status" className="video-readability video-kept">
            <Icon icon={Info} size={14} />
            {t('Dein Video zeigt die Slides in anderer Reihenfolge')}
            <Button size="compact" onClick={() => looks.change(inSlideOrder(project))}>
              {t('Wie in der Slideshow ordnen')}
            </Button>
          </p>
        )}
        <WaitingPost draftId={draftId} onReview={props.onReview} />
        <TimelineView
          project={project}
          slides={slides}
          thumbnails={stills.thumbnails}
          playhead={playhead}
          isPlaying={playback.rate !== 0}
          onTogglePlay={playback.toggle}
          onShuttle={(key) => playback.setRate(shuttle(playback.rate, key))}
          onSeek={playback.seek}
          onChange={looks.change}
          onUndo={looks.undo}
          onRedo={looks.redo}
          selection={selection}
          onSelect={select}
          waveform={waveform}
          hasStaleCaptions={project.captions.enabled && staleCaptionShots(project).length > 0}
          onRetime={() => looks.change(retimeCaptions(project))}
          musicTitle={heard?.track.title ?? ''}
          onAddMusic={showMusic}
          shortcutRequest={shortcutRequest}
        />
        {/* biome-ignore lint/a11y/useMediaCaption: music */}
        <audio ref={playback.musicPlayer} src={music?.track.previewUrl} preload="metadata" loop />
        {/* biome-ignore lint/a11y/useMediaCaption: its captions are in the video */}
        <audio
          ref={playback.voicePlayer}
          src={voiceOver ? voiceOverUrl(voiceOver.fileId) : undefined}
          preload="metadata"
        />
      </section>
    </StudioContext>
  )
}

/**
 * YouTube counts by itself, but a reel counts only with the Instagram channel on: a post of type
 * reel without channels gives false.
 */
const showsVideo = ({ youtubeEnabled, instagramMediaType, channels }: ListedPublication): boolean =>
  youtubeEnabled === true || (instagramMediaType === 'reel' && Boolean(channels?.instagram))

/** What becomes of a post that is still to go out when its film is changed. */
function WaitingPost({
  draftId,
  onReview,
}: Pick<VideoStudioPageProps, 'draftId' | 'onReview'>): JSX.Element | null {
  const { t } = useLocale()
  // Posts of this film that are ready or scheduled and not in the trash. The checks below go from
  // most to least urgent, and the first that fits decides the notice.
  const own = usePublicationHistory().publications.filter(
    (post) =>
      post.draftId === draftId && (post.status === 'ready' || post.status === 'scheduled') && !post.trashedAt,
  )
  // Looked for before outdated posts are dropped, so that the filter below cannot hide a planned
  // post that needs a new version.
  const edited = own.find((post) => post.planned && post.slideshow === 'edited')
  if (edited) {
    return (
      <p role="status" className="video-readability">
        <Icon icon={TriangleAlert} size={14} />
        {t('Dein geplanter Beitrag zeigt noch die frühere Version. So geht er nicht raus.')}
        <Button size="compact" onClick={() => onReview(edited)}>
          {t('Neue Version prüfen')}
        </Button>
      </p>
    )
  }
  const current = own.filter((post) => !isOutdated(post))
  // A post that goes out as a video but has no videoProject carries some other video than this
  // one.
  const withAnother = current.find((post) => !post.videoProject && showsVideo(post))
  if (withAnother) {
    return (
      <p role="status" className="video-readability video-kept">
        <Icon icon={Info} size={14} />
        {t('Dein vorbereiteter Beitrag zeigt nicht dieses Video, sondern eines direkt aus deinen Slides.')}
        <Button size="compact" onClick={() => onReview(withAnother)}>
          {t('Beitrag ansehen')}
        </Button>
      </p>
    )
  }
  // With nothing but picture posts left, or no posts at all, changing the film affects none of
  // them and no notice is needed.
  if (!current.some(({ videoProject }) => videoProject)) return null
  return (
    <p role="status" className="video-readability video-kept">
      <Icon icon={Info} size={14} />
      {t('Dein vorbereiteter Beitrag nutzt dieses Video. Wenn du es änderst, prüfe ihn danach noch einmal.')}
    </p>
  )
}

/** The project has the music that was picked in the library, also after it was loaded anew. Beats of another track go. */
function usePickedMusic(
  session: ProjectSession,
  music: VideoStudioPageProps['music'],
  project: VideoProject,
): void {
  const { audio } = project
  const trackId = music?.track.id
  // The pick counts in seconds, the project in whole milliseconds: 12.3456 becomes 12346. The
  // comparison and the commit below use this same number, so a stored pick is recognised as taken
  // and the effect comes to rest.
  const excerptStartMs = Math.round((music?.excerptStart ?? 0) * 1000)
  // Without a pick this is false even if the project has no music either, because undefined is not
  // 0. The check for trackId below handles that case.
  const isTaken = audio.music?.trackId === trackId && audio.music?.excerptStartMs === excerptStartMs
  const isUnwanted = isVoiceAlone(project)
  // Null for a pick the person did not make, so a track restored on loading does not end a
  // voice-alone setting. As a new choice is a new object, picking the same track again still
  // triggers the effect.
  const chosen = music?.isByUser ? music : null
  // Whoever chooses a track wants to hear it.
  useEffect(() => {
    if (chosen) session.silent((now) => withVoiceAlone(now, false))
  }, [session, chosen])
  useEffect(() => {
    // While the voice is alone the pick is held back. Once the effect above has lifted that,
    // isUnwanted changes and this effect runs again to store the music.
    if (!trackId || isTaken || isUnwanted) return
    session.silent((now) => {
      // An earlier step may have had a voice alone.
      if (isVoiceAlone(now)) return now
      const { beats } = now.audio
      // The colon is part of the comparison, so beats with a key starting "t12:" are not taken for
      // those of track "t1". Beats of the same track survive a change of excerpt.
      const kept = beats?.sourceKey.startsWith(`${trackId}:`) ? beats : null
      return commit(now, {
        audio: { ...now.audio, music: { trackId, excerptStartMs }, beats: kept },
      })
    })
  }, [session, trackId, excerptStartMs, isTaken, isUnwanted])
}

/** Space plays and stops, wherever it means nothing else. */
function useSpaceBar(toggle: () => void): void {
  // Reads the current toggle on every key press, so the window listener is added once and needs no
  // renewal when toggle changes.
  const pressed = useEffectEvent((event: KeyboardEvent) => {
    const { key, target, defaultPrevented, metaKey, ctrlKey, altKey } = event
    if (key !== ' ' || defaultPrevented || metaKey || ctrlKey || altKey) return
    // Keys inside the timeline are left to it, as TimelineView gets the same toggle for itself.
    // The instanceof check is needed because the target can be something without closest, such as
    // the window.
    if (takesSpace(target) || (target instanceof Element && target.closest('.timeline'))) return
    // Keeps the browser from scrolling the page on space.
    event.preventDefault()
    toggle()
  })
  useEffect(() => {
    window.addEventListener('keydown', pressed)
    return () => window.removeEventListener('keydown', pressed)
  }, [])
}
