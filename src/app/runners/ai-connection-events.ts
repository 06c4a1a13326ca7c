import { refreshAiSetup } from '../../clients/ai-setup.ts'
import { useChangesOf } from '../../clients/use-changes.ts'

/** A sign-in that was lost and a key that came or went, here or in another window, are known everywhere at once. */
export const useAiConnectionEvents = (): void => useChangesOf('ai-connection', () => void refreshAiSetup())
