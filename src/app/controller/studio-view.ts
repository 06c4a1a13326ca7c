import { useSyncExternalStore } from 'react'
import { studioScreen } from '../navigation/navigation-model.ts'
import { useAppState } from './app-store.ts'
import type { AppController, CreationState } from './app-types.ts'

/** What the page "studio" shows. Only the editor brings a header of its own. */
export function useStudioView(app: AppController): 'editor' | 'progress' | 'compare' | 'storyboard' {
  const creation = useAppState(app, (state) => state.creation)
  const { job, result, error } = useSyncExternalStore(app.creationJob.subscribe, app.creationJob.getState)
  if (creation.studioView === 'storyboard' && creation.storyboard) return 'storyboard'
  // After a reload only the service knows that it is one.
  const remix = creation.remix || Boolean(result?.remix)
  return studioScreen({ ...creation, remix, job, error })
}

/** Turns to the studio, with what it shows there. */
export function showStudio(app: AppController, change: Partial<CreationState>): void {
  app.update(({ creation }) => ({ creation: { ...creation, ...change } }))
  app.commands.changePage('studio', { keepEditor: true })
}
