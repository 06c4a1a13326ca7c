/*
 * Decides between the brief and the workbench, and lays the workbench out around the slide.
 * Workbench builds one editor object with useEditorOf and shares it by context, so the parts below
 * can read state and commands from there. The filmstrip and the inspector are filled in a little
 * later than the canvas. The video page and the publishing panel may still have to load, so each
 * stands behind its own Suspense. While the video page is open the editor is hidden but stays
 * mounted, so its state is still there on return.
 */
import './StudioEditor.css'
import {
  type CSSProperties,
  type JSX,
  Suspense,
  useDeferredValue,
  useEffect,
  useEffectEvent,
  useInsertionEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { CreationBrief } from '../../features/brief/CreationBrief.tsx'
import { leaveAwaitedPictures, useAwaitedPictures } from '../../features/creation/ongoing-work.ts'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { useEditedPlan } from '../../features/publishing/use-edited-plan.ts'
import { useMediaQuery } from '../../kit/floating/media-queries.ts'
import { useLayer } from '../../kit/floating/use-layer.ts'
import { PanelErrorBoundary } from '../../kit/PanelErrorBoundary.tsx'
import { ShortcutSheet } from '../../kit/ShortcutSheet.tsx'
import { closeToast, showToast } from '../../kit/toast-stack.ts'
import { useUnseen } from '../../kit/use-unseen.ts'
import { designCheckItems } from '../../models/design-check/design-check.ts'
import type { ListedPublication } from '../../models/publishing/listed-publication.ts'
import { renewal } from '../../models/publishing/post-steps.ts'
import { speakLanguage } from '../../models/slide/hyphenation.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { assists } from './ai-actions.ts'
import type { ViewportCommands } from './canvas/canvas-viewport.ts'
import { awaitsWords } from './deck-operations.ts'
import { PublishingPanel, usePartsWhenIdle, VideoGeneratorDialog } from './deferred-parts.ts'
import { EditorCanvas } from './EditorCanvas.tsx'
import { EditorFilmstrip } from './EditorFilmstrip.tsx'
import { EditorHeader } from './EditorHeader.tsx'
import { editorShortcutGroups, useEditorShortcuts } from './editor-shortcuts.ts'
import { EditorContext, PHONE_EDITOR, useEditor } from './editor-state.ts'
import { Inspector } from './inspector/Inspector.tsx'
import { useAnyLastingState } from './lasting-state.ts'
import { PanelResizer } from './PanelResizer.tsx'
import { PreviewDialog } from './PreviewDialog.tsx'
import { usePanelSizes } from './panel-sizes.ts'
import { knownChannels, saveSwitchedChannels } from './publish-channels.ts'
import {
  isStillWanted,
  leavePictures,
  orderedPictures,
  orderedStickers,
  uploadedPhotos,
} from './slide-pictures.ts'
import { ToolRail } from './ToolRail.tsx'
import { useEditorOf } from './use-editor.ts'
import { useSheetFocus } from './use-sheet-focus.ts'

/**
 * One shared array, so the filmstrip gets the same reference on each render until it may draw.
 */
const NO_SLIDES: Slide[] = []
/**
 * The longest that the filmstrip and the inspector are held back after mounting.
 */
const SETTLE_MS = 400

/** The slideshow under the hand: its slides, one of them large, and what can be changed about it. */
export default function StudioEditor(props: StudioEditorProps): JSX.Element {
  // A deck without slides has nothing to put on the bench, so it goes to the brief whatever the
  // step is.
  const hasBench = props.step !== 'brief' && props.slides.length > 0
  return hasBench ? <Workbench {...props} /> : <CreationBrief {...props} />
}

function Workbench(props: StudioEditorProps): JSX.Element {
  const { t } = useLocale()
  // Handed to both useEditorOf and EditorCanvas: the link by which commands reach the viewport
  // without a render.
  const view = useRef<ViewportCommands>(null)
  const editor = useEditorOf(props, view)
  const { state, native, commands, selectedId, multi } = editor
  const { slides, slideIndex, draftId, theme, studioImage, brand } = props
  const sizes = usePanelSizes()
  const isSettled = useSettled()
  const ignoresUnseen = useUnseen(state.cropDraft === null)
  usePartsWhenIdle()
  // Opens the publishing panel for something already planned, with its time, id and channels
  // filled in. Both useEditedPlan and the video page call it.
  const reviewAnew = (planned: ListedPublication) => {
    const { channels } = renewal(planned)
    // The panel is drawn inside the editor, which is hidden for as long as the video page is open.
    if (props.videoOpen) props.onCloseVideo()
    commands.settle()
    // Counting up from 0 mounts the panel, and a higher number reaches one that is already open as
    // a new openRequest. If the renewal names no channels, the present choice stays as it is.
    commands.update({
      publishRequest: state.publishRequest + 1,
      planAt: planned.scheduledAt ?? null,
      renews: planned.id,
      ...(channels && { publishChannels: knownChannels(channels), areChannelsWished: true }),
    })
  }
  useEditedPlan({
    draftId,
    dirty: props.dirty,
    isCovered: props.videoOpen,
    panelRequest: state.publishRequest,
    onReview: reviewAnew,
  })

  const sheet = useRef<HTMLElement>(null)
  useSheetFocus(sheet, state.sheetOpen)
  /** Whoever types by then means the publishing panel, and not the slide behind it. */
  const [isPanelComing, setPanelComing] = useState(false)
  // Off while something else takes the keys: the preview, the video page, a crop under way or a
  // panel still loading.
  useEditorShortcuts({
    enabled: !state.previewOpen && !props.videoOpen && !state.cropDraft && !isPanelComing,
    native,
    hasSelection: selectedId !== null || multi.length > 0,
    awaitsText: selectedId !== null && awaitsWords(editor.slide, selectedId),
    onCommand: commands.run,
    onClipboard: commands.useClipboard,
  })
  const closeSheet = () => commands.update({ sheetOpen: false, sheetExpanded: false })
  // Where there is room, it is no sheet but a panel beside the slide.
  useLayer(useMediaQuery(PHONE_EDITOR) && state.sheetOpen && !props.videoOpen, closeSheet)
  // An effect event sees the latest state although the listener is added only once. A loading
  // panel goes before the sheet: publishRequest 0 unmounts Publishing, whose fallback then sets
  // isPanelComing back to false, and it takes another Escape to close the sheet.
  const escaped = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    if (isPanelComing) commands.update({ publishRequest: 0 })
    else if (state.sheetOpen) closeSheet()
  })
  useEffect(() => {
    window.addEventListener('keydown', escaped)
    return () => window.removeEventListener('keydown', escaped)
  }, [])
  useEffect(() => {
    const { style } = document.documentElement
    // Custom properties are inherited downwards, so the one on the editor's own element doesn't
    // reach anything outside it; the one on the root does.
    style.setProperty('--ed-insp-w', `${sizes.inspector}px`)
    return () => void style.removeProperty('--ed-insp-w')
  }, [sizes.inspector])

  const { brand: brandName = '', language } = brand
  // Before anything below measures its texts.
  useInsertionEffect(() => {
    // Insertion effects run before the layout effects of the same commit. The language isn't React
    // state, so the cleanup has to take it back when it changes or the workbench goes.
    speakLanguage(language)
    return () => speakLanguage(null)
  }, [language])
  // One object for as long as its four values are the same, so a render for another reason gives
  // the filmstrip no new artwork.
  const artwork = useMemo(
    () => ({ theme, image: studioImage, brand: brandName, language }),
    [theme, studioImage, brandName, language],
  )
  const panels = { '--ed-film-w': `${sizes.film}px`, '--ed-insp-w': `${sizes.inspector}px` } as CSSProperties
  return (
    <EditorContext value={editor}>
      {props.videoOpen && <VideoPage onReview={reviewAnew} />}
      <div
        className="editor"
        style={panels}
        data-sheet={state.sheetOpen || undefined}
        hidden={props.videoOpen}
        {...ignoresUnseen}
      >
        <EditorHeader />
        <div className="editor-bench">
          <PanelErrorBoundary name="filmstrip" resetKey={String(draftId)}>
            <EditorFilmstrip
              slides={isSettled ? slides : NO_SLIDES}
              slideKeys={editor.slideKeys}
              selected={slideIndex}
              artwork={artwork}
              lint={editor.checks.lint}
              commands={commands}
            />
          </PanelErrorBoundary>
          <PanelResizer
            panel="film"
            edge="end"
            label={t('Breite der Slide-Leiste ändern')}
            testId="resize-film"
          />
          <PanelErrorBoundary name="canvas" resetKey={`${draftId}:${slideIndex}`}>
            <EditorCanvas view={view} />
          </PanelErrorBoundary>
          <PanelResizer
            panel="inspector"
            edge="start"
            label={t('Breite der Eigenschaften ändern')}
            testId="resize-inspector"
          />
          <aside
            ref={sheet}
            className="inspector"
            aria-label={t(state.tab === 'more' ? 'Beitrag' : 'Slide bearbeiten')}
            data-expanded={state.sheetExpanded || undefined}
            tabIndex={-1}
          >
            <PanelErrorBoundary name="inspector" resetKey={`${draftId}:${slideIndex}:${state.tab}`}>
              {isSettled && <Inspector />}
            </PanelErrorBoundary>
          </aside>
        </div>
        <ToolRail />
        <ShortcutSheet
          open={state.shortcutsOpen}
          groups={editorShortcutGroups(native)}
          onClose={() => commands.update({ shortcutsOpen: false })}
        />
        {state.previewOpen && <PreviewDialog />}
        {state.publishRequest > 0 && <Publishing onComing={setPanelComing} />}
      </div>
    </EditorContext>
  )
}

/** The slide first: it can be edited while the rest is still drawn, which whoever types at once can't keep away. */
function useSettled(): boolean {
  // False on the first render, then true from a background render, which urgent updates can
  // interrupt again and again. The timer puts an end to that: its update is an ordinary one, so
  // after 400 ms the rest is drawn even under steady typing.
  const isDrawn = useDeferredValue(true, false)
  const [isDue, setIsDue] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setIsDue(true), SETTLE_MS)
    return () => clearTimeout(timer)
  }, [])
  return isDrawn || isDue
}

/**
 * Fits the editor's functions to what the dialog calls. setSlides may get a list or a function,
 * while answerSlides takes a function, so a list is wrapped in one. The dialog doesn't wait for
 * these calls, so each sends its own failure to props.fail; otherwise it would end as an unhandled
 * rejection.
 */
function VideoPage({ onReview }: { onReview: (planned: ListedPublication) => void }): JSX.Element {
  const { t } = useLocale()
  const { props, commands } = useEditor()
  const { brand, studioImage, savedTitle, onCloseVideo, answerSlides } = props
  return (
    <Suspense fallback={<p role="status">{t('Video wird vorbereitet …')}</p>}>
      <VideoGeneratorDialog
        {...props}
        filmId={props.editor.draftId}
        topic={savedTitle}
        brand={brand.brand ?? ''}
        language={brand.language}
        image={studioImage}
        // The last changes may still be waiting when another slideshow opens.
        setSlides={(next) =>
          void answerSlides(typeof next === 'function' ? next : () => next).catch(props.fail)
        }
        setTimes={(timed) => void answerSlides(() => timed, { isStep: false }).catch(props.fail)}
        withLook={commands.withSlideLook}
        saveDraft={() => void props.saveDraft().catch(props.fail)}
        onBack={onCloseVideo}
        onReview={onReview}
      />
    </Suspense>
  )
}

/** Says that the press was heard, when the panel has to wait for the service. */
function PanelIsComing({ onComing }: { onComing: (isComing: boolean) => void }): null {
  // The next key may follow at once.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the editor's shortcuts are off by the
    // time the wait can be seen. The cleanup runs both when the panel has loaded and when the
    // request is withdrawn.
    onComing(true)
    return () => onComing(false)
  }, [onComing])
  useEffect(() => {
    const toast = { id: 'publishing-panel', tone: 'running', message: 'Wird geladen …' } as const
    // A panel that arrives after 400 ms shows no toast, as the cleanup stops the timer; one that
    // arrives after 900 ms has its toast closed again.
    const timer = setTimeout(() => showToast(toast), 600)
    return () => {
      clearTimeout(timer)
      closeToast(toast.id)
    }
  }, [])
  return null
}

/**
 * Gathers what is still under way for this deck and passes it to the panel, which gets pictures
 * and texts as separate answers.
 */
function Publishing({ onComing }: { onComing: (isComing: boolean) => void }): JSX.Element {
  const { props, state, checks, commands } = useEditor()
  const { brand, studioImage, setVideoMusicSelection } = props
  const { slideKeys } = props.editor
  // An ordered picture counts only while isStillWanted agrees; for stickers, uploads and
  // rewordings the test lets each entry count.
  const awaitsPicture = useAnyLastingState(orderedPictures, slideKeys, props.slides, isStillWanted)
  const awaitsSticker = useAnyLastingState(orderedStickers, slideKeys, props.slides, () => true)
  const awaitsPhoto = useAnyLastingState(uploadedPhotos, slideKeys, props.slides, () => true)
  const { draftId } = props.editor
  // Asked for by draft and not by slide, then joined with the three above into one awaitsPicture.
  const awaitsRedrawn = useAwaitedPictures(draftId)
  // Known as of this render, whereas textsUnderWay is asked afresh whenever the panel calls
  // awaitsTexts.
  const isReworded = useAnyLastingState(assists, slideKeys, props.slides, () => true)
  return (
    <Suspense fallback={<PanelIsComing onComing={onComing} />}>
      <PublishingPanel
        {...props}
        brand={brand.brand ?? ''}
        language={brand.language}
        image={studioImage}
        awaitsPicture={awaitsPicture || awaitsSticker || awaitsPhoto || awaitsRedrawn}
        onLeavePicture={() => {
          // Two kinds of waiting are given up here: the one kept by slide, and the one kept for
          // the draft. The second is asynchronous and reports its failure separately.
          leavePictures(props.editor, props.slides)
          leaveAwaitedPictures(draftId).catch(props.fail)
        }}
        awaitsTexts={() => isReworded || props.textsUnderWay() !== null}
        openRequest={state.publishRequest}
        planAt={state.planAt}
        renews={state.renews}
        areChannelsWished={state.areChannelsWished}
        onPrepared={() => commands.update({ planAt: null, renews: null, areChannelsWished: false })}
        designCheck={checks.lint ? designCheckItems(checks.lint) : undefined}
        onOpenSlide={(index, selection) => {
          // The text tab opens only when a selection came along; without one the inspector stays
          // on the tab it had.
          commands.goTo(index, selection)
          if (selection) commands.update({ tab: 'text' })
        }}
        selectedChannels={state.publishChannels}
        onSelectedChannelsChange={(channels, isForThisAlone) => {
          // Saving and state both use the list that knownChannels returns, so they can't differ. A
          // choice meant for this post alone changes the state but isn't saved.
          const publishChannels = knownChannels(channels)
          if (!isForThisAlone) saveSwitchedChannels(state.publishChannels, publishChannels)
          commands.update({ publishChannels })
        }}
        onVideoMusicChange={setVideoMusicSelection}
      />
    </Suspense>
  )
}
