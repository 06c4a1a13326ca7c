import { aiKeyStatus, currentSetup, refreshAiSetup } from '../../clients/ai-setup.ts'
import { openSetup } from '../../clients/setup-marks.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { aiObstacle, OBSTACLE_TEXTS } from '../../features/ai/ai-obstacle.ts'
import { showToast } from '../../kit/toast-stack.ts'

/** Whether an AI action can start; else the setup opens where the sign-in or key is missing. */
export function aiIsReady({ images = false, brand = activeWorkspaceId() } = {}): boolean {
  // Of a brand that was left since, the service says what it lacks.
  if (brand !== activeWorkspaceId()) return true
  const status = aiKeyStatus(undefined, { images })
  if (status === 'ready' || status === 'unknown') return true
  // Another window, or a phone, may have seen to it since: the next try knows.
  void refreshAiSetup()
  const { title, text } = OBSTACLE_TEXTS[aiObstacle(currentSetup(), { images }) ?? 'missing']
  showToast({ id: 'ai-setup', message: text || title, tone: 'warn' })
  openSetup('ai')
  return false
}
