import type { CreationStatus } from './creation-job.ts'
import type { PublicCreation } from './creation-progress.ts'

/** What a person can do with a slideshow in the making. Each is done by the creation's id. */
export type CreationStep = 'stop' | 'continue' | 'choose-photos' | 'open-draft'

interface Steps {
  /** While there is no draft, or it is in the trash. */
  without: readonly CreationStep[]
  /** With a draft in which photos are missing. */
  gaps: readonly CreationStep[]
  /** With a draft that has all of them, wherever they came from. */
  whole: readonly CreationStep[]
}

const inWork: Steps = {
  without: ['stop'],
  gaps: ['stop', 'open-draft'],
  whole: ['stop', 'open-draft'],
}
const halted: Steps = {
  without: ['continue'],
  gaps: ['open-draft', 'continue'],
  whole: ['open-draft'],
}

const STEPS: Readonly<Record<CreationStatus, Steps>> = {
  pending: inWork,
  preparing: inWork,
  pendingNative: inWork,
  running: inWork,
  cancelled: halted,
  blocked: halted,
  needsReview: { ...halted, gaps: ['choose-photos', 'continue', 'open-draft'] },
  completed: { ...halted, gaps: ['open-draft'] },
}

/** Every screen reads its buttons from here. `missingPhotos` counts in the draft; null: there is none. */
export function creationSteps(
  { status }: Partial<Pick<PublicCreation, 'status'>>,
  missingPhotos: number | null,
): readonly CreationStep[] {
  if (!status) return []
  // Earlier versions had more ways to fail.
  const steps = STEPS[status] ?? halted
  if (missingPhotos === null) return steps.without
  return missingPhotos > 0 ? steps.gaps : steps.whole
}
