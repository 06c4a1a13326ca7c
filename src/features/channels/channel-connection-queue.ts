import type { MetricPlatform } from '../../clients/results-client.ts'

// Walks through the channels one after the other, and remembers how each one ended.

export const GUIDED_CHANNEL_ORDER: readonly MetricPlatform[] = ['tiktok', 'instagram', 'youtube']

export interface GuidedStep {
  platform: MetricPlatform
  status: 'pending' | 'active' | 'connected' | 'failed' | 'cancelled' | 'skipped'
  error: string
}

export interface GuidedQueue {
  active: boolean
  steps: readonly GuidedStep[]
  /** The step that is due; null outside a run. */
  current: MetricPlatform | null
}

export type GuidedAction =
  /** Begins a run or takes it up again; with a platform, that channel's sign-in begins. */
  | { type: 'start'; platform?: MetricPlatform }
  | { type: 'cancel' }
  /** `due`: once more, since its account is gone or signed out, or it was only skipped. */
  | { type: 'connected' | 'skip' | 'due'; platform: MetricPlatform }
  | { type: 'failed' | 'cancelled'; platform: MetricPlatform; error?: string }

export function createGuidedConnectionQueue(
  known: Partial<Record<MetricPlatform, { connected?: boolean }>> = {},
): GuidedQueue {
  const steps = GUIDED_CHANNEL_ORDER.map(
    (platform): GuidedStep => ({
      platform,
      status: known[platform]?.connected ? 'connected' : 'pending',
      error: '',
    }),
  )
  return { active: false, steps, current: nextGuidedConnectionStep(steps) }
}

/** What failed or was stopped is due as well. */
export const nextGuidedConnectionStep = (steps: readonly GuidedStep[]): MetricPlatform | null =>
  steps.find(({ status }) => status !== 'connected' && status !== 'skipped')?.platform ?? null

const OUTCOMES = {
  start: 'active',
  connected: 'connected',
  failed: 'failed',
  cancelled: 'cancelled',
  skip: 'skipped',
  due: 'pending',
} as const

export function reduceGuidedConnectionQueue(queue: GuidedQueue, action: GuidedAction): GuidedQueue {
  if (action.type === 'cancel') {
    const steps = queue.steps.map((step) =>
      step.platform === queue.current && (step.status === 'active' || step.status === 'pending')
        ? { ...step, status: 'cancelled' as const, error: '' }
        : step,
    )
    return { active: false, steps, current: null }
  }
  if (!action.platform) {
    const steps = queue.steps.map((step) =>
      guidedStepRetryable(step) ? { ...step, status: 'pending' as const, error: '' } : step,
    )
    return { active: true, steps, current: nextGuidedConnectionStep(steps) }
  }
  const error = 'error' in action ? (action.error ?? '') : ''
  const hasEnded = action.type === 'failed' || action.type === 'cancelled'
  const steps = queue.steps.map((step) => {
    // Whoever skips a channel ends its sign-in, which tells so a moment later.
    if (step.platform !== action.platform || (hasEnded && step.status === 'skipped')) return step
    return { ...step, status: OUTCOMES[action.type], error }
  })
  // A failure stays due, so that it can be tried again; after the last step the run ends by itself.
  const next = nextGuidedConnectionStep(steps)
  return { ...queue, active: queue.active && next !== null, steps, current: queue.active ? next : null }
}

export const guidedStepRetryable = (step: GuidedStep | undefined): boolean =>
  step?.status === 'failed' || step?.status === 'cancelled'
