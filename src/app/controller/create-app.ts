/*
 * Ties one workspace's store to its groups of commands, which all receive the same app object and
 * so share its state and can call one another through app.commands.
 */
import type { ActiveWorkspace } from '../../clients/workspace-scope.ts'
import { createDraftCommands } from '../open-draft/draft-commands.ts'
import { createSavingCommands } from '../open-draft/saving-commands.ts'
import { createAppStore } from './app-store.ts'
import type { AppController } from './app-types.ts'
import { createBrandCommands } from './brand-commands.ts'
import { createExportCommands } from './export-commands.ts'
import { createLateCommands } from './late-commands.ts'
import { createMessageCommands } from './message-commands.ts'
import { createNavigationCommands } from './navigation-commands.ts'
import { createTextCommands } from './text-commands.ts'

/** Builds the controller of one brand: its state and, one line per topic, the commands that change it. */
export function createApp(workspace: ActiveWorkspace): AppController {
  const app = createAppStore(workspace)
  // Filled in place, not replaced, since a group may hold on to this object while it is built, as
  // createCreationCommands does. Every factory runs before anything is copied, so none may call
  // another group's command yet; for a repeated name, the later group wins.
  Object.assign(
    app.commands,
    createMessageCommands(app),
    createBrandCommands(app),
    createNavigationCommands(app),
    createSavingCommands(app),
    createDraftCommands(app),
    createTextCommands(app),
    createLateCommands(app),
    createExportCommands(app),
  )
  return app
}
