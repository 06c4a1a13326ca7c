import { aiKeyStatus, refreshAiSetup } from '../../clients/ai-setup.ts'
import { openSetup } from '../../clients/setup-marks.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { showToast } from '../../kit/toast-stack.ts'

/** Whether an AI action can start; else the setup opens where the sign-in or key is missing. */
export function aiIsReady({ images = false, brand = activeWorkspaceId() } = {}): boolean {
  // Of a brand that was left since, the service says what it lacks.
  if (brand !== activeWorkspaceId()) return true
  const status = aiKeyStatus(undefined, { images })
  if (status === 'ready' || status === 'unknown') return true
  // Another window, or a phone, may have seen to it since: the next try knows.
  void refreshAiSetup()
  const missing =
    images && aiKeyStatus() === 'ready'
      ? 'Nimm Fotos, melde dich mit ChatGPT an oder verbinde einen API-Key von OpenAI.'
      : 'Melde dich mit ChatGPT an oder füge einen API-Key hinzu. Bearbeiten und Export gehen auch ohne KI.'
  showToast({
    id: 'ai-setup',
    message: status === 'missing' ? missing : 'Dein API-Key ist gerade nicht lesbar.',
    tone: 'warn',
  })
  openSetup('ai')
  return false
}
