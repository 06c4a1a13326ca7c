/*
 * Draws the floating bar beside the canvas selection and fills it according to what is selected: a
 * crop draft, several elements, the bare slide, a text, an image or another layer. What it shows
 * comes from useEditor, and the buttons answer by calling that editor's commands, so the bar
 * itself remembers little more than its measured place and which popover is open. The place is
 * taken from the DOM after a render, on scroll and on resize, and then worked out by
 * toolbarPlacement. The tool sets share ToolButton and ToolPopover, and those for a single element
 * end in SelectionTail. Marked words reach the text tools through the rich selection store,
 * outside the editor state.
 */
import './SelectionToolbar.css'
import {
  AlignHorizontalDistributeCenter,
  AlignVerticalDistributeCenter,
  Contrast,
  CopyPlus,
  Crop,
  Ellipsis,
  FlipHorizontal2,
  Group,
  History,
  type IconNode,
  Image,
  Lock,
  Paintbrush,
  Pencil,
  Smile,
  Trash,
  Type,
  Ungroup,
  ZoomIn,
} from 'lucide'
import {
  type ComponentProps,
  type JSX,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react'
import { useLocale } from '../../../clients/LocaleProvider.tsx'
import { shortcut } from '../../../clients/platform.ts'
import { Button } from '../../../kit/Button.tsx'
import { Popover } from '../../../kit/floating/Popover.tsx'
import { Icon } from '../../../kit/Icon.tsx'
import { FontSizeField } from '../../../kit/inspector/FontFields.tsx'
import { RangeRow } from '../../../kit/inspector/SliderNumberField.tsx'
import { EditorColorField } from '../../../kit/inspector/SwatchColorField.tsx'
import { MenuButton } from '../../../kit/menus.tsx'
import { Tooltip } from '../../../kit/Tooltip.tsx'
import { unlessSecond } from '../../../kit/unless-doubled.ts'
import { LAYER_TYPE_LABELS, ROLE_LABELS } from '../../../models/editor/change-descriptions.ts'
import { elementBoxes, isBaseId, isElementLocked } from '../../../models/editor/slide-elements.ts'
import { EDITOR_MAX_SLIDES } from '../../../models/editor/slide-list.ts'
import { restoredSlide, slideVersionsFor, versionTimeLabel } from '../../../models/editor/slide-versions.ts'
import { CROP_ZOOM } from '../../../models/slide/photo-crop.ts'
import { getRichSelection, subscribeRichSelection } from '../../../models/slide/rich-selection.ts'
import type { ImageLayer, SlideLayer } from '../../../models/slide/slide-types.ts'
import { normalizeStickerStyle, stickerStylePatch } from '../../../models/slide/stickers.ts'
import { textColor } from '../../../models/slide/text-sizing.ts'
import { SlideCanvas } from '../../../render/SlideCanvas.tsx'
import { elementLook } from '../deck-operations.ts'
import { useEditor } from '../editor-state.ts'
import { drawnElementSize } from '../element-texts.ts'
import { sourceFiles, withoutOriginal } from '../image-choices.ts'
import { StickerOutlineControl } from '../inspector/StickerOutlineControl.tsx'
import { TextLookPicker } from '../inspector/TextLookPicker.tsx'
import { ALIGN_ACTIONS } from './align-actions.ts'
import { SpanColorBar } from './SpanColorBar.tsx'
import { selectionMenu } from './selection-menu.ts'
import { type ToolbarPlace, toolbarPlacement } from './toolbar-placement.ts'

/**
 * Caps the thumbnails in the versions popover, as one entry draws a whole SlideCanvas. The cut
 * keeps the first six in the order slideVersionsFor gives them: of nine versions, the last three
 * are not offered.
 */
const SHOWN_VERSIONS = 6

/** The bar beside what is selected, with what is done most. */
export function SelectionToolbar({ area }: { area: RefObject<HTMLElement | null> }): JSX.Element | null {
  const { t } = useLocale()
  const editor = useEditor()
  const { state, selectedId, multi, layer } = editor
  const bar = useRef<HTMLDivElement>(null)
  // Is null on the first render, because the bar must be in the DOM before it can be measured.
  // Until then it is drawn with opacity 0 and not hidden, since a hidden element would measure 0
  // by 0.
  const place = useToolbarPlace(area, bar)
  // The first match wins, so the order counts: a crop draft covers whatever is selected, and
  // several ids cover a single one. Texts are either base elements or layers of type text. The
  // non-null assertions in the markup below rest on this chain: 'text' cannot come up without a
  // selectedId, nor 'crop' without a cropDraft.
  const kind = state.cropDraft
    ? 'crop'
    : multi.length > 0
      ? 'multi'
      : !selectedId
        ? 'slide'
        : isBaseId(selectedId) || layer?.type === 'text'
          ? 'text'
          : layer?.type === 'image'
            ? 'sticker'
            : 'shape'
  // Serves just the accessible name of the bar. It stays in German here and goes through t when
  // the label is put together.
  const name = isBaseId(selectedId)
    ? ROLE_LABELS[selectedId]
    : layer
      ? LAYER_TYPE_LABELS[layer.type]
      : 'Auswahl'
  // The key mounts a new bar when the kind or the selected id changes. From one text layer to
  // another the kind stays 'text', and without the id in the key a popover opened for the first
  // would stay open for the second. The place survives, as its state lives above the keyed
  // element; the ref then points to the new node, which is why the measuring reads it afresh.
  return (
    <div
      ref={bar}
      className="selection-toolbar on-picture"
      role="toolbar"
      aria-label={kind === 'slide' ? t('Slide-Aktionen') : t('{v0} bearbeiten', { v0: t(name) })}
      data-side={place?.side}
      hidden={state.gestureActive}
      style={place ? { left: place.left, top: place.top } : { opacity: 0 }}
      key={`${kind}-${selectedId}`}
    >
      {kind === 'crop' && <CropTools />}
      {kind === 'multi' && <MultiTools />}
      {kind === 'slide' && <SlideTools />}
      {kind === 'text' && <TextTools id={selectedId!} />}
      {kind === 'sticker' && <StickerTools layer={layer as ImageLayer} />}
      {kind === 'shape' && <ShapeTools layer={layer!} />}
    </div>
  )
}

/**
 * Measures where the bar belongs and answers null until that has worked once. When a later
 * measurement is skipped, the last known place stays.
 */
function useToolbarPlace(
  area: RefObject<HTMLElement | null>,
  bar: RefObject<HTMLElement | null>,
): ToolbarPlace | null {
  const { selectedId, multi, state } = useEditor()
  const [place, setPlace] = useState<ToolbarPlace | null>(null)
  // An effect event, so that the scroll listener and the observer see the latest selection without
  // being attached again when it changes.
  const update = useEffectEvent(() => {
    const [container, element] = [area.current, bar.current]
    const viewport = container?.querySelector('.canvas-viewport')
    // During a gesture the bar is hidden and would measure as empty, so the old place is kept. The
    // render that ends the gesture measures again.
    if (!container || !viewport || !element || state.gestureActive) return
    // A crop draft empties the list on purpose: the bar then goes by the crop frame and not by an
    // element that is still selected.
    const ids = state.cropDraft ? [] : multi.length > 0 ? multi : selectedId ? [selectedId] : []
    // Ids are escaped because a quote or backslash in one would break the selector and make
    // querySelector throw. Ids without a drawn element drop out.
    const elements = ids
      .map((id) => container.querySelector(`[data-sel-id="${CSS.escape(id)}"]`))
      .filter((found) => found !== null)
    const fallback = container.querySelector('.crop-frame') ?? container.querySelector('.slide-stage')
    // The fallback also steps in when something is selected but none of it is drawn. Placement
    // then hears isElement false, as for the bare slide. With no fallback either, nothing is
    // measured.
    const targets = elements.length > 0 ? elements : fallback ? [fallback] : []
    if (targets.length === 0) return
    // The rectangles are all in window coordinates, so placement can compare them directly. The
    // bar gives its offset size, which CSS transforms don't change.
    const next = toolbarPlacement({
      target: unionOf(targets.map((target) => target.getBoundingClientRect())),
      isElement: elements.length > 0,
      container: container.getBoundingClientRect(),
      viewport: viewport.getBoundingClientRect(),
      bar: { width: element.offsetWidth, height: element.offsetHeight },
    })
    // Handing back the known object lets React skip the render. The layout effect below runs after
    // renders without a dependency list, so a fresh but equal object here would set state, render
    // and measure again without end.
    setPlace((known) => (known && isSamePlace(known, next) ? known : next))
  })
  // Has no dependency list on purpose: an edit may move or resize the element, or change the width
  // of the bar, without a new selection. As a layout effect it corrects the place before the
  // browser paints.
  useLayoutEffect(() => update())
  // Covers what moves the target without a render: scrolling and a container of another size.
  // Scroll events of an element don't bubble, so the listener sits on the viewport itself. The
  // viewport is looked up when the effect runs and not again until area changes.
  useEffect(() => {
    const container = area.current
    const viewport = container?.querySelector('.canvas-viewport')
    if (!container || !viewport) return
    const moved = () => update()
    const observer = new ResizeObserver(moved)
    observer.observe(container)
    viewport.addEventListener('scroll', moved, { passive: true })
    return () => {
      observer.disconnect()
      viewport.removeEventListener('scroll', moved)
    }
  }, [area])
  return place
}

/**
 * The smallest box around the given ones. Two that span 10 to 50 and 40 to 90 across give left 10
 * and width 80. It needs at least one rectangle, as Math.min of nothing is Infinity; the caller
 * returns early when there is no target.
 */
function unionOf(rects: DOMRect[]): DOMRect {
  const left = Math.min(...rects.map((rect) => rect.left))
  const top = Math.min(...rects.map((rect) => rect.top))
  const right = Math.max(...rects.map((rect) => rect.right))
  const bottom = Math.max(...rects.map((rect) => rect.bottom))
  return new DOMRect(left, top, right - left, bottom - top)
}

/**
 * Differences below half a pixel count as none: left 120.2 and 120.6 are the same place, 120.2 and
 * 120.7 are not. The comparison is with the place in use, so a slow drift adds up until it is
 * followed.
 */
function isSamePlace(one: ToolbarPlace, other: ToolbarPlace): boolean {
  return (
    one.side === other.side && Math.abs(one.left - other.left) < 0.5 && Math.abs(one.top - other.top) < 0.5
  )
}

/*
 * Parts
 */

function ToolButton({
  icon,
  label,
  text,
  keys,
  ...rest
}: ComponentProps<'button'> & {
  icon: IconNode
  label: string
  /** Shown beside the icon. */
  text?: string
  keys?: string[]
}): JSX.Element {
  // With visible text the button is named by that text, and the longer label is left to the
  // tooltip; with an icon alone, the label becomes the accessible name. The remaining props are
  // spread last, so a caller can override the type, class or name set here.
  return (
    <Tooltip label={label} keys={keys}>
      <button type="button" className="toolbar-button" aria-label={text ? undefined : label} {...rest}>
        <Icon icon={icon} size={15} />
        {text && <span>{text}</span>}
      </button>
    </Tooltip>
  )
}

/** A button of the bar that opens a small window. */
function ToolPopover({
  label,
  className = 'toolbar-button',
  button,
  isOn = false,
  children,
}: {
  label: string
  className?: string
  button: ReactNode
  /** What it sets is set. */
  isOn?: boolean
  /**
   * A function, so that content can close the window after a choice, as the versions do; the
   * others ignore the argument and stay open. It is called whenever the button renders, open or
   * not, and should do no more than build elements.
   */
  children: (close: () => void) => ReactNode
}): JSX.Element {
  const opener = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  // The nearest data-side is the one the bar gets from its place. A bar above its target opens its
  // windows upwards and so away from what is being changed. On the first render the ref is still
  // empty and the answer is no, but the click that opens the window renders again with the ref
  // set.
  const isAbove = opener.current?.closest<HTMLElement>('[data-side]')?.dataset.side === 'above'
  const close = () => setOpen(false)
  return (
    <>
      <Tooltip label={label} disabled={open}>
        <button
          ref={opener}
          type="button"
          className={className}
          data-on={isOn || undefined}
          aria-haspopup="dialog"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          {button}
        </button>
      </Tooltip>
      <Popover
        open={open}
        anchor={opener}
        side={isAbove ? 'top' : 'bottom'}
        align="center"
        offset={10}
        label={label}
        exclusive
        className="toolbar-popover"
        onClose={close}
      >
        {children(close)}
      </Popover>
    </>
  )
}

const Divider = () => <span className="toolbar-divider" />

function CropTools(): JSX.Element {
  const { t } = useLocale()
  const { state, commands } = useEditor()
  // Moves of the slider and the reset write to the draft and leave cropping open; ending it is
  // left to cancelCrop and finishCrop.
  const crop = state.cropDraft!
  // The slider counts in percent while the draft holds a factor: a zoom of 1.5 stands at 150, and
  // 155 goes back as 1.55. The filled part is the share of the range: between limits of 1 and 3, a
  // zoom of 1.5 would fill 25%.
  const { min, max } = CROP_ZOOM
  return (
    <>
      <span className="toolbar-crop">
        <span>{t('Bildausschnitt')}</span>
        <Icon icon={ZoomIn} size={18} />
      </span>
      <input
        type="range"
        className="slider-field-range"
        aria-label={t('Zoomen')}
        min={min * 100}
        max={max * 100}
        step={5}
        value={crop.zoom * 100}
        style={{ '--slider-filled': `${((crop.zoom - min) / (max - min)) * 100}%` } as React.CSSProperties}
        onChange={(event) =>
          commands.update({ cropDraft: { ...crop, zoom: event.target.valueAsNumber / 100 } })
        }
      />
      <Button
        look="plain"
        size="compact"
        onClick={() => commands.update({ cropDraft: { x: 0.5, y: 0.5, zoom: 1 } })}
      >
        {t('Zurücksetzen')}
      </Button>
      <Button look="plain" size="compact" onClick={() => commands.cancelCrop()}>
        {t('Abbrechen')}
      </Button>
      <Button look="primary" size="compact" onClick={commands.finishCrop}>
        {t('Fertig')}
      </Button>
    </>
  )
}

function MultiTools(): JSX.Element {
  const { t } = useLocale()
  const { slide, multi, commands } = useEditor()
  // Selected ids that are no layers of the slide drop out here. Three selected elements with one
  // layer among them still read as three in the title, but leave grouping disabled, which needs
  // two layers.
  const layers = slide.layers.filter((layer) => multi.includes(layer.id))
  // One grouped layer is enough to offer ungrouping in place of grouping.
  const isGrouped = layers.some((layer) => layer.groupId)
  // Locked elements don't count. Aligning needs one that can move, distributing three, since two
  // have no gaps to even out. With four selected and two of them locked, aligning is offered and
  // distributing is not.
  const movable = elementBoxes(slide, multi).filter(({ locked }) => !locked).length
  return (
    <>
      <span className="toolbar-title">{t('{count} ausgewählt', { count: multi.length })}</span>
      <Divider />
      <span role="group" aria-label={t('Ausrichten')} className="toolbar-group">
        {ALIGN_ACTIONS.map(({ label, icon, horizontal, vertical }) => (
          <ToolButton
            key={label}
            icon={icon}
            label={t(label)}
            disabled={movable === 0}
            onClick={() => commands.align(horizontal, vertical)}
          />
        ))}
      </span>
      <Divider />
      <ToolButton
        icon={AlignHorizontalDistributeCenter}
        label={t('Horizontal verteilen')}
        disabled={movable < 3}
        onClick={() => commands.distribute('x')}
      />
      <ToolButton
        icon={AlignVerticalDistributeCenter}
        label={t('Vertikal verteilen')}
        disabled={movable < 3}
        onClick={() => commands.distribute('y')}
      />
      <Divider />
      {isGrouped ? (
        <ToolButton
          icon={Ungroup}
          label={t('Gruppierung aufheben')}
          text={t('Gruppierung aufheben')}
          keys={[shortcut('⇧G')]}
          onClick={commands.ungroup}
        />
      ) : (
        <ToolButton
          icon={Group}
          label={t('Gruppieren')}
          text={t('Gruppieren')}
          keys={[shortcut('G')]}
          disabled={layers.length < 2}
          onClick={commands.group}
        />
      )}
      <ToolButton icon={Trash} label={t('Löschen')} keys={['⌫']} onClick={commands.removeSelection} />
    </>
  )
}

function SlideTools(): JSX.Element {
  const { t } = useLocale()
  const { props, slide, canAddLayer, canCrop, canApplyTextDesign, commands } = useEditor()
  // Bounds both ends: duplicating stops at EDITOR_MAX_SLIDES, and removing needs two slides so
  // that one is left.
  const { length } = props.slides
  return (
    <>
      <ToolButton
        icon={Type}
        label={t('Text hinzufügen')}
        text={t('Text')}
        keys={['T']}
        disabled={!canAddLayer}
        onClick={() => commands.addText()}
      />
      <ToolButton
        icon={Smile}
        label={t('Sticker hinzufügen')}
        text={t('Sticker')}
        keys={['S']}
        disabled={!canAddLayer}
        onClick={() => commands.run({ command: 'add-sticker' })}
      />
      {canCrop && <ToolButton icon={Crop} label={t('Zuschneiden')} onClick={commands.startCrop} />}
      <ToolButton
        icon={Image}
        label={t(canCrop ? 'Bild ersetzen' : 'Bild')}
        text={slide.image ? undefined : t('Bild')}
        onClick={commands.chooseImage}
      />
      {canApplyTextDesign && (
        <ToolButton
          icon={Paintbrush}
          label={t('Textdesign auf alle Slides')}
          onClick={commands.applyTextDesign}
        />
      )}
      <Divider />
      <VersionsButton />
      <ToolButton
        icon={CopyPlus}
        label={t('Slide duplizieren')}
        keys={[shortcut('D')]}
        disabled={length >= EDITOR_MAX_SLIDES}
        onClick={unlessSecond(() => commands.duplicateSlide())}
      />
      <ToolButton
        icon={Trash}
        label={t('Slide entfernen')}
        disabled={length < 2}
        onClick={unlessSecond(() => commands.removeSlide())}
      />
    </>
  )
}

function VersionsButton(): JSX.Element | null {
  const { t } = useLocale()
  const { props, slide, slideKey, commands } = useEditor()
  const { draftId, slides, slideIndex, theme, brand, studioImage, source, sourceImageRights } = props
  // With sourceImageRights nothing is barred; without it, the files of the source are handed to
  // withoutOriginal for the saved slides, before they are shown or restored.
  const barred = sourceImageRights ? [] : sourceFiles(source)
  const versions = slideVersionsFor(draftId, slideKey, slide, (saved) => withoutOriginal(saved, barred))
  // Stands below the hooks, which must run in the same order on each render, also when there is no
  // button to show.
  if (versions.length === 0 || props.cloud) return null
  return (
    <ToolPopover label={t('Version wiederherstellen')} button={<Icon icon={History} size={15} />}>
      {(close) => (
        <div className="toolbar-versions">
          <h3>{t('Gespeicherte Versionen')}</h3>
          <div>
            {versions.slice(0, SHOWN_VERSIONS).map((version) => (
              <button
                key={version.at}
                type="button"
                title={t('Diese Version wiederherstellen')}
                onClick={() => {
                  close()
                  commands.seal()
                  // Passes a function, so the restored slide is built from the state the command
                  // hands in and not from the one this popover was drawn with.
                  commands.changeSlide((now) => restoredSlide(version, now))
                  commands.select(null)
                  // The index starts at 0 and people count from 1: index 2 is reported as slide 3.
                  props.notify(t('Slide {n} wiederhergestellt', { n: slideIndex + 1 }))
                }}
              >
                <SlideCanvas
                  t={t}
                  thumbnail
                  slide={version.slide}
                  index={slideIndex}
                  total={slides.length}
                  theme={theme}
                  brand={brand.brand}
                  language={brand.language}
                  image={version.slide.image || studioImage}
                />
                {t(...versionTimeLabel(version.at))}
              </button>
            ))}
          </div>
        </div>
      )}
    </ToolPopover>
  )
}

function TextTools({ id }: { id: string }): JSX.Element {
  const { t } = useLocale()
  const { slide, layer, colors, state, commands } = useEditor()
  const { seal, gesture } = commands
  // This store lives outside React and the editor state, so the bar has to subscribe to be drawn
  // again when words are marked or let go.
  const words = useSyncExternalStore(subscribeRichSelection, getRichSelection)
  const look = elementLook(slide, id)
  // Base texts take their colour from the slide's design, which may be absent, and text layers
  // carry their own. White stands in when neither applies.
  const color = isBaseId(id)
    ? textColor(slide.design ?? {}, id)
    : layer?.type === 'text'
      ? layer.color
      : '#ffffff'
  // Mirrors where the colour was read. For a base text the design key is made from the id, so
  // 'body' is written as bodyColor; a layer takes it as its plain color.
  const setColor = (next: string) =>
    isBaseId(id) ? commands.updateDesign({ [`${id}Color`]: next }) : commands.updateLayer(id, { color: next })
  // The pencil goes while this very element is being edited. Words marked in a field of the
  // inspector have another scope and leave the colour button for the whole text in place.
  return (
    <>
      {state.editingId !== id && (
        <ToolButton
          icon={Pencil}
          label={t('Bearbeiten')}
          text={t('Bearbeiten')}
          keys={['↩']}
          onClick={() => commands.startEditing(id)}
        />
      )}
      <SpanColorBar scope="canvas" colors={colors.words} />
      <ToolPopover
        label={t('Look')}
        button={
          <>
            <Icon icon={Type} size={15} />
            <span>{t('Look')}</span>
          </>
        }
      >
        {() => (
          <TextLookPicker
            value={look?.look ?? null}
            boxColor={look?.boxColor}
            amount={look?.lookAmount}
            image={slide.image}
            gesture={gesture}
            onChange={(chosen, options) => commands.setLook({ look: chosen, ...options })}
            onAmount={commands.setLookAmount}
          />
        )}
      </ToolPopover>
      <Divider />
      {/* While words are marked, colours are for them. */}
      {words?.scope !== 'canvas' && <ColorButton color={color} onChange={setColor} />}
      <FontSizeField
        label={t('Schriftgröße')}
        max={id === 'body' ? 96 : 160}
        value={drawnElementSize(slide, id)}
        seal={seal}
        gesture={gesture}
        onChange={(size) => commands.sizeText(id, size)}
      />
      <SelectionTail />
    </>
  )
}

function ColorButton({ color, onChange }: { color: string; onChange: (color: string) => void }): JSX.Element {
  const { t } = useLocale()
  // Offers the slide's colours, whereas the bar for marked words gets colors.words. Where the
  // choice is written is up to the caller, so texts and shapes can share this button.
  const { colors, commands } = useEditor()
  return (
    <ToolPopover
      label={t('Farbe wählen')}
      button={<span className="toolbar-swatch" style={{ background: color }} />}
    >
      {() => (
        <EditorColorField
          value={color}
          colors={colors.slide}
          seal={commands.seal}
          gesture={commands.gesture}
          onChange={onChange}
        />
      )}
    </ToolPopover>
  )
}

function StickerTools({ layer }: { layer: ImageLayer }): JSX.Element {
  const { t } = useLocale()
  const { colors, commands } = useEditor()
  // The buttons read the normalized style. A missing flipX or shadow counts as off, and the first
  // click turns it on.
  const style = normalizeStickerStyle(layer)
  // Takes a part of the style and lets stickerStylePatch work out, from the layer as it is, what
  // to write.
  const change = (changes: object) => commands.updateLayer(layer.id, stickerStylePatch(layer, changes))
  // For changes made with one click. The outline control receives seal and gesture and so calls
  // change directly; a toggle has no such control around it and seals first by itself.
  const toggle = (changes: object) => {
    commands.seal()
    change(changes)
  }
  // Opacity is kept from 0 to 1 and shown in percent. Rounding is needed because 0.55 * 100 gives
  // 55.00000000000001. The slider begins at 5, so a sticker cannot be made fully invisible with
  // it.
  return (
    <>
      <ToolButton
        icon={FlipHorizontal2}
        label={t('Horizontal spiegeln')}
        aria-pressed={style.flipX === true}
        onClick={() => toggle({ flipX: !style.flipX })}
      />
      <ToolPopover
        label={t('Sticker-Rand')}
        isOn={Boolean(style.outlineWidth)}
        button={<span>{t('Rand')}</span>}
      >
        {() => (
          <StickerOutlineControl
            layer={layer}
            custom={false}
            colors={colors.slide}
            seal={commands.seal}
            gesture={commands.gesture}
            onChange={change}
          />
        )}
      </ToolPopover>
      <button
        type="button"
        className="toolbar-button"
        aria-pressed={style.shadow === true}
        onClick={() => toggle({ shadow: !style.shadow })}
      >
        {t('Schatten')}
      </button>
      <ToolPopover label={t('Deckkraft')} button={<span>{t('Deckkraft')}</span>}>
        {() => (
          <RangeRow
            label={t('Deckkraft')}
            ariaLabel={t('Sticker-Deckkraft')}
            display="%"
            min={5}
            max={100}
            step={5}
            value={Math.round(layer.opacity * 100)}
            seal={commands.seal}
            gesture={commands.gesture}
            onChange={(percent) => commands.updateLayer(layer.id, { opacity: percent / 100 })}
          />
        )}
      </ToolPopover>
      <button
        type="button"
        className="toolbar-button"
        title={t('Sticker ersetzen')}
        onClick={() => commands.chooseSticker(layer.id)}
      >
        {t('Ersetzen')}
      </button>
      <SelectionTail />
    </>
  )
}

function ShapeTools({ layer }: { layer: SlideLayer }): JSX.Element {
  const { commands } = useEditor()
  // Image layers go to StickerTools, so the white is there for the type, which has no color on
  // images.
  const color = layer.type === 'image' ? '#ffffff' : layer.color
  return (
    <>
      <ColorButton color={color} onChange={(next) => commands.updateLayer(layer.id, { color: next })} />
      <SelectionTail />
    </>
  )
}

/** What every element has at its end of the bar. */
function SelectionTail(): JSX.Element {
  const { t } = useLocale()
  const editor = useEditor()
  const { slide, selectedId, checks, props, commands } = editor
  // The assertion holds because this tail is drawn for a text, a sticker or a shape, and those
  // kinds need a selected id.
  const isLocked = isElementLocked(slide, selectedId!)
  // Issues are matched by slide as well as by target, since the same element id can occur on
  // several slides. One without a fix is passed over, as the button below exists to apply it.
  const contrast = checks.lint?.issues.find(
    (issue) =>
      issue.rule === 'contrast' &&
      issue.slideIndex === props.slideIndex &&
      issue.target === selectedId &&
      issue.fix,
  )
  // The lock is a sign and not a button. The menu gets the whole editor, so its entries can go by
  // the same selection as the bar.
  return (
    <>
      {contrast?.fix && (
        <Tooltip label={t('Kontrast zu niedrig ({ratio}:1)', contrast.values)}>
          <button
            type="button"
            className="toolbar-button toolbar-contrast"
            onClick={() => commands.applyFix(contrast, contrast.fix!)}
          >
            <Icon icon={Contrast} size={15} />
            <span className="toolbar-ratio">{contrast.values?.ratio}:1</span>
            <b>{t(contrast.fix.label)}</b>
          </button>
        </Tooltip>
      )}
      <Divider />
      {isLocked && (
        <Tooltip label={t('Position gesperrt')}>
          <span className="toolbar-lock" role="img">
            <Icon icon={Lock} size={14} />
          </span>
        </Tooltip>
      )}
      <MenuButton
        items={() => selectionMenu(editor, t)}
        label={t('Weitere Aktionen')}
        className="toolbar-button"
        align="end"
        width={248}
      >
        <Icon icon={Ellipsis} size={15} />
      </MenuButton>
    </>
  )
}
