import { aiKeyStatus, currentSetup, refreshAiSetup } from '../../clients/ai-setup.ts'
import { openSetup } from '../../clients/setup-marks.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { showToast } from '../../kit/toast-stack.ts'
import { loadedAhead } from '../navigation/lazy-screen.ts'

const obstacles = loadedAhead(() => import('../../features/ai/ai-obstacle.ts'))

/** Whether an AI action can start; else the setup opens where the sign-in or key is missing. */
export function aiIsReady({ images = false, brand = activeWorkspaceId() } = {}): boolean {
  // Of a brand that was left since, the service says what it lacks.
  if (brand !== activeWorkspaceId()) return true
  const status = aiKeyStatus(undefined, { images })
  if (status === 'ready' || status === 'unknown') return true
  const setup = currentSetup()
  void obstacles().then(({ aiObstacle, OBSTACLE_TEXTS }) => {
    const { title, text } = OBSTACLE_TEXTS[aiObstacle(setup, { images }) ?? 'missing']
    showToast({ id: 'ai-setup', message: text || title, tone: 'warn' })
  })
  // Another window, or a phone, may have seen to it since: the next try knows.
  void refreshAiSetup()
  openSetup('ai')
  return false
}
