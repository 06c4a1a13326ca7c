import { commit, type VideoProject } from './video-project.ts'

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
