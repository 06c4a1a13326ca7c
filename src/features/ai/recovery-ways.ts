import { desktopBridge, runsOnPhone } from '../../clients/desktop-bridge.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import type { Recovery } from '../../models/ai/recovery.ts'

export interface RecoveryWays {
  recovery?: Recovery | null
  /** Of the template, to load it in the research browser. */
  address?: string
  /** Without it there is no button for another try. */
  onRetry?: () => void
}

const settings = (section: 'ai' | 'about') => () => {
  location.hash = `settings?section=${section}`
}

/** What a phone says in the place of a way out that only its computer has; German. */
export const wayElsewhere = (recovery?: Recovery | null): string =>
  runsOnPhone() && /^(signin|key|connect|settings)$/.test(recovery ?? '')
    ? 'Die KI richtest du in Radarez auf deinem Mac ein.'
    : ''

/** The one way out of a failure, unless there is none from here. */
export function recoveryWay({ recovery, address, onRetry }: RecoveryWays): (() => void) | null {
  switch (recovery) {
    case 'signin':
    case 'key':
    case 'connect':
    case 'settings':
      // A phone shows who does what, and may change none of it.
      return runsOnPhone() ? null : settings('ai')
    case 'update':
      return runsOnPhone() ? null : settings('about')
    case 'template': {
      const openBrowser = desktopBridge()?.openBrowser
      if (!openBrowser || !address) return null
      return () => void openBrowser(address, { workspaceId: activeWorkspaceId() }).catch(() => {})
    }
    case 'wait':
    case 'retry':
    case 'topic':
    case 'unlock':
      return onRetry ?? null
    default:
      return null
  }
}
