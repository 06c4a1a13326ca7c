import { aiKeyStatus, useAiSetup } from '../../clients/ai-setup.ts'
import type { Recovery } from '../../models/ai/recovery.ts'
import { aiObstacle } from './ai-obstacle.ts'

const ANOTHER_AI: readonly Recovery[] = ['signin', 'key', 'connect']

/**
 * What still helps work that failed a while ago. Whoever has signed in since, or has another key, isn't asked for it
 * again: the work can go on.
 */
export function useOpenRecovery(
  recovery: Recovery | null | undefined,
  needs = { images: true },
): Recovery | null {
  const setup = useAiSetup()
  if (!recovery) return null
  const worksAgain = aiKeyStatus(setup, needs) === 'ready' && aiObstacle(setup, needs) === null
  return worksAgain && ANOTHER_AI.includes(recovery) ? null : recovery
}
