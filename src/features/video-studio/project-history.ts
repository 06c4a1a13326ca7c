import { commit, type VideoProject } from '../../models/video/video-project.ts'

const MAX_STEPS = 80

export interface ProjectHistory {
  past: readonly VideoProject[]
  present: VideoProject
  future: readonly VideoProject[]
  /** How many steps lead to the present, also those that are too old to be undone. */
  steps: number
}

export const startHistory = (present: VideoProject): ProjectHistory => ({
  past: [],
  present,
  future: [],
  steps: 0,
})

/** An edit that changed nothing gives back the same project, and no step. */
export function recordChange(history: ProjectHistory, next: VideoProject): ProjectHistory {
  if (next === history.present) return history
  const past = [...history.past.slice(-MAX_STEPS), history.present]
  return { past, present: next, future: [], steps: history.steps + 1 }
}

/** What comes back is a change like any other: its revision goes on, so it is saved. */
const restored = (project: VideoProject, { revision }: VideoProject) => commit({ ...project, revision }, {})

export function undoChange({ past, present, future, steps }: ProjectHistory): ProjectHistory | null {
  const last = past.at(-1)
  if (!last) return null
  const before = { past: past.slice(0, -1), present: restored(last, present) }
  return { ...before, future: [present, ...future], steps: steps - 1 }
}

export function redoChange({ past, present, future, steps }: ProjectHistory): ProjectHistory | null {
  const [next, ...later] = future
  if (!next) return null
  return { past: [...past, present], present: restored(next, present), future: later, steps: steps + 1 }
}
