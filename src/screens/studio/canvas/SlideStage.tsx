/*
 * Draws the slide in the studio and turns presses and keys on it into editor commands. The stage
 * measures its own width, and the scale it gets from that places the painted elements, a frame
 * over each selectable one, and the handles of a single selection. While a gesture runs, its live
 * slide stands in for the editor's slide in all of these; the photo underneath is still painted
 * from the editor's. Frames and handles both start gestures through the same `begin`, and a press
 * on an empty place clears the selection and may draw a marquee.
 */
import { UNREACHABLE } from '../../../models/core/unreachable.ts'
import './SlideStage.css'
import { RotateCw } from 'lucide'
import {
  type JSX,
  type KeyboardEvent,
  memo,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { useAnotherTry } from '../../../clients/use-another-try.ts'
import { finishTyping } from '../../../kit/finish-typing.ts'
import { Icon } from '../../../kit/Icon.tsx'
import { LAYER_TYPE_LABELS, ROLE_LABELS } from '../../../models/editor/change-descriptions.ts'
import {
  type ElementBox,
  elementBox,
  elementBoxes,
  isBaseId,
  isBehindText,
  layerOf,
  marqueeHits,
  selectableIds,
  snapBoxes,
  textOf,
} from '../../../models/editor/slide-elements.ts'
import { SLIDE_WIDTH } from '../../../models/slide/render-formats.ts'
import { safeZoneRects } from '../../../models/slide/safe-zones.ts'
import type { Frame, Slide } from '../../../models/slide/slide-types.ts'
import { isNewText } from '../../../models/slide/slide-words.ts'
import { ownBrandName } from '../../../models/workspace/workspaces.ts'
import { hasCoarsePointer } from '../../../render/canvas.ts'
import { themeTextAt } from '../../../render/legacy-slides.ts'
import { fontLoadRevision, measureContext } from '../../../render/page-fonts.ts'
import { SlideCanvas } from '../../../render/SlideCanvas.tsx'
import { leaveStrip, SLIDE_TEXT } from '../editor-shortcuts.ts'
import type { Editor } from '../editor-state.ts'
import { fitElementFrame, textLength } from '../element-texts.ts'
import { turnElement } from './element-gesture.ts'
import { fieldGeometry, frameStyle, slideWhileTyping } from './field-geometry.ts'
import { useFieldSteps } from './field-steps.ts'
import { GuideOverlay, useAltHeld } from './GuideOverlay.tsx'
import { PaintedElements } from './PaintedElements.tsx'
import { KEEPS_SELECTION, RichTextField } from './RichTextField.tsx'
import { openElementMenu } from './selection-menu.ts'
import { chromePlacement, edgeDistances, type GestureMode } from './snapping.ts'
import { useElementGestures } from './use-element-gestures.ts'

/**
 * Texts have no handle in the middle of the top or bottom edge; shapes have all eight.
 */
const TEXT_HANDLES: readonly GestureMode[] = ['nw', 'ne', 'e', 'se', 'sw', 'w']
const SHAPE_HANDLES: readonly GestureMode[] = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w']

/** Below it, a press and release on a selected text is a wish to type. */
const CLICK_DISTANCE_PX = 3
/**
 * How long the tools wait after a first press, so that a double click can still call them off.
 */
const DOUBLE_CLICK_MS = 400
/** Fingers are less exact. */
const TAP_DISTANCE_PX = 10
/**
 * Until the pointer has gone this far, a press on an empty place only clears the selection.
 */
const MARQUEE_DISTANCE_PX = 5

const areaOf = ({ width, height }: Frame): number => width * height

/**
 * Gives the untranslated label, which callers pass through `t`. Base elements are named by their
 * role, added layers by their type.
 */
export function elementLabel(box: Pick<ElementBox, 'id' | 'type'>): string {
  return isBaseId(box.id) ? ROLE_LABELS[box.id] : LAYER_TYPE_LABELS[box.type]
}

/** The slide, with everything on it to be taken hold of. */
export function SlideStage({
  editor,
  stage,
  children,
}: {
  editor: Editor
  stage: RefObject<HTMLDivElement | null>
  children?: ReactNode
}): JSX.Element {
  const { props, slide, selectedId, multi, state, commands } = editor
  // It is 0 until the stage has been measured, and elements and frames are held back until then.
  const scale = useStageScale(stage)
  const gestures = useElementGestures(editor, stage)
  const marquee = useMarquee(editor, stage)
  useNumbersStored(stage)
  const { live } = gestures
  const { cropDraft, editingId } = state
  const shown = live?.slide ?? slide
  // Only the painted elements get this variant. Frames and handles go on measuring `shown`.
  const typed = editingId === 'title' ? slideWhileTyping(shown, 'title') : shown

  // While cropping there are no ids, hence no frames, and nothing on the slide can be taken hold
  // of.
  const ids = cropDraft ? [] : selectableIds(shown)
  // An empty text shows its outline while it is selected, and can be taken and typed into like any other.
  const framed = cropDraft || !selectedId || ids.includes(selectedId) ? ids : [selectedId, ...ids]
  const boxes = elementBoxes(shown, framed)
  // Each box is compared with these below. One that lies behind the text counts as under it when
  // every text it meets is smaller: a sticker of area 0.2 qualifies over a text of 0.05, but not
  // if it also meets one of 0.3. Meeting no text at all qualifies too.
  const texts = boxes.filter(({ id }) => isBaseId(id))
  /** Where a text lies over a sticker, hands find the smaller of them: the larger one also shows beside it. */
  const isUnderText = (box: ElementBox) =>
    isBehindText(shown, layerOf(shown, box.id)) &&
    texts.every((text) => marqueeHits(box, [text]).length === 0 || areaOf(text) < areaOf(box))
  const selected = cropDraft ? null : elementBox(shown, selectedId)
  // During a gesture the gesture's own overlay shows the distances, so the two are never drawn
  // together.
  const isMeasuring = useAltHeld(selected !== null && !live)
  const zones = state.safeZone === 'off' ? [] : safeZoneRects(state.safeZone)
  // One place for Tab, which then goes from element to element: after Escape it leads on to the next control.
  const tabbedId = selected?.id ?? boxes[0]?.id

  const pressed = (event: PointerEvent) => {
    // The frame of an element lets a press with another button than the first through. Without
    // this test, opening an element's menu with the right button would clear the selection here.
    if (event.target instanceof Element && event.target.closest('[data-sel-id], button, .stage-chrome'))
      return
    if (cropDraft) return
    // Cleared at once, even if no marquee comes of the press. A marquee that is drawn sets the
    // selection anew on release.
    commands.select(null)
    marquee.begin(event)
  }
  const doubleClicked = (event: React.MouseEvent) => {
    if (cropDraft || (event.target as Element).closest('[data-sel-id], button')) return
    const rect = stage.current!.getBoundingClientRect()
    // From page pixels to fractions of the slide: on a stage 800 px wide that begins at 100, a
    // click at 300 gives x = 0.25.
    const at = { x: (event.clientX - rect.left) / rect.width, y: (event.clientY - rect.top) / rect.height }
    // Without a design the texts are part of the picture, so the one under the pointer is looked
    // up by its place. If none is there, the double click crops the photo where that is possible,
    // and otherwise adds a text at this point.
    const text = !slide.design && themeTextAt(measureContext(), slide, props, at)
    if (text) commands.startEditing(text)
    else if (editor.canCrop) commands.startCrop()
    else commands.addText(at)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its elements are reached by keyboard
    <div
      ref={stage}
      className="slide-stage"
      data-gesture={live?.mode}
      onPointerDown={pressed}
      onDoubleClick={doubleClicked}
    >
      <StagePicture slide={slide} editor={editor} />
      {scale > 0 && (
        <PaintedElements
          slide={typed}
          scale={scale}
          editingId={editingId}
          marked={slide}
          index={props.slideIndex}
          total={props.slides.length}
          brand={ownBrandName(props.brand.brand)}
        />
      )}
      {scale > 0 &&
        boxes.map((box) => (
          <ElementFrame
            key={box.id}
            editor={editor}
            slide={shown}
            box={box}
            isUnderText={isUnderText(box)}
            scale={scale}
            isSelected={box.id === selectedId || multi.includes(box.id)}
            isEditing={box.id === editingId}
            isTabbed={box.id === tabbedId}
            begin={gestures.begin}
          />
        ))}
      {children}
      {multi.length > 1 && <GroupOutline boxes={elementBoxes(shown, multi)} scale={scale} />}
      {selected && editingId !== selected.id && multi.length < 2 && (
        <SelectionChrome editor={editor} slide={shown} box={selected} scale={scale} begin={gestures.begin} />
      )}
      {marquee.rect && <span className="stage-marquee" style={frameStyle(marquee.rect, scale)} />}
      {live?.overlay && <GuideOverlay overlay={live.overlay} pointer={live.pointer} />}
      {isMeasuring && selected && !live && (
        <GuideOverlay
          overlay={{ guides: [], box: selected, distances: edgeDistances(selected, zones), readout: '' }}
          pointer={null}
        />
      )}
    </div>
  )
}

/**
 * A number beside the slide is stored once its field is left. A press on the slide goes on from it, and may take the
 * field away. Texts are stored with each letter: whoever drags a handle may go on writing.
 */
function useNumbersStored(stage: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = stage.current!
    const pressed = () => {
      // flushSync has React apply the stored number before the press goes on. Otherwise the
      // gesture could start from the slide as it was before the number.
      if (!document.activeElement?.matches(SLIDE_TEXT)) flushSync(finishTyping)
    }
    // The capture phase comes before the onPointerDown handlers of the elements, which start
    // gestures and stop the event from going further up.
    element.addEventListener('pointerdown', pressed, true)
    return () => element.removeEventListener('pointerdown', pressed, true)
  }, [stage])
}

/** Pixels of the page per pixel of the slide. */
function useStageScale(stage: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    const element = stage.current!
    const measure = () => setWidth(element.clientWidth)
    // Whoever comes back from the video studio never sees the slide without its texts.
    const observer = new ResizeObserver(() => flushSync(measure))
    observer.observe(element)
    // The observer reports only later, so the first width is taken here, and React applies it
    // before the browser paints. It is set without flushSync, which React does not allow inside an
    // effect.
    measure()
    return () => observer.disconnect()
  }, [stage])
  // A stage half as wide as SLIDE_WIDTH gives 0.5.
  return width / SLIDE_WIDTH
}

/** Photo and ground; of a slide without a design, its texts too. */
const StagePicture = memo(
  function StagePicture({ slide, editor }: { slide: Slide; editor: Editor }): JSX.Element {
    const { t } = useLocale()
    // The memo comparison below decides when this is painted again: whatever the picture comes to
    // depend on has to be compared there as well. Of the slides only their number counts, because
    // only the total is drawn.
    const { slides, slideIndex, theme, brand, studioImage, fail } = editor.props
    // `attempt` is the key of the canvas, so a new value mounts it afresh and the image is loaded
    // once more.
    const { attempt, missed } = useAnotherTry()
    // While the service is away no photo can be had, which the header says already.
    const miss = (message: string) => {
      // Reported for every failure, also for the one that is kept from the user in the next line.
      missed()
      if (message !== UNREACHABLE) fail(message)
    }
    return (
      <SlideCanvas
        key={attempt}
        t={t}
        slide={slide}
        index={slideIndex}
        total={slides.length}
        theme={theme}
        brand={brand.brand}
        language={brand.language}
        image={slide.image || studioImage}
        hideText={slide.design !== null}
        hideLayers
        hideMarks
        onError={miss}
      />
    )
  },
  (before, after) =>
    before.slide === after.slide &&
    (['slides', 'slideIndex', 'theme', 'brand', 'studioImage'] as const).every((key) =>
      key === 'slides'
        ? before.editor.props.slides.length === after.editor.props.slides.length
        : before.editor.props[key] === after.editor.props[key],
    ),
)

interface FrameProps {
  editor: Editor
  /**
   * The slide on show, which during a gesture is not the same as `editor.slide`.
   */
  slide: Slide
  box: ElementBox
  scale: number
  /**
   * An element's frame calls it with 'move', its handles with their own name, the turning button
   * with 'rotate'.
   */
  begin: (event: PointerEvent, id: string, mode: GestureMode) => void
}

/** Takes the pointer and the keyboard for one element, and shows its field while it is typed. */
function ElementFrame({
  editor,
  slide,
  box,
  scale,
  isUnderText,
  isSelected,
  isEditing,
  isTabbed,
  begin,
}: FrameProps & Record<'isUnderText' | 'isSelected' | 'isEditing' | 'isTabbed', boolean>): JSX.Element {
  const { t } = useLocale()
  const { commands, selectedId, multi, state } = editor
  const { id } = box
  // Where the last press began. A pointerId of -1 means that no press is waiting for its release.
  const press = useRef({ pointerId: -1, x: 0, y: 0, isClickAgain: false })
  // The timer that shows the tools after a first press. A further press, a double click or a
  // change of selection clears it.
  const tools = useRef<ReturnType<typeof setTimeout>>(undefined)
  const frame = useRef<HTMLDivElement>(null)
  const steps = useFieldSteps(id)
  const label = t(elementLabel(box))
  const isText = box.type === 'text'

  // Whoever has gone on to something else needs no tools for it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each selection has its own
  useEffect(() => () => clearTimeout(tools.current), [isSelected])
  // While this element is typed, a press anywhere else ends the typing. The field itself, the
  // toolbar, popovers and whatever carries KEEPS_SELECTION are left out, since they work on the
  // text being typed.
  useEffect(() => {
    if (!isEditing) return
    const pressedElsewhere = (event: Event) => {
      const { target } = event
      if (!(target instanceof Element) || frame.current?.contains(target)) return
      if (!target.closest(`[${KEEPS_SELECTION}], .selection-toolbar, .ds3-popover`)) commands.stopEditing()
    }
    // Other frames stop their pointerdown, so a bubbling listener on the document would miss a
    // press on another element. In the capture phase it arrives here first.
    document.addEventListener('pointerdown', pressedElsewhere, true)
    return () => document.removeEventListener('pointerdown', pressedElsewhere, true)
  }, [isEditing, commands])

  const pressed = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0) return
    // The press belongs to the field: it is not cancelled, so the browser can still set the caret
    // and mark words.
    if (isEditing) return event.stopPropagation()
    // Cancelling the press suppresses the mouse events that would follow, and with them the
    // browser's own focus. That is why the focus is set by hand below.
    event.preventDefault()
    event.stopPropagation()
    clearTimeout(tools.current)
    if (event.shiftKey) {
      // The next key means what is selected: "Delete" would take the slide or the letters that had the keyboard.
      event.currentTarget.closest<HTMLElement>('.canvas-viewport')?.focus({ preventScroll: true })
      // Returns before the press is noted and before a gesture begins: with Shift held, an element
      // is neither dragged nor typed into.
      return commands.toggleSelect(id)
    }
    // Has to be read before `select` below. The first press on a text selects it; only a press on
    // a text that was already selected alone can lead to typing.
    const wasSelected = selectedId === id && multi.length === 0
    // Touch is left out: a finger gets into a text by a double tap, through onDoubleClick.
    const isClickAgain = isText && wasSelected && !box.locked && event.pointerType !== 'touch'
    press.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY, isClickAgain }
    event.currentTarget.focus({ preventScroll: true })
    begin(event, id, 'move')
    commands.select(id)
  }
  const released = (event: PointerEvent) => {
    const { pointerId, x, y, isClickAgain } = press.current
    // Forgotten straight away, so that one press is answered by one release at most.
    press.current.pointerId = -1
    if (pointerId !== event.pointerId || event.shiftKey) return
    // A release 5 px away is still near enough to bring the tools (below 10), but too far to start
    // typing (below 3).
    const distance = Math.hypot(event.clientX - x, event.clientY - y)
    // A drag or a pinch leaves the tools away. In a narrow window they move the slide: a second press would land beside it.
    if (!state.gestureActive && distance < TAP_DISTANCE_PX) {
      // A second click starts typing by itself, so there is no double click to wait for.
      if (isClickAgain) commands.showTools()
      else tools.current = setTimeout(commands.showTools, DOUBLE_CLICK_MS)
    }
    if (!isClickAgain || distance >= CLICK_DISTANCE_PX) return
    commands.startEditing(id, { x: event.clientX, y: event.clientY })
  }
  const keyPressed = (event: KeyboardEvent) => {
    // While typing, Escape is the only key handled here; all others are left to the field.
    if (isEditing) {
      if (event.key !== 'Escape') return
      event.preventDefault()
      // Kept from handlers further up, so that this Escape ends the typing and does nothing else.
      event.stopPropagation()
      document.getSelection()?.removeAllRanges()
      commands.stopEditing()
      // The field goes away with the typing. Without this the keyboard would be left on nothing,
      // and the next key would not reach the element.
      frame.current?.focus({ preventScroll: true })
      return
    }
    // The context menu by keyboard. There is no pointer to open it at, so it takes the lower left
    // corner of the element.
    if (event.key === 'F10' && event.shiftKey) {
      event.preventDefault()
      const { left, bottom } = event.currentTarget.getBoundingClientRect()
      openElementMenu(editor, id, { clientX: left, clientY: bottom }, t)
    }
  }
  // Null unless the element is being typed, and the field below exists only while there is a
  // geometry.
  const geometry = isEditing ? fieldGeometry(measureContext(), slide, id, scale) : null
  return (
    <div
      ref={frame}
      className="stage-element"
      data-sel-id={id}
      data-type={box.type}
      data-under-text={isUnderText || undefined}
      data-selected={isSelected || undefined}
      data-editing={isEditing || undefined}
      data-locked={box.locked || undefined}
      role="group"
      aria-label={isSelected ? `${label}, ${t('ausgewählt')}` : label}
      // Tab goes round on the slide.
      aria-description={isSelected ? `${t('Auswahl aufheben')}: Esc` : undefined}
      tabIndex={isTabbed && !isEditing ? 0 : -1}
      style={frameStyle(box, scale)}
      onPointerDown={pressed}
      onPointerUp={released}
      // Beside the text, a press would take the keyboard away from it, and Backspace would delete the element.
      onMouseDown={(event) => isEditing && event.target === event.currentTarget && event.preventDefault()}
      onDoubleClick={(event) => {
        // On anything but a text the double click goes on to the stage, which ignores it because
        // it comes from inside an element.
        if (!isText || isEditing) return
        event.stopPropagation()
        // A phone's keyboard leaves no room for both.
        clearTimeout(tools.current)
        commands.startEditing(id, { x: event.clientX, y: event.clientY })
      }}
      onFocus={() => {
        // Reaching an element with Tab selects it. A group is left as it is, since selecting one
        // element would break it up.
        if (!isEditing && selectedId !== id && multi.length === 0) commands.select(id)
      }}
      onKeyDown={keyPressed}
      // Tab is pressed elsewhere and let go here. The focus that a closing sheet gives back opens none.
      onKeyUp={({ key }) => key === 'Tab' && !isEditing && commands.showTools()}
      onContextMenu={(event) => {
        // While typing, the menu is that of the text.
        if (isEditing) return
        // Keeps the browser's own menu from opening over this one.
        event.preventDefault()
        openElementMenu(editor, id, event, t)
      }}
    >
      {geometry && (
        <RichTextField
          className="stage-field"
          label={t('{v0} direkt auf der Slide', { v0: label })}
          scope="canvas"
          value={textOf(slide, id)}
          maxLength={textLength(id)}
          lines={geometry.lines}
          style={geometry.style}
          steps={steps}
          // What is typed takes the place of a new text's placeholder.
          focusAt={isNewText(textOf(slide, id)) ? 'all' : (state.caretAt ?? 'end')}
          onChange={(text) => commands.typeText(id, text)}
        />
      )}
    </div>
  )
}

/**
 * Outline, handles and buttons around the one selected element. On a locked element only the
 * outline is left.
 */
function SelectionChrome({ editor, slide, box, scale, begin }: FrameProps): JSX.Element {
  const { t } = useLocale()
  const { commands } = editor
  const { id } = box
  const label = t(elementLabel(box))
  // Without the element itself, so that the place of the buttons depends on its neighbours alone.
  const others = snapBoxes(slide).filter((other) => other.id !== id)
  const handles = box.type === 'text' ? TEXT_HANDLES : SHAPE_HANDLES
  // Needed for texts only: its `isShrunk` decides whether the button that fits the frame to the
  // text appears.
  const geometry = box.type === 'text' ? fieldGeometry(measureContext(), slide, id, scale) : null
  const grab = (event: PointerEvent, mode: GestureMode) => {
    event.preventDefault()
    event.stopPropagation()
    leaveStrip()
    begin(event, id, mode)
  }
  const turned = (event: KeyboardEvent) => {
    // Keys other than the two arrows give undefined. Of those only "0" goes on, and it sets the
    // rotation back to 0.
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!direction && event.key !== '0') return
    event.preventDefault()
    event.stopPropagation()
    // One degree for each key press, fifteen with Shift.
    const step = (direction ?? 0) * (event.shiftKey ? 15 : 1)
    // Keeps the angle from -180 up to, but not including, 180. From 175 with Shift and the right
    // arrow: 175 + 15 + 540 = 730, the remainder by 360 is 10, and less 180 that is -170. The
    // added 540 keeps the sum positive, as the remainder of a negative number would be negative.
    const rotation = direction ? ((box.rotation + step + 540) % 360) - 180 : 0
    if (!box.locked) commands.changeSlide((current) => turnElement(current, id, rotation, measureContext()))
  }
  return (
    <div
      className="stage-chrome"
      data-locked={box.locked || undefined}
      data-side={chromePlacement(box, others, hasCoarsePointer())}
      data-fonts={fontLoadRevision()}
      style={frameStyle(box, scale)}
    >
      {!box.locked &&
        handles.map((handle) => (
          <span
            key={handle}
            className="stage-handle"
            data-handle={handle}
            onPointerDown={(event) => grab(event, handle)}
          />
        ))}
      {!box.locked && (
        <span className="stage-chrome-buttons">
          <button
            type="button"
            className="stage-chrome-button"
            aria-label={t('{label} drehen', { label })}
            onPointerDown={(event) => grab(event, 'rotate')}
            onKeyDown={turned}
          >
            <Icon icon={RotateCw} size={13} />
          </button>
          {geometry?.isShrunk && (
            <button
              type="button"
              className="stage-chrome-button"
              title={t('Rahmen an Text anpassen')}
              aria-label={t('Rahmen an Text anpassen')}
              onPointerDown={(event) => event.stopPropagation()}
              onClick={() => commands.changeSlide((current) => fitElementFrame(current, id))}
            >
              +
            </button>
          )}
        </span>
      )}
    </div>
  )
}

/**
 * The smallest rectangle around all boxes: from 0.1 with width 0.2 and 0.5 with width 0.3 it
 * becomes 0.1 with width 0.7. It needs at least one box, as the minimum of none is Infinity.
 */
function GroupOutline({ boxes, scale }: { boxes: readonly Frame[]; scale: number }): JSX.Element {
  const x = Math.min(...boxes.map((box) => box.x))
  const y = Math.min(...boxes.map((box) => box.y))
  const width = Math.max(...boxes.map((box) => box.x + box.width)) - x
  const height = Math.max(...boxes.map((box) => box.y + box.height)) - y
  return <span className="stage-group" style={frameStyle({ x, y, width, height }, scale)} />
}

/** Selecting with a rectangle drawn from an empty place. */
function useMarquee({ slide, commands }: Editor, stage: RefObject<HTMLElement | null>) {
  const [rect, setRect] = useState<Frame | null>(null)
  return {
    rect,
    begin(event: PointerEvent) {
      // Slides without a design have their texts in the picture, so no marquee is drawn on them,
      // nor with a finger or another button.
      if (event.button !== 0 || event.pointerType === 'touch' || !slide.design) return
      const { pointerId, clientX, clientY } = event
      // Measured once, at the press. All moves are converted with it, so the stage is taken to
      // stay in place meanwhile.
      const { left, top, width, height } = stage.current!.getBoundingClientRect()
      // The listeners read this variable and not the state, whose value they would keep from the
      // render in which the press began. Once set it stays set, even if the pointer returns to its
      // starting point.
      let drawn: Frame | null = null
      const move = (next: globalThis.PointerEvent) => {
        const [dx, dy] = [next.clientX - clientX, next.clientY - clientY]
        // Moves of a second pointer are ignored.
        if (next.pointerId !== pointerId || (!drawn && Math.hypot(dx, dy) < MARQUEE_DISTANCE_PX)) return
        // Fractions of the slide, like the boxes it is compared with. On a stage 800 px wide that
        // begins at 100, dragging from 500 back to 300 gives x = 0.25 and width 0.25. Beyond the
        // stage the values go below 0 or above 1.
        drawn = {
          x: (Math.min(clientX, next.clientX) - left) / width,
          y: (Math.min(clientY, next.clientY) - top) / height,
          width: Math.abs(dx) / width,
          height: Math.abs(dy) / height,
        }
        setRect(drawn)
      }
      // A cancelled pointer ends the marquee just as a release does, with whatever has been drawn
      // so far.
      const end = (last: globalThis.PointerEvent) => {
        if (last.pointerId !== pointerId) return
        window.removeEventListener('pointermove', move)
        window.removeEventListener('pointerup', end)
        window.removeEventListener('pointercancel', end)
        setRect(null)
        // The hits are sought on the slide as it was at the press. If nothing was drawn, the
        // selection stays cleared.
        if (drawn) commands.selectMany(marqueeHits(drawn, elementBoxes(slide, selectableIds(slide))))
      }
      // On the window, so that the drag goes on and its end is noticed outside the stage too.
      window.addEventListener('pointermove', move)
      window.addEventListener('pointerup', end)
      window.addEventListener('pointercancel', end)
    },
  }
}
