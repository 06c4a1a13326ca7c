/*
 * Shows the slides as a strip of small pictures to choose, reorder, duplicate, delete and fill
 * with dropped images. The strip holds no deck of its own: clicks, keys, menus and drags become
 * editor commands, and the new order comes back through the props. Because a slide can move while
 * a menu is open or a drag is under way, each item hands out a function that tells its present
 * index. The items and the drag handler are kept stable between renders, so a change to one slide
 * does not redraw the others.
 */
import './EditorFilmstrip.css'
import { ArrowDown, ArrowUp, Copy, Ellipsis, Plus, Trash } from 'lucide'
import {
  type DragEvent,
  type JSX,
  type KeyboardEvent,
  memo,
  type PointerEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useLocale } from '../../clients/LocaleProvider.tsx'
import { shortcut } from '../../clients/platform.ts'
import { useSettledValue } from '../../clients/use-settled-value.ts'
import { openContextMenu } from '../../kit/context-menu.ts'
import { DraftArtwork } from '../../kit/DraftArtwork.tsx'
import { droppedFiles } from '../../kit/dropped-files.ts'
import { Icon } from '../../kit/Icon.tsx'
import { IconButton } from '../../kit/IconButton.tsx'
import type { MenuItem } from '../../kit/menu-items.ts'
import { MenuButton } from '../../kit/menus.tsx'
import { dropIndex } from '../../kit/move-item.ts'
import { unlessSecond } from '../../kit/unless-doubled.ts'
import type { LintResult } from '../../models/design-check/design-check.ts'
import type { DraftTheme } from '../../models/drafts/draft-types.ts'
import { EDITOR_MAX_SLIDES } from '../../models/editor/slide-list.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { focusShown, isInStrip } from './editor-shortcuts.ts'
import { type EditorCommands, PHONE_EDITOR } from './editor-state.ts'
import { CheckBadge } from './inspector/CheckBadge.tsx'

/**
 * A smaller movement of the pointer still counts as a click.
 */
const DRAG_THRESHOLD_PX = 4
/** A finger that rests on a slide this long moves it; any other scrolls the strip. */
const HOLD_MS = 300
/**
 * How long a slide must stay unchanged before its small picture is drawn again.
 */
const SETTLE_MS = 250
/** Near an end of the strip, a dragged slide scrolls it. */
const SCROLL_ZONE_PX = 48
/**
 * Added on each pointer move and then once per frame while the pointer rests there. At 60 frames a
 * second that makes about 720 pixels a second.
 */
const SCROLL_STEP_PX = 12

/**
 * What all slides of a draft share for drawing. Items compare it by identity, so the caller should
 * pass the same object until something in it changes; a fresh one per render would render every
 * thumbnail again.
 */
interface Artwork {
  theme: DraftTheme
  image: string
  brand: string
  language: string
}

interface FilmstripProps {
  slides: readonly Slide[]
  /**
   * Runs parallel to slides: the key at an index belongs to the slide at that index and must move
   * along with it. React uses it to keep an item, with its focus and drag, through a new order.
   */
  slideKeys: readonly number[]
  selected: number
  artwork: Artwork
  lint: LintResult | null
  commands: EditorCommands
}

/** Where a slide is now, after other windows have moved or deleted some; -1 when it is gone. */
type SlidePlace = () => number

interface FilmDrag {
  from: number
  /**
   * Counts the gaps, not the slides: 0 is before the first slide, 2 is between the second and the
   * third, and the number of slides means after the last.
   */
  slot: number | null
  vertical: boolean
  /** Of the insertion mark, in the list. */
  line: number
}

/** All slides, to go to, to order and to add. */
export const EditorFilmstrip = memo(function EditorFilmstrip(props: FilmstripProps): JSX.Element {
  const { t } = useLocale()
  const { slides, slideKeys, selected, commands } = props
  const list = useRef<HTMLOListElement>(null)
  const { drag, grab } = useSlideDrag(list, commands)
  const isFull = slides.length >= EDITOR_MAX_SLIDES
  const add = t('Neue Slide hinzufügen')

  // The slides come a moment after the strip.
  const selectedKey = slides[selected] && slideKeys[selected]
  // biome-ignore lint/correctness/useExhaustiveDependencies: another slide may have come to the same place
  useEffect(() => {
    // The slides come first in the list, before the add button and the insertion mark, so the
    // index of the slide is also the index of the child.
    const item = list.current?.children[selected]
    if (item) showInStrip(item)
    // An undo leads to another slide: the keys mean the one that shows, not the one that had them.
    if (document.activeElement?.matches('.film-thumb'))
      item?.querySelector<HTMLElement>('.film-thumb')?.focus({ preventScroll: true })
  }, [selected, selectedKey])

  return (
    <nav className="film" aria-label={t('Deine Slides')}>
      <div className="film-head">
        {t('Slides')} <span>{slides.length > 0 && slides.length}</span>
        <IconButton
          size="compact"
          icon={Plus}
          label={add}
          tipSide="right"
          disabled={isFull}
          onClick={unlessSecond(commands.addSlide)}
        />
      </div>
      <ol ref={list} className="film-list">
        {slides.map((slide, index) => (
          <FilmstripItem
            key={slideKeys[index]}
            slide={slide}
            index={index}
            count={slides.length}
            isSelected={index === selected}
            isDragged={drag?.from === index}
            artwork={props.artwork}
            badge={<CheckBadge lint={props.lint} slideIndex={index} />}
            commands={commands}
            grab={grab}
          />
        ))}
        <li className="film-add">
          <button type="button" aria-label={add} disabled={isFull} onClick={unlessSecond(commands.addSlide)}>
            <Icon icon={Plus} size={16} />
          </button>
        </li>
        {drag?.slot != null && (
          <li
            className="film-mark"
            data-vertical={drag.vertical || undefined}
            aria-hidden="true"
            style={drag.vertical ? { top: drag.line } : { left: drag.line }}
          />
        )}
      </ol>
    </nav>
  )
})

/**
 * The index and count set the label and the disabled entries as they were when the menu was built.
 * The actions call place() only when chosen, so they reach the same slide even if it has moved
 * since.
 */
function slideMenuItems(
  t: ReturnType<typeof useLocale>['t'],
  index: number,
  count: number,
  commands: EditorCommands,
  place: SlidePlace,
): MenuItem[] {
  const isFull = count >= EDITOR_MAX_SLIDES
  return [
    { type: 'heading', label: t('Slide {v0}', { v0: index + 1 }) },
    {
      label: t('Slide duplizieren'),
      icon: Copy,
      shortcut: shortcut('D'),
      disabled: isFull,
      onSelect: () => commands.duplicateSlide(place()),
    },
    {
      label: t('Leere Slide danach einfügen'),
      icon: Plus,
      disabled: isFull,
      onSelect: () => commands.insertSlideAfter(place()),
    },
    '-',
    {
      label: t('Nach vorne verschieben'),
      icon: ArrowUp,
      shortcut: '⌥↑',
      disabled: index === 0,
      onSelect: () => commands.moveSlide(place(), -1),
    },
    {
      label: t('Nach hinten verschieben'),
      icon: ArrowDown,
      shortcut: '⌥↓',
      disabled: index === count - 1,
      onSelect: () => commands.moveSlide(place(), 1),
    },
    '-',
    {
      label: t('Slide löschen'),
      icon: Trash,
      shortcut: '⌫',
      danger: true,
      disabled: count < 2,
      // The focus has to be placed anew, as the deleted slide takes its own buttons with it.
      onSelect: () => {
        commands.removeSlide(place())
        focusShown()
      },
    },
  ]
}

/** After the deck has been drawn anew. */
function focusThumbnail(index: number): void {
  // Waiting for a frame lets React put the new order into the page first. nth-child counts from 1,
  // so index 2 looks for the third item; if there is none, nothing happens.
  requestAnimationFrame(() =>
    document.querySelector<HTMLElement>(`.film-item:nth-child(${index + 1}) .film-thumb`)?.focus(),
  )
}

/**
 * The comparison at the end decides when an item renders again. The badge is a new element on
 * every render of the strip, so only its lint result is compared; its slide index is covered by
 * index. A new prop must be added there too, or its changes will not show.
 */
const FilmstripItem = memo(
  function FilmstripItem({
    slide,
    index,
    count,
    isSelected,
    isDragged,
    artwork,
    badge,
    commands,
    grab,
  }: {
    slide: Slide
    index: number
    count: number
    isSelected: boolean
    isDragged: boolean
    artwork: Artwork
    badge: JSX.Element
    commands: EditorCommands
    grab: (event: PointerEvent, place: SlidePlace) => void
  }): JSX.Element {
    const { t } = useLocale()
    const menuLabel = t('Aktionen für Slide {v0}', { v0: index + 1 })
    // Holds the index for callers that outlive a render, such as an open menu or a drag.
    const latest = useRef(index)
    // When the index changes, the cleanup sets -1 and the effect sets the new index right after,
    // within the same commit. Only when the item is removed does the -1 stay.
    useLayoutEffect(() => {
      latest.current = index
      return () => {
        latest.current = -1
      }
    }, [index])
    // An undo may take the slide that has the focus.
    useLayoutEffect(() => () => void (isInStrip() && focusShown()), [])
    // Made once per item, so a drag that keeps this function goes on reading the newest index.
    const [place] = useState(() => () => latest.current)
    const [isOver, setIsOver] = useState(false)
    const pictureOver = (event: DragEvent) => {
      // Only files are taken here. Any other drag gets no preventDefault, so this item does not
      // accept it.
      if (!event.dataTransfer.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'copy'
      setIsOver(true)
    }
    const pictureDropped = (event: DragEvent) => {
      event.preventDefault()
      setIsOver(false)
      // The upload is given no index, so the slide under the picture has to be chosen first.
      commands.goTo(index)
      commands.uploadPicture(droppedFiles(event.dataTransfer))
    }
    const items = () => slideMenuItems(t, index, count, commands, place)

    // The branches exclude each other by their modifier keys. A key that fits none of them returns
    // before preventDefault, so the browser and the other shortcuts still get it.
    const keyPressed = (event: KeyboardEvent) => {
      const { key, altKey } = event
      const hasCommand = event.metaKey || event.ctrlKey
      // Undefined for any key but the arrows. Without Alt, left and right work only in the phone
      // strip; elsewhere they fall through to the end.
      const step = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }[key] as -1 | 1 | undefined
      const isVertical = key === 'ArrowUp' || key === 'ArrowDown'
      if (hasCommand && !altKey && key.toLowerCase() === 'd') {
        // A held key makes one copy, not one per repeat, yet the browser's own action for this
        // shortcut stays blocked for the repeats too.
        if (!event.repeat) commands.duplicateSlide(index)
      } else if (!hasCommand && (key === 'Delete' || key === 'Backspace')) {
        // A drag or the right button may have left the focus on another one, which has no mark.
        commands.removeSlide()
        focusShown()
      } else if (!hasCommand && altKey && step) {
        commands.moveSlide(index, step)
        // The focus follows the slide only to a place that exists: from index 0, one step up gives
        // -1 and the focus stays.
        if (index + step >= 0 && index + step < count) focusThumbnail(index + step)
      } else if (!hasCommand && !altKey && step && (isVertical || isPhoneStrip())) {
        const next = index + step
        if (next >= 0 && next < count) {
          commands.goTo(next)
          focusThumbnail(next)
        }
      } else return
      event.preventDefault()
    }
    const menuWished = (event: React.MouseEvent) => {
      event.preventDefault()
      // Opens at the pointer with the same entries as the menu button.
      openContextMenu(event.clientX, event.clientY, items(), menuLabel)
    }
    return (
      <li
        className="film-item"
        data-dragged={isDragged || undefined}
        data-over={isOver || undefined}
        onDragOver={pictureOver}
        onDragLeave={() => setIsOver(false)}
        onDrop={pictureDropped}
        onPointerDown={(event) => grab(event, place)}
        onContextMenu={menuWished}
      >
        <span className="film-number" aria-hidden="true">
          {index + 1}
        </span>
        <button
          type="button"
          className="film-thumb"
          aria-label={t('Slide {v0} bearbeiten', { v0: index + 1 })}
          aria-current={isSelected || undefined}
          tabIndex={isSelected ? 0 : -1}
          onClick={() => commands.goTo(index)}
          onKeyDown={keyPressed}
        >
          <Thumbnail slide={slide} index={index} count={count} artwork={artwork} />
          {badge}
        </button>
        <MenuButton items={items} label={menuLabel} className="icon-button film-menu" align="start">
          <Icon icon={Ellipsis} size={14} />
        </MenuButton>
      </li>
    )
  },
  (before, after) =>
    before.slide === after.slide &&
    before.badge.props.lint === after.badge.props.lint &&
    (['index', 'count', 'isSelected', 'isDragged', 'artwork', 'commands', 'grab'] as const).every(
      (key) => before[key] === after[key],
    ),
)

/** Only the strip scrolls: in a small window, the page stays where the slide is seen. */
function showInStrip(item: Element): void {
  const strip = item.parentElement!
  const [box, outer] = [item.getBoundingClientRect(), strip.getBoundingClientRect()]
  // Scrolls just as far as needed and leaves 8 pixels of room. If the strip begins at 100 and the
  // item at 60, the first part gives 60 - 8 - 100 = -48 and the second 0, so it scrolls up by 48.
  // An item that is fully in view with that room gives 0 twice.
  strip.scrollTop += Math.min(0, box.top - 8 - outer.top) + Math.max(0, box.bottom + 8 - outer.bottom)
  strip.scrollLeft += Math.min(0, box.left - 8 - outer.left) + Math.max(0, box.right + 8 - outer.right)
}

/**
 * Asked anew on each key press, so a resized window counts at once.
 */
const isPhoneStrip = () => matchMedia(PHONE_EDITOR).matches

const Thumbnail = memo(function Thumbnail({
  slide,
  index,
  count,
  artwork,
}: {
  slide: Slide
  index: number
  count: number
  artwork: Artwork
}): JSX.Element {
  // Drawn after a pause, so that typing and dragging stay quick.
  const settled = useSettledValue(slide, SETTLE_MS)
  // The array has the full length but only this slide in it: index 1 of 3 gives a gap, the slide
  // and a gap. The drawing thus knows the place and the count, while changes to other slides do
  // not reach this thumbnail.
  const slides = new Array<Slide>(count)
  slides[index] = settled
  return <DraftArtwork draft={{ ...artwork, slides }} slideIndex={index} maxWidth={240} />
})

/** Whether the pointer is near an end of the strip, and there was more to see. */
function scrollAtEnd(strip: HTMLElement, { clientX, clientY }: MouseEvent, vertical: boolean): boolean {
  const { top, bottom, left, right } = strip.getBoundingClientRect()
  const [at, start, end] = vertical ? [clientY, top, bottom] : [clientX, left, right]
  // Between 100 and 700, a pointer at 130 is below 148 and gives -12, one at 660 is above 652 and
  // gives 12, and one at 400 gives 0.
  const step = at < start + SCROLL_ZONE_PX ? -SCROLL_STEP_PX : at > end - SCROLL_ZONE_PX ? SCROLL_STEP_PX : 0
  const side = vertical ? 'scrollTop' : 'scrollLeft'
  const before = strip[side]
  strip[side] += step
  // The browser keeps the scroll position within its limits. If it has not changed, the end is
  // reached or the step was 0, and the caller stops its loop.
  return strip[side] !== before
}

/** Ordering slides by dragging them. */
function useSlideDrag(list: React.RefObject<HTMLOListElement | null>, commands: EditorCommands) {
  // This state is only for drawing the mark and the dragged item. The handlers below keep their
  // own copy in current, as they would not see a later state.
  const [drag, setDrag] = useState<FilmDrag | null>(null)
  useEffect(() => {
    const strip = list.current
    let touchedAt = 0
    const touched = ({ timeStamp }: TouchEvent) => {
      touchedAt = timeStamp
    }
    const moved = (touch: TouchEvent) => {
      // Blocking the move keeps the browser from scrolling, so the finger drags the slide. A
      // finger that moves sooner starts a scroll; the browser then cancels the pointer, which ends
      // the drag through stop. Moves of a running scroll cannot be cancelled, hence the check.
      if (touch.cancelable && touch.timeStamp - touchedAt >= HOLD_MS) touch.preventDefault()
    }
    strip?.addEventListener('touchstart', touched, { passive: true })
    // Safari heeds only who listens before the finger comes.
    strip?.addEventListener('touchmove', moved, { passive: false })
    return () => {
      strip?.removeEventListener('touchstart', touched)
      strip?.removeEventListener('touchmove', moved)
    }
  }, [list])
  // Made once, so that the items' comparison sees the same function each time. It therefore keeps
  // the commands and the list ref of the first render, and both must stay valid as long as the
  // strip lives.
  const [grab] = useState(() => (event: PointerEvent, place: SlidePlace) => {
    // Only the main button or a touch drags, and a press on the slide's menu button is left to the
    // menu.
    if (event.button !== 0 || (event.target as Element).closest('.film-menu')) return
    const { pointerId, clientX, clientY } = event
    // Stays null until the pointer has moved far enough, which is how the handlers tell a drag
    // from a click.
    let current: FilmDrag | null = null
    let scrolling = 0

    // Measures all items afresh on each call, because scrolling and changes to the deck shift them
    // during a drag.
    const placeAt = (next: globalThis.PointerEvent): FilmDrag | null => {
      const root = list.current
      const boxes = [...(root?.querySelectorAll('.film-item') ?? [])].map((item) =>
        item.getBoundingClientRect(),
      )
      const [first, second] = boxes
      if (!root || !first) return null
      // The first two slides show which way the strip runs: if the second lies further down than
      // sideways, it is vertical. A single slide counts as vertical.
      const vertical = !second || second.top - first.top >= Math.abs(second.left - first.left)
      const slot = dropIndex(boxes, vertical ? next.clientY : next.clientX, vertical)
      const outer = root.getBoundingClientRect()
      // The mark sits 4 pixels before the slide at the slot, or 4 after the last one when the slot
      // is behind it. Scrolling is added because the line is measured within the list: a box top
      // of 200, a list top of 100 and 50 scrolled give 200 - 4 - 100 + 50 = 146.
      const [box, gap] = slot < boxes.length ? [boxes[slot]!, -4] : [boxes.at(-1)!, 4]
      const edge = vertical ? (gap < 0 ? box.top : box.bottom) : gap < 0 ? box.left : box.right
      const line = vertical
        ? edge + gap - outer.top + root.scrollTop
        : edge + gap - outer.left + root.scrollLeft
      return { from: place(), slot, vertical, line }
    }
    const move = (next: globalThis.PointerEvent) => {
      if (next.pointerId !== pointerId) return
      // Moving by 3 and 2 pixels makes 3.6 and is still a click; 3 and 3 make 4.2 and begin the
      // drag. Once begun, coming back to the start does not end it.
      if (!current && Math.hypot(next.clientX - clientX, next.clientY - clientY) < DRAG_THRESHOLD_PX) return
      next.preventDefault()
      follow(next)
    }
    const follow = (pointer: globalThis.PointerEvent) => {
      // Drops the frame still waiting, so that pointer moves do not start several scroll loops
      // side by side.
      cancelAnimationFrame(scrolling)
      current = placeAt(pointer)
      setDrag(current)
      if (current && list.current && scrollAtEnd(list.current, pointer, current.vertical)) {
        // A resting pointer sends no events, so the last one is used again in each frame. The
        // slides pass under it and the slot is worked out anew each time.
        scrolling = requestAnimationFrame(() => follow(pointer))
      }
    }
    // Each way to end comes through here. The listeners must be removed with the same capture flag
    // they were added with, or they would stay and act on the next press.
    const stop = () => {
      cancelAnimationFrame(scrolling)
      window.removeEventListener('pointermove', move, true)
      window.removeEventListener('pointerup', drop, true)
      window.removeEventListener('pointercancel', stop, true)
      window.removeEventListener('contextmenu', stop, true)
      window.removeEventListener('keydown', escaped, true)
      setDrag(null)
    }
    const drop = (last: globalThis.PointerEvent) => {
      if (last.pointerId !== pointerId) return
      // Worked out once more at the release, since the deck may have changed after the last move.
      // Without a drag it stays null, and the click goes through as usual.
      const placed = current && placeAt(last)
      stop()
      if (!placed) return
      // The release of a drag is no click.
      const swallow = (click: Event) => click.stopPropagation()
      // Caught on the window in the capture phase, the click is stopped before it reaches the
      // thumbnail, which would otherwise go to that slide.
      window.addEventListener('click', swallow, { capture: true, once: true })
      // Some releases bring no click. The timer then takes the listener away, so that the next
      // real click is not lost.
      setTimeout(() => window.removeEventListener('click', swallow, true))
      const { from } = placed
      const slot = placed.slot ?? from
      // A negative from means the slide was deleted during the drag. The gaps on both sides of a
      // slide leave it where it is: for slide 2 these are the slots 2 and 3.
      if (from < 0 || slot === from || slot === from + 1) return
      commands.reorderSlide(from, slot)
      focusShown()
    }
    const escaped = (key: globalThis.KeyboardEvent) => {
      // Before a drag has begun, Escape is left to whoever else listens for it.
      if (key.key !== 'Escape' || !current) return
      key.preventDefault()
      key.stopPropagation()
      stop()
    }
    // Listening on the window keeps the drag going when the pointer leaves the strip, and the
    // capture phase keeps other handlers in the page from holding the events back first.
    window.addEventListener('pointermove', move, true)
    window.addEventListener('pointerup', drop, true)
    window.addEventListener('pointercancel', stop, true)
    // Android opens the slide's menu under a finger that rests longer.
    window.addEventListener('contextmenu', stop, true)
    window.addEventListener('keydown', escaped, true)
  })
  return { drag, grab }
}
