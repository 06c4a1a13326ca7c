import { join } from 'node:path'
import { session, type WebContentsView } from 'electron'
import { withinTime } from '../bounded.ts'
import type { PartsContext } from '../compose.ts'
import { type AccountController, type AccountSetup, isPublishing } from '../parts.ts'
import { loadUntilDomReady } from '../window/page-tools.ts'
import { createAccountController } from './account-controller.ts'
import { hasSessionCookie, inspectAccount } from './account-inspection.ts'
import { createAccountRegistry } from './account-registry.ts'
import { createAccountPages } from './account-views.ts'
import { createGuidedSetup } from './guided-setup.ts'
import { NOT_BUILT } from './identity-wait.ts'

const LOAD_LIMIT_MS = 30_000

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
  const pages = createAccountPages({ window, appView, stack, parts })
  return {
    accounts: createAccountController({
      ...pages,
      registry,
      pages,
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

/** A page that moves on by itself while it loads has not failed. */
async function loadAccountPage(view: WebContentsView, address: string): Promise<void> {
  try {
    await withinTime(loadUntilDomReady(view, address), LOAD_LIMIT_MS, NOT_BUILT)
  } catch (error) {
    if ((error as { code?: string }).code !== 'ERR_ABORTED') throw error
  }
}
