/*
 * Turns what the user does with elements into changes of the open slide. Most commands read the
 * selection, hand a pure function to `replaceSlide` and then set the new selection through
 * `showAdded`. Stickers take another path: they wait for a picture's proportions first, so they
 * hold on to the slide they were meant for and change it through `deck.answerSlide`. Menu commands
 * and clipboard events share `copy` and `paste`, and with them the page-wide `elementClipboard`.
 */
import type { ChangeEvent } from 'react'
import { copyText } from '../../kit/copy-text.ts'
import { tellCutOff } from '../../kit/cut-off.ts'
import { t } from '../../locales/translate.ts'
import { clipText } from '../../models/core/clip-text.ts'
import { withOwnLineBreaks } from '../../models/core/text.ts'
import { type ElementPayload, parseElementsPayload } from '../../models/editor/copied-elements.ts'
import {
  createGroupId,
  elementBox,
  elementBoxes,
  groupElements,
  isBaseId,
  isElementLocked,
  layerOf,
  moveLayerBy,
  patchElementBoxes,
  setElementLocked,
  ungroupElements,
} from '../../models/editor/slide-elements.ts'
import { MAX_LAYERS } from '../../models/slide/layers.ts'
import { showPhoto } from '../../models/slide/photo-crop.ts'
import { safeZoneRects } from '../../models/slide/safe-zones.ts'
import type { Slide } from '../../models/slide/slide-types.ts'
import { NEW_TEXT } from '../../models/slide/slide-words.ts'
import type { StickerPayload } from '../../models/slide/stickers.ts'
import { loadRenderImage } from '../../render/render-images.ts'
import { alignElement, alignElements, distributeElements } from './canvas/snapping.ts'
import {
  addLayer,
  addSticker,
  awaitsWords,
  newLineLayer,
  newTextLayer,
  removeElements,
  replaceSticker,
  setTextVisible,
  withLayer,
} from './deck-operations.ts'
import type { EditorCommands } from './editor-state.ts'
import {
  copiedElements,
  copyElements,
  elementClipboard,
  elementsPayload,
  isCopiedPicture,
  pasteElements,
} from './element-clipboard.ts'
import { textLength } from './element-texts.ts'
import { type EditorHost, groundOf, type OpenDeck } from './open-deck.ts'
import { copyElementStyle, pasteElementStyle } from './style-copy.ts'
import { checkedPlatform } from './use-deck-checks.ts'

type ElementCommands = Pick<
  EditorCommands,
  | 'addText'
  | 'dropStrayText'
  | 'addLine'
  | 'insertSticker'
  | 'replaceSticker'
  | 'uploadImage'
  | 'uploadPicture'
  | 'duplicateSelection'
  | 'removeSelection'
  | 'copySelection'
  | 'copyStyle'
  | 'pasteStyle'
  | 'toggleLock'
  | 'setVisible'
  | 'reorderLayers'
  | 'moveLayer'
  | 'align'
  | 'distribute'
  | 'group'
  | 'ungroup'
  | 'useClipboard'
>

const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/webp']

/**
 * Width divided by height, so 800 × 400 gives 2. The picture is loaded only where the stored
 * measures are no use; if that fails, or it has no size of its own, the sticker counts as square.
 */
export async function aspectOf(item: StickerPayload): Promise<number> {
  if (item.kind === 'icon') return 1
  if (item.width > 0 && item.height > 0) return item.width / item.height
  const picture = await loadRenderImage(item.url).catch(() => null)
  return (picture?.naturalWidth || 1) / (picture?.naturalHeight || 1)
}

/** Adds, copies, places and removes what lies on a slide. Each is an undo step of its own. */
export function createElementCommands(
  host: EditorHost,
  deck: OpenDeck,
  typeText: EditorCommands['typeText'],
): ElementCommands {
  // Sealing comes first, so that the change doesn't join the step before it, such as typing that
  // has just ended.
  const replaceSlide = (change: (slide: Slide) => Slide) => {
    deck.seal()
    deck.changeSlide(change)
  }
  // Without an open slide the fallback makes this false, so callers needn't ask for the slide
  // separately.
  const hasRoom = () => (deck.slide()?.layers.length ?? MAX_LAYERS) < MAX_LAYERS
  /** All that is selected, one or several. */
  const selection = () => {
    // Several selected elements win over the single one; with neither, the list is empty.
    const multi = deck.multi()
    const single = deck.selectedId()
    return multi.length > 0 ? multi : single ? [single] : []
  }
  // The last id becomes the selected one, and `multi` is filled from two ids on. An empty list
  // clears the selection, which removing and hiding rely on.
  const showAdded = (ids: string[]) =>
    host.update({ selectedId: ids.at(-1) ?? null, multi: ids.length > 1 ? ids : [], editingId: null })

  function paste(payload: ElementPayload | null): boolean {
    const slide = deck.slide()
    // Worked out before anything is sealed or changed: a payload that adds nothing, for example on
    // a full slide, leaves no empty undo step.
    const pasted = slide && pasteElements(slide, payload)
    if (!pasted || pasted.ids.length === 0) return false
    replaceSlide(() => pasted.slide)
    showAdded(pasted.ids)
    return true
  }

  function copy(): string | null {
    const slide = deck.slide()
    const payload = slide && elementsPayload(slide, selection(), deck.index())
    return payload ? copyElements(payload) : null
  }

  /** The text that a double click has added, on its slide as it was then. */
  let stray: { id: string; slide: Slide | undefined } | null = null

  const commands: ElementCommands = {
    addText(at) {
      const slide = deck.slide()
      if (!slide || !hasRoom()) return
      const layer = newTextLayer(slide, { text: t(NEW_TEXT), at, ...groundOf(host, deck.index()) })
      replaceSlide((current) => addLayer(current, layer))
      // Only a text that was placed at a point opens for writing at once; one without a place is
      // just selected.
      host.update({
        selectedId: layer.id,
        multi: [],
        editingId: at ? layer.id : null,
        caretAt: null,
        tab: 'text',
      })
      // Read again after the change, because `dropStrayText` looks for this very object among the
      // slides. Taken from before the change, it would not be found there.
      stray = at ? { id: layer.id, slide: deck.slide() } : null
    },
    dropStrayText(selected = []) {
      // While the text is still selected it stays remembered, so a later call can drop it.
      if (!stray || selected.includes(stray.id)) return
      const { id, slide } = stray
      // Forgotten before the checks below, so each stray text gets one attempt, whatever comes of
      // it.
      stray = null
      // Compared by identity: once the slide has been replaced by a changed one, written words
      // included, the text is no longer stray and stays.
      if (!slide || !deck.slides().includes(slide)) return
      const { beside, retrace } = host.history()
      // Goes back only if the neighbouring step belongs to this text; otherwise something else
      // would be undone.
      if (beside(-1)?.meta?.selection === id) retrace(-1, deck.restore)
    },
    addLine() {
      if (!hasRoom()) return
      const layer = newLineLayer()
      replaceSlide((slide) => addLayer(slide, layer))
      showAdded([layer.id])
    },
    // The default for `on` is taken when the command is called, before any waiting, so a late
    // sticker still goes to the slide that was open then.
    async insertSticker(item, { drop, on = deck.slide() } = {}) {
      if (!on) return false
      const aspect = await aspectOf(item)
      const zones = safeZoneRects(checkedPlatform(host.state().publishChannels))
      // Filled in by the callback, as only there is it known which layer was added to the slide as
      // it is by then.
      let addedId = ''
      const answered = await deck.answerSlide(on, (slide) => {
        const added = addSticker(slide, item, { aspect, drop, zones })
        addedId = added?.id ?? ''
        return added?.slide ?? slide
      })
      // One that AI makes comes late. By then the user may have gone to another slide, or be at its texts: their field
      // would close, and the next key, such as "Delete", mean the sticker.
      if (elementBox(deck.slide(), addedId) && host.state().tab !== 'text') showAdded([addedId])
      return answered !== null
    },
    async replaceSticker(id, item, on = deck.slide()) {
      if (item.kind !== 'image' || !on) return false
      const aspect = await aspectOf(item)
      // Gives false for a layer that is gone or no image. If it showed 'a.png' at the start and
      // shows 'b.png' or nothing now, the two answers differ and the slide is left alone.
      const pictureOn = (slide: Slide) => {
        const layer = layerOf(slide, id)
        return layer?.type === 'image' && layer.src
      }
      // Of one that comes late, a sticker that was picked meanwhile is the newer wish.
      const answered = await deck.answerSlide(on, (slide) =>
        pictureOn(slide) === pictureOn(on) ? replaceSticker(slide, id, item.url, aspect) : slide,
      )
      return answered !== null
    },
    uploadImage: (event) => host.props().uploadImage(event, showPhoto),
    uploadPicture(files) {
      // Of other files, its person hears what can be used.
      const pictures = [...files].filter((file) => PICTURE_TYPES.includes(file.type))
      if (!files[0]) return
      // `uploadImage` expects the change event of a file input, so one is made up that never
      // enters the page. A FileList can't be constructed directly; DataTransfer provides one.
      const chosen = document.createElement('input')
      chosen.type = 'file'
      const transfer = new DataTransfer()
      // Of a PDF and a PNG, only the PNG is passed on. Of files that are all unsupported, the
      // first goes through alone.
      for (const file of pictures.length > 0 ? pictures : [files[0]]) transfer.items.add(file)
      chosen.files = transfer.files
      void commands.uploadImage({ target: chosen } as ChangeEvent<HTMLInputElement>)
    },
    duplicateSelection() {
      const slide = deck.slide()
      // The payload goes straight to `paste`, so duplicating leaves alone what was copied before.
      if (slide) paste(elementsPayload(slide, selection()))
    },
    removeSelection() {
      const ids = selection()
      if (ids.length === 0) return
      replaceSlide((slide) => removeElements(slide, ids))
      showAdded([])
    },
    copySelection() {
      const text = copy()
      // A menu has no event that would hand it over. Where the browser refuses, it is known to this page alone.
      if (text) void copyText(text)
    },
    copyStyle() {
      const [slide, id] = [deck.slide(), deck.selectedId()]
      const style = slide && id ? copyElementStyle(slide, id) : null
      if (!style) return
      // This object lies outside the editor's state, so changing it makes nothing render. The
      // fresh array below has the same ids and serves just to cause an update.
      elementClipboard.style = style
      // Pasting is possible from now on.
      host.update({ multi: [...host.state().multi] })
    },
    pasteStyle() {
      const id = deck.selectedId()
      const { style } = elementClipboard
      if (id && style) replaceSlide((slide) => pasteElementStyle(slide, id, style))
    },
    toggleLock(id = deck.selectedId() ?? undefined) {
      if (id) replaceSlide((slide) => setElementLocked(slide, id, !isElementLocked(slide, id)))
    },
    setVisible(id, visible) {
      replaceSlide((slide) =>
        isBaseId(id) ? setTextVisible(slide, id, visible, null) : withLayer(slide, id, { visible }),
      )
      // A hidden element shouldn't stay selected, as later commands would still act on it.
      if (!visible && host.state().selectedId === id) showAdded([])
    },
    reorderLayers: (layers) => replaceSlide((slide) => ({ ...slide, layers })),
    moveLayer(by) {
      const id = deck.selectedId()
      if (id) replaceSlide((slide) => moveLayerBy(slide, id, by))
    },
    // Several elements are aligned together, a single one by itself. Locked ones are left out
    // beforehand, so they neither move nor count for the others.
    align(horizontal, vertical) {
      const several = deck.multi()
      replaceSlide((slide) => {
        const boxes = elementBoxes(slide, several).filter((box) => !box.locked)
        if (several.length > 0) return patchElementBoxes(slide, alignElements(boxes, horizontal, vertical))
        const box = elementBox(slide, deck.selectedId())
        return !box || box.locked
          ? slide
          : patchElementBoxes(slide, [alignElement(box, box.id, horizontal, vertical)])
      })
    },
    distribute(axis) {
      const several = deck.multi()
      replaceSlide((slide) => {
        const boxes = elementBoxes(slide, several).filter((box) => !box.locked)
        // Spacing needs an element between two outer ones. Of four selected with two locked, two
        // remain and the slide stays as it is.
        return boxes.length < 3 ? slide : patchElementBoxes(slide, distributeElements(boxes, axis))
      })
    },
    group() {
      // Grouping takes the multiple selection alone, while ungrouping below also accepts a single
      // selected element.
      const ids = deck.multi()
      replaceSlide((slide) => groupElements(slide, ids, createGroupId()))
    },
    ungroup() {
      const ids = selection()
      replaceSlide((slide) => ungroupElements(slide, ids))
    },
    // The answer tells the caller whether the event was dealt with here. False leaves it unused,
    // for instance when nothing is selected to copy.
    useClipboard(kind, { clipboardData }) {
      if (!deck.slide()) return false
      if (kind === 'paste') {
        const text = clipboardData?.getData('text/plain') ?? ''
        const files = clipboardData?.files ?? []
        if (!isCopiedPicture(text, [...files]) || host.props().cloud) {
          const id = deck.selectedId()
          // Copied elements travel as text, too. They are ruled out here, or their JSON would be
          // written into the selected text.
          const isForText = id && awaitsWords(deck.slide(), id) && text.trim() && !parseElementsPayload(text)
          // Where the text holds no elements, `copiedElements` falls back on what this page copied
          // last.
          if (!isForText) return paste(copiedElements(text))
          // As if it were pasted into the open text.
          const words = withOwnLineBreaks(text).trim()
          const most = textLength(id)
          if (words.length > most) tellCutOff(most)
          // `typeText` doesn't seal by itself, so without this the pasted words could join the
          // typing before them.
          deck.seal()
          typeText(id, clipText(words, most))
          return true
        }
        commands.uploadPicture(files)
        return true
      }
      const text = copy()
      if (!text) return false
      clipboardData?.setData('text/plain', text)
      // Removal has to come after `copy`, which reads the elements from the slide.
      if (kind === 'cut') commands.removeSelection()
      return true
    },
  }
  return commands
}
