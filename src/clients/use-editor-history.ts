import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { EditorHistory, EditorSnapshot, RestoreCallback } from '../models/editor/editor-history.ts'

interface HistoryView<Meta> {
  canUndo: boolean
  canRedo: boolean
  /** Names the step that would be undone or redone. */
  undoMeta: Meta | null
  redoMeta: Meta | null
}

export interface EditorHistoryBinding<Meta>
  extends HistoryView<Meta>,
    Pick<EditorHistory<Meta>, 'beginGesture' | 'endGesture' | 'cancelGesture' | 'beside' | 'awaitRoom'> {
  undo: () => void
  redo: () => void
  /** One step back or on, which the callback shows in place of the editor's own. */
  retrace: (by: -1 | 1, onRestore: RestoreCallback<Meta>) => void
  /** The next state has what a program adds to the last one: it is no step of the user's. */
  joinNext: () => void
}

export interface EditorHistoryInput<Meta> extends EditorSnapshot {
  /** Of the open draft. It goes on when the editor is shown again. */
  history: EditorHistory<Meta>
  /** New for every draft that is opened, so that undo never leads back into another one. */
  contextKey: unknown
  onRestore: RestoreCallback<Meta>
}

/** Undo and redo over what the editor shows; the editor only hands over its state. */
export function useEditorHistory<Meta = string>({
  history,
  slides,
  theme,
  studioImage,
  sourceImageRights,
  texts,
  contextKey,
  onRestore,
}: EditorHistoryInput<Meta>): EditorHistoryBinding<Meta> {
  const [view, setView] = useState(() => viewOf(history))
  const restore = useRef(onRestore)
  const isJoined = useRef(false)
  const [commands] = useState(() => ({
    undo: () => {
      if (history.undo()) setView(viewOf(history))
    },
    redo: () => {
      if (history.redo()) setView(viewOf(history))
    },
    retrace: (by: -1 | 1, callback: RestoreCallback<Meta>) => {
      if (by < 0 ? history.undo(callback) : history.redo(callback)) setView(viewOf(history))
    },
    joinNext: () => {
      isJoined.current = true
    },
    beginGesture: history.beginGesture,
    endGesture: history.endGesture,
    cancelGesture: history.cancelGesture,
    beside: history.beside,
    awaitRoom: history.awaitRoom,
  }))

  useLayoutEffect(() => {
    restore.current = onRestore
  })
  useEffect(() => {
    history.setRestore((state, meta) => restore.current(state, meta))
    return () => {
      history.setRestore(null)
      // What changes while the editor is away is a step of its own.
      history.endGesture()
    }
  }, [history])
  useEffect(() => {
    const state = { slides, theme, studioImage, sourceImageRights, texts }
    if (isJoined.current) history.join(state)
    isJoined.current = false
    history.observe(state, contextKey)
    // Also when nothing was recorded: with another draft the history starts anew.
    setView((shown) => (sameView(shown, viewOf(history)) ? shown : viewOf(history)))
  }, [history, slides, theme, studioImage, sourceImageRights, texts, contextKey])

  return { ...view, ...commands }
}

function viewOf<Meta>({ canUndo, canRedo, undoMeta, redoMeta }: EditorHistory<Meta>): HistoryView<Meta> {
  return { canUndo, canRedo, undoMeta, redoMeta }
}

function sameView<Meta>(a: HistoryView<Meta>, b: HistoryView<Meta>): boolean {
  return (
    a.canUndo === b.canUndo &&
    a.canRedo === b.canRedo &&
    Object.is(a.undoMeta, b.undoMeta) &&
    Object.is(a.redoMeta, b.redoMeta)
  )
}
