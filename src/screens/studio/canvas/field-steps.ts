import { useMemo } from 'react'
import { SLIDE_TEXT } from '../editor-shortcuts.ts'
import { useEditor } from '../editor-state.ts'

/*
 * A text field remembers what was typed in it, and the editor remembers every change of the slides. Both are one
 * timeline: what the field takes back is taken back for the editor, too, and isn't undone a second time.
 */

export interface FieldSteps {
  /** The next change begins a step. */
  begin(): void
  end(): void
  /** Goes one step back or on where that leads to this text; otherwise the field has to write it. */
  retrace(by: -1 | 1, text: string): boolean
}

/** For a field that shows a text of the current slide. Each text of each slide has its own. */
export function useFieldSteps(id: string): FieldSteps {
  const { commands, slideKey } = useEditor()
  // biome-ignore lint/correctness/useExhaustiveDependencies: on a copy of a slide, texts have the same ids
  return useMemo(
    () => ({
      begin: commands.gesture.begin,
      end: commands.seal,
      retrace: (by, text) => commands.retraceText(id, by, text),
    }),
    [commands, id, slideKey],
  )
}

/** What a menu wishes goes the way of the key; answers whether a text was being typed. */
export function undoInField(command: 'undo' | 'redo'): boolean {
  const field = document.activeElement?.closest(SLIDE_TEXT)
  field?.dispatchEvent(
    new KeyboardEvent('keydown', {
      key: 'z',
      metaKey: true,
      shiftKey: command === 'redo',
      bubbles: true,
      cancelable: true,
    }),
  )
  return field != null
}
