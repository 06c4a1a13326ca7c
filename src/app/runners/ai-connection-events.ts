import { refreshAiSetup } from '../../clients/ai-setup.ts'
import { useChangesOf } from '../../clients/use-changes.ts'

/** Connections, and who does which tasks. A brand without a choice of its own follows the first one. */
const KINDS = ['ai-connection', 'workspace-ai', 'settings']

/** What was lost, came, went or was chosen, here or in another window, is known everywhere at once. */
export const useAiConnectionEvents = (): void => useChangesOf(KINDS, () => void refreshAiSetup())
