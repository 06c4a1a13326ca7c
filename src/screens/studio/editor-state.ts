import { type ChangeEvent, createContext, useContext } from 'react'
import type { EditorHistoryBinding } from '../../clients/use-editor-history.ts'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import type { WithLook } from '../../features/video-studio/use-look-steps.ts'
import type { EditSteps } from '../../kit/inspector/edit-steps.ts'
import type { ChangeDescription } from '../../models/editor/change-descriptions.ts'
import type { SafeZonePlatform } from '../../models/slide/safe-zones.ts'
import type { FontStyleId, PhotoCrop, Slide, SlideLayer, TextRole } from '../../models/slide/slide-types.ts'
import type { StickerPayload } from '../../models/slide/stickers.ts'
import type { HorizontalAlign, VerticalAlign } from './canvas/snapping.ts'
import type { CheckedFix } from './checked-fixes.ts'
import type { CropStart } from './crop-commands.ts'
import type { DesignPatch, ElementLook } from './deck-operations.ts'
import type { ClipboardKind, EditorCommand } from './editor-shortcuts.ts'
import type { DeckChecks } from './use-deck-checks.ts'

/*
 * What the parts of the editor share. The deck itself belongs to the frame and changes only through the commands:
 * so every change can be undone and stored.
 */

/** Where the inspector is a sheet. */
export const PHONE_EDITOR = '(max-width: 760px)'

export type EditorTab = 'text' | 'image' | 'stickers' | 'look' | 'layers' | 'more' | 'elements'
export type PublishChannel = 'tiktok' | 'instagram' | 'youtube'
export type SafeZoneChoice = SafeZonePlatform | 'off'

export type TextAssist = 'shorter' | 'stronger' | 'rephrase'

/** Offers to repeat the last change of font or look on every slide. */
export interface ApplyToAllOffer {
  /** New for every offer. */
  key: number
  /** The slides that it was made for: any other change withdraws it. */
  deck: readonly Slide[]
  done: boolean
  repeat: (slides: Slide[]) => Slide[]
  /** Other slides get the same, and nothing back that they had before. */
  isExact: boolean
}

export interface EditorState {
  /** "title", "body" or the id of a layer. Counts only while the slide has that element. */
  selectedId: string | null
  /** Empty, or two and more. */
  multi: readonly string[]
  /** The selected text that is being typed on the slide. */
  editingId: string | null
  /** Where the caret goes first, in the window. */
  caretAt: { x: number; y: number } | null
  tab: EditorTab
  /** What is being done to the photo in its tab. */
  imageMode: 'replace' | 'crop' | 'create' | null
  /** For which sticker another one is wanted; the number rises with every wish. */
  stickerWish: { id: string; number: number } | null
  /** On phones the inspector is a sheet. */
  sheetOpen: boolean
  sheetExpanded: boolean
  /** 1 fits the slide into the stage. */
  zoom: number
  cropDraft: PhotoCrop | null
  cropStart: CropStart | null
  /** By the keys of their slides, since the photo's tab began to crop: whoever selects a text meanwhile goes on there. */
  tabCrops: Map<number, CropStart>
  safeZone: SafeZoneChoice
  /** In the order of the type. */
  publishChannels: readonly PublishChannel[]
  applyAllOffer: ApplyToAllOffer | null
  gestureActive: boolean
  historyFlash: { label: string; key: number } | null
  previewOpen: boolean
  shortcutsOpen: boolean
  /** Rises with every wish to publish; the panel opens each time. */
  publishRequest: number
  /** The time slot that the plan wants this slideshow for. */
  planAt: string | null
  /** The earlier post whose new version is to be published. */
  renews: string | null
  /** Whoever wished for the panel said where the post is to go. */
  areChannelsWished: boolean
}

export interface EditorCommands {
  update(patch: Partial<EditorState>): void
  undo(): void
  redo(): void
  /** Closes the open undo step: the next change starts one of its own. */
  seal(): void
  /** Everything between begin and end is one step. */
  gesture: Required<NonNullable<EditSteps['gesture']>>
  /** Undoes or redoes one step if it led to this text of the current slide; the selection stays. */
  retraceText(id: string, by: -1 | 1, text: string): boolean

  /** Shows a slide, with an element of it selected. */
  goTo(index: number, selectedId?: string | null): void
  addSlide(): void
  insertSlideAfter(index: number): void
  duplicateSlide(index?: number): void
  removeSlide(index?: number): void
  /** One place earlier or later. */
  moveSlide(index: number, by: -1 | 1): void
  reorderSlide(from: number, slot: number): void
  changeSlides(change: (slides: Slide[]) => Slide[]): void
  /** A title or body that changes takes its frame along. */
  updateSlide(patch: Partial<Slide>, index?: number): void
  updateDesign(patch: DesignPatch): void
  updateLayer(id: string, patch: object): void
  /** What is typed in a text of the current slide. */
  typeText(id: string, text: string): void
  /** Gives it a font size. */
  sizeText(id: string, size: number): void
  /** A heading that AI proposes for the first slide, in place of the one that was tried before. */
  proposeHook(text: string): void
  /** Any other change of the current slide. */
  changeSlide(change: (slide: Slide) => Slide): void

  select(id: string | null): void
  selectMany(ids: readonly string[]): void
  toggleSelect(id: string): void
  /** Selects, and takes the keyboard to the element on the slide. */
  focusElement(id: string): void
  /** On phones, the sheet with the tools of what is selected comes up. */
  showTools(): void
  startEditing(id: string, caretAt?: { x: number; y: number }): void
  stopEditing(): void
  openTab(tab: EditorTab): void
  /** Shows the pictures that the slide may have. */
  chooseImage(): void
  /** Shows what a sticker may be replaced with. */
  chooseSticker(id: string): void

  /** For whoever goes on without a word, such as to publish: an open crop stays as it shows, and no stray text does. */
  settle(): void
  /** Both show the slides as they stand, with an open crop. */
  openPreview(): void
  openVideo(): void

  addText(at?: { x: number; y: number }): void
  /** Takes back a text that a double click has added, unless it is still selected, or anybody has changed it. */
  dropStrayText(selected?: readonly (string | null)[]): void
  addLine(): void
  /** On the current slide, or the one that it was made for. False when that has no room for it, or is gone. */
  insertSticker(
    item: StickerPayload,
    place?: { drop?: { x: number; y: number } | null; on?: Slide },
  ): Promise<boolean>
  replaceSticker(id: string, item: StickerPayload, on?: Slide): Promise<boolean>
  /** Puts a chosen picture file on the slide, and shows it where the design has no photo. */
  uploadImage(event: ChangeEvent<HTMLInputElement>): Promise<void>
  /** The same with what was dropped or pasted. */
  uploadPicture(files: ArrayLike<File> & Iterable<File>): void
  duplicateSelection(): void
  removeSelection(): void
  copySelection(): void
  copyStyle(): void
  pasteStyle(): void
  toggleLock(id?: string): void
  setVisible(id: string, visible: boolean): void
  reorderLayers(layers: SlideLayer[]): void
  moveLayer(by: -1 | 1): void
  align(horizontal: HorizontalAlign | null, vertical: VerticalAlign | null): void
  distribute(axis: 'x' | 'y'): void
  group(): void
  ungroup(): void

  /** Repeats the offered change on every slide. */
  applyToAll(): void
  /** For all texts of the slide; offers the same for all slides. */
  changeFont(font: FontStyleId, weight: number): void
  setSlideLook(look: ElementLook): void
  /** One of the slides with the same, for the video studio, which stores it as a step of its own. */
  withSlideLook: WithLook
  /** Of the selected text. */
  setLook(look: ElementLook): void
  setLookAmount(amount: number): void
  /** Gives a heading or text a whole style. What its look had replaced comes back, unless the style says otherwise. */
  setTextStyle(role: TextRole, style: DesignPatch): void
  applyTextDesign(): void
  resetTextBox(): void

  startCrop(): void
  finishCrop(): void
  /** Takes back all that was done to the photo's place since then, else since the crop on the slide began. */
  cancelCrop(start?: CropStart): void
  cropStart(slide: Slide): CropStart

  /** Lets AI rewrite one text of a slide; one at a time. */
  assist(role: TextRole, action: TextAssist, slideIndex?: number, id?: string): Promise<void>
  /** Waits for the texts that were asked for before the page was loaded anew. */
  takeUpAssists(): void

  /** What the design check proposes. */
  applyFix(...fix: CheckedFix): void
  applyFixes(fixes: readonly CheckedFix[]): void
  /** Asks for other first lines. */
  openHookLab(): void

  run(command: EditorCommand): boolean
  useClipboard(kind: ClipboardKind, event: ClipboardEvent): boolean
}

export interface Editor {
  /** The draft and what the frame does with it. */
  props: StudioEditorProps
  state: EditorState
  slide: Slide
  /** Stands for the slide while the editor is open, wherever it moves. */
  slideKey: number
  selectedId: string | null
  /** The selected layer, when it is one. */
  layer: SlideLayer | null
  multi: readonly string[]
  /** Inside the desktop program. */
  native: boolean
  canAddLayer: boolean
  canCrop: boolean
  canApplyTextDesign: boolean
  /** Of the brand, of the slide, and for coloured words. */
  colors: { brand: readonly string[]; slide: readonly string[]; words: readonly string[] }
  history: EditorHistoryBinding<ChangeDescription>
  checks: DeckChecks
  commands: EditorCommands
}

export const EditorContext = createContext<Editor | null>(null)

export function useEditor(): Editor {
  const editor = useContext(EditorContext)
  if (!editor) throw new Error('There is no editor around this component.')
  return editor
}
