import type { JsonRecord } from '../../models/core/json.ts'
import type { DraftTheme } from '../../models/drafts/draft-types.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { ComingPage } from '../frame/ComingPage.tsx'
import type { Setter } from '../frame/screen-props.ts'

export interface VideoStudioProps {
  slides: Slide[]
  setSlides: Setter<Slide[]>
  topic: string
  musicMood: string
  draftId: string | null
  videoMusicSelection: JsonRecord | null
  setVideoMusicSelection: Setter<JsonRecord | null>
  theme: DraftTheme
  brand: string
  /** Of slides without a picture of their own. */
  image: string
  language: string
  onBack: () => void
}

/** Makes a video from the open slideshow, in place of the editor. */
export default function VideoGeneratorDialog({ onBack }: VideoStudioProps) {
  return <ComingPage title="Video" onHome={onBack} />
}
