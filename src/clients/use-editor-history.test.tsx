import { useState } from 'react'
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { createEditorHistory } from '../models/editor/editor-history.ts'
import type { Slide } from '../models/slide/slide-types.ts'
import { useEditorHistory } from './use-editor-history.ts'

const titled = (title: string) => [{ title, body: '' } as Slide]

function Editor() {
  const [draft, setDraft] = useState('first')
  const [slides, setSlides] = useState(titled('A'))
  const [timeline] = useState(() =>
    createEditorHistory({ coalesceMs: 0, describe: (_before, after) => `to ${after.slides[0]?.title}` }),
  )
  const history = useEditorHistory({
    history: timeline,
    slides,
    contextKey: draft,
    onRestore: (state) => setSlides(state.slides),
  })
  const open = (name: string, title: string) => {
    setDraft(name)
    setSlides(titled(title))
  }
  return (
    <>
      <output>{slides[0]?.title}</output>
      <small>{history.undoMeta}</small>
      <button type="button" onClick={() => setSlides(titled(`${slides[0]?.title}+`))}>
        Edit
      </button>
      <button type="button" disabled={!history.canUndo} onClick={history.undo}>
        Undo
      </button>
      <button type="button" disabled={!history.canRedo} onClick={history.redo}>
        Redo
      </button>
      <button type="button" onClick={() => open('second', 'B')}>
        Open another
      </button>
    </>
  )
}

test('every edit can be undone and redone, and none leads into another draft', async () => {
  await render(<Editor />)
  const shown = page.getByRole('status')
  const press = (name: string) => page.getByRole('button', { name }).click()
  await press('Edit')
  await press('Edit')
  await expect.element(page.getByText('to A++')).toBeVisible()
  await press('Undo')
  await press('Undo')
  await expect.element(shown).toHaveTextContent('A')
  await expect.element(page.getByRole('button', { name: 'Undo' })).toBeDisabled()
  await press('Redo')
  await expect.element(shown).toHaveTextContent('A+')

  await press('Open another')
  await expect.element(page.getByRole('button', { name: 'Undo' })).toBeDisabled()
  await expect.element(page.getByRole('button', { name: 'Redo' })).toBeDisabled()
})
