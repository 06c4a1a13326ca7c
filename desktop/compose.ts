import { createAccounts } from './accounts/index.ts'
import type { Storage } from './files/storage.ts'
import { createPinterestPicker } from './pinterest/pinterest-picker.ts'
import type { MainWindow, Program } from './program.ts'
import { createPublishing } from './publisher/index.ts'
import { createResearch } from './research/research-engine.ts'
import { createResearchPlaces, createResearchSession } from './research/research-session.ts'
import { createStudioMetrics } from './results/index.ts'

/** What the parts that work in the window are given. */
export interface PartsContext extends Program {
  main: MainWindow
  researchStorage: Storage
  /** Reaches the research worker's routes of the service, and nothing else. */
  localFetch: typeof fetch
}

/**
 * Builds the parts that live in folders of their own, one line each: accounts and their set-up, composer preview,
 * native publisher, proofs, research, pictures. A part that needs another asks `parts` for it when the moment comes.
 */
export async function composeParts(context: PartsContext): Promise<void> {
  const { parts, main } = context
  const accounts = createAccounts(context)
  Object.assign(parts, accounts, createPublishing(context, accounts.accounts))
  parts.studioMetrics = createStudioMetrics(context)
  parts.selectResearchSession = createResearchSession(context)
  parts.research = createResearch(context)
  const placeOf = createResearchPlaces(context)
  parts.pictures = createPinterestPicker({
    owner: main.window,
    // Of several accounts, none may be chosen yet.
    partition: (workspaceId) => placeOf({ workspaceId }).catch(main.stack.researchPartition),
  })
}
