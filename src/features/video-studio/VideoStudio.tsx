import { type JSX, useState } from 'react'
import { PanelErrorBoundary } from '../../kit/PanelErrorBoundary.tsx'
import type { JsonRecord } from '../../models/core/json.ts'
import { draftTopic } from '../../models/drafts/draft-presentation.ts'
import type { DraftTheme } from '../../models/drafts/draft-types.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import type { Setter } from '../frame/screen-props.ts'
import { MusicLibrary } from '../music/MusicLibrary.tsx'
import type { MusicPick } from '../music/use-music-choice.ts'
import type { WithLook } from './use-look-steps.ts'
import { VideoStudioPage } from './VideoStudioPage.tsx'

export interface VideoStudioProps {
  slides: Slide[]
  setSlides: Setter<Slide[]>
  /** The slides with their times in the film. */
  setTimes: (slides: Slide[]) => void
  withLook: WithLook
  saveDraft: () => void
  topic: string
  musicMood: string
  /** Null until it is saved for the first time. */
  draftId: string | null
  /** Under which the film is saved, which may be before the slideshow is. */
  filmId: string | null
  videoMusicSelection: JsonRecord | null
  setVideoMusicSelection: Setter<JsonRecord | null>
  theme: DraftTheme
  brand: string
  /** Of slides without a picture of their own. */
  image: string
  language: string
  onBack: () => void
  /** Opens the publishing panel for the new version of a planned post. */
  onReview: (planned: ListedPublication) => void
}

/** Makes a video from the open slideshow, in place of the editor. */
export default function VideoGeneratorDialog(props: VideoStudioProps): JSX.Element {
  return (
    <PanelErrorBoundary name="video-studio" resetKey={props.draftId ?? 'video'}>
      <VideoStudio {...props} />
    </PanelErrorBoundary>
  )
}

function VideoStudio(props: VideoStudioProps): JSX.Element {
  const { slides, topic, musicMood, draftId, filmId, videoMusicSelection, setVideoMusicSelection } = props
  const { theme, brand, image, language, setSlides, setTimes, withLook, saveDraft, onBack, onReview } = props
  const [music, setMusic] = useState<(MusicPick & { isByUser: boolean }) | null>(null)
  const [isMusicReady, setIsMusicReady] = useState(false)

  const picked = (pick: MusicPick, isByUser: boolean) => {
    setMusic({ ...pick, isByUser })
    const { excerptStart, track } = pick
    const { trackId, excerptStart: storedStart } = videoMusicSelection ?? {}
    if (trackId === track.id && Number(storedStart ?? 0) === excerptStart) return
    setVideoMusicSelection({ trackId: track.id, excerptStart })
  }
  return (
    <VideoStudioPage
      title={draftTopic({ title: topic, slides })}
      draftId={filmId}
      look={{ slides, theme, brand, image, language }}
      setSlides={setSlides}
      setTimes={setTimes}
      withLook={withLook}
      saveDraft={saveDraft}
      music={music}
      isMusicReady={isMusicReady}
      musicLibrary={(film) => (
        <MusicLibrary
          draftId={draftId ?? ''}
          draft={{ title: topic, musicMood, slides }}
          initialSelection={videoMusicSelection}
          onPick={picked}
          // A video can do without music, whatever keeps it away.
          onState={(state) => setIsMusicReady(state !== 'loading')}
          {...film}
        />
      )}
      onBack={onBack}
      onReview={onReview}
    />
  )
}
