/*
 * Lays out the slide on a stage that can be zoomed and panned, with the toolbar, crop frame, safe
 * zones, undo and zoom around it. Most choices live in the shared editor state: the parts read
 * them there and change them through commands. The viewport commands also go out through a ref, so
 * that the parent can steer the view. An empty slide offers ways to begin, and a drop hook on the
 * whole area turns dragged stickers and pictures into commands.
 */
import './EditorCanvas.css'
import { Clapperboard, Eye, Image, Redo2, Smile, Type, Undo2 } from 'lucide'
import { type DragEvent, type JSX, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { runsOnPhone } from '../../clients/desktop-bridge.ts'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { Button } from '../../kit/Button.tsx'
import { droppedFiles } from '../../kit/dropped-files.ts'
import { IconButton } from '../../kit/IconButton.tsx'
import { parseStickerPayload, STICKER_MIME } from '../../models/slide/stickers.ts'
import { ApplyToAllChip } from './ApplyToAllChip.tsx'
import { CropOverlay } from './canvas/CropOverlay.tsx'
import { useCanvasViewport, type ViewportCommands } from './canvas/canvas-viewport.ts'
import { SelectionToolbar } from './canvas/SelectionToolbar.tsx'
import { SlideStage } from './canvas/SlideStage.tsx'
import { ZoomControl } from './canvas/ZoomControl.tsx'
import { useEditor } from './editor-state.ts'
import { SafeZoneMenu, SafeZoneOverlay } from './SafeZoneOverlay.tsx'
import { saveSafeZone } from './safe-zone-choice.ts'
import { rememberSticker } from './sticker-recents.ts'

/** The slide on its stage, with the tools around it. */
export function EditorCanvas({ view }: { view: RefObject<ViewportCommands | null> }): JSX.Element {
  const { t } = useLocale()
  const editor = useEditor()
  const { props, state, slide, history, commands } = editor
  const area = useRef<HTMLDivElement>(null)
  const viewport = useRef<HTMLDivElement>(null)
  const stage = useRef<HTMLDivElement>(null)
  // The hook gets both the scrolling frame and the stage inside it, while the zoom itself stays in
  // the editor state. It is switched off while the video view is open.
  const canvasView = useCanvasViewport({
    viewport,
    canvas: stage,
    zoom: state.zoom,
    setZoom: (zoom) => commands.update({ zoom }),
    enabled: !props.videoOpen,
  })
  // There is no dependency list on purpose: after every render the parent's ref gets the newest
  // commands, before the browser paints. With a list, the parent could call functions that still
  // hold an old zoom.
  useLayoutEffect(() => {
    view.current = canvasView
  })
  // The handlers go on the whole area but points are measured on the stage, so a drop beside the
  // slide still counts, only without a position.
  const drop = useCanvasDrop(stage)
  const { cropDraft } = state
  return (
    <div ref={area} className="editor-canvas" data-edited="" {...drop.handlers}>
      {props.notices}
      <SelectionToolbar area={area} />
      <ApplyToAllChip />
      <div
        ref={viewport}
        className="canvas-viewport"
        // After a click beside the elements, Tab begins with the first of them.
        tabIndex={-1}
        data-panning={canvasView.panning ? 'ready' : undefined}
        {...canvasView.panHandlers}
      >
        <div className="canvas-fit" style={{ '--canvas-zoom': state.zoom } as React.CSSProperties}>
          <SlideStage key={editor.slideKey} editor={editor} stage={stage}>
            <SafeZoneOverlay platform={state.safeZone} />
            <EmptySlide />
            {drop.isFile && <span className="canvas-drop">{t('Bild hier ablegen')}</span>}
            {cropDraft && editor.canCrop && (
              <CropOverlay
                image={slide.image}
                placement={slide.design?.imagePlacement ?? 'full'}
                crop={cropDraft}
                onChange={(crop) => commands.update({ cropDraft: crop })}
                onDone={commands.finishCrop}
                onCancel={() => commands.cancelCrop()}
              />
            )}
          </SlideStage>
        </div>
      </div>
      <div className="canvas-tools">
        <span className="canvas-tools-phone">
          <IconButton
            icon={Undo2}
            label={t('Rückgängig')}
            disabled={!history.canUndo}
            onClick={commands.undo}
          />
          <IconButton
            icon={Redo2}
            label={t('Wiederholen')}
            disabled={!history.canRedo}
            onClick={commands.redo}
          />
        </span>
        <SafeZoneMenu
          value={state.safeZone}
          onChange={(safeZone) => {
            // The choice is saved as well as put into the state, because the state alone drives
            // the overlay that shows now.
            saveSafeZone(safeZone)
            commands.update({ safeZone })
          }}
        />
        <span className="canvas-place">
          {props.slideIndex + 1} / {props.slides.length}
          <span className="canvas-format" title={t('1080 × 1350 Pixel')}>
            4:5
          </span>
        </span>
        <span className="canvas-tools-phone">
          <IconButton icon={Eye} label={t('Vorschau öffnen')} onClick={commands.openPreview} />
          {!runsOnPhone() && (
            <IconButton icon={Clapperboard} label={t('Video erstellen')} onClick={commands.openVideo} />
          )}
        </span>
        <ZoomControl view={canvasView} native={editor.native} />
      </div>
    </div>
  )
}

/** Three ways to begin on a slide that has nothing yet. */
function EmptySlide(): JSX.Element | null {
  const { t } = useLocale()
  const { props, slide, state, selectedId, canAddLayer, commands } = useEditor()
  // Text of blanks only and hidden layers count as nothing. A slide with the title "  " and one
  // invisible layer is still empty, while a single visible layer ends it.
  const isEmpty =
    !slide.title.trim() && !slide.body.trim() && !slide.image && !slide.layers.some((layer) => layer.visible)
  // A chosen text that is still empty lies below them.
  if (!isEmpty || selectedId || state.cropDraft || state.editingId) return null
  return (
    <div className="canvas-empty">
      <Button icon={Type} disabled={!canAddLayer} onClick={() => commands.addText()}>
        {t('Text')}
      </Button>
      {!props.cloud && (
        <Button icon={Image} onClick={commands.chooseImage}>
          {t('Bild')}
        </Button>
      )}
      <Button icon={Smile} disabled={!canAddLayer} onClick={() => commands.run({ command: 'add-sticker' })}>
        {t('Sticker')}
      </Button>
    </div>
  )
}

/** Stickers and pictures dropped on the slide. */
function useCanvasDrop(stage: RefObject<HTMLElement | null>) {
  const { props, state, commands } = useEditor()
  const [isFile, setIsFile] = useState(false)
  // While something is being dragged over the page, the browser reveals only the types, not the
  // data. That is why the choice is made by type here and the content is read in onDrop.
  const hasType = (event: DragEvent, type: string) => event.dataTransfer.types.includes(type)
  // Cropping refuses every drop. Cloud drafts refuse files but still take stickers.
  const accepts = (event: DragEvent) =>
    !state.cropDraft && (hasType(event, STICKER_MIME) || (hasType(event, 'Files') && !props.cloud))

  // Gives the position as a share of the slide's width and height, so it holds at any zoom: with
  // the slide's left edge at 100 and a width of 400 on screen, a pointer at 200 gives x = 0.25.
  // The edges 0 and 1 still belong to the slide. Outside it, or without a stage, the result is
  // null.
  const pointOf = (event: DragEvent) => {
    const rect = stage.current?.getBoundingClientRect()
    if (!rect) return null
    const point = { x: (event.clientX - rect.left) / rect.width, y: (event.clientY - rect.top) / rect.height }
    const isOnSlide = point.x >= 0 && point.x <= 1 && point.y >= 0 && point.y <= 1
    return isOnSlide ? point : null
  }
  return {
    isFile,
    handlers: {
      onDragOver(event: DragEvent) {
        // Leaving early without preventDefault is what refuses the drop, as the browser does not
        // allow one by default.
        if (!accepts(event)) return
        event.preventDefault()
        event.dataTransfer.dropEffect = 'copy'
        const isPicture = hasType(event, 'Files')
        // This event fires again and again during a drag, so the state is set only when it
        // changes.
        if (isPicture !== isFile) setIsFile(isPicture)
      },
      onDragLeave(event: DragEvent) {
        // Leaving a child also arrives here. Only when the pointer has gone to something outside
        // the area, or out of the window (null), does the hint go away; otherwise it would flicker
        // over each element.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsFile(false)
      },
      onDrop(event: DragEvent) {
        if (!accepts(event)) return
        // Without this, the browser may open a dropped picture in place of the editor.
        event.preventDefault()
        setIsFile(false)
        // A sticker goes first. When the drop carries no readable one, it is treated as files.
        const sticker = parseStickerPayload(event.dataTransfer.getData(STICKER_MIME))
        if (!sticker) return commands.uploadPicture(droppedFiles(event.dataTransfer))
        // The point may be null here, when the sticker was let go beside the slide. The insertion
        // is not awaited, so the sticker joins the recent ones at once.
        void commands.insertSticker(sticker, { drop: pointOf(event) })
        rememberSticker(sticker)
      },
    },
  }
}
