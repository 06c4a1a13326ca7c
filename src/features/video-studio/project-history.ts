import { commit, type VideoProject } from '../../models/video/video-project.ts'

const MAX_STEPS = 80

export interface ProjectHistory {
  past: readonly VideoProject[]
  present: VideoProject
  future: readonly VideoProject[]
}

export const startHistory = (present: VideoProject): ProjectHistory => ({ past: [], present, future: [] })

/** An edit that changed nothing gives back the same project, and no step. */
export function recordChange(history: ProjectHistory, next: VideoProject): ProjectHistory {
  if (next === history.present) return history
  return { past: [...history.past.slice(-MAX_STEPS), history.present], present: next, future: [] }
}

/** What comes back is a change like any other: its revision goes on, so it is saved. */
const restored = (project: VideoProject, { revision }: VideoProject) => commit({ ...project, revision }, {})

export function undoChange({ past, present, future }: ProjectHistory): ProjectHistory | null {
  const last = past.at(-1)
  if (!last) return null
  return { past: past.slice(0, -1), present: restored(last, present), future: [present, ...future] }
}

export function redoChange({ past, present, future }: ProjectHistory): ProjectHistory | null {
  const [next, ...later] = future
  if (!next) return null
  return { past: [...past, present], present: restored(next, present), future: later }
}
