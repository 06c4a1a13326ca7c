import { useSyncExternalStore } from 'react'
import { createAutosaver } from '../../clients/draft-autosave.ts'
import { createJobFollower } from '../../clients/local-jobs.ts'
import { hasOpened, postOfEntry } from '../../clients/page-history.ts'
import { type ActiveWorkspace, readWorkspaceView, requestId } from '../../clients/workspace-scope.ts'
import type { ResearchFilters } from '../../features/frame/screen-props.ts'
import { AppError } from '../../models/core/app-error.ts'
import { isRecord, recordOf } from '../../models/core/json.ts'
import { textForm } from '../../models/core/text.ts'
import { DEFAULT_CREATOR_FORMAT, wishedSlideCount } from '../../models/creator/creation-wishes.ts'
import { normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { normalizeTemplateReference } from '../../models/drafts/template-reference.ts'
import { createEditorContext } from '../../models/editor/slide-operations.ts'
import { normalizeContentLanguage } from '../../models/language/content-language.ts'
import { startPage, startsWithVideo } from '../navigation/pages.ts'
import type { AppCommands, AppController, AppState, OpenDraft } from './app-types.ts'

const DEFAULT_FILTERS: ResearchFilters = { minShare: 50, minViews: 50_000, windowDays: 0, target: 50 }

/** The one home of a brand's state while the brand is open. The commands are added by topic. */
export function createAppStore(workspace: ActiveWorkspace): AppController {
  const listeners = new Set<() => void>()
  let state = initialState(workspace.id)
  // Filled by `createApp` before anyone can call a command.
  const commands = {} as AppCommands

  function update(change: Partial<AppState> | ((state: AppState) => Partial<AppState>)): void {
    const patch = typeof change === 'function' ? change(state) : change
    const changed = (Object.keys(patch) as (keyof AppState)[]).some(
      (key) => !Object.is(patch[key], state[key]),
    )
    if (!changed) return
    state = { ...state, ...patch }
    for (const listener of [...listeners]) listener()
  }

  let refusal = ''
  /** A service that is away takes the edits later; one that refuses them has a reason to tell until it takes them. */
  async function saveOrTell(): Promise<void> {
    try {
      await commands.saveDraft()
    } catch (error) {
      if (error instanceof AppError && error.status) {
        commands.fail(error)
        refusal = state.error
      }
      throw error
    }
    if (refusal && refusal === state.error) commands.clearError()
    refusal = ''
  }

  return {
    workspace,
    get: () => state,
    update,
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    creationJob: createJobFollower('public-adapt'),
    autosaver: createAutosaver({
      save: saveOrTell,
      onState: (autosave) => update({ autosave }),
    }),
    commands,
  }
}

function initialState(workspaceId: string): AppState {
  const view = readWorkspaceView(workspaceId)
  const page = startPage(workspaceId)
  const brief = emptyDraft({ brief: view.brief })
  // Nobody sees a brief before the slideshow or the own version that was open.
  const isBriefShown = brief.briefTouched && view.storyboard?.kind !== 'remix'
  const draft = { ...brief, loading: page === 'studio' && !isBriefShown }
  return {
    brandState: null,
    brandForm: null,
    ready: false,
    page,
    publicationId: hasOpened() ? null : postOfEntry(workspaceId),
    returnPage: 'workspace',
    videoOpen: startsWithVideo(),
    brandSheetOpen: false,
    scrollTo: { top: 0 },
    error: '',
    busy: false,
    keyword: view.keyword ?? '',
    filters: { ...DEFAULT_FILTERS, ...view.filters },
    creatorSearch: '',
    dialog: { kind: 'none' },
    draft,
    autosave: { saving: false, failed: false },
    pendingTrash: null,
    creation: {
      studioView: 'editor',
      creating: false,
      remix: false,
      source: null,
      storyboard: null,
      // A brief that was left unfinished is no place for the slideshow of another one.
      editor: draft.briefTouched ? createEditorContext() : draft.editor,
    },
  }
}

interface NewEditor {
  draftId?: string | null
  /** A brief that was left unfinished. */
  brief?: unknown
}

/** An editor without slides. */
export function emptyDraft({ draftId = null, brief }: NewEditor = {}): OpenDraft {
  const saved = recordOf(brief)
  return {
    // A new draft has its id before it is saved: a save whose answer was lost is repeated, not doubled.
    editor: createEditorContext(draftId ?? requestId()),
    loading: false,
    draftId,
    savedSignature: null,
    stored: null,
    coverBefore: '',
    unanswered: [],
    saving: 0,
    uploading: 0,
    draftTitle: '',
    topic: String(saved.topic ?? ''),
    standInTopic: '',
    format: String(saved.format || DEFAULT_CREATOR_FORMAT),
    creatorOptions: normalizeCreatorOptions(saved.creatorOptions),
    template: normalizeTemplateReference(saved.template),
    ideaSlideCount: wishedSlideCount(saved.ideaSlideCount ?? saved.slideCount),
    hookStyle: textForm(saved.hookStyle) || null,
    theme: 'paper',
    brand: '',
    slides: [],
    slideIndex: 0,
    caption: '',
    studioImage: '',
    musicMood: '',
    carouselLexicon: null,
    source: null,
    sourceImageRights: false,
    videoMusicSelection: null,
    ai: saved.ai !== false,
    generateImages: saved.generateImages !== false,
    step: 'design',
    briefTouched: isRecord(brief),
    draftLanguage: null,
    runLanguage: normalizeContentLanguage(saved.runLanguage),
    pendingTranslation: null,
    translation: { status: 'idle' },
    studioBusy: false,
    exporting: false,
  }
}

/** One fact of the state; the component draws again only when that fact is another. */
export function useAppState<Fact>(app: AppController, select: (state: AppState) => Fact): Fact {
  return useSyncExternalStore(app.subscribe, () => select(app.get()))
}
