import { useEffect, useEffectEvent } from 'react'
import { desktopBridge } from '../../clients/desktop-bridge.ts'
import { type EditorHistoryBinding, useEditorHistory } from '../../clients/use-editor-history.ts'
import type { StudioEditorProps } from '../../features/frame/screen-props.ts'
import { isModalOpen } from '../../kit/modal-stack.ts'
import { editorStatesEqual } from '../../models/editor/editor-history.ts'

type UndoInput = Pick<
  StudioEditorProps,
  'joins' | 'slides' | 'setSlides' | 'setSlideIndex' | 'theme' | 'setTheme' | 'studioImage' | 'setStudioImage'
>

/** Undo and redo by button, by keyboard and from the menu of the desktop program. */
export function useUndo({
  joins,
  slides,
  setSlides,
  setSlideIndex,
  theme,
  setTheme,
  studioImage,
  setStudioImage,
}: UndoInput): EditorHistoryBinding<string> {
  const history = useEditorHistory({
    slides,
    theme,
    studioImage,
    joins,
    // Every draft that is opened gets an editor of its own.
    contextKey: '',
    onRestore(state) {
      const changed = state.slides.findIndex((slide, index) => !editorStatesEqual(slide, slides[index]))
      setSlides(state.slides)
      setTheme((current) => (state.theme as typeof current | undefined) ?? current)
      setStudioImage(state.studioImage ?? '')
      // What came back is in sight.
      setSlideIndex((current) => (changed < 0 ? Math.min(current, state.slides.length - 1) : changed))
    },
  })
  const run = useEffectEvent((command: string) => {
    if (command === 'undo') history.undo()
    if (command === 'redo') history.redo()
  })

  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const key = event.key.toLowerCase()
      if (!(event.metaKey || event.ctrlKey) || event.altKey || !['z', 'y'].includes(key) || isModalOpen())
        return
      // The description has its own undo; the texts of the slides are part of this one.
      if (document.activeElement?.matches('input, textarea:not([data-slide-text])')) return
      event.preventDefault()
      run(key === 'y' || event.shiftKey ? 'redo' : 'undo')
    }
    window.addEventListener('keydown', onKey)
    const endCommands = desktopBridge()?.onAppCommand?.((command) => run(command))
    return () => {
      window.removeEventListener('keydown', onKey)
      endCommands?.()
    }
  }, [])
  return history
}
