import { createContext, useContext } from 'react'
import type { EditSteps } from '../../kit/inspector/edit-steps.ts'
import type { Slide, TextLook } from '../../models/slide/slide-types.ts'
import type { VideoProject } from '../../models/video/video-project.ts'
import type { Playhead } from './playhead.ts'

/** What the preview shows while the pointer rests on a choice: a stretch again and again, or one frame. */
export interface ChoicePreview {
  project: VideoProject
  from?: number
  lengthMs?: number
}

/** What the panels of the video studio work with. */
export interface Studio {
  project: VideoProject
  slides: readonly Slide[]
  playhead: Playhead
  /** The file of the recording is gone. */
  isVoiceMissing: boolean
  /** Of the slides, not of the interface. */
  language: string
  /** A function gets the project as it is by then, for what took a while. */
  change: (next: VideoProject | ((now: VideoProject) => VideoProject)) => void
  /** Makes one undo step of a drag. */
  gesture: EditSteps['gesture']
  preview: (choice: ChoicePreview | null) => void
  setLook: (index: number, look: TextLook | null) => void
}

export const StudioContext = createContext<Studio | null>(null)

export function useStudio(): Studio {
  const studio = useContext(StudioContext)
  if (!studio) throw new Error('This panel stands outside of the video studio.')
  return studio
}
