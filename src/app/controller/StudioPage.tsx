import { type AutosaveControl, autosaveStatus } from '../../clients/draft-autosave.ts'
import { StudioEditor } from '../navigation/pages.ts'
import { ComingPage } from '../pages/ComingPage.tsx'
import { useAppState } from './app-store.ts'
import type { AppController } from './app-types.ts'
import { changeDraft, hasUnsavedEdits } from './open-draft.ts'
import { useBrandFacts } from './use-brand-facts.ts'

/** The open draft in its editor. */
export function StudioPage({ app }: { app: AppController }) {
  const draft = useAppState(app, (state) => state.draft)
  const saving = useAppState(app, (state) => state.autosave)
  const dirty = useAppState(app, hasUnsavedEdits)
  const brand = useBrandFacts(app)
  const { commands, autosaver } = app
  if (draft.slides.length === 0) {
    return <ComingPage page="studio" onHome={() => commands.changePage('workspace')} />
  }
  const autosave: AutosaveControl = {
    status: autosaveStatus({ enabled: true, dirty, ...saving }),
    saveNow: autosaver.flush,
    flush: autosaver.flush,
  }
  return (
    <StudioEditor
      key={draft.editor.key}
      slides={draft.slides}
      setSlides={(next) =>
        changeDraft(app, draft.editor, ({ slides }) => ({
          slides: typeof next === 'function' ? next(slides) : next,
        }))
      }
      draftTitle={draft.draftTitle}
      theme={draft.theme}
      studioImage={draft.studioImage}
      brand={brand}
      autosave={autosave}
      onLibrary={commands.returnToList}
    />
  )
}
