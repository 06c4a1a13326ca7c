import { useSyncExternalStore } from 'react'
import { shownStoryboard } from '../../clients/shown-storyboard.ts'
import { activeWorkspaceId } from '../../clients/workspace-scope.ts'
import { studioScreen } from '../navigation/navigation-model.ts'
import { useAppState } from './app-store.ts'
import type { AppController, CreationState } from './app-types.ts'

type StudioView = 'editor' | 'progress' | 'compare' | 'storyboard'

/** What the page "studio" shows. Only the editor brings a header of its own. */
export function useStudioView(app: AppController): StudioView {
  const creation = useAppState(app, (state) => state.creation)
  return viewOf(creation, useSyncExternalStore(app.creationJob.subscribe, app.creationJob.getState))
}

/** Its progress, or its comparison, takes the place of the editor. */
export function isCreationWatched(app: AppController): boolean {
  return ['progress', 'compare'].includes(viewOf(app.get().creation, app.creationJob.getState()))
}

/** The creation that is compared with its original on the screen. */
export function shownComparison(app: AppController): string | null {
  const { page, creation } = app.get()
  const task = app.creationJob.getState()
  return page === 'studio' && viewOf(creation, task) === 'compare' ? (task.job?.id ?? null) : null
}

function viewOf(
  creation: CreationState,
  { job, result, error }: ReturnType<AppController['creationJob']['getState']>,
): StudioView {
  if (creation.studioView === 'storyboard' && creation.storyboard) return 'storyboard'
  // After a reload only the service knows that it is one.
  const remix = creation.remix || Boolean(result?.remix)
  return studioScreen({ ...creation, remix, job, error })
}

let wanted = { id: '' }

/** Of several slideshows, creations and storyboards opened quickly, the last shows. Answers whether this one still is that. */
export function wantToSee(id: string): () => boolean {
  const wish = { id }
  wanted = wish
  return () => wanted === wish
}

export const isWantedLast = (id: string): boolean => wanted.id === id

/** The storyboard on the screen, or the one that its person comes back to. None while it is first planned. */
export function planInView({ studioView, storyboard }: CreationState): string | undefined {
  if (studioView !== 'storyboard' || !storyboard) return undefined
  return shownStoryboard() ?? storyboard.record?.id
}

/** Turns to the studio, with what it shows there. */
export function showStudio(app: AppController, change: Partial<CreationState>): void {
  app.update(({ creation }) => ({ creation: { ...creation, ...change } }))
  app.commands.changePage('studio', { keepEditor: true })
}

/** Answers whether its person is still where they asked. Whoever went elsewhere meanwhile stays there. */
export function watchPage(app: AppController): () => boolean {
  const { page } = app.get()
  return () => app.get().page === page && app.workspace.id === activeWorkspaceId()
}
