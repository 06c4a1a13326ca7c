import type { Slide } from '../../src/models/slide/slide-types.ts'
import { emptyProject, type Shot, type VideoProject } from '../../src/models/video/video-project.ts'

/** A project with one shot for each entry, showing slides 0, 1, 2 … unless it says otherwise. */
export function aVideo(shots: readonly Partial<Shot>[], fields: Partial<VideoProject> = {}): VideoProject {
  return {
    ...emptyProject(),
    shots: shots.map((shot, index) => ({
      id: 'ABCDEFGH'[index]!,
      slideIndex: index,
      slideKey: `key${shot.slideIndex ?? index}`,
      durationMs: 3000,
      transition: index === shots.length - 1 ? 'cut' : 'fade',
      transitionMs: 500,
      ...shot,
    })),
    ...fields,
  }
}

export function aSlide(fields: Partial<Slide> = {}): Slide {
  return { title: '', body: '', image: '', imagePrompt: '', design: null, layers: [], ...fields }
}
