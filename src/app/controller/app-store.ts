import { useSyncExternalStore } from 'react'
import { createJobFollower } from '../../clients/local-jobs.ts'
import type { ActiveWorkspace } from '../../clients/workspace-scope.ts'
import { readWorkspaceView, requestId } from '../../clients/workspace-scope.ts'
import type { ResearchFilters } from '../../features/frame/screen-props.ts'
import { isRecord } from '../../models/core/json.ts'
import { clamp } from '../../models/core/numbers.ts'
import { DEFAULT_CREATOR_FORMAT } from '../../models/creator/creator-formats.ts'
import { normalizeCreatorOptions } from '../../models/creator/creator-looks.ts'
import { normalizeTemplateReference } from '../../models/drafts/template-reference.ts'
import { startPage } from '../navigation/pages.ts'
import type { AppCommands, AppController, AppState, OpenDraft } from './app-types.ts'

const DEFAULT_FILTERS: ResearchFilters = { minShare: 50, minViews: 50_000, windowDays: 0, target: 50 }

/** The one home of a brand's state while the brand is open. The commands are added by topic. */
export function createAppStore(workspace: ActiveWorkspace): AppController {
  const listeners = new Set<() => void>()
  let state = initialState(workspace.id)

  return {
    workspace,
    get: () => state,
    update(change) {
      const patch = typeof change === 'function' ? change(state) : change
      const changed = (Object.keys(patch) as (keyof AppState)[]).some(
        (key) => !Object.is(patch[key], state[key]),
      )
      if (!changed) return
      state = { ...state, ...patch }
      for (const listener of [...listeners]) listener()
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    creationJob: createJobFollower('public-adapt'),
    // Filled by `createApp` before anyone can call a command.
    commands: {} as AppCommands,
  }
}

function initialState(workspaceId: string): AppState {
  const view = readWorkspaceView(workspaceId)
  return {
    brandState: null,
    brandForm: null,
    ready: false,
    page: startPage(workspaceId),
    publicationId: null,
    returnPage: 'workspace',
    videoOpen: false,
    brandSheetOpen: false,
    scrollTo: 0,
    error: '',
    busy: false,
    keyword: view.keyword ?? '',
    filters: { ...DEFAULT_FILTERS, ...view.filters },
    creatorSearch: '',
    creatorStatus: 'all',
    creatorSort: 'views',
    dialog: { kind: 'none' },
    draft: emptyDraft(view.brief),
    creation: { studioView: 'editor', creating: false, remix: false, source: null, storyboard: null },
  }
}

/** An editor without slides; a brief that was left unfinished comes back. */
export function emptyDraft(brief: unknown = null): OpenDraft {
  const saved = isRecord(brief) ? brief : {}
  const slideCount = Number(saved.slideCount)
  return {
    editorKey: requestId(),
    draftId: null,
    draftTitle: '',
    topic: String(saved.topic ?? ''),
    format: String(saved.format || DEFAULT_CREATOR_FORMAT),
    creatorOptions: normalizeCreatorOptions(saved.creatorOptions),
    template: normalizeTemplateReference(saved.template),
    ideaSlideCount: slideCount ? clamp(Math.round(slideCount), 2, 35) : 6,
    hookStyle: null,
    theme: 'paper',
    slides: [],
    slideIndex: 0,
    caption: '',
    studioImage: '',
    musicMood: '',
    carouselLexicon: null,
    source: null,
    sourceImageRights: false,
    videoMusicSelection: null,
    ai: true,
    generateImages: true,
    step: 'design',
    briefTouched: isRecord(brief),
    draftLanguage: null,
    runLanguage: null,
    pendingTranslation: null,
    translation: { status: 'idle' },
    planAt: null,
    openPublication: false,
    pendingTrash: null,
    studioBusy: false,
    exporting: false,
  }
}

/** One fact of the state; the component draws again only when that fact is another. */
export function useAppState<Fact>(app: AppController, select: (state: AppState) => Fact): Fact {
  return useSyncExternalStore(app.subscribe, () => select(app.get()))
}
