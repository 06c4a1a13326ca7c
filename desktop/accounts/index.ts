import { join } from 'node:path'
import { session } from 'electron'
import type { PartsContext } from '../compose.ts'
import { type AccountController, type AccountSetup, isPublishing } from '../parts.ts'
import { createAccountController } from './account-controller.ts'
import { hasSessionCookie, inspectAccount } from './account-inspection.ts'
import { createAccountRegistry } from './account-registry.ts'
import { createProfileViews, loadAccountPage } from './account-views.ts'
import { createGuidedSetup } from './guided-setup.ts'

export function createAccounts(context: PartsContext): {
  accounts: AccountController
  accountSetup: AccountSetup
} {
  const { settings, parts, main } = context
  const { window, appView, stack, tell } = main
  const registry = createAccountRegistry({
    filePath: join(settings.dataDir, 'account-profiles.json'),
    active: () => isPublishing(parts),
  })
  return {
    accounts: createAccountController({
      registry,
      views: createProfileViews({ window, appView, stack, parts }),
      inspect: inspectAccount,
      load: loadAccountPage,
      hasSession: (profile) => hasSessionCookie(profile, (partition) => session.fromPartition(partition)),
      setVisible: stack.setShownView,
      onPreflight: (snapshot) => tell('account-preflight', snapshot),
      now: Date.now,
    }),
    accountSetup: createGuidedSetup({ stack, parts, announce: () => tell('status') }),
  }
}
