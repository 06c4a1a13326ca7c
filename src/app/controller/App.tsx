/*
 * Builds one app controller for a workspace, keeps its background followers running while the
 * component is mounted, and draws the screens from it. The brand state comes in through
 * followBrandState. Its arrival starts the opening of a draft and the idle loading of further
 * screens, and after a paint it mounts the runners. NeedyBrands hands its list back through
 * setNeedy, and the list travels on to the shell inside the brands given to AppScreens.
 */
import { Suspense, useEffect, useEffectEvent, useState } from 'react'
import type { ActiveWorkspace } from '../../clients/workspace-scope.ts'
import { afterPaint } from '../../kit/after-paint.ts'
import { LEGACY_WORKSPACE_ID } from '../../models/workspace/workspaces.ts'
import { lazyScreen, loadScreensWhenIdle } from '../navigation/lazy-screen.ts'
import { careForOpenDraft } from '../open-draft/care-for-open-draft.ts'
import { openDraftAtStart } from '../open-draft/open-draft-at-start.ts'
import { useAiConnectionEvents } from '../runners/ai-connection-events.ts'
import { usePublicationEvents } from '../runners/publication-events.ts'
import type { BrandNavigation } from '../shell/BrandSwitcher.tsx'
import { AppScreens } from './AppScreens.tsx'
import { useAppState } from './app-store.ts'
import { followBrandState } from './brand-state-loop.ts'
import { createApp } from './create-app.ts'
import { followCreation } from './follow-creation.ts'
import { useAssistantTools } from './use-assistant-tools.ts'
import { type RegisterBrandGuard, useBrandGuard } from './use-brand-guard.ts'
import { useDesktopEditorState } from './use-desktop-editor-state.ts'
import { usePageHistory, useScrollMemory } from './use-page-history.ts'

const { Screen: NeedyBrands } = lazyScreen(() => import('../runners/NeedyBrands.tsx'))
const { Screen: Runners } = lazyScreen(() => import('../runners/Runners.tsx'))

const MAIN_BRAND: ActiveWorkspace = { id: LEGACY_WORKSPACE_ID, name: '' }

interface AppProps {
  workspace?: ActiveWorkspace
  registerGuard?: RegisterBrandGuard
  /** Missing where the page shows one brand only. */
  brands?: BrandNavigation
  /** Called once the first page is on the screen: whatever it does without can load now. */
  onShown?: () => void
}

/** One brand's interface, from its opening to the switch to another brand. */
export function App({ workspace = MAIN_BRAND, registerGuard, brands, onShown }: AppProps) {
  // State keeps the first controller for the whole life of the component, so a changed workspace
  // prop alone does not build another; that takes a remount.
  const [app] = useState(() => createApp(workspace))
  const loaded = useAppState(app, ({ brandState }) => brandState !== null)

  const [shown, setShown] = useState(false)
  const [needy, setNeedy] = useState<readonly string[]>([])
  // As an effect event this sees the latest onShown without being a dependency, so a new callback
  // from the parent does not announce the page twice.
  const pageShown = useEffectEvent(() => {
    setShown(true)
    onShown?.()
  })

  useEffect(() => followBrandState(app), [app])
  // The dependency is the boolean, not the brand state itself, so later states do not open a draft
  // again. Writing is taken up only after the draft has been opened.
  useEffect(() => {
    if (!loaded) return
    void openDraftAtStart(app).then(app.commands.takeUpWriting)
    loadScreensWhenIdle()
  }, [app, loaded])
  // What afterPaint returns goes to React as the cleanup of the effect.
  useEffect(() => (loaded ? afterPaint(() => pageShown()) : undefined), [loaded])
  useEffect(() => careForOpenDraft(app), [app])
  useEffect(() => followCreation(app), [app])
  usePageHistory(app)
  useScrollMemory(app)
  useBrandGuard(app, registerGuard)
  useDesktopEditorState(app)
  useAssistantTools(app)
  useAiConnectionEvents()
  usePublicationEvents(app)

  return (
    <>
      <AppScreens app={app} workspace={workspace} brands={brands && { ...brands, needy }} />
      {shown && (
        <Suspense>
          <Runners app={app} />
          {brands && <NeedyBrands {...brands} onChange={setNeedy} />}
        </Suspense>
      )}
    </>
  )
}
