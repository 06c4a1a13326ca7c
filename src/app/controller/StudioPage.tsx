/*
 * Shows one of four studio views, as useStudioView decides from the controller, and scrolls to the
 * top when the view changes. The storyboard and the two job views are fed from the creation state,
 * the latter also from the creation job, which is an external store of its own. OpenEditor joins
 * the open draft, setters bound to its editor, and the commands into the props of StudioEditor.
 * Keys decide throughout when a view starts over and when it keeps what it holds.
 */
import { Suspense, useLayoutEffect, useMemo, useRef, useSyncExternalStore } from 'react'
import { autosaveStatus } from '../../clients/draft-autosave.ts'
import { isSnapshot } from '../../clients/state-reader.ts'
import { type LocalJobTask, localJobTask } from '../../clients/use-local-job.ts'
import { MissingPictures } from '../../features/creation/MissingPictures.tsx'
import { TranslationNotice } from '../../features/drafts/TranslationNotice.tsx'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import type { JsonRecord } from '../../models/core/json.ts'
import { isUntranslated } from '../../models/language/detect-language.ts'
import type { PublicStoryboard } from '../../models/storyboard/storyboard-cards.ts'
import StudioEditor from '../../screens/studio/StudioEditor.tsx'
import {
  AdaptationProgress,
  RemixCompare,
  StoryboardResumeBanner,
  StoryboardView,
} from '../navigation/pages.ts'
import { createDraftSetters } from '../open-draft/draft-setters.ts'
import { answerSlide, answerSlides } from '../open-draft/late-answer.ts'
import { askedTopic, hasUnsavedEdits, savedTitle } from '../open-draft/open-draft.ts'
import { PageLoading } from '../pages/PageLoading.tsx'
import { useAppState } from './app-store.ts'
import type { AppController, StoryboardScreen } from './app-types.ts'
import { useStudioView } from './studio-view.ts'
import { useBrandFacts } from './use-brand-facts.ts'
import { useBrandPart } from './use-brand-part.ts'

/**
 * One shared array, so the editor gets the same reference on each render while the vault has not
 * arrived.
 */
const NO_ASSETS: JsonRecord[] = []

/** Before it is planned, nothing but what is asked for tells it from another one. */
const nameOf = ({ record, kind, brief, options }: StoryboardScreen): string =>
  record?.id ?? JSON.stringify([kind, brief, options])

/** Whoever looks elsewhere comes back to what was planned and written, not to where it began. */
function keepForReturn(app: AppController, left: StoryboardScreen | null, record: PublicStoryboard): void {
  // The check runs against the state at the time of the update, since the creation may have moved
  // on after the screen was left. The record is stored if the storyboard is still the very object
  // that was left, or if it holds the same plan at an earlier updatedAt. A second, later save
  // passes only by the second rule, because the first one replaced the object. A different plan,
  // or an equal updatedAt on a replaced object, returns {} and changes nothing.
  app.update(({ creation }) => {
    const { storyboard } = creation
    const known = storyboard?.record
    // What was typed last is stored only after its screen has gone.
    const isNewer = known?.id === record.id && known.updatedAt < record.updatedAt
    if (!storyboard || !(storyboard === left || isNewer)) return {}
    return { creation: { ...creation, storyboard: { ...storyboard, record, brief: record.brief } } }
  })
}

/** The editor, a running creation, a remix beside its source, or a storyboard. */
export default function StudioPage({ app }: { app: AppController }) {
  const view = useStudioView(app)
  const creation = useAppState(app, (state) => state.creation)
  const task = useFollowedCreation(app)
  const { commands } = app
  useTopOfEach(view)
  switch (view) {
    case 'editor':
      return <OpenEditor app={app} />
    case 'storyboard':
      // The key is the record's id or, before there is one, the request as JSON. Two requests that
      // differ only in their options therefore get separate screens, and the initial values are
      // read afresh for each.
      return (
        creation.storyboard && (
          <StoryboardView
            key={nameOf(creation.storyboard)}
            kind={creation.storyboard.kind}
            initialBrief={creation.storyboard.brief}
            initialRecord={creation.storyboard.record}
            options={creation.storyboard.options}
            source={creation.storyboard.source}
            onLeave={(record) => keepForReturn(app, creation.storyboard, record)}
            onBuild={commands.buildStoryboard}
            onOpenBuilt={commands.openBuiltStoryboard}
            onCapture={commands.captureOriginals}
            onBack={commands.leaveStoryboard}
          />
        )
      )
    case 'compare':
      // Keyed by the job, so a new job starts with a fresh view and inherits nothing from the one
      // before.
      return (
        <RemixCompare
          key={task.job?.id}
          task={task}
          source={creation.source}
          notify={commands.notify}
          onRetry={() => void commands.retryCreation()}
          onBack={commands.returnToList}
          onOpenDraft={(draft) => void commands.openDraft(draft)}
        />
      )
    // Here the finished draft is opened by its id, while the comparison hands over the draft
    // itself.
    case 'progress':
      return (
        <AdaptationProgress
          key={task.job?.id}
          task={task}
          source={creation.source}
          onRetry={() => void commands.retryCreation()}
          onBack={commands.returnToList}
          onNewSlideshow={() => void commands.createPost()}
          onOpenDraft={({ id }) => void commands.openDraftById(id)}
        />
      )
  }
}

/** They follow each other on one page, and whoever scrolled through a storyboard sees the next from its top. */
function useTopOfEach(view: ReturnType<typeof useStudioView>): void {
  // Starting with the current view means that the first mount does not scroll, so a position
  // restored on the way in is left alone.
  const shown = useRef(view)
  useLayoutEffect(() => {
    if (shown.current === view) return
    shown.current = view
    // This runs in a layout effect, before the browser paints, so the new view is not seen at the
    // old position first. 'instant' overrides any smooth scrolling set in the styles.
    window.scrollTo({ top: 0, behavior: 'instant' })
  }, [view])
}

function useFollowedCreation({ creationJob }: AppController): LocalJobTask {
  // Both functions are handed over detached from creationJob, so they must work without it as
  // their "this". getState must also return the same value until something changes, or React would
  // render again and again.
  const state = useSyncExternalStore(creationJob.subscribe, creationJob.getState)
  return localJobTask(creationJob, state)
}

function OpenEditor({ app }: { app: AppController }) {
  const draft = useAppState(app, (state) => state.draft)
  const dirty = useAppState(app, hasUnsavedEdits)
  const autosave = useAppState(app, (state) => state.autosave)
  const busy = useAppState(app, (state) => state.busy)
  const videoOpen = useAppState(app, (state) => state.videoOpen)
  const cloud = useAppState(app, (state) => isSnapshot(state.brandState))
  const vault = useBrandPart(app, 'vault') ?? NO_ASSETS
  // This comes from the job store and not from the app state, so it needs a subscription of its
  // own. It marks image generation as busy and hides the resume banner.
  const { submitting } = useSyncExternalStore(app.creationJob.subscribe, app.creationJob.getState)
  const facts = useBrandFacts(app)
  const { editor } = draft
  // The setters and answer functions are bound to this editor and are rebuilt only when it or the
  // app changes. An answer that comes late thus still carries the editor it was asked from, even
  // if another draft is open by then.
  const setters = useMemo(
    () =>
      ({
        ...createDraftSetters(app, editor),
        answerSlides: (change, options) => answerSlides(app, editor, change, options),
        answerSlide: (asked, change) => answerSlide(app, editor, asked, change),
      }) satisfies Partial<StudioEditorProps>,
    [app, editor],
  )

  const { commands, autosaver } = app
  // Autosave needs slides, a step past the brief and a brand state that is no snapshot. Three
  // slides on the step 'brief' give false, and the same three on a later step give true unless
  // cloud is set.
  const enabled = draft.slides.length > 0 && draft.step !== 'brief' && !cloud
  // This has to stay below the hooks, since loading switches on and off while the component is
  // mounted.
  if (draft.loading) return <PageLoading form="slide" />
  // The order of the props matters: the setters override fields of the same name in the draft, and
  // the props after them override both, as with topic and brand. A new editor.key discards the
  // editor's inner state. The resume banner appears only on a brief without slides while nothing
  // is being submitted; the translation and picture notices need a draft that has an id.
  return (
    <StudioEditor
      key={editor.key}
      {...draft}
      {...setters}
      savedTitle={savedTitle(draft)}
      topic={draft.step === 'brief' ? askedTopic(draft) : draft.topic}
      // Slides keep the name that they were made under; what the brief asks for is for the brand as it is called now.
      brand={draft.step === 'brief' ? facts : { ...facts, brand: draft.brand || facts.brand }}
      cloud={cloud}
      dirty={dirty}
      busy={busy}
      vault={vault}
      videoOpen={videoOpen}
      onOpenVideo={commands.openVideo}
      onCloseVideo={commands.closeVideo}
      onResources={() => commands.changePage('resources')}
      onDrafts={() => commands.openDialog({ kind: 'drafts' })}
      onLibrary={commands.returnToList}
      onDiscover={() => commands.changePage('discover')}
      onTemplateDraft={commands.openTemplateDraft}
      onKeptIdea={(idea) => void commands.createPost(idea)}
      onApplyTemplate={commands.applyTemplate}
      onStopWriting={commands.stopWriting}
      onCreateImages={commands.startCreation}
      imageGenerationBusy={submitting}
      generate={commands.generate}
      textsUnderWay={commands.textsUnderWay}
      writeAside={commands.writeAside}
      saveDraft={commands.saveDraft}
      exportSlides={commands.exportSlides}
      uploadImage={commands.uploadImage}
      autosave={{
        status: autosaveStatus({ enabled, dirty, ...autosave }),
        saveNow: autosaver.flush,
        flush: autosaver.flush,
      }}
      createNotice={
        draft.step === 'brief' &&
        draft.slides.length === 0 &&
        !submitting && (
          <Suspense>
            <StoryboardResumeBanner
              onOpen={(storyboard) => void commands.resumeStoryboard(storyboard)}
              onTakeUp={({ wish, replaces }) => void commands.takeUpPlan(wish, replaces)}
            />
          </Suspense>
        )
      }
      notices={
        draft.draftId && (
          <>
            {draft.pendingTranslation && isUntranslated(draft) && (
              <TranslationNotice
                {...draft.pendingTranslation}
                state={draft.translation}
                disabled={cloud}
                onTranslate={() => void commands.translateDraft()}
              />
            )}
            <MissingPictures
              key={draft.draftId}
              draftId={draft.draftId}
              slides={draft.slides}
              onOpenCreation={(jobId) => void commands.openCreation(jobId)}
              onContinueCreation={(jobId) => void commands.retryCreation(jobId)}
            />
          </>
        )
      }
      notify={commands.notify}
      fail={commands.fail}
      run={commands.run}
    />
  )
}
