import { runsInDesktop } from '../../clients/desktop-bridge.ts'
import { withEnglishOfData } from '../../clients/load-english.ts'
import { hasOpened, routeOf } from '../../clients/page-history.ts'
import { wishFor } from '../../clients/page-wishes.ts'
import { readWorkspaceView } from '../../clients/workspace-scope.ts'
import { isPageId, type PageId } from '../../models/navigation/app-pages.ts'
import { type LazyScreen, lazyScreen } from './lazy-screen.ts'

/** The screens of the pages, one line each. */
const SCREENS = {
  workspace: lazyScreen(() => import('../../screens/home/HomeView.tsx')),
  studio: lazyScreen(() => import('../controller/StudioPage.tsx')),
  library: lazyScreen(() => withEnglishOfData(import('../../screens/posts/ContentHub.tsx'))),
  resources: lazyScreen(() => import('../../screens/templates/ResourceLibrary.tsx')),
  discover: lazyScreen(() => import('../pages/DiscoverPage.tsx')),
  plan: lazyScreen(() => withEnglishOfData(import('../../screens/plan/PlanView.tsx'))),
  results: lazyScreen(() => import('../../screens/results/ResultsView.tsx')),
  settings: lazyScreen(() => import('../../screens/settings/SettingsPage.tsx')),
  help: lazyScreen(() => import('../../screens/help/HelpCenter.tsx')),
}

const loadable: Partial<Record<PageId, Pick<LazyScreen<never>, 'load'>>> = {
  ...SCREENS,
  'published-library': SCREENS.library,
}

export const HomeView = SCREENS.workspace.Screen
export const StudioPage = SCREENS.studio.Screen
export const ContentHub = SCREENS.library.Screen
export const ResourceLibrary = SCREENS.resources.Screen
export const DiscoverPage = SCREENS.discover.Screen
export const PlanView = SCREENS.plan.Screen
export const ResultsView = SCREENS.results.Screen
export const SettingsPage = SCREENS.settings.Screen
export const HelpCenter = SCREENS.help.Screen

/** One publication, over whichever page it was opened from. */
export const { Screen: PublicationResult } = lazyScreen(() =>
  withEnglishOfData(import('../../features/publications/PublicationResultDialog.tsx')),
)

// What the studio shows in the editor's place.
export const { Screen: AdaptationProgress } = lazyScreen(
  () => import('../../screens/create/AdaptationProgress.tsx'),
)
export const { Screen: RemixCompare } = lazyScreen(() => import('../../screens/remix/RemixCompare.tsx'))
export const { Screen: StoryboardView } = lazyScreen(
  () => import('../../screens/storyboard/StoryboardView.tsx'),
)

export const { Screen: StoryboardResumeBanner } = lazyScreen(
  () => import('../../screens/storyboard/StoryboardResumeBanner.tsx'),
)

/** Turns any requested or remembered page name into a page. */
export function normalizePage(name: unknown): PageId {
  if (name === 'video') return 'studio'
  if (name === 'strategy') return 'published-library'
  if (name === 'automations') return 'plan'
  return isPageId(name) ? name : 'workspace'
}

/** A window that is loaded again goes on with the video. */
export function startsWithVideo(): boolean {
  return !hasOpened() && routeOf(location.hash) === 'video'
}

/** Where a brand opens: a window that was just loaded follows its address, another brand its last page there. */
export function startPage(workspaceId: string): PageId {
  const addressed = hasOpened() ? '' : routeOf(location.hash)
  // The desktop program always loads its window with the first page, also after that has crashed.
  const isWish = addressed !== 'workspace' || !runsInDesktop()
  const page = (isWish && addressed) || readWorkspaceView(workspaceId).page
  if (page === 'automations') wishFor('plan', { show: 'automations' })
  return normalizePage(page)
}

const LONGEST_WAIT_MS = 2000

/** Ends when the page can show at once, or when that takes too long to wait for. */
export async function loadPage(page: PageId): Promise<void> {
  const tooLong = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS))
  // Whoever shows the page learns of a failure.
  await Promise.race([loadable[page]?.load().catch(() => {}), tooLong])
}
