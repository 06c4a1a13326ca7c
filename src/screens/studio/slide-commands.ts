/*
 * Changes the deck's list of slides and then opens the slide that should be in view. Each command
 * checks its indexes and limits first, so a refused call leaves even an open crop alone. After
 * that the order is fixed: keepCrop, then changeSlides, then goTo, whose index counts in the
 * changed list.
 */
import { indexAfterMove, moveItem } from '../../kit/move-item.ts'
import { showToast } from '../../kit/toast-stack.ts'
import {
  duplicateSlideAt,
  EDITOR_MAX_SLIDES,
  insertManualSlide,
  removeSlideAt,
} from '../../models/editor/slide-list.ts'
import type { EditorCommands } from './editor-state.ts'
import type { EditorHost, OpenDeck } from './open-deck.ts'

type SlideCommands = Pick<
  EditorCommands,
  'addSlide' | 'insertSlideAfter' | 'duplicateSlide' | 'removeSlide' | 'moveSlide' | 'reorderSlide'
>

export function tellFull(): void {
  const values = { n: EDITOR_MAX_SLIDES }
  showToast({ id: 'no-room', tone: 'warn', message: 'Mehr als {n} Slides gehen nicht.', values })
}

/** Adds, removes and orders slides. What has no room does nothing. An open crop is a step before it. */
export function createSlideCommands(host: EditorHost, deck: OpenDeck): SlideCommands {
  const hasRoom = () => deck.slides().length < EDITOR_MAX_SLIDES

  const commands: SlideCommands = {
    addSlide() {
      // Repeats the checks of insertSlideAfter, so that the tab stays put when nothing is added.
      if (!deck.slide() || !hasRoom()) return
      commands.insertSlideAfter(deck.index())
      host.update({ tab: 'text' })
    },
    insertSlideAfter(index) {
      if (!deck.slides()[index] || !hasRoom()) return
      deck.keepCrop()
      deck.changeSlides((slides) => insertManualSlide(slides, index, slides[index]))
      deck.goTo(index + 1, 'title')
    },
    duplicateSlide(index) {
      const position = index ?? deck.index()
      if (!deck.slides()[position] || !hasRoom()) return
      deck.keepCrop()
      deck.changeSlides((slides) => duplicateSlideAt(slides, position))
      deck.goTo(position + 1, index === undefined ? null : 'title')
    },
    removeSlide(index = deck.index()) {
      // The last remaining slide can't be removed.
      if (deck.slides().length < 2 || !deck.slides()[index]) return
      deck.keepCrop()
      deck.changeSlides((slides) => removeSlideAt(slides, index))
      const current = deck.index()
      // With slide 3 open, removing 1 goes to 2, the same slide; removing the open last one of
      // five goes from 4 to 3.
      deck.goTo(index < current ? current - 1 : Math.min(current, deck.slides().length - 1), 'title')
      host.props().notify('Slide entfernt · mit Rückgängig wiederherstellen.')
    },
    moveSlide(index, by) {
      const { length } = deck.slides()
      if (!deck.slides()[index] || !deck.slides()[index + by]) return
      deck.keepCrop()
      // A slot is a gap counted while the slide is still in place: moving 1 down takes slot 3,
      // moving it up takes slot 0.
      const slot = by > 0 ? index + 2 : index - 1
      deck.changeSlides((slides) => moveItem(slides, index, slot))
      deck.goTo(indexAfterMove(deck.index(), index, slot, length))
    },
    reorderSlide(from, slot) {
      const before = deck.slides()
      // An unchanged array means that nothing moves. The move is worked out again below because
      // keepCrop comes in between.
      if (moveItem(before, from, slot) === before) return
      deck.keepCrop()
      deck.seal()
      deck.changeSlides((slides) => moveItem(slides, from, slot))
      deck.goTo(indexAfterMove(deck.index(), from, slot, before.length))
    },
  }
  return commands
}
