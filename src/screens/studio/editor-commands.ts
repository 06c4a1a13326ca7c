/*
 * Joins the groups of commands into the one object that buttons, panels and keys call. Selection,
 * texts, elements and AI are created first, because later groups or the key table need them.
 * Changes to slides go through the deck, those to what the editor shows through the host, and
 * steps back and forth through the history. A key arrives as a command in `run`, which nudges the
 * selection itself and looks up everything else in a table. The boolean that comes back decides
 * whether the key is used up or goes its usual way.
 */
import {
  elementBox,
  elementBoxes,
  nudgeElement,
  patchElementBox,
  patchElementBoxes,
  textOf,
} from '../../models/editor/slide-elements.ts'
import { EDITOR_MAX_SLIDES } from '../../models/editor/slide-list.ts'
import { MAX_LAYERS } from '../../models/slide/layers.ts'
import { SLIDE_HEIGHT, SLIDE_WIDTH } from '../../models/slide/render-formats.ts'
import { measureContext } from '../../render/page-fonts.ts'
import { createAiCommands } from './ai-actions.ts'
import { moveGroup } from './canvas/snapping.ts'
import { createCropCommands } from './crop-commands.ts'
import { withDesign, withLayer, withNewWords } from './deck-operations.ts'
import { type EditorCommandName, leadToTools } from './editor-shortcuts.ts'
import type { EditorCommands } from './editor-state.ts'
import { createElementCommands } from './element-commands.ts'
import { createTextChanges, reword } from './element-texts.ts'
import type { EditorHost, OpenDeck } from './open-deck.ts'
import { createSelectionCommands } from './selection-commands.ts'
import { createSlideCommands, tellFull } from './slide-commands.ts'
import { createStyleCommands } from './style-commands.ts'

/** Everything that can be done in the editor, for buttons, panels and keys alike. */
export function createEditorCommands(host: EditorHost, deck: OpenDeck): EditorCommands {
  const selection = createSelectionCommands(host, deck)
  const texts = createTextChanges(deck)
  const elements = createElementCommands(host, deck, texts.typeText)
  const ai = createAiCommands(host, deck)
  const history = host.history
  /** Others may have filled the place of a slide that would come back. */
  const hasRoomFor = (by: -1 | 1): boolean => {
    // No step on that side counts as zero slides and passes. A deck that is already over the
    // maximum sets its own limit: with a maximum of 10 and 12 slides now, a step to 12 passes and
    // one to 13 is refused.
    const count = history().beside(by)?.state.slides.length ?? 0
    const hasRoom = count <= Math.max(EDITOR_MAX_SLIDES, deck.slides().length)
    if (!hasRoom) tellFull()
    return hasRoom
  }

  const commands: EditorCommands = {
    update: host.update,
    undo() {
      // An open crop is what was done last.
      deck.keepCrop()
      // Checked only after the crop is kept, so that the look at the neighbouring step sees the
      // history as it then stands. Without room, undo leaves the wish with the history, while redo
      // just tells that the deck is full.
      if (hasRoomFor(-1)) history().undo()
      else history().awaitRoom()
    },
    redo: () => hasRoomFor(1) && history().redo(),
    seal: deck.seal,
    gesture: {
      begin: () => history().beginGesture(),
      end: () => history().endGesture(),
      cancel: () => history().cancelGesture(),
    },
    retraceText(id, by, text) {
      const { beside, retrace } = history()
      const next = beside(by)
      // The step must have been made with this element selected, and must hold exactly this text
      // on the slide at the current index. Otherwise the history stays untouched and the caller
      // hears false.
      if (next?.meta?.selection !== id || textOf(next.state.slides[deck.index()], id) !== text) return false
      retrace(by, deck.restore)
      return true
    },
    goTo: deck.goTo,
    changeSlides: deck.changeSlides,
    ...texts,
    proposeHook: (text) => deck.changeSlide((slide) => reword(slide, { title: text }), 0),
    changeSlide: (change) => deck.changeSlide(change),
    updateSlide: (patch, index) =>
      deck.changeSlide((slide) => withNewWords(slide, patch, measureContext()), index),
    updateDesign: (patch) => deck.changeSlide((slide) => withDesign(slide, patch, measureContext())),
    updateLayer: (id, patch) => deck.changeSlide((slide) => withLayer(slide, id, patch)),
    // Any tab but the photo's ends what was being done to the photo; opening the photo's own tab
    // leaves that mode as it is.
    openTab: (tab) => host.update({ tab, sheetOpen: true, ...(tab !== 'image' && { imageMode: null }) }),
    chooseImage() {
      host.update({ tab: 'image', sheetOpen: true, imageMode: 'replace' })
      leadToTools()
    },
    chooseSticker(id) {
      // Asking twice for the same sticker gives 1 and then 2, so the second wish still differs
      // from the first.
      const number = (host.state().stickerWish?.number ?? 0) + 1
      host.update({ tab: 'text', sheetOpen: true, stickerWish: { id, number } })
    },

    settle() {
      deck.keepCrop()
      elements.dropStrayText()
    },
    openPreview() {
      // Has to come before the preview opens, which would otherwise show the slides with the crop
      // still open or a stray text on them.
      commands.settle()
      host.update({ previewOpen: true })
    },
    openVideo() {
      commands.settle()
      host.props().onOpenVideo()
    },

    ...createSlideCommands(host, deck),
    ...selection,
    ...elements,
    ...createStyleCommands(host, deck, ai),
    ...createCropCommands(host, deck),
    ...ai,

    run: ({ command, dx = 0, dy = 0 }) => {
      const slide = deck.slide()
      if (!slide) return false
      if (command !== 'nudge') return byKey[command]()
      // Several selected elements also need one that `selectedId` names and that has a box;
      // without it, the arrow key is not used.
      const id = deck.selectedId()
      const box = elementBox(slide, id)
      if (!id || !box) return false
      const several = deck.multi()
      if (several.length > 0) {
        const boxes = elementBoxes(slide, several).filter(({ locked }) => !locked)
        // The group moves in fractions of the slide, a single element in pixels: 10 px on a slide
        // 1000 px wide would be 0.01 here. Locked members stay where they are while the others
        // move.
        const moved = moveGroup(boxes, dx / SLIDE_WIDTH, dy / SLIDE_HEIGHT)
        deck.changeSlide((current) => patchElementBoxes(current, moved))
      } else if (!box.locked) {
        deck.changeSlide((current) => patchElementBox(current, id, nudgeElement(box, dx, dy, id)))
      }
      // True even when everything is locked, so that the arrow does not scroll the page instead.
      return true
    },
  }

  const hasSelection = () => deck.selectedId() !== null || deck.multi().length > 0
  /** For one selected element. */
  const onSelected = (act: (id: string) => void) => () => {
    const id = deck.selectedId()
    if (id) act(id)
    return id !== null
  }
  const when = (isPossible: () => boolean, act: () => void) => () => {
    // Asked at the key press, and remembered before acting: deleting may empty the selection, yet
    // the key was used.
    const possible = isPossible()
    if (possible) act()
    return possible
  }
  // Uses up the key even if the command finds nothing to do, which keeps the browser from acting
  // on it, as with its own zoom.
  const always = (act: () => void) => when(() => true, act)
  const inView = (act: 'fit' | 'actual' | 'zoomIn' | 'zoomOut') => always(() => host.viewport()?.[act]())

  // The type demands an entry for each command name except "nudge", which needs its distances. The
  // table reads `commands` at once and so must follow it; `run` reads the table only when called.
  const byKey: Record<Exclude<EditorCommandName, 'nudge'>, () => boolean> = {
    undo: always(commands.undo),
    redo: always(commands.redo),
    delete: when(hasSelection, commands.removeSelection),
    // As the bar says that shows then.
    duplicate: always(() => (hasSelection() ? commands.duplicateSelection() : commands.duplicateSlide())),
    'select-all': selection.selectAll,
    group: when(() => deck.multi().length > 0, commands.group),
    ungroup: when(hasSelection, commands.ungroup),
    'copy-style': onSelected(commands.copyStyle),
    'paste-style': onSelected(commands.pasteStyle),
    lock: onSelected((id) => commands.toggleLock(id)),
    forward: onSelected(() => commands.moveLayer(1)),
    backward: onSelected(() => commands.moveLayer(-1)),
    edit: onSelected((id) => commands.startEditing(id)),
    type: () => {
      onSelected((id) => commands.startEditing(id))()
      // The letter itself still has to reach the text.
      return false
    },
    deselect: selection.deselect,
    next: () => selection.selectNext(1),
    previous: () => selection.selectNext(-1),
    'add-text': when(
      () => (deck.slide()?.layers.length ?? MAX_LAYERS) < MAX_LAYERS,
      () => commands.addText(),
    ),
    'add-sticker': always(() => {
      // Several selected elements are let go before the tab opens. The focus follows a frame
      // later, when the inspector can have been drawn.
      host.update({ multi: [] })
      commands.openTab('stickers')
      leadToTools()
    }),
    help: always(() => host.update({ shortcutsOpen: true })),
    'zoom-fit': inView('fit'),
    'zoom-100': inView('actual'),
    'zoom-in': inView('zoomIn'),
    'zoom-out': inView('zoomOut'),
  }
  return commands
}
