import { type ComponentType, lazy } from 'react'
import { routeOf } from '../../clients/page-history.ts'
import { readWorkspaceView } from '../../clients/workspace-scope.ts'
import { isPageId, type PageId } from '../../models/navigation/app-pages.ts'
import { LEGACY_WORKSPACE_ID } from '../../models/workspace/workspaces.ts'

type Screen<Props> = () => Promise<{ default: ComponentType<Props> }>

/**
 * The screens, one line each. They load when they are first shown, or a little earlier through `prefetchPage`.
 * A page without a line here shows that it is still to come.
 */
const SCREENS = {
  workspace: () => import('../../screens/home/HomeView.tsx'),
  studio: () => import('../../screens/studio/StudioEditor.tsx'),
  library: () => import('../../screens/posts/ContentHub.tsx'),
} satisfies Partial<Record<PageId, Screen<never>>>

const loaders: Partial<Record<PageId, Screen<never>>> = SCREENS

export const HomeView = lazy(SCREENS.workspace)
export const StudioEditor = lazy(SCREENS.studio)
export const ContentHub = lazy(SCREENS.library)

/** Turns any requested or remembered page name into a page. */
export function normalizePage(name: unknown): PageId {
  if (name === 'video') return 'studio'
  if (name === 'strategy') return 'published-library'
  if (name === 'automations') {
    try {
      // The plan screen opens at its automations.
      sessionStorage.setItem('radarez:plan-focus', 'automations')
    } catch {
      // It then opens at its start.
    }
    return 'plan'
  }
  return isPageId(name) ? name : 'workspace'
}

/** Where a brand opens: its last page in this window; the first brand also follows the address. */
export function startPage(workspaceId: string): PageId {
  const remembered = readWorkspaceView(workspaceId).page
  const addressed = workspaceId === LEGACY_WORKSPACE_ID ? routeOf(location.hash) : ''
  return normalizePage(remembered || addressed)
}

/** Starts loading a page's screen; should that fail, the page tries again when it is shown. */
export function prefetchPage(page: PageId): void {
  loaders[page]?.().catch(() => {})
}
