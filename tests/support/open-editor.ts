import type { AppController } from '../../src/app/controller/app-types.ts'
import { createDraftSetters } from '../../src/app/open-draft/draft-setters.ts'
import { answerSlide, answerSlides } from '../../src/app/open-draft/late-answer.ts'
import type { EditorHistoryBinding } from '../../src/clients/use-editor-history.ts'
import type { StudioEditorProps } from '../../src/features/frame/screen-props.ts'
import type { ChangeDescription } from '../../src/models/editor/change-descriptions.ts'
import type { EditorContext } from '../../src/models/editor/slide-operations.ts'
import { createEditorCommands } from '../../src/screens/studio/editor-commands.ts'
import type { EditorCommands, EditorState } from '../../src/screens/studio/editor-state.ts'
import { createOpenDeck, type EditorHost, type OpenDeck } from '../../src/screens/studio/open-deck.ts'

export interface EditorHands {
  deck: OpenDeck
  editor: EditorContext
  host: EditorHost
  commands: EditorCommands
  /** As whenever the editor is drawn. */
  draw(): void
}

/** What the buttons of the editor do to the slideshow that is open, without its screen. */
export function openEditor(app: AppController): EditorHands {
  const { editor } = app.get().draft
  const { history } = editor
  const retrace: EditorHistoryBinding<ChangeDescription>['retrace'] = (by, onRestore) =>
    by < 0 ? history.undo(onRestore) : history.redo(onRestore)
  const setters = createDraftSetters(app, editor)
  let state = { selectedId: null, multi: [], publishChannels: [] } as unknown as EditorState
  const host = {
    props: () =>
      ({
        ...app.get().draft,
        ...setters,
        editor,
        brand: {} as StudioEditorProps['brand'],
        answerSlides: (change, options) => answerSlides(app, editor, change, options),
        answerSlide: (asked, change) => answerSlide(app, editor, asked, change),
        textsUnderWay: app.commands.textsUnderWay,
        notify() {},
      }) satisfies Partial<StudioEditorProps> as unknown as StudioEditorProps,
    state: () => state,
    update(patch: Partial<EditorState>) {
      state = { ...state, ...patch }
    },
    history: () => Object.assign(history, { retrace }),
  } as unknown as EditorHost
  const deck = createOpenDeck(host)
  const commands = createEditorCommands(host, deck)
  const draw = () => {
    const { slides, theme, studioImage, sourceImageRights } = app.get().draft
    const state = { slides, theme, studioImage, sourceImageRights }
    if (app.get().draft.editor === editor) history.observe(state, editor.key)
    deck.drawn()
  }
  history.setRestore(deck.restore)
  draw()
  const undo = () => {
    draw()
    commands.undo()
  }
  return { deck, editor, host, draw, commands: { ...commands, undo } }
}
