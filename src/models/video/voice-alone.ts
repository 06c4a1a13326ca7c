import { type CaptionItem, commit, type ProjectVoiceOver, type VideoProject } from './video-project.ts'

/** Whether the film is meant to have a voice and no music. */
export const isVoiceAlone = ({ audio }: VideoProject): boolean =>
  audio.voiceAlone === true && audio.voiceOver !== null

export function withVoiceAlone(project: VideoProject, wanted: boolean): VideoProject {
  const { voiceAlone, ...audio } = project.audio
  if (wanted === (voiceAlone === true)) return project
  // The beats were those of the music.
  return commit(project, {
    audio: wanted ? { ...audio, voiceAlone: true, music: null, beats: null } : audio,
  })
}

/** Another recording takes the place of the one before, also in a film without music. */
export function withVoiceOver(project: VideoProject, voiceOver: ProjectVoiceOver): VideoProject {
  const { audio } = project
  // Without a recording, the film had music again.
  const music = audio.voiceAlone && audio.music ? { music: null, beats: null } : {}
  return commit(project, { audio: { ...audio, ...music, voiceOver } })
}

/** The recording begins elsewhere, and the captions that were made of it stay with its words. */
export function withVoiceStart(project: VideoProject, offsetMs: number): VideoProject {
  const { audio, captions } = project
  if (!audio.voiceOver) return project
  const voiceOver = { ...audio.voiceOver, offsetMs }
  const items =
    captions.source === 'voiceover'
      ? followVoice(captions.items, audio.voiceOver.offsetMs, offsetMs)
      : captions.items
  return commit(project, { audio: { ...audio, voiceOver }, captions: { ...captions, items } })
}

/** A line that shows before the recording begins was not made of it. */
export function followVoice(items: readonly CaptionItem[], fromMs: number, toMs: number): CaptionItem[] {
  const moved = <Timed extends { startMs: number; endMs: number }>(timed: Timed): Timed => ({
    ...timed,
    startMs: timed.startMs + toMs - fromMs,
    endMs: timed.endMs + toMs - fromMs,
  })
  return items.map((item) =>
    item.anchor === 'audio' && item.startMs >= fromMs
      ? { ...moved(item), words: item.words.map(moved) }
      : item,
  )
}
