import { commit, type ProjectVoiceOver, type VideoProject } from './video-project.ts'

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
